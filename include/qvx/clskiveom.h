#ifndef QVX_CLSKIVEOM_H
#define QVX_CLSKIVEOM_H

#include "qvx/clskiveo_profile.h"

// Messages between clients and the profile daemon. One object holds a request and its reply, at both ends: a
// client makes a request and receives the reply into the same message, the daemon receives a request and adds
// its reply. One thread at a time may use a message.
//
// Results are those of qvx/clskiveo_status.h. An invalid message ends the process. Nodes and texts of a
// message hold as long as that half of it isn't made or received anew.

typedef struct clskiveom clskiveom;

/// The halves of a message.
enum { CLSKIVEOM_REQUEST = 1, CLSKIVEOM_REPLY = 2 };

/// Message types. A reply's type is that of its request + 1.
typedef enum clskiveom_msgtyp {
  CLSKIVEOM_GET_PROFILE = 1,
  CLSKIVEOM_GET_RESPONSE = 2,
  CLSKIVEOM_PUT_PROFILE = 3,
  CLSKIVEOM_PUT_RESPONSE = 4,
  CLSKIVEOM_KILL = 5,
  CLSKIVEOM_KILL_RESPONSE = 6
} clskiveom_msgtyp;

/// What the daemon says of a request.
typedef enum clskiveom_msgres {
  CLSKIVEOM_OK = 1,
  CLSKIVEOM_ERROR = 2,
  CLSKIVEOM_TOO_OLD = 3,
  CLSKIVEOM_DUPLICATE = 4,
  CLSKIVEOM_NOT_SAVED = 5,
  CLSKIVEOM_NOT_MEMBER = 6,
  CLSKIVEOM_BAD_SIGNATURE = 7,
  CLSKIVEOM_BAD_HOST = 8,
  CLSKIVEOM_BAD_AUTHORITY = 9,
  CLSKIVEOM_RETRY = 10
} clskiveom_msgres;

QVX_API uint32_t clskiveom_newMsg(clskiveocx* context, clskiveom** message);
QVX_API uint32_t clskiveom_Destroy(clskiveom* message);
QVX_API void clskiveom_clearMsg(uint32_t half, clskiveom* message);

// Making requests and replies
// ----------------------------------------------------------------------------------------------------------
//
// Each call adds to `*message`, or makes a new one when that is null. The sender claims to be a host and an
// authority ("CN=Kiveo_peer", "CN=Kiveo_pa"), and to have a version of a cluster's profile; what is null is
// not claimed. Of `flags` bit 0x1 is sent. `profile` is a document, or null for none.

QVX_API uint32_t clskiveom_newGetProfileMsg(clskiveocx* context, uint32_t flags, const char* host,
                                            const char* cluster, const char* authority, const char* version,
                                            const qvx_xml_node* profile, clskiveom** message);
QVX_API uint32_t clskiveom_newGetRespMsg(clskiveocx* context, uint32_t result, uint32_t flags,
                                         const char* host, const char* cluster, const char* authority,
                                         const char* version, const qvx_xml_node* profile,
                                         clskiveom** message);
QVX_API uint32_t clskiveom_newPutProfileMsg(clskiveocx* context, uint32_t flags, const char* host,
                                            const char* cluster, const char* authority, const char* version,
                                            const qvx_xml_node* profile, clskiveom** message);
QVX_API uint32_t clskiveom_newPutRespMsg(clskiveocx* context, uint32_t result, uint32_t flags,
                                         const char* host, const char* cluster, const char* authority,
                                         const char* version, const qvx_xml_node* profile,
                                         clskiveom** message);
QVX_API uint32_t clskiveom_newKillMsg(clskiveocx* context, uint32_t flags, const char* host,
                                      const char* cluster, const char* authority, const char* version,
                                      clskiveom** message);
QVX_API uint32_t clskiveom_newKillRespMsg(clskiveocx* context, uint32_t result, uint32_t flags,
                                          const char* host, const char* cluster, const char* authority,
                                          const char* version, const qvx_xml_node* profile,
                                          clskiveom** message);

/// Answers a request of that type with a failure. 4 when it's no request, or without a message.
QVX_API uint32_t clskiveom_newErrRespMsg(clskiveocx* context, uint32_t status, uint32_t request_type,
                                         uint32_t flags, const char* host, const char* cluster,
                                         const char* authority, const char* version,
                                         const qvx_xml_node* profile, clskiveom** message);

/// Adds a failure to a reply that has none.
QVX_API uint32_t clskiveom_setRespMsgFault(clskiveocx* context, uint32_t status, clskiveom* message);

// Reading them
// ----------------------------------------------------------------------------------------------------------

/// The document of a half, or null; the second call answers 1 then.
QVX_API qvx_xml_node* clskiveom_whichMsg(clskiveom* message, uint32_t half);
QVX_API uint32_t clskiveom_getDoc(clskiveom* message, uint32_t half, qvx_xml_node** document);

