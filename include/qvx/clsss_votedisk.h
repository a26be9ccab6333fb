#ifndef QVX_CLSSS_VOTEDISK_H
#define QVX_CLSSS_VOTEDISK_H

#include <stdint.h>

#include "qvx/clsscfg.h"
#include "qvx/clsss.h"
#include "qvx/export.h"

// The cluster's voting files, through which its nodes see each other besides the network, and what goes with
// them. Ids are texts of hexadecimal digits. All functions answer a CLSSRET_ code; where nothing else is
// said, `flags` is 0.

/// A list of the voting files, as it was when it was asked for. It serves one thread at a time, and no longer
/// than its context. Texts live as long as the list.
typedef struct clsssvdquery clsssvdquery;

/// Asks for the voting files that the daemon uses. The first one, if there is any, is the current one.
QVX_API uint32_t clsssVoteDiskQuery(clsssctx* context, clsssvdquery** query, uint32_t flags);
QVX_API uint32_t clsssVoteDiskQueryDone(clsssvdquery* query);

// These answer CLSSRET_NOMSG when there is no current file (any more).

QVX_API uint32_t clsssVoteDiskQueryNotEmpty(clsssvdquery* query);
QVX_API uint32_t clsssVoteDiskQueryNext(clsssvdquery* query);
QVX_API uint32_t clsssVoteDiskQueryStatus(clsssvdquery* query, uint32_t* status);
QVX_API uint32_t clsssVoteDiskQueryName(clsssvdquery* query, const char** name);
QVX_API uint32_t clsssVoteDiskQueryGroupID(clsssvdquery* query, const char** group);
QVX_API uint32_t clsssVoteDiskQueryVDIN(clsssvdquery* query, const char** id);

/// Has the daemon carry out operation 1, 2 or 3 on a voting file. `name` may be null. CLSSRET_8 when it's
/// rejected, CLSSRET_NOTSUPPORTED when a node's version doesn't support it.
QVX_API uint32_t clsssvotedisk(clsssctx* context, uint32_t operation, uint32_t disk, const char* name);

#define CLSSS_VOTEDISK_PURGE 1u  ///< all files but those to be added go

/// Changes the configuration's list of voting files. The context must have the configuration lock. Ids may
/// have dashes between their digits, those to be removed also "/", "|" and "#". CLSSRET_BADARG, and nothing
/// changes, when one of them is wrong, isn't in the list or is there already, or when no voting file would
/// remain, unless the cluster may lack them (node mode 1). Such a cluster has its settings from the registry:
/// when that can't be read, nothing changes either.
QVX_API uint32_t clsssVoteDiskUpdateX(clsssctx* context, const char* const* removed, uint32_t removed_count,
                                      const char* const* added, uint32_t added_count, uint32_t flags,
                                      uint32_t profile_sequence);
QVX_API uint32_t clsssVoteDiskUpdate(clsssctx* context, const char* const* removed, uint32_t removed_count,
                                     const char* const* added, uint32_t added_count, uint32_t flags);

// The first content of a new voting file of this cluster: begin, then as in qvx/clsscfg.h. The last four
// answer 0 or 1. A cluster without voting files gets the leases from the registry, if that can be read.

QVX_API uint32_t clsssVoteDiskFormat(clsssctx* context, clsscfgfmt** format, uint32_t block_size);
QVX_API uint32_t clsssVoteDiskFormatSize(clsscfgfmt* format, uint32_t* blocks, uint32_t* ratio);
QVX_API uint32_t clsssVoteDiskFormatBlock(clsscfgfmt* format, void* block, uint32_t number);
QVX_API uint32_t clsssVoteDiskFormatVDIN(clsscfgfmt* format, const char** id);
QVX_API uint32_t clsssVoteDiskFormatDone(clsscfgfmt* format);

/// The id of the cluster. `*length` is the size of the buffer and then that of the text with its terminator,
/// also with CLSSRET_TOOSMALL.
QVX_API uint32_t clsssGetClusterGUID(clsssctx* context, char* buffer, uint32_t* length, uint32_t flags);

/// How long the cluster takes to notice and mend the loss of a node.
QVX_API uint32_t clsssrecoverytime(clsssctx* context, uint32_t* seconds, uint32_t flags);

/// Whether a vendor's cluster manager is in use.
QVX_API uint32_t clsssvendorclustermanager(clsssctx* context, uint32_t* is_used, uint32_t flags);

#define CLSSS_BACKUP_NO_REGISTRY 1u
#define CLSSS_BACKUP_CONFIGURATION 2u
#define CLSSS_BACKUP_LEASES 4u

/// What the daemon would need to make its voting files anew.
typedef struct clsssvdbackup {
  uint32_t configuration_size;
  void* configuration;
  uint32_t leases_size;
  void* leases;  ///< null when there are none
} clsssvdbackup;

/// Gets the backups that the flags name; clsssVoteDiskBackFree gives them back.
QVX_API uint32_t clsssVoteDiskBack(clsssctx* context, clsssvdbackup* backup, uint32_t flags);
QVX_API uint32_t clsssVoteDiskBackFree(clsssctx* context, clsssvdbackup* backup);

/// Writes the backups that the flags name to the cluster's registry, and then makes a copy of that in
/// `registry_backups` below the state directory. 0 or 1. It's 1 also when that copy lacks values because
/// they are damaged, whoever owns their keys: the log names them, and all others are there.
QVX_API uint32_t clsssBackupVDPEGRA(clsssctx* context, uint32_t flags);

#endif
