/*
 * Checks how attributes are converted, named, limited and handed down, and which modules a name
 * puts on a stack. The tests of values and stacks work on the internals with a silent context; the
 * others start the library and go through its public calls, mostly with an endpoint or address
 * made from a context. Attributes are often set and then read back as text, so that an adjusted or
 * refused value shows. Several tables run on the same objects, so a row can depend on those before
 * it.
 */
#include <arpa/inet.h>

#include <cstring>

#include "qvx/clsinet_addr.h"
#include "zelk/calls/modules.h"
#include "zelk/core/names.h"
#include "zelk/core/value.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

TEST(Values, Convert) {
  constexpr int32_t kMinus = -1;
  // Text with its terminating zero, which counts in the sizes: "-1" takes 3 bytes.
  const auto text = [](const char* value) { return std::string(value, std::strlen(value) + 1); };
  const auto number = [](int32_t value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const auto pointer = [](uint64_t value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  };
  // The port is kept in network order. The record takes 28 bytes, the room that its rows give.
  const clsinet_addr address{CLSINET_IPV4, htons(80), 0, 0, {10, 0, 0, 5}};
  const std::string record(reinterpret_cast<const char*>(&address), sizeof address);
  // A row has the target type and its room, the source type with value and size, and then the
  // expected code, needed size and bytes. A pointer is itself the source, not the address of one.
  // To a number it gives its lower 32 bits, so 0x700000005 becomes 5; in the other direction -1 is
  // extended to all 64 bits. Where the room is short, the needed size is told all the same.
  const struct {
    uint32_t to, room, from;
    const void* source;
    uint32_t size;
    uint32_t code, needed;
    std::string value;
  } rows[] = {
      {zelktypeNumber, 4, zelktypeString, "12abc", 6, 0, 4, number(12)},
      {zelktypeNumber, 4, zelktypeString, "123", 2, 0, 4, number(12)},  // the length ends the text
      {zelktypeNumber, 4, zelktypeString, "x", 2, 0, 4, number(0)},
      {zelktypeNumber, 3, zelktypeString, "1", 2, zelkretMoreData, 4, ""},
      {zelktypeNumber, 4, zelktypePointer, reinterpret_cast<void*>(0x700000005), 8, 0, 4, number(5)},
      {zelktypeString, 3, zelktypeNumber, &kMinus, 4, 0, 3, text("-1")},
      {zelktypeString, 2, zelktypeNumber, &kMinus, 4, zelkretMoreData, 3, ""},
      {zelktypeString, 9, zelktypePointer, reinterpret_cast<void*>(0x1f), 8, 0, 5, text("0x1f")},
      {zelktypePointer, 8, zelktypeString, "0x1f", 5, 0, 8, pointer(0x1f)},
      {zelktypePointer, 8, zelktypeNumber, &kMinus, 4, 0, 8, pointer(UINT64_MAX)},
      {zelktypePointer, 4, zelktypeNumber, &kMinus, 4, zelkretMoreData, 8, ""},
      {zelktypeNative, 8, zelktypePointer, reinterpret_cast<void*>(7), 8, 0, 8, pointer(7)},
      {zelktypeNative, 2, zelktypeString, "abc", 3, zelkretMoreData, 3, ""},
      {zelktypeNumber, 4, zelktypeNative, "\5", 1, 0, 1, "\5"},
      {zelktypeCLSINET, 28, zelktypeNumber, &kMinus, 4, zelkretNotSupported, 28, ""},
      {zelktypeCLSINET, 28, zelktypeString, "10.0.0.5:80", 12, 0, 28, record},
      {zelktypeCLSINET, 28, zelktypeString, "nowhere", 8, zelkretFail, 28, ""},
      {zelktypeString, 12, zelktypeCLSINET, record.data(), 28, 0, 12, text("10.0.0.5:80")},
      {zelktypeCLSINET, 27, zelktypeNumber, &kMinus, 4, zelkretMoreData, 28, ""},
      {zelktypeType, 9, zelktypeNumber, &kMinus, 4, zelkretNotSupported, 0, ""},
      {zelktypeNumber, 4, zelktypeNative, nullptr, 4, zelkretFail, 0, ""},
      {zelktypeNumber, 4, zelktypeNative, nullptr, 0, 0, 0, ""},
  };
  const Work work(LibraryContext::silent());
  for (const auto& row : rows) {
    SCOPED_TRACE(testing::Message() << type_text(row.from) << " to " << type_text(row.to) << " in "
                                    << row.room);
    char out[32] = "";
    // No row needs 99, so a call that doesn't set the size is noticed.
    uint32_t needed = 99;
    EXPECT_EQ(zelkTypeConvert(work, row.to, out, row.room, &needed, row.from, row.source, row.size),
              row.code);
    EXPECT_EQ(needed, row.needed);
    // Compares as many bytes as the row expects, zeros included. A row with an empty value says
    // nothing about the buffer.
    EXPECT_EQ(std::string(out, row.value.size()), row.value);
  }
}

TEST(Names, AreTakenApartAndJoined) {
  const Started library;
  const Handle context = make_context();
  // The last colon begins the port, so "a:b:c" has the host "a:b" and the port "c". Colons within
  // brackets don't count, which leaves "[fe80::1]" without a port.
  const struct {
    const char *name, *type, *host, *port, *joined;
  } rows[] = {
      {"tcp://node1:5000", "tcp", "node1", "5000", "tcp://node1:5000"},
      {"tcp://[fe80::1]:5000", "tcp", "[fe80::1]", "5000", "tcp://[fe80::1]:5000"},
      {"tcp://[fe80::1]", "tcp", "[fe80::1]", "", "tcp://[fe80::1]"},
      {"tcp://:5000", "tcp", "", "5000", "tcp://:5000"},
      {"tcp://a:b:c", "tcp", "a:b", "c", "tcp://a:b:c"},
      {"tcp", "tcp", "", "", "tcp"},
      {"ipc://x", "ipc", "x", "", "ipc://x"},
  };
  for (const auto& row : rows) {
    const Handle address = make_address(context, row.name);
    EXPECT_EQ(text_of(address, "type"), row.type) << row.name;
    EXPECT_EQ(text_of(address, "host"), row.host) << row.name;
    EXPECT_EQ(text_of(address, "port"), row.port) << row.name;
    EXPECT_EQ(text_of(address, "name"), row.joined);
  }
  // The parts can be set one by one, until the address is resolved. The type stays.
  const Handle address = make_address(context, "tcp");
  const auto set = [&](const char* name, const char* value) {
    return zelkSetAttributeStringF(ZELK_HERE, address, name, value, uint32_t(std::strlen(value)), 0);
  };
  EXPECT_EQ(set("host", "127.0.0.1"), 0u);
  // Taken as it is; only 16 bits of it are left once the address is resolved: 70000 - 65536 =
  // 4464.
  EXPECT_EQ(set("port", "70000"), 0u);
  EXPECT_EQ(set("name", "ipc://x"), uint32_t(zelkretPermissions));
  EXPECT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
  EXPECT_EQ(text_of(address, "name"), "tcp://127.0.0.1:4464");
  // From here on the address is resolved, and its parts are fixed.
  EXPECT_EQ(set("port", "1"), uint32_t(zelkretPermissions));
  EXPECT_EQ(set("name", "tcp://x"), uint32_t(zelkretPermissions));
}

TEST(Names, HaveTheNumberThatTheirPortBeginsWith) {
  const Started library;
  const Handle context = make_context();
  // Digits count up to the first other character, and the number wraps at 65536, so "65537" gives
  // 1. A sign or a blank in front leaves no number at all, and the port is then empty.
  const struct {
    const char *given, *port;
  } rows[] = {{"5000", "5000"}, {"80x", "80"}, {"65537", "1"}, {"-1", ""}, {"+1", ""}, {" 1", ""}, {"x", ""}};
  for (const auto& row : rows) {
    const Handle address = make_address(context, std::string("tcp://127.0.0.1:") + row.given);
    EXPECT_EQ(zelkResolveF(ZELK_HERE, address, 0), 0u);
    EXPECT_EQ(text_of(address, "port"), row.port) << row.given;
  }
}

TEST(Attributes, TellTheirSizeWithoutABuffer) {
  const Started library;
  const Handle context = make_context(), endpoint = make_endpoint(context, "clsc");
  for (const char* const name : {"type", "cookie", "numRecv", "clsc.id"}) {
    SCOPED_TRACE(name);
    uint32_t needed = 0, length = 0;
    // The claimed 100 bytes don't matter when there is no buffer: the call answers zelkretMoreData
    // and gives the size, which must be the one that reading really takes.
    EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, endpoint, name, nullptr, 100, &needed, 0),
              uint32_t(zelkretMoreData));
    char value[100];
    EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, endpoint, name, value, sizeof value, &length, 0), 0u);
    EXPECT_EQ(needed, length);
  }
}

