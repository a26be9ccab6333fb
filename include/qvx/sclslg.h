#ifndef QVX_SCLSLG_H
#define QVX_SCLSLG_H

#include "qvx/export.h"
#include "qvx/slos.h"

// The last gasp of a process: a short record about why it fails, written to a file of its own below the
// stack's home and broadcast on every network of the node. Everything is prepared beforehand, so that a
// process whose memory is already damaged can still write it, also from a signal handler.
//
// A record is at most 4096 bytes long:
//
//   QLG01,LLLL,EEEE,CLUSTER,GUID,HOST,IDENTIFIER,L-YYYY-MM-DD-hh:mm:ss.mmm,TEXT EXTRA
//
// LLLL is the number of bytes up to the end of the text and EEEE that of the extra data right behind it.
// Behind the record come zero bytes, in a datagram up to 4096.

/// The caller owns the memory and leaves it in place until sclslgTerm.
typedef struct sclslgctx {
  uint32_t magic;  ///< 0x09192939 while it is usable
  void* inside;
} sclslgctx;

/// Prepares the file, which replaces that of an earlier process with this identifier, and the network.
/// `identifier` (1 to 8 characters) names the process, `host` this node; the cluster's name and GUID may be
/// null. Monitors listen on the UDP port that clslgGetPort (qvx/clslg.h) tells. What goes wrong is told in
/// `messages`, a line for each trouble, and `length` gets its length. Returns 0; 1 when only one of the two
/// is ready or the network had troubles; 2 when nothing is.
QVX_API uint32_t sclslgInit(sclslgctx* context, const char* identifier, uint32_t flags, const char* host,
                            const char* cluster_name, const char* cluster_guid, uint32_t port, char* messages,
                            uint32_t size, uint32_t* length);

/// Writes the record, once. `limit` is in microseconds, 0 for none. A process that has forked since
/// sclslgInit waits for its disk without limit. Text and extra data are cut to what the record holds. Returns
/// 0 when the record reached the disk or a network, 1 when neither is certain, 2 when it was refused or
/// failed.
QVX_API uint32_t sclslgWrite(sclslgctx* context, uint32_t limit, uint32_t flags, const char* text,
                             uint32_t text_length, const void* extra, uint32_t extra_length);

/// Releases everything. Returns 0; 1 when there were complaints; 2 when the context is not usable.
QVX_API uint32_t sclslgTerm(sclslgctx* context, uint32_t flags, char* messages, uint32_t size,
                            uint32_t* length);

/// Writes the folder of a host's records to `location` and makes the folder if it is missing. Returns 0 or 2;
/// also 0 when the folder can't be made, which only `error` tells.
QVX_API uint32_t sclslgGetLocation(slosError* error, char* location, uint32_t size, const char* host);

#endif
