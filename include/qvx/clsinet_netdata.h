#ifndef QVX_CLSINET_NETDATA_H
#define QVX_CLSINET_NETDATA_H

#include "qvx/clsinet.h"

// The host's network interfaces as the cluster uses them.

/// One address of an interface. Texts that are not known are null; all belong to the net data.
typedef struct clsinet_infdata {
  char* ip;
  char* mac;
  char* mask;
  char* net;     ///< the subnet's address
  char* ifname;  ///< in a definition, a pattern for names
  char* use;     ///< what it is for, with commas or blanks in between: "public", "cluster_interconnect"
  void* reserved[2];
  char** uses;  ///< the same one by one, and "IPv4" or "IPv6"; ends with null
  uint32_t use_count;
} clsinet_infdata;

/// What was found. Callers read the first two fields; the rest is behind them.
typedef struct clsinet_netdata {
  uint32_t count;
  clsinet_infdata** interfaces;  ///< ends with null
} clsinet_netdata;

enum {
  CLSINET_USE_PUBLIC = 1,
  CLSINET_USE_PRIVATE = 2,
  CLSINET_USE_CLUSTER_INTERCONNECT = 4,
  CLSINET_USE_STORAGE = 8,
  CLSINET_USE_VIP = 16,
  CLSINET_USE_HAIP = 32,
  CLSINET_USE_HAIP_INTERCONNECT = 64
};

/// The same without pointers, for callers to keep.
typedef struct clsinet_interface {
  clsinet_addr ip;
  clsinet_addr mask;
  clsinet_addr subnet;
  char mac[64];
  char name[128];
  uint32_t use_flags;  ///< CLSINET_USE_...
  char use[128];
} clsinet_interface;

enum {
  CLSINET_FLAG_OFFLINE_PROFILE = 0x2,   ///< the profile that this node keeps will do, if there is one
  CLSINET_FLAG_RESET_ALL = 0x4,         ///< choose among all interfaces again
  CLSINET_FLAG_IFLIST_ONLY = 0x8,       ///< without the cluster's networks: uses are "IPv4" and "IPv6"
  CLSINET_FLAG_NO_PROFILE_CACHE = 0x40  ///< read the profile anew
};

/// Finds the IPv4 addresses of this host's Ethernet interfaces that the cluster uses. `name` is an extended
/// regular expression for an interface's name, alone or followed by ":" and its subnet; null and "*" stand
/// for all. `include` and `exclude` are arrays of uses that end with null, or null themselves; "private"
/// means "cluster_interconnect". Each address found has the uses of the cluster's network that it belongs to.
///
/// In a development environment the variable QVX_NETWORK_CLASS defines the networks:
/// "NAME:SUBNET,USE,USE;NAME...", where subnet and uses may be missing and names are such expressions, too
/// ("eth.*"); above 1023 characters it counts as not set. Elsewhere they stand in the cluster's profile,
/// which the profile daemon of this node has: 1 without it, unless only the uses "vip" and "haip" are
/// included or CLSINET_FLAG_IFLIST_ONLY is given.
QVX_API uint32_t clsinet_GetNetData(clsinetctx* context, const char* name, const char* const* include,
                                    const char* const* exclude, clsinet_netdata** netdata, uint32_t flags);

/// Chooses again among the addresses that are still in the net data or, with CLSINET_FLAG_RESET_ALL, all.
QVX_API uint32_t clsinet_FilterNetData(clsinetctx* context, const char* name, const char* const* include,
                                       const char* const* exclude, clsinet_netdata* netdata, uint32_t flags);

/// Copies a net data; the copy is released like the original. 5 when the source is none.
QVX_API uint32_t clsinet_CopyNetData(clsinetctx* context, clsinet_netdata** copy,
                                     const clsinet_netdata* source, uint32_t flags);

/// Releases a net data. `context` is the one it came from.
QVX_API uint32_t clsinet_FreeNetData(clsinetctx* context, clsinet_netdata* netdata);

/// 2 when the MAC address has more than 62 characters or the name more than 126. Uses are cut, and so is the
/// name where there is no MAC address.
QVX_API uint32_t clsinet_infdata_to_interface(clsinet_interface* record, const clsinet_infdata* entry);

/// Converts `count` entries, up to the first that fails.
QVX_API uint32_t clsinet_infdata_to_inf_array(clsinet_interface* records, clsinet_infdata* const* entries,
                                              uint32_t count);

#endif
