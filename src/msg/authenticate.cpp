/*
 * Drives one Proof to its end in the calling thread. It waits until the proof is ready, starts it,
 * feeds it one received message after another until it wants no more, and then copies the user's
 * name out. The lock is held for the waits and given back while the proof works.
 */
#include "msg/authenticate.h"

#include <cstring>
#include <system_error>

#include "msg/proof.h"
#include "msg/receive.h"
#include "platform/text.h"

namespace qvx {
namespace {

uint32_t code_of(uint32_t status) { return status == CLSC_TIMEOUT ? clsaretTIMEOUT : clsaretNETFAIL; }

}  // namespace

bool Authentication::is_complete() const {
  // Without a repository no name may be asked for, so the buffer must be null and its size 0; with
  // one the buffer is required.
  if (!repository) return !user && user_size == 0;
  return std::strlen(repository) <= kLongestRepository && user && user_size > 0;
}

uint32_t authenticate(Lock& lock, Handle& handle, const Authentication& authentication) try {
  Proof proof(handle.shared_from_this(), authentication.authorise, authentication.user_size);
  if (!authentication.is_complete()) return proof.end(clsaretBADPARM), proof.status();
  const Connection& connection = *handle.connection;
  if (authentication.repository) proof.look_up_peer();
  // An unusable connection ends the wait too, so a peer that goes away is told below as
  // clsaretNETFAIL and not as a timeout.
  const auto may_go_on = [&] { return proof.is_ready() || !connection.is_usable(); };
  if (!connection.block->wait(lock, authentication.deadline, may_go_on))
    return proof.end(clsaretTIMEOUT), proof.status();
  if (!proof.is_ready()) return proof.end(clsaretNETFAIL), proof.status();
  bool goes_on;
  {
    const Unlocked unlocked(lock);
    goes_on = proof.start(authentication.repository, authentication.deadline);
  }
  char message[1024];  // the longest one has 57 bytes and a challenge of 512
  while (goes_on) {
    const uint32_t status = receive_message(lock, handle, message, sizeof message, proof.deadline());
    const Unlocked unlocked(lock);
    if (status == CLSC_DONE) {
      goes_on = proof.take({message, reinterpret_cast<clscmsghdr*>(message)->length});
    } else {
      proof.end(code_of(status));
      goes_on = false;
    }
  }
  if (authentication.user) put(authentication.user, authentication.user_size, proof.user());
  return proof.status();
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
} catch (const std::system_error&) {  // the accounts cannot be read
  return CLSC_FAILED;
}

}  // namespace qvx