TEST(Attributes, SayWhatTheyAllow) {
  const Started library;
  const Handle context = make_context();
  const Handle endpoint = make_endpoint(context, "tcp://127.0.0.1"),
               reused = make_endpoint(context, "tcp://127.0.0.1", ZELK_REUSE_ADDRESS),
               address = make_address(context, "example://x");
  // The rows run in order on shared objects, and each reads what is left after its own setting. A
  // value out of range is moved to the limit without an error: 500 becomes 100 and -3 becomes 1. A
  // refused one leaves the old value, as with type. Setting exampleCount to 5 makes it read as 25,
  // and the row after it finds 5 in examplePostCount. A null in the last column reads nothing.
  const struct {
    uint64_t object;
    const char* name;
    const char* value;  ///< to set; null to read only
    uint32_t code;
    const char* read;
  } rows[] = {
      {endpoint, "numRecv", nullptr, 0, "5"},
      {endpoint, "numRecv", "500", 0, "100"},
      {endpoint, "numAccept", "-3", 0, "1"},
      {endpoint, "timeout.syncSend", "70", 0, "70"},
      {endpoint, "nodelay", nullptr, 0, "0"},  // what the library does for itself doesn't show
      {endpoint, "nodelay", "1", 0, "1"},
      {endpoint, "reuse", nullptr, 0, "0"},
      {reused, "reuse", nullptr, 0, "1"},
      {endpoint, "ttl", "7", 0, "7"},
      {endpoint, "maxconn", "5", 0, "5"},
      {endpoint, "type", "udp", zelkretPermissions, "tcp"},
      {endpoint, "security", nullptr, 0, ""},
      {endpoint, "security", "tcp", zelkretFail, ""},  // stands at the bottom
      {endpoint, "security", "mux", zelkretFail, ""},  // stands alone
      {endpoint, "security", "null", 0, ""},
      {endpoint, "ip", "1", zelkretInvalidAttribute, nullptr},
      {endpoint, "objName", "x", zelkretNotImplemented, nullptr},
      {endpoint, "nothing", "x", zelkretInvalidAttribute, nullptr},
      {address, "exampleCount", nullptr, 0, "529"},
      {address, "exampleCount", "5", 0, "25"},
      {address, "examplePostCount", nullptr, 0, "5"},
      {address, "nothing", "x", zelkretInvalidAttribute, nullptr},
      {context, "waitNum", "9", 0, "9"},
      {context, "ha.enabled", "1", zelkretPermissions, "0"},
      {context, "traceLevel", "3", 0, "3"},
      {UINT64_MAX, "traceLevel", nullptr, 0, "2"},  // the library's own context
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.name);
    if (row.value) {
      const auto size = uint32_t(std::strlen(row.value));
      EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, row.object, row.name, row.value, size, 0), row.code);
    }
    if (row.read) {
      EXPECT_EQ(text_of(row.object, row.name), row.read);
    }
  }

  char text[4];
  uint32_t needed = 0;
  // Three bytes hold the letters of "tcp" but not its terminator, so 4 are needed. The call below
  // shows that the needed size may be left out when the room is enough.
  EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, endpoint, "type", text, 3, &needed, 0),
            uint32_t(zelkretMoreData));
  EXPECT_EQ(needed, 4u);
  EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, endpoint, "type", text, 4, nullptr, 0), 0u);
  EXPECT_STREQ(text, "tcp");

  void* const cookie = &needed;
  void* read = nullptr;
  // The cookie is handed over as the pointer itself, but it is read into a variable whose address
  // is given.
  EXPECT_EQ(zelkSetAttributeNativeF(ZELK_HERE, endpoint, "cookie", cookie, sizeof cookie, 0), 0u);
  EXPECT_EQ(zelkGetAttributeNativeF(ZELK_HERE, endpoint, "cookie", &read, sizeof read, nullptr, 0), 0u);
  EXPECT_EQ(read, cookie);
}

