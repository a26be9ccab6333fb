#ifndef QVX_SCLS_NODE_H
#define QVX_SCLS_NODE_H

#include "qvx/scls.h"

// The end of a process, its priority, the reset of the node, datagrams between nodes and the node's
// management controller. Conventions and results as in qvx/scls.h, unless an operation says otherwise.

/// Registers a function that scls_exit, scls_exit_fast and scls_abort run; exit() and a return from main
/// don't. There may be 20. They run once each, the newest first.
QVX_API int scls_exit_set(void (*callback)(void));

/// Run the registered functions, then end the process: as exit does, as _exit does, or as abort does. In the
/// last case the environment variable "scls_fatal_exit" is 1 meanwhile. The last lines of the log are written
/// first, unless that takes more than two seconds.
QVX_API void scls_exit(int status) __attribute__((noreturn));
QVX_API void scls_exit_fast(int status) __attribute__((noreturn));
QVX_API void scls_abort(void) __attribute__((noreturn));

/// Raises the priority of the process, with all its threads: level 0 changes nothing, 1 and 2 give a little
/// more than normal, 3 much more, 4 real time.
QVX_API int scls_set_priority(scls_meta_ctx* context, slosError* error, uint32_t level);

typedef struct scls_node_reboot_ctx {
  uint32_t tag;
  int32_t device;  ///< -1 when it could not be opened
} scls_node_reboot_ctx;

/// Opens the fence device, whose path is the text "SOFTWARE\QUARVEX\fence_device" in the machine's registry.
QVX_API int scls_node_reboot_init(scls_node_reboot_ctx* context, slosError* error);

/// Asks the fence device to reset this node. The caller may not live to see the result.
QVX_API int scls_node_reboot(scls_node_reboot_ctx* context, slosError* error);

/// A way to send datagrams to one other node, and to answer whoever sends one.
typedef struct scls_nkidg scls_nkidg;

enum {
  SCLS_NKIDG_OK = 0,
  SCLS_NKIDG_NO_MEMORY = 2,
  SCLS_NKIDG_BAD_ADDRESS = 3,  ///< not a numeric IPv4 address
  SCLS_NKIDG_NO_SOCKET = 4,    ///< errno says why
  SCLS_NKIDG_WAIT_FAILED = 5,
  SCLS_NKIDG_TIMEOUT = 6,
  SCLS_NKIDG_RECEIVE_FAILED = 7,
  SCLS_NKIDG_EMPTY = 8,     ///< a datagram without content arrived
  SCLS_NKIDG_TOO_LONG = 9,  ///< the datagram was longer than the buffer, which holds its beginning
  SCLS_NKIDG_NOT_READY = 10,
  SCLS_NKIDG_SEND_FAILED = 11,
  SCLS_NKIDG_NOTHING_SENT = 12
};

QVX_API int scls_nkidg_open(scls_nkidg** handle, const char* address, uint16_t port);
QVX_API int scls_nkidg_send(scls_nkidg* handle, const void* buffer, uint32_t length, uint32_t* sent);

/// Waits for a datagram, for at most `limit` microseconds. From then on its sender is the one that
/// scls_nkidg_send sends to.
QVX_API int scls_nkidg_recv(scls_nkidg* handle, void* buffer, uint32_t size, uint32_t* received,
                            uint32_t limit);
QVX_API void scls_nkidg_close(scls_nkidg* handle);

// The node's management controller is asked with the program /usr/bin/ipmiutil.

enum {
  SCLS_IPMI_OK = 0,
  SCLS_IPMI_NO_ADDRESS = 1,  ///< there is none, or it comes from an unreliable source
  SCLS_IPMI_TOO_SHORT = 2,   ///< the buffer has less than 16 bytes
  SCLS_IPMI_NO_DEVICE = 11,  ///< there is no controller, or it does not answer
  SCLS_IPMI_NO_LAN = 12      ///< the controller cannot be reached over a network
};

/// Whether the management controller answers.
QVX_API int scls_ipmi_driver_check(slosError* error);

/// The IPv4 address of the management controller as text. `length` is the size of the buffer before the call
/// and that of the text after it.
QVX_API int scls_get_IPMI_IP_addr(scls_meta_ctx* context, slosError* error, char* buffer, uint32_t* length);

#endif
