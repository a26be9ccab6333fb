// c++ -std=c++20 cluster_daemon.cpp -lqvxruvogen11 -o cluster_daemon
//
// A small synchronization-services daemon for one node: groups with their members' data, and locks
// (qvx/clssgs.h, qvx/clssls.h). Programs of the same account find it when QVX_VOREL_BASEPORT is the same for
// both. It serves until it is killed.

#include <algorithm>
#include <concepts>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qvx/clssgs.h"
#include "qvx/clsu.h"
#include "qvx/zelk.h"

namespace {

/// Numbers of messages. A reply has that of its request, but for the introduction's.
enum Type : uint16_t {
  group_event = 1,
  lock_event = 2,
  introduction = 3,
  list_members = 5,
  join = 6,
  leave = 7,
  read_private = 10,
  read_public = 11,
  introduced = 15,
  write_data = 20,
  name = 30
};

enum Status : uint32_t { done = 0, not_found = uint32_t(-7), taken = uint32_t(-10), full = uint32_t(-15) };

constexpr uint32_t kMostMembers = 512;
constexpr char kCluster[] = "example";

/// A message, by offsets from its start. Reading beyond its end throws std::out_of_range.
class Message {
 public:
  Message(const void* bytes, size_t size)
      : bytes_(static_cast<const char*>(bytes), static_cast<const char*>(bytes) + size) {}
  Message(Type type, uint32_t status, size_t size) : bytes_(size) {
    put(0, uint32_t(size)).put(4, uint16_t(type)).put(8, uint16_t(0x020b)).put(52, status);  // version 11.2
  }

  template <class Number>
  Number get(size_t at) const {
    Number number;
    std::memcpy(&number, bytes(at, sizeof number).data(), sizeof number);
    return number;
  }
  std::string_view bytes(size_t at, size_t size) const {
    if (at + size > bytes_.size()) throw std::out_of_range("message");
    return {bytes_.data() + at, size};
  }
  std::string text(size_t at, size_t size) const {
    const std::string_view field = bytes(at, size);
    return std::string(field.substr(0, field.find('\0')));
  }

  template <std::integral Number>
  Message& put(size_t at, Number number) {
    return put(at, std::string_view(reinterpret_cast<const char*>(&number), sizeof number));
  }
  Message& put(size_t at, std::string_view part) {
    part.copy(bytes_.data() + at, part.size());
    return *this;
  }

  const std::vector<char>& all() const { return bytes_; }

 private:
  std::vector<char> bytes_;
};

struct Group;

/// A connection to a process, which all its endpoints share.
struct Connection {
  std::set<uint64_t> endpoints;
  size_t waiting = 0;  ///< bytes that the process has not taken yet
  bool is_over = false;
};

/// One of those endpoints. Each group and each lock of a process has its own.
struct Client {
  std::shared_ptr<Connection> connection;
  std::deque<std::vector<char>> unsent = {};  ///< each stays where it is until its end is reported
  bool is_last = false;                       ///< no more is said to it
  Group* group = nullptr;                     ///< in which it is, and its number there
  uint32_t number = 0;
};
std::map<uint64_t, Client> clients;

std::vector<std::shared_ptr<Connection>> ending;

/// A process's first endpoint comes from the listener, and all others from that one.
void let_connect(uint64_t endpoint, uint64_t from) {
  const auto first = clients.find(from);
  auto connection = first == clients.end() ? std::make_shared<Connection>() : first->second.connection;
  connection->endpoints.insert(endpoint);
  clients.insert({endpoint, {std::move(connection)}});
}

/// Nobody waits for a process that doesn't read. One that leaves too much loses its connection, and so hears
/// that it has missed something. There is room for what all members of a group are told when they are one
/// process, and come and go together.
void send(uint64_t endpoint, const Message& message) {
  constexpr size_t kMostWaiting = 64 << 20;
  Client& client = clients.at(endpoint);
  Connection& connection = *client.connection;
  if (connection.is_over) return;
  connection.waiting += message.all().size();
  if (connection.waiting > kMostWaiting) {
    connection.is_over = true;
    return ending.push_back(client.connection);
  }
  std::vector<char>& bytes = client.unsent.emplace_back(message.all());
  zelkSendF(ZELK_HERE, endpoint, 0, bytes.data(), uint32_t(bytes.size()), nullptr, 0);
}

void hang_up(uint64_t endpoint) {
  zelkDestroyF(ZELK_HERE, endpoint, 0);
  const auto client = clients.extract(endpoint);
  Connection& connection = *client.mapped().connection;
  connection.endpoints.erase(endpoint);
  for (const std::vector<char>& bytes : client.mapped().unsent) connection.waiting -= bytes.size();
}

/// The client closes his end without a word.
void hang_up_when_sent(uint64_t endpoint) { clients.at(endpoint).is_last = true; }

void note_sent(uint64_t endpoint) {
  Client& client = clients.at(endpoint);
  client.connection->waiting -= client.unsent.front().size();
  client.unsent.pop_front();
  if (client.is_last && client.unsent.empty()) hang_up(endpoint);
}

struct Member {
  uint64_t client;
  bool is_exclusive, has_lock;
  std::string private_data, public_data;
};

/// A group or a lock: those who wait for a lock are members too. It ends with its last member.
struct Group {
  const bool is_lock;
  const std::string name;
  const uint32_t id = ++made;  ///< tells it from earlier ones of its name
  uint32_t incarnation = 0;
  std::map<uint32_t, Member> members = {};  ///< by number
  std::vector<uint32_t> order = {};         ///< as they came

