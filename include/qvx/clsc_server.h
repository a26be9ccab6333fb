#ifndef QVX_CLSC_SERVER_H
#define QVX_CLSC_SERVER_H

#include "qvx/clsc.h"

// The server's side of the message layer. A listening handle gathers the connections that come in; clscanswer
// hands them out. Port 0 lets the system choose one; clscgetaddr tells it.
//
// What peers send faster than the server takes it waits in its memory, and each connection on which more than
// 1 MiB waits has an equal share of 512 MiB for that, or 8 MiB if that is more. So have connections that a
// program has opened itself. Strangers, who are other accounts than root and the server's own and all other
// hosts, have another 512 MiB: each account or host gets the same of it, and each of its connections the same
// of that. But 1 MiB may wait on any connection, so above 512 of them the server's descriptors are the limit.
// A connection with more than its share is read no further, on none of its handles, until some is taken or
// there are fewer. Until clscanswer has handed it out, it has 1 MiB. What has come of an unfinished message
// doesn't count: a server that strangers can reach limits that with qvx_limit_messages.

QVX_API uint32_t clsclisten(clscugblm* block, const char* address, void* user_pointer, clsccon** listener,
                            uint32_t flags);

/// The same; a peer that does not introduce itself within `seconds` (0: no limit) is dropped within one more.
QVX_API uint32_t clsclistentimed(clscugblm* block, const char* address, void* user_pointer, uint32_t seconds,
                                 clsccon** listener, uint32_t flags);

/// Limits the messages of the peers that connect to a listener from now on. A longer one ends its connection
/// as soon as its header has come, and so does one whose end doesn't follow within `seconds` (0: no limit). 5
/// for what is no listener.
QVX_API uint32_t qvx_limit_messages(clsccon* listener, uint32_t longest, uint32_t seconds);

/// Flags of clscanswer, beside those of clscconnect.
#define CLSC_ANSWER_KNOWN 0x10u  ///< a request is known to wait: look at the network first
#define CLSC_ANSWER_BLOCK 0x20u  ///< wait until there is a connection

/// Hands out the next connection; 15 when there is none, 14 when the peer was refused. With
/// CLSC_CON_AUTHENTICATE the arguments are those of clscconnect. A call with wrong ones answers 5 and leaves
/// the connection waiting. When the listener authenticates in the background, `repository` is needed and
/// `user` is not used; the handle is good for nothing until clscauthcheck has answered 0. Otherwise the call
/// serves one peer, for up to `seconds`: a server that many may connect to authenticates in the background.
///
/// It also hands out the further handles that peers open on their connections. With CLSC_CON_AUTHENTICATE
/// these have the account that was proved for the connection: its name is put into `user`, `authorise`
/// decides, and where nothing was proved the call answers 14. They are good at once, on all listeners.
///
/// In a select callback that was told of a new connection (event 1) it hands out new connections only, in one
/// that was told of a further handle (event 3) only those of the same connection; then it doesn't wait.
///
/// Without CLSC_CON_AUTHENTICATE in this call nobody has to prove his account: everybody gets in, whatever
/// flags the listener has and whatever else is given. A listener that authenticates in the background gives
/// a handle then that is never good for anything.
QVX_API uint32_t clscanswer(clsccon* listener, void* user_pointer, clsccon** connection,
                            const char* repository, clscauthfn authorise, char* user, uint32_t user_size,
                            uint32_t seconds, uint32_t flags);

/// The outcome of a background authentication, after event 4; 0 opens the connection, 15 says that it still
/// runs, and 2 also that the listener was closed meanwhile. Name buffer and size are given both or neither.
QVX_API uint32_t clscauthcheck(clsccon* connection, char* user, uint32_t user_size);

#endif