QVX_API uint32_t clskiveom_getEnvelope(clskiveom* message, uint32_t half, qvx_xml_node** envelope);
QVX_API uint32_t clskiveom_getHeader(clskiveom* message, uint32_t half, qvx_xml_node** header);
QVX_API uint32_t clskiveom_getBody(clskiveom* message, uint32_t half, qvx_xml_node** body);

/// What functions on XML and SOAP take beside the nodes of a message.
QVX_API qvx_xml* clskiveom_getXMLcx(clskiveom* message);
QVX_API void* clskiveom_getXMLSOAPcx(clskiveom* message);

/// The element that says what a message asks or answers, and the profile in it.
QVX_API uint32_t clskiveom_getKiveoElem(clskiveom* message, uint32_t half, qvx_xml_node** element);
QVX_API uint32_t clskiveom_getKiveoProfileElem(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* element,
                                               qvx_xml_node** profile);

/// What such an element says. What isn't claimed is null.
typedef struct clskiveom_msgparts {
  uint32_t tags[2];
  uint64_t size;
  qvx_xml* xml;
  const qvx_xml_node* element;
  uint32_t type;  ///< clskiveom_msgtyp
  const char* type_text;
  uint32_t result;  ///< clskiveom_msgres; 0 for none
  uint32_t flags;
  const char* result_text;
  const char* host;
  const char* authority;
  const char* cluster;
  const char* version_text;
  uint32_t version;
  qvx_xml_node* profile;
} clskiveom_msgparts;

/// Fills the record. After a failure it holds what came before the mistake.
QVX_API uint32_t clskiveom_disassembleKiveoElem(clskiveocx* context, qvx_xml* xml,
                                                const qvx_xml_node* element, clskiveom_msgparts* parts);

/// A new profile with a copy of the one in such an element. Nobody has checked its signature. 26 when there
/// is none.
QVX_API uint32_t clskiveo_msgGetProfile(clskiveocx* context, qvx_xml* xml, const qvx_xml_node* element,
                                        clskiveop** profile);

/// Reads the text of a request or reply. A reply that reports a failure answers what that means; a text with
/// a document type is refused.
QVX_API uint32_t clskiveom_newWiredMsg(clskiveocx* context, const char* text, uint32_t length, uint32_t half,
                                       clskiveom** message);

/// Traces both halves.
QVX_API void clskiveom_dumpMsg(clskiveocx* context, uint32_t level, clskiveom* message);

// Over the network. Endpoints are those of qvx/zelk.h, connected, and made with ZELK_FRAMED.
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t clskiveom_sendMsg(clskiveocx* context, uint64_t endpoint, clskiveom* message, uint32_t half);

/// 31 when a client went away without a request.
QVX_API uint32_t clskiveom_receiveMsg(clskiveocx* context, uint64_t endpoint, clskiveom** message,
                                      uint32_t half);

/// Answers a request that could not be read with an HTTP status such as "400 Bad Request".
QVX_API uint32_t clskiveom_sendResponseHttpErr(clskiveocx* context, uint64_t endpoint, const char* status);

/// Sends the request to the daemon at "ipc://NAME" or "tcp://HOST:PORT" and receives its reply, again and
/// again while the daemon is busy. 33 when that does not end. `profile` (may be null) tells which of a host's
/// addresses to prefer.
QVX_API uint32_t clskiveom_exchange(clskiveocx* context, const char* url, clskiveop* profile,
                                    clskiveom* message);

/// Connects to a daemon: 0, or 13 when there is none. With both outputs the caller gets the endpoint and the
/// address and destroys them; else the connection is closed again.
QVX_API uint32_t clskiveom_connect(clskiveocx* context, const char* url, clskiveop* profile, uint32_t flags,
                                   uint64_t* endpoint, uint64_t* address);
enum {
  CLSKIVEOM_ALTERNATES = 1,  ///< try the host's other addresses too
  CLSKIVEOM_BY_PROFILE = 2   ///< those of the profile's networks
};

// Words of the messages and their numbers. What is unknown gives 0 or an empty text.
// ----------------------------------------------------------------------------------------------------------

QVX_API const char* clskiveom_msgTyp2Str(clskiveocx* context, uint32_t type);
QVX_API uint32_t clskiveom_str2MsgTyp(clskiveocx* context, const char* text);
QVX_API uint32_t clskiveom_msgType2ReqType(clskiveocx* context, uint32_t type);
QVX_API uint32_t clskiveom_msgType2RespMsgType(clskiveocx* context, uint32_t type);
QVX_API const char* clskiveom_msgRes2Str(clskiveocx* context, uint32_t result);
QVX_API uint32_t clskiveom_str2MsgRes(clskiveocx* context, const char* text);
QVX_API uint32_t clskiveom_clskiveoerr2MsgRes(clskiveocx* context, uint32_t status);

/// Of identities: "*" for none.
QVX_API uint32_t clskiveom_authnam2clskiveoid(const char* name);
QVX_API const char* clskiveom_clskiveoid2authnam(uint32_t identity);

#endif