/// Callers may keep it in a longer variable.
TEST(Attributes, TakeTheFirst4BytesForAnOptionOfASocket) {
  const Started library;
  const Handle context = make_context(), endpoint = make_endpoint(context, "tcp://127.0.0.1");
  // The second number differs from the first, so taking the wrong 4 bytes would show as 8.
  const uint32_t value[256] = {7, 8};
  // Options of a socket need at least 4 bytes and take up to the 1024 of the array; one more gives
  // zelkretMoreData. In contrast, maxconn takes exactly 4.
  const struct {
    const char* name;
    uint32_t size, code;
  } rows[] = {
      {"ttl", 0, zelkretFail},
      {"ttl", 2, zelkretFail},
      {"ttl", 4, 0},
      {"ttl", 8, 0},
      {"ttl", sizeof value, 0},
      {"ttl", sizeof value + 1, zelkretMoreData},
      {"nodelay", 2, zelkretFail},
      {"nodelay", 8, 0},
      {"reuse", 8, 0},
      {"maxconn", 2, zelkretFail},
      {"maxconn", 4, 0},
      {"maxconn", 8, zelkretFail},
  };
  for (const auto& [name, size, code] : rows) {
    SCOPED_TRACE(testing::Message() << name << " in " << size);
    // Starting from 1 each time, a refused value still reads as 1 and a taken one as 7.
    set_number(endpoint, name, 1);
    EXPECT_EQ(zelkSetAttributeNativeF(ZELK_HERE, endpoint, name, value, size, 0), code);
    EXPECT_EQ(text_of(endpoint, name), code ? "1" : "7");
  }
}

