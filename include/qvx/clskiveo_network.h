#ifndef QVX_CLSKIVEO_NETWORK_H
#define QVX_CLSKIVEO_NETWORK_H

#include "qvx/clskiveo_profile.h"

// The networks that a profile names for the cluster's hosts. "HostNetwork" elements hold them: one for all
// hosts, and others that replace it for a single host. A host's name may be null or "*" for all hosts. A host
// is found by the very name that is given, or else with or without its domain when only one fits.
//
// Results: 5 when an element or attribute is missing, 27 when there are two where one is allowed.

/// What a network is used for. "private" is another name for the interconnect.
enum { CLSKIVEO_NET_INTERCONNECT = 0x1, CLSKIVEO_NET_STORAGE = 0x40, CLSKIVEO_NET_PUBLIC = 0x80 };

typedef struct clskiveox_netintf {
  uint64_t use;         ///< CLSKIVEO_NET_...
  uint32_t is_generic;  ///< from the definition for all hosts
  uint32_t family;      ///< CLSINET_IPV4 or CLSINET_IPV6
  char adapter[256];
  char address[256];  ///< of the network
} clskiveox_netintf;

/// Settings of the interconnect's own addresses, in one block (clskiveoFree).
typedef struct clskiveox_haipinfo {
  uint32_t count;
  char** multicast;  ///< addresses, ended by null
  char* subnet;      ///< or null
  uint32_t boot_modes;
} clskiveox_haipinfo;

enum { CLSKIVEO_BOOT_MULTICAST = 1, CLSKIVEO_BOOT_BROADCAST = 2 };

/// Reads names between commas. 4 when one is unknown; the others count all the same.
QVX_API uint32_t clskiveox_netUseNames2Types(clskiveocx* context, const char* names, uint64_t* use);

/// Writes the names of the interconnect and of public networks; 4 for other uses. `*length` is the size of
/// the buffer and then what the names need; after 6 the buffer holds those that fitted.
QVX_API uint32_t clskiveox_netUseTypes2Names(clskiveocx* context, uint64_t use, uint64_t* length,
                                             char* buffer);

/// Lists the networks of a host (null: this one) that have any of the uses (0: any at all). A host without a
/// "HostNetwork" in the profile has those of all hosts; one with an empty "HostNetwork" has none.
/// `*count` is the room in `networks` (may be null) and then their number; it stays as it is when there is no
/// room for all (6).
QVX_API uint32_t clskiveox_prfGetNetIntfs(clskiveop* profile, const char* host, uint64_t use, uint64_t* count,
                                          clskiveox_netintf* networks);

/// Lists the hosts that have networks of their own, in one block (clskiveoFree). Outputs may be null.
QVX_API uint32_t clskiveox_prfGetOvrHostNames(clskiveop* profile, char*** names, uint32_t* count);

// Reading and changing the networks of one host. The index of a network holds while they are open. 5 when
// they have left the profile meanwhile, or it was given another text or document or was signed.
// ----------------------------------------------------------------------------------------------------------

typedef struct clskiveoxhi clskiveoxhi;

/// Opens a host's own networks. With `create` they are made when missing. Outputs may be null; `has_own`
/// tells whether there are any that replace those of all hosts.
QVX_API uint32_t clskiveox_prfGetHostNetInfo(clskiveop* profile, const char* host, uint32_t create,
                                             clskiveoxhi** networks, uint32_t* count, uint32_t* has_own);

/// Closes them. Networks that are left without a setting leave the profile now; deleted ones have left it.
QVX_API void clskiveox_prfFreeHostNetInfo(clskiveoxhi* networks);

/// Removes them from the profile, all at once, and closes them.
QVX_API uint32_t clskiveox_prfDelHostNetInfo(clskiveoxhi* networks);

/// Reads a network; the record is empty after a failure, which a network without any known use gives too.
QVX_API uint32_t clskiveox_prfGetNetIntf(clskiveoxhi* networks, uint32_t index, clskiveox_netintf* network);

/// Writes a network whole, or deletes it when `network` is null. With `create` it's made at the end, or in
/// the place of a deleted one. 4 for uses that don't exist.
QVX_API uint32_t clskiveox_prfSetNetIntf(clskiveoxhi* networks, uint32_t index, uint32_t create,
                                         const clskiveox_netintf* network);
QVX_API uint32_t clskiveox_prfDelNet(clskiveoxhi* networks, uint32_t index);

/// An attribute of a network; the text belongs to the open networks. `value` may be null.
QVX_API uint32_t clskiveox_prfGetNetAttrVal(clskiveoxhi* networks, uint32_t index, const char* name,
                                            const char** value);

/// Sets "IP", "Use", "Adapter", "NameTempl", "AutoIP" or "id" (4 for others); null removes it. With `create`
/// attribute and network are made when missing. There can be 2048 networks.
QVX_API uint32_t clskiveox_prfSetNetAttrVal(clskiveoxhi* networks, uint32_t index, uint32_t create,
                                            const char* name, const char* value);

// Settings of the interconnect
// ----------------------------------------------------------------------------------------------------------

/// There is a record only with result 0. With `allow_missing` it may be empty. `settings` may be null.
QVX_API uint32_t clskiveox_prfGetNetHAIPInfo(clskiveop* profile, uint32_t allow_missing,
                                             clskiveox_haipinfo** settings);

/// What the record leaves out stays as it is; null removes all settings.
QVX_API uint32_t clskiveox_prfSetNetHAIPInfo(clskiveop* profile, const clskiveox_haipinfo* settings);

// Values of any kind, found like those of clskiveo_profileGetXmlAttrVal
// ----------------------------------------------------------------------------------------------------------
//
// 14 for a value that is empty or not a number. A list is one block (clskiveoFree) of texts that stood
// between blanks and commas. Outputs may be null.

QVX_API uint32_t clskiveox_prfGetAttrVal_ub8(clskiveop* profile, uint64_t* value, uint32_t base,
                                             const char* name, ...) __attribute__((sentinel));
QVX_API uint32_t clskiveox_prfGetAttrVal_ub4(clskiveop* profile, uint32_t* value, uint32_t base,
                                             const char* name, ...) __attribute__((sentinel));
QVX_API uint32_t clskiveox_prfGetAttrVal_bool(clskiveop* profile, uint32_t* value, const char* name, ...)
    __attribute__((sentinel));
QVX_API uint32_t clskiveox_prfGetAttrVal_argv(clskiveop* profile, char*** texts, uint32_t* count,
                                              const char* name, ...) __attribute__((sentinel));

/// The same for texts; 5 for one that is null or empty, 1 when nobody wants a list. "true", "yes" and "1" are
/// 1, every other text is 0; without an output 14 says that a text is none of them, nor "false", "no" or "0".
QVX_API uint32_t clskiveox_xmlString2ub8(clskiveocx* context, const char* text, uint32_t base,
                                         uint64_t* value);
QVX_API uint32_t clskiveox_xmlString2ub4(clskiveocx* context, const char* text, uint32_t base,
                                         uint32_t* value);
QVX_API uint32_t clskiveox_xmlString2boolean(clskiveocx* context, const char* text, uint32_t* value);
QVX_API uint32_t clskiveox_xmlString2argv(clskiveocx* context, const char* text, char*** texts,
                                          uint32_t* count);

/// Whether a node is the document element of a profile.
QVX_API uint32_t clskiveox_isXmlelemProfile(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* node);

#endif
