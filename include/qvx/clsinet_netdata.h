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

/// Copies a net data; the copy is released like the original. 5 when the source is none.
QVX_API uint32_t clsinet_CopyNetData(clsinetctx* context, clsinet_netdata** copy,
                                     const clsinet_netdata* source, uint32_t flags);

/// Releases a net data. `context` is the one it came from.
QVX_API uint32_t clsinet_FreeNetData(clsinetctx* context, clsinet_netdata* netdata);

/// 2 when the MAC address or the name is too long for the record.
QVX_API uint32_t clsinet_infdata_to_interface(clsinet_interface* record, const clsinet_infdata* entry);

/// Converts `count` entries, up to the first that fails.
QVX_API uint32_t clsinet_infdata_to_inf_array(clsinet_interface* records, clsinet_infdata* const* entries,
                                              uint32_t count);

#endif