TEST(Attributes, OfAListenerHoldForItsConnections) {
  const Started library;
  const Handle context = make_context();
  // The values differ from each other where they can; with 20001 to 20004, two timeouts that were
  // mixed up would show.
  const std::pair<const char*, const char*> settings[] = {
      {"numRecv", "7"},
      {"numAccept", "3"},
      {"timeout.syncSend", "20001"},
      {"timeout.syncRecv", "20002"},
      {"timeout.syncConnect", "20003"},
      {"timeout.syncAccept", "20004"},
      {"cookie", "0x1f"},
      {"nodelay", "1"},
      {"reuse", "1"},
      {"ttl", "33"},
  };
  for (const uint32_t flags : {0u, ZELK_FRAMED, ZELK_SHARED, ZELK_FRAMED | ZELK_AUTHENTICATED}) {
    const Handle listener = make_endpoint(context, "tcp://127.0.0.1", flags);
    for (const auto& [name, value] : settings) {
      EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, listener, name, value, uint32_t(std::strlen(value)), 0),
                0u);
    }
    ASSERT_EQ(zelkListenF(ZELK_HERE, listener, 0), 0u);
    // The listener was made without a port, so its name is read only after listening, when it can
    // tell where to connect.
    const Handle address = make_address(context, text_of(listener, "name"));
    const Handle client = make_endpoint(context, nullptr, flags);
    Handle accepted;
    // Both calls run in this one thread, so connecting has to finish before anybody accepts.
    ASSERT_EQ(zelkConnectSyncF(ZELK_HERE, client, address, 0), 0u);
    ASSERT_EQ(zelkAcceptSyncF(ZELK_HERE, listener, accepted.place(), 0), 0u);
    // Only the listener was given these settings. The client has none of them, so the accepted end
    // can have them from the listener alone.
    for (const auto& [name, value] : settings)
      EXPECT_EQ(text_of(accepted, name), value) << name << ", flags " << flags;
  }
}

TEST(Modules, DontCollide) {
  const auto rows = all_modules();
  for (size_t i = 0; i < rows.size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      // Two entries can meet if they have the same type, or if one is for any type and they belong
      // to different modules. Only such pairs need different names; the loops look at each pair
      // once.
      const bool may_meet = rows[i]->type == rows[j]->type ||
                            ((rows[i]->type == ModuleType::any || rows[j]->type == ModuleType::any) &&
                             std::strcmp(rows[i]->module, rows[j]->module) != 0);
      EXPECT_FALSE(may_meet && !std::strcmp(rows[i]->name, rows[j]->name)) << rows[i]->name;
    }
  }
}

TEST(Modules, AreStackedAsNamesSay) {
  const Started started;
  const auto first = library()->first;
  Work work(LibraryContext::silent());
  // A name can bring more than its own module: "example" gets null above it and examplePost below
  // it, while "examplePost" by itself brings neither. The text has a blank in front of each
  // module, the first included.
  const struct {
    const char *name, *stack;
  } rows[] = {{"tcp://x:1", " head, tcp, base"},
              {"null://x", " head, null, base"},
              {"example://x", " head, null, example, examplePost, base"},
              {"examplePost://x", " head, examplePost, base"}};
  for (const auto& row : rows) {
    Address address(work, first, Site::here(), 0);
    try {
      address.build_stack(work, row.name, 0);
      EXPECT_EQ(address.stack_text(), row.stack) << row.name;
    } catch (const Failure& failure) {
      // No row expects an empty stack, so a name that can't be built fails here with its reason,
      // and the remaining rows still run.
      EXPECT_STREQ(row.stack, "") << row.name << ": " << failure.what();
    }
  }
  // The context has a stack too, which no name has chosen.
  EXPECT_EQ(first->stack_text(), " head, null, zelkha, base");
}

}  // namespace
}  // namespace qvx::zelk