  std::string map() const {
    std::string bits(kMostMembers / 8, '\0');
    for (const auto& [number, member] : members) bits[number / 8] |= char(1 << number % 8);
    return bits;
  }
  uint32_t count() const { return uint32_t(members.size()); }
  uint32_t master() const { return order.front(); }

  inline static uint32_t made = 0;
};

std::map<std::string, Group> groups, locks;

void forget_if_empty(const Group& group) {
  if (!group.members.empty()) return;
  auto& all = group.is_lock ? locks : groups;
  all.erase(all.find(group.name));
}

void tell_others(const Group& group, uint32_t number) {
  Message event(group_event, 0, 80 + kMostMembers / 8);
  event.put(56, uint32_t(CLSSGS_MEMBERS_CHANGED)).put(68, group.incarnation).put(72, group.count());
  event.put(76, group.master()).put(80, group.map());
  for (const auto& [other, member] : group.members) {
    if (other != number) send(member.client, event);
  }
}

/// Gives the lock to those whose turn it is: one alone, or all at the front who share it.
void grant(Group& lock) {
  for (const uint32_t number : lock.order) {
    Member& member = lock.members[number];
    if (member.is_exclusive && number != lock.master()) return;
    if (!std::exchange(member.has_lock, true))
      send(member.client, Message(lock_event, 0, 60).put(56, uint32_t(1)));
    if (member.is_exclusive) return;
  }
}

/// Whether a newcomer would have the lock at once.
bool is_free(const Group& lock, bool is_exclusive) {
  return std::ranges::all_of(lock.members,
                             [&](const auto& entry) { return !is_exclusive && !entry.second.is_exclusive; });
}

void let_in(uint64_t client, const Message& request) {
  const auto answer_with = [&](Status status) { send(client, Message(join, status, 56)); };
  if (clients.at(client).group) return answer_with(taken);  // he would leave only once

  constexpr uint32_t kLock = 3, kExclusive = 2, kTry = 16;
  const auto kind = request.get<uint32_t>(56), flags = request.get<uint32_t>(60);
  auto number = request.get<uint32_t>(64);
  const size_t private_size = request.get<uint16_t>(324), public_size = request.get<uint16_t>(326);
  const Member member{client, bool(flags & kExclusive), false, std::string(request.bytes(348, private_size)),
                      std::string(request.bytes(348 + private_size, public_size))};
  const std::string group_name = request.text(68, 256);
  Group& group = (kind == kLock ? locks : groups)
                     .try_emplace(group_name, Group{.is_lock = kind == kLock, .name = group_name})
                     .first->second;
  const auto refuse = [&](Status status) {
    answer_with(status);
    hang_up_when_sent(client);
    forget_if_empty(group);
  };

  if (group.is_lock && flags & kTry && !is_free(group, member.is_exclusive)) return refuse(taken);
  if (number == CLSSGS_ANY_MEMBER) {
    for (number = 0; group.members.contains(number);) ++number;
  }
  if (number >= kMostMembers) return refuse(full);
  if (!group.members.emplace(number, member).second) return refuse(taken);
  clients.at(client).group = &group;
  clients.at(client).number = number;
  group.order.push_back(number);
  ++group.incarnation;

  Message reply(join, done, 540);
  reply.put(56, kind).put(60, number).put(64, group.incarnation).put(68, group.count());
  reply.put(72, group.master()).put(340, group.id).put(348, group.map());
  send(client, reply);
  group.is_lock ? grant(group) : tell_others(group, number);
}

void let_go(uint64_t client) {
  const uint32_t number = clients.at(client).number;
  Group* const group = std::exchange(clients.at(client).group, nullptr);
  if (!group) return;
  group->members.erase(number);
  std::erase(group->order, number);
  ++group->incarnation;
  if (group->members.empty()) return forget_if_empty(*group);
  group->is_lock ? grant(*group) : tell_others(*group, number);
}

/// Ends all that a process has here.
void cut(const Connection& connection) {
  while (!connection.endpoints.empty()) {
    const uint64_t endpoint = *connection.endpoints.begin();
    let_go(endpoint);
    hang_up(endpoint);
  }
}

void send_data(uint64_t client, Type type, const Group* group, uint32_t number, std::string Member::*data) {
  constexpr uint16_t kDataAt = 68;
  if (!group || !group->members.contains(number)) return send(client, Message(type, not_found, 68));
  const std::string& found = group->members.at(number).*data;
  Message reply(type, done, kDataAt + found.size());
  send(client, reply.put(56, kDataAt).put(64, uint32_t(found.size())).put(kDataAt, found));
}

const Group* group_of(const std::string& name) {
  const auto found = groups.find(name);
  return found == groups.end() ? nullptr : &found->second;
}

void answer(uint64_t client, const Message& request) {
  if (clients.at(client).is_last) return;  // he has left
  const auto type = request.get<Type>(4);
  switch (type) {
    case introduction:
      return send(client, Message(introduced, done, 80).put(60, uint32_t(1)).put(72, uint32_t(1)));
    case name:
      return send(client, Message(type, done, 80 + sizeof kCluster)
                              .put(74, uint16_t(80))
                              .put(76, uint16_t(sizeof kCluster))
                              .put(80, std::string_view(kCluster, sizeof kCluster)));
    case join:
      return let_in(client, request);
    case leave:
      let_go(client);
      send(client, Message(type, done, 56));
      return hang_up_when_sent(client);
    case list_members: {
      constexpr uint16_t kMapAt = 84, kNameAt = kMapAt + kMostMembers / 8;
      const std::string group_name = request.text(88, request.get<uint16_t>(78));
      const Group* const group = group_of(group_name);
      if (!group) return send(client, Message(type, not_found, 56));
      Message reply(type, done, kNameAt + group_name.size() + 1);
      reply.put(56, group->incarnation).put(60, group->count()).put(64, group->master());
      reply.put(76, kNameAt).put(78, uint16_t(group_name.size() + 1)).put(80, kMapAt);
      return send(client, reply.put(kMapAt, group->map()).put(kNameAt, group_name));
    }
    case read_private:
      return send_data(client, type, clients.at(client).group, request.get<uint32_t>(68),
                       &Member::private_data);
    case read_public: {
      const std::string group_name = request.text(76, request.get<uint16_t>(74));
      return send_data(client, type, group_of(group_name), request.get<uint32_t>(68), &Member::public_data);
    }
    case write_data: {
      Group* const group = clients.at(client).group;
      if (!group) return send(client, Message(type, not_found, 56));
      Member& member = group->members.at(clients.at(client).number);
      const bool is_private = request.get<uint32_t>(56) == 1;
      (is_private ? member.private_data : member.public_data) = request.bytes(80, request.get<uint16_t>(64));
      return send(client, Message(type, done, 56));
    }
    default:
      return send(client, Message(type, uint32_t(-3), 80));  // not supported
  }
}

void check(uint32_t result, const char* what) {
  if (result == zelkretSuccess) return;
  std::fprintf(stderr, "cluster_daemon: %s: %s\n", what, zelkretTranslate(result));
  std::exit(1);
}

}  // namespace

