#pragma once

#include <unordered_map>
#include <unordered_set>

#include "platform/fork.h"
#include "platform/random.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/backlog.h"
#include "zelk/modules/clsc.h"

// Many logical endpoints on one connection. Each message has a header that says to which of them it belongs.
//
// A logical endpoint has this module alone. What stands below it in other stacks (authentication, framing,
// transport) belongs to the shared endpoint, which works for all of them and reports to `zelkmodMuxCallback`.
// Locks are taken in the order logical, shared: the callback takes no logical endpoint's lock, it entrusts
// them what came for them.

namespace qvx::zelk {

/// Both sides give this id to the endpoint for which a connection was made, also when others knew of it
/// before.
constexpr uint16_t kFirstMuxId = 1;

/// A logical endpoint, as the shared one knows it.
struct zelkmodMuxMember {
  std::shared_ptr<Endpoint> endpoint;
  Module* module = nullptr;
  std::list<Action> ending{};  ///< for those in `open`: the end of the connection, prepared beforehand
};

/// What the logical endpoints of one connection share. Guarded by the shared endpoint's lock.
class zelkmodMuxConn {
 public:
  zelkmodMuxConn(std::shared_ptr<Endpoint> shared, bool is_accepted);
  zelkmodMuxConn(const zelkmodMuxConn&) = delete;
  ~zelkmodMuxConn();

  /// The living record with that identity; null when there is none.
  static std::shared_ptr<zelkmodMuxConn> find(uint64_t identity);
  uint64_t identity() const { return shared->id; }

  /// An id that no endpoint has; refused when all are taken.
  uint16_t new_id(const Work& work);

  /// Whether the next end of an endpoint only gives up a forked process's copy of it: its parent may go on
  /// using the connection. With the last one the peer learns the end from the socket, if that is one.
  bool ends_as_copy() const;

  /// Notes an id that the peer has chosen.
  void take_id(uint16_t id);

  const std::shared_ptr<Endpoint> shared;
  const std::shared_ptr<Backlog> backlog;
  const bool is_accepted;
  const uint32_t process = fork_depth();                ///< that made it
  std::unordered_map<uint16_t, zelkmodMuxMember> open;  ///< who gets messages
  std::unordered_set<uint16_t> taken;                   ///< ids of endpoints that exist
  std::unordered_set<uint16_t> used;                    ///< ids that this side ever gave out
  zelkmodMuxMember acceptor;                            ///< who offers new ones
  std::list<Asker> joining;                             ///< endpoints that wait until it is connected
  std::shared_ptr<Endpoint> model;    ///< what they are made after: an endpoint that nobody else knows
  uint32_t attached = 0, active = 0;  ///< none active: disconnect `shared`; none attached: retire it
  uint16_t last_id = kFirstMuxId;     ///< without the bit that tells the two sides apart
};
using zelkmodMuxConnPointer = std::shared_ptr<zelkmodMuxConn>;

/// What the module keeps of a logical endpoint.
struct zelkmodMuxEndp final : ModuleData {
  zelkmodMuxConnPointer connection;
  std::optional<uint16_t> id;
  uint32_t sequence = 1, uid = random_number<uint32_t>();  ///< change only with the shared endpoint's lock
  std::atomic<uint32_t> peer_sequence{0}, peer_uid{0};     ///< dumps of other endpoints show them, too
  bool is_secondary = false;                               ///< it joined by share name
  bool is_primary = false;                                 ///< the connection was made for it
  bool is_active = false;  ///< counted among those that keep the connection up
  bool is_disconnected = false;
};

/// What the module keeps of an address.
struct zelkmodMuxAddr final : ModuleData {
  uint64_t connection = 0;             ///< identity of the record that a share name names
  std::shared_ptr<Address> transport;  ///< what the name means to the shared endpoint
  ClscId id;                           ///< of the logical endpoint whose address it is
};

/// Whether messages have clsc headers, which the module completes, in place of its own.
inline bool keeps_clsc_headers(const Endpoint& shared) { return shared.is(Endpoint::kClscCompatible); }

// Records (mux_connection.cpp)

// All but the last two are called with the shared endpoint's lock held.

/// Makes the endpoint one of the connection's, which lasts as long as any of them. But one that is to join it
/// later keeps no port open.
void zelkmodMuxConnAttach(Work& work, Module& module, const zelkmodMuxConnPointer& connection);

/// From now on it gets the messages with that id: the peer's choice, or 0 for a new one of ours.
void zelkmodMuxOpen(Work& work, Module& module, uint16_t id);

/// The endpoint gets no more messages. Without any other one the connection ends.
void zelkmodMuxConnDisconnectEndp(Work& work, Module& module);

/// Tells the peer that this side has no endpoint with that id any more. Peers of the message layer aren't
/// told: their only message for that ends the whole connection.
void zelkmodMuxTellEnd(Work& work, Endpoint& shared, uint16_t id, uint32_t sequence, uint32_t uid);

/// Has the shared endpoint report to the record.
void zelkmodMuxWatch(const zelkmodMuxConnPointer& connection);

/// Undoes the attachment, when there is one. The last endpoint takes the shared one along.
void zelkmodMuxConnDetach(Work& work, Module& module);

/// What stands before each message. A disconnect has no payload.
std::string zelkmodMuxHeader(uint32_t payload, uint32_t sequence, uint16_t id, uint32_t uid,
                             bool is_disconnect);

// Names (mux_names.cpp)
std::string zelkmodMuxConnToString(uint64_t identity);
uint64_t zelkmodMuxConnFromString(const Work& work, const char* name);
void zelkmodMuxResolve(Work& work, Module& module, const char* name, uint32_t flags);
void zelkmodMuxSplitName(Work& work, Module& module, const char* rest, const char* type, NameParts& parts);
void zelkmodMuxJoinNameAddress(Work& work, Module& module, std::string& name, const char* type,
                               const char* host, const char* port, size_t room);
std::span<const Attribute> mux_endpoint_attributes();
std::span<const Attribute> mux_address_attributes();

/// Takes over by which numbers the two sides of a clsc connection know each other.
void zelkmodMuxUpdateUID(Work& work, Module& module);

/// A logical endpoint's addresses are copies of the shared one's, with its own numbers.
void zelkmodMuxUpdateAddress(Work& work, Module& module);

}  // namespace qvx::zelk
