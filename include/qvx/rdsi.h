#ifndef QVX_RDSI_H
#define QVX_RDSI_H

#include "qvx/rdl.h"

// Service identifiers name a service, a kind of service, or what is searched for. They have a text form:
//
//   mdns:service:kiveo._tcp.local://node1:2016/h=node1,c=clu/inst
//
// that is universe, service type, protocol, domain, host, port, attributes and the universe's own part (for
// DNS-SD the instance's name). "service:" and all behind the type may be left out, "mdns:kiveo" is enough for
// a search; so may the parts of the address: "mdns:kiveo://:2016//inst" has a port and a name. What an
// attribute holds is written with %XX where it would end it. DNS-SD takes service types of up to 14 letters,
// digits and hyphens.
//
// Texts that are handed out are copies, released with rd_cxStrFree.

typedef struct rdsi rdsi;
typedef struct rdp rdp;

/// A text that need not end with a zero byte.
typedef struct rdtext {
  const char* text;
  uint32_t length;
} rdtext;

typedef struct rdattribute {
  rdtext name, value;
} rdattribute;

/// Fields. A value that its field doesn't take is refused, and the old one stays. Null clears a field.
enum {
  RDSIT_UNIVERSE = 1,
  RDSIT_DOMAIN,
  RDSIT_NETPROTO,
  RDSIT_SRVTYPE,
  RDSIT_UNIVPART,
  RDSIT_UNIQUENESS,  ///< "shared", "advisory", "unique" or "known unique"
  RDSIT_NONSERVICE,  ///< a boolean word
  RDSIT_TTL,         ///< this and the next two: numbers
  RDSIT_PRIO,
  RDSIT_WEIGHT,
  RDSIT_HOST,
  RDSIT_PORT,
  RDSIT_TXTVERS,
  RDSIT_PROTOVERS,
  RDSIT_ORIGURL,        ///< the text that the identifier was made from
  RDSIT_LOCALHOST_ONLY  ///< a boolean word: this host only
};

// Making identifiers: as rd_cxCreateSI, rd_cxStringToSi and rd_cxAssembleSi (qvx/rd.h), but failures are
// never thrown.

QVX_API uint32_t rdsi_Create(rd_cx* context, rdsi** identifier);
QVX_API uint32_t rdsi_StringToSi(rd_cx* context, uint32_t option, const char* text, rdsi** identifier);
QVX_API uint32_t rdsi_AssembleSi(rd_cx* context, const rdtext* universe, const rdtext* service_type,
                                 const rdtext* protocol, const rdtext* domain, const rdtext* host,
                                 uint32_t port, const rdattribute* const* attributes,
                                 const rdtext* universe_part, rdsi** identifier);

QVX_API uint32_t rdsi_Destroy(rdsi* identifier);  ///< null is ignored
QVX_API uint32_t rdsi_Clone(rdsi* identifier, rdsi** copy);
QVX_API rd_cx* rdsi_GetCtx(rdsi* identifier);
QVX_API void rdsi_check(rdsi* identifier);  ///< ends the process when this is no identifier

QVX_API uint32_t rdsi_Set(rdsi* identifier, uint32_t field, const char* value);
QVX_API uint32_t rdsi_SetNumber(rdsi* identifier, uint32_t field, uint32_t number);
QVX_API uint32_t rdsi_SetNLSTag(rdsi* identifier, rd_cx* context, uint32_t field, const rdtext* value);

/// A field that isn't set gives null, or RDRET_NOTSET when it is `required`.
QVX_API uint32_t rdsi_Get(rdsi* identifier, uint32_t field, uint32_t required, char** value);
/// The same; with `copy` 0 the text stays the identifier's and holds until the field changes.
QVX_API uint32_t rdsi_GetFieldByTag(rdsi* identifier, uint32_t field, uint32_t required, uint32_t copy,
                                    char** value);
QVX_API uint32_t rdsi_GetLen(rdsi* identifier, uint32_t field, uint32_t* length);
QVX_API uint32_t rdsi_GetBoolean(rdsi* identifier, uint32_t field, uint32_t required, uint32_t* value);

// Attributes. `user` is a number of the caller's. RDRET_NOTFOUND when there is none of that name.

QVX_API uint32_t rdsi_SetAttrString(rdsi* identifier, const char* name, const char* value, uint32_t user);
QVX_API uint32_t rdsi_GetAttrString(rdsi* identifier, const char* name, char** value, uint32_t* user);
QVX_API uint32_t rdsi_DelAttrString(rdsi* identifier, const char* name);
QVX_API uint32_t rdsi_SetAttrNLS(rdsi* identifier, rd_cx* context, const rdtext* name,
                                 const rdtext* value);  ///< both in the form that texts have
QVX_API uint32_t rdsi_SetAttrOctets(rdsi* identifier, const void* name, uint32_t name_length,
                                    const void* value, uint32_t value_length, uint32_t user);
QVX_API uint32_t rdsi_GetAttrOctets(rdsi* identifier, const void* name, uint32_t name_length, void* buffer,
                                    uint32_t size, uint32_t* length, uint32_t* user);
QVX_API uint32_t rdsi_DelAttrOctets(rdsi* identifier, const void* name, uint32_t name_length);
QVX_API uint32_t rdsi_GetAttrList(rdsi* identifier, rdl** list);  ///< the identifier's own
QVX_API uint32_t rdsi_GetAttrLen(rdsi* identifier, uint32_t* size);

/// 1 when all fields are the same, also RDSIT_ORIGURL, and `b` has all attributes of `a`. Case counts only in
/// the names of attributes and in octets.
QVX_API uint32_t rdsi_Matches(rdsi* a, rdsi* b);
QVX_API uint32_t rdsi_SetChangeCB(rdsi* identifier, rdl_change callback, void* argument);
QVX_API uint32_t rdsi_GetChangeCB(rdsi* identifier, rdl_change* callback, void** argument);
QVX_API uint32_t rdsi_Show(rdsi* identifier);
QVX_API uint32_t rdsi_Format(rdsi* identifier, void* unused, rdle* element);

/// RDRET_BADUNIV when the provider does not serve the identifier's universe. No identifier and no universe
/// are fine.
QVX_API uint32_t rdsi_ValidateUniverse(rdsi* identifier, rdp* provider);
QVX_API uint32_t rdsi_IncrementServiceNameSuffix(rdsi* identifier);  ///< changes nothing

/// The text form. `option` is not used.
QVX_API uint32_t rdsi_ToString(rdsi* identifier, uint32_t option, char** text);

/// "(protocol=tcp host=... port=... service=... )"; RDRET_NOTSET when one of them is missing,
/// RDRET_ADDRESS_INVALID when host or service holds "(", ")" or "=".
QVX_API uint32_t rdsi_ToNsConnectString(rdsi* identifier, char** text);

#endif
