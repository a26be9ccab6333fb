/*
 * Exercises connections that carry several handles at once: how a server gets each one through
 * clscanswer, what proof it may ask for, and what becomes of the others when one is given up.
 * Clients are either LayerUser objects, which go through the library, or streams onto which a test
 * writes frames by hand, so that it can choose handle numbers and flags. Typically a first handle
 * is opened and answered, then further ones are opened and answered through the same listener. The
 * second fixture closes the listener instead, while a connection that it answered is being
 * authenticated or has just been. Both run once with each of the mode values 1 and 2.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "msg/handwriting_peer.h"
#include "msg/listener.h"
#include "msg/message_layer.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "support/child.h"
#include "support/waiter.h"

namespace qvx {
namespace {

// Message types that serve as labels: what type_of_next returns shows whose message has arrived on
// a handle.
constexpr uint16_t kNewConnection = 41, kFurtherHandle = 42;

// Counts on one send taking everything, which suits the short frames here. A partial send fails
// the test and is not continued.
void say(Stream& peer, const std::string& bytes) {
  EXPECT_EQ(peer.send(bytes.data(), bytes.size()).bytes, bytes.size());
}

/// A peer that writes its messages by hand and waits for none.
Stream introduce_to(const std::string& address) {
  Stream peer = connect_to(address);
  // The handle number is left at its default of 1, so handles that a test adds by hand start at 2.
  say(peer, frame(48, kConnectMessage, kFirstOfHandle));
  return peer;
}

// The flag together with the number is what opens a handle. Without the flag the same bytes are a
// plain message on it.
std::string first_of_handle(uint16_t number) { return frame(60, kFurtherHandle, kFirstOfHandle, number); }

// Takes the message off the handle, so a second call looks at the one that follows.
uint16_t type_of_next(clsccon* connection) {
  std::string bytes;
  EXPECT_EQ(receive(connection, bytes), 0u);
  return reinterpret_cast<const clscmsghdr*>(bytes.data())->type;
}

// Each test has a server of its own, in the mode of the parameter, that listens before the test
// body starts.
class FurtherHandles : public testing::TestWithParam<uint32_t> {
 protected:
  /// What a server gets that wants to know who opens the next handle.
  uint32_t answer_with_proof(clsccon*& connection, clscauthfn authorise = nullptr) {
    // Blocks until a handle is there to be answered. The name of its opener goes to user_, and
    // authorise decides on it: 1 lets the opener in, while 0 makes the call return
    // CLSC_NOT_AUTHORISED.
    return clscanswer(listener_, nullptr, &connection, "/auth", authorise, user_, sizeof user_, 20,
                      CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE);
  }

  LayerUser server_{GetParam()};
  std::string address_;
  // Must stay declared after server_ and address_: its initialiser uses both, and members are
  // initialised in the order of their declaration.
  clsccon* const listener_ = server_.listen("IPC", address_);
  char user_[161] = "";
};

// The account called nobody proves itself on its first handle, then daemon does so on a connection
// of its own. Only after that does nobody open further handles, so a server that merely remembered
// the latest proof would report daemon for them.
TEST_P(FurtherHandles, HaveTheAccountOfTheirConnection) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become other accounts";
  Child nobody(
      [&] {
        const LayerUser user(1);
        clsccon *const connection = user.connect(address_, CLSC_CON_AUTHENTICATE), *further = nullptr;
        std::string bytes;
        // Holds the child back until the server has dealt with daemon and sends on the first
        // handle. The exit codes 1, 2 and 3 tell which step failed.
        if (receive(connection, bytes) != 0) return 1;
        // Two handles, because the server lets the first in and refuses the second.
        for (int i = 0; i < 2; ++i) {
          if (clscconnectshr(connection, nullptr, &further, 0) != 0 || send(further, message(60)) != 0)
            return 2;
        }
        return receive(connection, bytes) == CLSC_DISCONNECTED ? 0 : 3;
      },
      "nobody");
  clsccon *first, *second, *further;
  ASSERT_EQ(answer_with_proof(first), 0u);
  Child daemon([&] { return LayerUser(1).connect(address_, CLSC_CON_AUTHENTICATE) ? 0 : 1; }, "daemon");
  ASSERT_EQ(answer_with_proof(second), 0u);
  EXPECT_STREQ(user_, "daemon");
  EXPECT_EQ(daemon.wait(), 0);

  // Releases the child, which opens its further handles only after this message.
  EXPECT_EQ(send(first, message(60)), 0u);
  const auto is_nobody = [](void*, const char* user) { return int(std::string(user) == "nobody"); };
  EXPECT_EQ(answer_with_proof(further, is_nobody), 0u);
  EXPECT_STREQ(user_, "nobody");
  // The account is the same as before, so the refusal is the callback's alone, and no handle is
  // given out with it.
  EXPECT_EQ(answer_with_proof(further, [](void*, const char*) { return 0; }), CLSC_NOT_AUTHORISED);
  EXPECT_EQ(further, nullptr);
  // The child sits in its last receive until it hears CLSC_DISCONNECTED, so the server has to end
  // before the wait for the child. In the other order each would wait for the other.
  clscdisc(listener_);
  server_.end_block();
  EXPECT_EQ(nobody.wait(), 0);
}

// The first handle is answered without asking for a proof, so there is no account that a further
// one could take over. The callback would accept anybody, yet the answer is CLSC_NOT_AUTHORISED.
TEST_P(FurtherHandles, OfAConnectionWithoutProofAreRefusedToWhoAsksForOne) {
  Stream peer = introduce_to(address_);
  LayerUser::answer(listener_);
  say(peer, first_of_handle(2));
  clsccon* further;
  EXPECT_EQ(answer_with_proof(further, [](void*, const char*) { return 1; }), CLSC_NOT_AUTHORISED);
}

TEST_P(FurtherHandles, AreHandedOutOnceAlsoWhenTheFirstIsOpenedAnew) {
  Stream peer = introduce_to(address_);
  clsccon* const first = LayerUser::answer(listener_);
  say(peer, first_of_handle(2));
  clsccon* const second = LayerUser::answer(listener_);
  // The connection outlives its first handle because the second is still there, which lets the
  // peer open number 1 again on the same stream.
  EXPECT_EQ(clscdisc(first), 0u);
  say(peer, first_of_handle(1));
  clsccon* again = LayerUser::answer(listener_);
  EXPECT_NE(again, second);
  // Without CLSC_ANSWER_BLOCK the call returns at once. CLSC_NOT_READY shows that three openings
  // made three handles and left none to be handed out twice.
  EXPECT_EQ(clscanswer(listener_, nullptr, &again, nullptr, nullptr, nullptr, 0, 0, 0), CLSC_NOT_READY);
}

/// A server may ask for a proof at event 1 only: who has a connection has proved his account.
TEST_P(FurtherHandles, AreNotTakenForNewConnections) {
  // Reaches the callback through clscsetpctx, as its last argument.
  struct Taken {
    uint32_t wanted_event;
    std::vector<clsccon*> handles;
  };
  const auto take = [](clsccon* listener, uint32_t event, clscugblm*, void* pointer) {
    Taken& taken = *static_cast<Taken*>(pointer);
    if (event != taken.wanted_event) return;
    clsccon* connection = nullptr;
    // Goes on until nothing more is handed out for this event. If the other kind of handle were
    // offered here too, it would be collected as well and the count of one below would fail.
    while (clscanswer(listener, pointer, &connection, nullptr, nullptr, nullptr, 0, 0, 0) == CLSC_DONE)
      taken.handles.push_back(connection);
  };
  // Both orders of arrival are tried with both events, four rounds in all, since an answer that
  // merely took the oldest arrival would pass in two of them.
  for (const bool further_comes_first : {true, false}) {
    for (const uint32_t event : {CLSC_EVENT_CONNECTION, CLSC_EVENT_SHARED}) {
      SCOPED_TRACE(event);
      Taken taken{event, {}};
      Stream known = introduce_to(address_);
      clscsetpctx(listener_, &taken);
      clsccon* const answered = LayerUser::answer(listener_);
      // Set on the listener and on the answered handle alike, so that take finds its record
      // whichever of them an event is told for.
      clscsetpctx(answered, &taken);
      // Declared outside the lambda, as its stream would otherwise close on return, before the new
      // connection is answered.
      Stream stranger;
      const auto come = [&](bool is_further) {
        if (is_further) {
          say(known, first_of_handle(2));
        } else {
          stranger = introduce_to(address_);
          say(stranger, frame(60, kNewConnection, 0));
        }
        // Until it waits, or a threaded server might take them in another order.
        const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
        EXPECT_EQ(clscselect(server_.block(), ignore, 20'000, 0, 0), 0u);
      };
      come(further_comes_first);
      come(!further_comes_first);
      const Deadline limit = Deadline::after(std::chrono::seconds(20));
      // A select may return without the wanted event, so it's repeated until take has a handle or
      // the time is up.
      while (taken.handles.empty() && !limit.passed())
        clscselect(server_.block(), take, 1000, 0, CLSC_SELECT_ONE);
      ASSERT_EQ(taken.handles.size(), 1u);
      EXPECT_EQ(type_of_next(taken.handles[0]),
                event == CLSC_EVENT_CONNECTION ? kNewConnection : kFurtherHandle);
      // The arrival that take left alone must still be there for an ordinary answer. Then all
      // three handles are given up, so that the next round finds none of them at the listener.
      clsccon* const other = LayerUser::answer(listener_);
      for (clsccon* const handle : {answered, taken.handles[0], other}) clscdisc(handle);
    }
  }
}

/// Both sides number their handles, and neither waits for the other.
TEST_P(FurtherHandles, OfBothSidesAreToldApart) {
  const LayerUser user(GetParam());
  clsccon *client, *servers, *clients;
  // Connecting needs the server's answer, so it runs beside it. The join comes before client is
  // used, as the thread sets it.
  std::jthread connects([&] { client = user.connect(address_); });
  clsccon* const server = LayerUser::answer(listener_);
  connects.join();
  ASSERT_EQ(clscconnectshr(server, nullptr, &servers, 0), 0u);
  ASSERT_EQ(clscconnectshr(client, nullptr, &clients, 0), 0u);
  // The two sides send different types, so a mix-up of their handles would show: the server has to
  // get 42 from the handle it answers, not the 41 it sent itself.
  EXPECT_EQ(send(servers, message(60, kNewConnection)), 0u);
  EXPECT_EQ(send(clients, message(60, kFurtherHandle)), 0u);
  clsccon* const answered = LayerUser::answer(listener_);
  EXPECT_EQ(type_of_next(answered), kFurtherHandle);
  EXPECT_EQ(send(answered, message(60, kFurtherHandle)), 0u);
  EXPECT_EQ(type_of_next(clients), kFurtherHandle);
  char bytes[60];
  EXPECT_EQ(clscreceive(servers, bytes, sizeof bytes, 50, 0, 0), CLSC_TIMEOUT) << "a client drops it";
}

/// As after the 65,535th handle that a client opened. Its server may not have given up the old one, and
/// doesn't have more of them then.
TEST_P(FurtherHandles, KeepTheirNumberAsLongAsTheServerHasThem) {
  // The first handle and number 2 use up this limit, so no third can be had until one of them is
  // given up.
  listener_of(listener_)->terms.most_handles = 2;
  Stream peer = introduce_to(address_);
  clsccon* const first = LayerUser::answer(listener_);
  say(peer, first_of_handle(2));
  clsccon* const old = LayerUser::answer(listener_);
  say(peer, first_of_handle(2));
  // Number 2 was opened twice while the server still had it. The second opening is delivered as
  // one more message on the old handle, hence two messages here.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(type_of_next(old), kFurtherHandle);
  EXPECT_EQ(clscdisc(old), 0u);
  say(peer, first_of_handle(2));
  // Now that the old handle is given up, the same number opens a new one.
  EXPECT_EQ(type_of_next(LayerUser::answer(listener_)), kFurtherHandle);
  EXPECT_EQ(send(first, message(60)), 0u);
}

/// While a long message goes out on one of several handles, this is given up by its sender or another thread.
TEST_P(FurtherHandles, AreNoneTheWorseForOneThatIsGivenUpWhileItSends) {
  constexpr uint32_t kLong = 2'000'000;
  for (const uint32_t flags : {0u, CLSC_CON_ASYNC_SEND}) {
    for (const bool only_quiesces : {false, true}) {
      SCOPED_TRACE(flags);
      const LayerUser user(GetParam());
      clsccon *connection, *further;
      std::jthread connects([&] { connection = user.connect(address_, flags); });
      clsccon* const answered = LayerUser::answer(listener_);
      connects.join();
      ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
      const auto give_up = [&] {
        EXPECT_EQ(only_quiesces ? clscconquiesce(further, 1) : clscdisc(further), 0u);
      };
      EXPECT_EQ(clscmute(answered, 1), 0u);  // or it might all be out too soon
      std::string bytes = message(kLong, kFurtherHandle), last = message(60, kNewConnection);
      clscsendrqh* request = nullptr;
      if (flags == 0) {
        // The muted reader keeps this send from finishing, and it returns CLSC_NOT_ACTIVE when its
        // handle is given up from outside.
        std::optional<Waiter> sending([&] { EXPECT_EQ(send(further, bytes), CLSC_NOT_ACTIVE); });
        give_up();
      } else {
        EXPECT_EQ(clscsendx(further, bytes.data(), kLong, &request, 0, 0), 0u);
        give_up();
      }
      // The comparison with a fresh message below would fail if what is still to go out were read
      // from this buffer.
      std::fill(bytes.begin(), bytes.end(), '\0');  // it's the caller's again
      // Runs on a thread of its own, since this send has to get past the unfinished long message,
      // which moves on only when the main thread ends the mute and receives.
      std::jthread goes_on([&] {
        if (flags == 0) {
          EXPECT_EQ(clscsend(connection, last.data(), 60), 0u);
        } else {
          EXPECT_EQ(clscsendx(connection, last.data(), 60, &request, 0, 0), 0u);
          const auto ignore = [](clsccon*, uint32_t, clscugblm*, void*) {};
          // Collects finished requests until the one for the last message turns up. The selects in
          // between let the sending go on.
          for (clscsendrqh* sent = nullptr; sent != request; clscsendcompl(connection, &sent, 0))
            clscselect(user.block(), ignore, 10, 0, 0);
        }
      });
      EXPECT_EQ(clscmute(answered, 0), 0u);
      std::string received;
      EXPECT_EQ(receive(LayerUser::answer(listener_), received, kLong), 0u);
      // Compares from byte 48 on, after the header, because the two messages were made with
      // different types.
      EXPECT_EQ(received.substr(48), message(kLong).substr(48));
      EXPECT_EQ(type_of_next(answered), kNewConnection);
    }
  }
}

// The connection must last as long as one handle is left, even if the server has yet to hear of
// that handle.
TEST_P(FurtherHandles, GoOnWhenTheFirstIsGivenUpBeforeTheySend) {
  const LayerUser user(GetParam());
  clsccon *connection, *further, *silent;
  std::jthread connects([&] { connection = user.connect(address_); });
  clsccon* const first = LayerUser::answer(listener_);
  connects.join();
  ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
  ASSERT_EQ(clscconnectshr(connection, nullptr, &silent, 0), 0u);
  EXPECT_EQ(clscdisc(connection), 0u);
  std::string bytes(100, '\0');
  // CLSC_TIMEOUT rather than CLSC_DISCONNECTED: the server isn't told that the client gave up its
  // first handle.
  EXPECT_EQ(clscreceive(first, bytes.data(), 100, 50, 0, 0), CLSC_TIMEOUT);
  EXPECT_EQ(send(further, message(60, kFurtherHandle)), 0u);
  clsccon* const second = LayerUser::answer(listener_);
  EXPECT_EQ(clscreceive(first, bytes.data(), 100, 50, 0, 0), CLSC_TIMEOUT);
  EXPECT_EQ(clscdisc(first), 0u);
  // The message that opened this handle has been kept through the receive on the first handle and
  // through its end.
  EXPECT_EQ(type_of_next(second), kFurtherHandle);
  EXPECT_EQ(send(second, message(60, kFurtherHandle)), 0u);
  EXPECT_EQ(type_of_next(further), kFurtherHandle);
}

/// A server that hears 10 stops the whole connection, and one that doesn't know what it gets may take it for
/// a new handle.
TEST_P(FurtherHandles, EndWithoutAWordAsLongAsThereAreOthers) {
  const LayerUser user(GetParam());
  clsccon *connection, *further;
  std::jthread connects([&] { connection = user.connect(address_); });
  clsccon* const answered = LayerUser::answer(listener_);
  connects.join();
  ASSERT_EQ(clscconnectshr(connection, nullptr, &further, 0), 0u);
  EXPECT_EQ(send(further, message(60)), 0u);
  EXPECT_EQ(clscdisc(further), 0u);
  clsccon* const second = LayerUser::answer(listener_);
  std::string bytes;
  EXPECT_EQ(receive(second, bytes), 0u);
  // The message sent before the handle was given up arrives, then there is silence instead of an
  // end.
  EXPECT_EQ(clscreceive(second, bytes.data(), 60, 50, 0, 0), CLSC_TIMEOUT);
  EXPECT_EQ(send(connection, message(60)), 0u);
  EXPECT_EQ(receive(answered, bytes), 0u);
  EXPECT_EQ(clscdisc(connection), 0u);
  // With the last handle of the client gone the connection ends, and now both handles of the
  // server hear of it.
  for (clsccon* const handle : {answered, second}) EXPECT_EQ(receive(handle, bytes), CLSC_DISCONNECTED);

  std::optional<HandwritingPeer> peer;
  // The constructor waits for the server's reply, so it can't run on the thread that answers.
  std::jthread introduces([&] { peer.emplace(address_); });
  clsccon* const first = LayerUser::answer(listener_);
  introduces.join();
  peer->write(first_of_handle(2));
  EXPECT_EQ(clscdisc(LayerUser::answer(listener_)), 0u);
  EXPECT_EQ(send(first, message(60, kNewConnection)), 0u);
  // Any notice about the handle just given up would come ahead of this message and be taken in its
  // place.
  EXPECT_EQ(reinterpret_cast<const clscmsghdr*>(peer->take().data())->type, kNewConnection);
}

INSTANTIATE_TEST_SUITE_P(Modes, FurtherHandles, testing::Values(1u, 2u));

/// What the server hears of a connection that it took before it closed its listener.
class ClosedListener : public testing::TestWithParam<uint32_t> {
 protected:
  // With CLSC_CON_AUTH_BACKGROUND a connection is answered before its proof is settled, and the
  // result follows as an event.
  ClosedListener() { listener_ = server_.listen("IPC", address_, CLSC_CON_AUTH_BACKGROUND); }

  clsccon* answer() {
    clsccon* connection = nullptr;
    EXPECT_EQ(clscanswer(listener_, nullptr, &connection, "/auth", nullptr, nullptr, 0, 20,
                         CLSC_ANSWER_BLOCK | CLSC_CON_AUTHENTICATE),
              0u);
    return connection;
  }

  /// The outcome that event 4 tells of.
  uint32_t outcome(clsccon* connection) const {
    // Static because the callback captures nothing. It's reset on each call, so a result from an
    // earlier one can't pass for a new one, and CLSC_NOT_READY means that no event came.
    static uint32_t status;
    status = CLSC_NOT_READY;
    const auto check = [](clsccon* told, uint32_t event, clscugblm*, void*) {
      if (event == CLSC_EVENT_AUTHENTICATED) status = clscauthcheck(told, nullptr, 0);
    };
    EXPECT_EQ(clscselect(server_.block(), check, 20'000, 0, 0), 0u) << connection;
    return status;
  }

  LayerUser server_{GetParam()};
  std::string address_;
  clsccon* listener_;
};

// The peer reads the challenge but never answers it, so authentication is still open when the
// listener closes.
TEST_P(ClosedListener, EndsWhatItStillAuthenticates) {
  std::optional<HandwritingPeer> silent;
  std::jthread connects([&] { silent.emplace(address_); });
  clsccon* const connection = answer();
  connects.join();
  EXPECT_FALSE(silent->take().empty()) << "the challenge";
// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  Child child([&] { return clscdisc(listener_) == 0 && outcome(connection) == CLSC_FAILED ? 0 : 1; });
  // The child closed the listener in its own process only. The parent must still be able to do the
  // same afterwards and get the same outcome.
  EXPECT_EQ(child.wait(), 0);
#endif
  EXPECT_EQ(clscdisc(listener_), 0u);
  EXPECT_TRUE(silent->take().empty());
  EXPECT_EQ(outcome(connection), CLSC_FAILED);
  EXPECT_EQ(clscdisc(connection), 0u);
}

TEST_P(ClosedListener, LeavesWhomItHasAuthenticated) {
  const LayerUser user(1);
  clsccon* client;
  std::jthread connects([&] { client = user.connect(address_, CLSC_CON_AUTHENTICATE); });
  clsccon* const connection = answer();
  connects.join();
  while (clscselect(server_.block(), nullptr, 0, 0, 0) != 0) std::this_thread::yield();
  EXPECT_EQ(clscdisc(listener_), 0u);
  // The selects before the listener closed had no callback to tell, so the event is still due and
  // carries the success reached by then.
  EXPECT_EQ(outcome(connection), CLSC_DONE);
  EXPECT_EQ(send(client, message(60, kNewConnection)), 0u);
  EXPECT_EQ(type_of_next(connection), kNewConnection);
}

INSTANTIATE_TEST_SUITE_P(Modes, ClosedListener, testing::Values(1u, 2u));

}  // namespace
}  // namespace qvx