int main() {
  uint64_t context = 0, listener = 0, all = 0;
  const std::string address =
      "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + std::to_string(clsutcpbase() + 100) + "))";
  check(zelkInitializeF(ZELK_HERE, nullptr, 0), "start");
  check(zelkContextF(ZELK_HERE, &context, 0), "context");
  check(zelkEndpointF(ZELK_HERE, context, &listener, address.c_str(), ZELK_SHARED | ZELK_AUTHENTICATED),
        address.c_str());
  check(zelkListenF(ZELK_HERE, listener, 0), address.c_str());
  check(zelkContainerF(ZELK_HERE, context, &all, 0), "container");
  check(zelkAssociateF(ZELK_HERE, all, listener, 0), "container");

  std::puts("ready");
  std::fflush(stdout);
  for (;;) {
    zelkreqinfo event = {};
    uint32_t count = 0;
    check(zelkWaitF(ZELK_HERE, all, &event, 1, &count, ZELK_INFINITE, 0), "wait");
    if (event.type == zelkreqtypeAccept && event.ret == zelkretSuccess) {
      let_connect(event.endpA, event.endp);
      check(zelkAssociateF(ZELK_HERE, all, event.endpA, 0), "accept");
    } else if (event.type == zelkreqtypeRecv && event.ret == zelkretSuccess) {
      try {
        answer(event.endp, Message(event.buf, event.olen));
      } catch (const std::out_of_range&) {
        std::fputs("cluster_daemon: a message that makes no sense\n", stderr);
      }
      zelkReleaseBufferF(ZELK_HERE, event.buf, 0);
    } else if (event.type == zelkreqtypeSend && event.ret == zelkretSuccess) {
      note_sent(event.endp);
    } else if (event.endp != listener && event.ret != zelkretSuccess) {
      let_go(event.endp);
      hang_up(event.endp);
    }
    while (!ending.empty()) {
      const auto connection = std::move(ending.back());
      ending.pop_back();
      cut(*connection);  // others may follow it
    }
  }
}
