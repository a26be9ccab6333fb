/*
 * Turns what the daemon reports about other nodes into calls on the connections and their nodes,
 * and tells the driver when to run next. Where a step depends on time, the caller passes in the
 * moment. After a stop, is_quiet and farewell_ends together decide how long the driver still waits
 * for the peers.
 */
#include "zelk/ha/core.h"

#include <algorithm>

#include "platform/text.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {

void HaCore::tick(Millis now) {
  // Limits come first, so whatever an expiry leaves for the nodes is there when work runs in the
  // same tick.
  connections_.expire(now);
  connections_.nodes().work(now);
}

Millis HaCore::due() const { return std::min(connections_.due(), connections_.nodes().due()); }

void HaCore::add_remote(const std::string& host, const std::string& name, const Interface& what, Millis now) {
  if (home_.is_self(host, name)) {
    ZELK_TRACE(home_.work, kFieldHa, 2, "skipping remote update for local node hctx %s",
               home_.outside.text().c_str());
    return;
  }
  connections_.nodes().reach(host, name, now)->add_interface(what);
}

void HaCore::remove_remote(const std::string& host, const std::string& name, const Interface& what) {
  // Looks up with find, so an unknown node is ignored; add_remote goes through reach instead,
  // whose result it uses unchecked.
  if (const auto peer = connections_.nodes().find(host, name)) peer->remove_interface(what);
}

void HaCore::monitor(const std::string& host, const std::string& name, Millis now) {
  const auto known = connections_.nodes().find(host, name);
  if (known && (known->is_monitored || home_.is_bootstrap))
    ZELK_TRACE(home_.work, kFieldHaDaemon, 4, "already monitoring for req %p, haName '%s', hctx %s", nullptr,
               name.c_str(), home_.outside.text().c_str());
  connections_.nodes().reach(host, name, now);
}

void HaCore::invalidate(const std::string& host, const std::string& name, Millis now) {
  const auto peer = connections_.nodes().find(host, name);
  if (peer) {
    connections_.nodes().end(peer, now);
    ZELK_TRACE(home_.work, kFieldHa, 0, "completed ha name invalidate for node %s", peer->text().c_str());
  } else {
    ZELK_TRACE(home_.work, kFieldHa, 0,
               "dropping invalidate, couldn't find matching host '%s', haName '%s', hctx %s", host.c_str(),
               name.c_str(), home_.outside.text().c_str());
  }
}

bool HaCore::is_quiet() const {
  // An established peer must have nothing outgoing at all; for another one it is enough that
  // nothing is waiting. Without peers the answer is true.
  return std::ranges::all_of(connections_.nodes().all(), [](const auto& peer) {
    return peer->is_established ? peer->outgoing.is_empty() : peer->outgoing.waiting() == 0;
  });
}

/// Peers get a second, and another one whenever they have taken something. But strangers could go on for
/// ever.
Millis HaCore::farewell_ends(Millis stopped) const {
  constexpr Millis kPatience = 1000;
  const Millis last_sign = std::max(stopped, connections_.nodes().message_acknowledged);
  // With stopped = 5000 and timers.send = 30000, an acknowledgement at 7000 gives 7000 + 1000 =
  // 8000. One at 40000 is capped at 35000, which gives 36000.
  return std::min(last_sign, stopped + home_.timers.send) + kPatience;
}

std::string HaCore::text() const {
  std::string text = format("%u endpoints", unsigned(connections_.size()));
  for (const auto& peer : connections_.nodes().all()) text += "\n" + peer->text();
  return text;
}

}  // namespace qvx::zelk::ha
