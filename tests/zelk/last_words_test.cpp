#include <cstring>

#include "qvx/clsc.h"
#include "zelk/zelk_fixture.h"

// Clients that say all they have to say and leave, before their server has read a word.

namespace qvx::zelk {
namespace {

struct Kind {
  const char* name;
  const char* address;
  uint32_t flags;
};

void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

class LastWords : public testing::TestWithParam<Kind> {
 protected:
  const Started library_;
  const Handle context_ = make_context();
};
INSTANTIATE_TEST_SUITE_P(All, LastWords,
                         testing::Values(Kind{"tcp", "tcp://127.0.0.1", 0}, Kind{"ipc", "ipc://words", 0},
                                         Kind{"framed", "tcp://127.0.0.1", ZELK_FRAMED},
                                         Kind{"framed_ipc", "ipc://words", ZELK_FRAMED},
                                         Kind{"authenticated", "ipc://words",
                                              ZELK_FRAMED | ZELK_AUTHENTICATED},
                                         Kind{"clsc", "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1))", 0},
                                         Kind{"shared", "tcp://127.0.0.1", ZELK_SHARED},
                                         Kind{"shared_ipc", "ipc://words", ZELK_SHARED}),
                         [](const auto& kind) { return kind.param.name; });

/// A message that all kinds carry.
std::string command() {
  clscmsghdr header{};
  header.length = 100;
  std::string text(header.length, 'x');
  std::memcpy(text.data(), &header, sizeof header);
  return text;
}

TEST_P(LastWords, ReachAServerThatAnswersEach) {
  constexpr size_t kCommands = 1000;
  const std::string text = command();
  Pair pair(context_, GetParam().address, GetParam().flags);
  for (size_t i = 0; i < kCommands; ++i) {
    std::string sent = text;
    ASSERT_EQ(send(pair.client, sent), 0u);
  }
  pair.client.reset();

  size_t received = 0;
  for (zelkreqinfo record{}; record.type != zelkreqtypeDisconnect;) {
    uint32_t count = 0;
    ASSERT_EQ(zelkWaitF(ZELK_HERE, pair.server, &record, 1, &count, 5000, 0), 0u);
    if (record.type != zelkreqtypeRecv) continue;
    received += record.olen;
    zelkReleaseBufferF(ZELK_HERE, record.buf, 0);
    std::string answer = text;
    send(pair.server, answer);
  }
  EXPECT_EQ(received, kCommands * text.size());
  EXPECT_EQ(send(pair.server, text), uint32_t(zelkretConnectionLost));
}

}  // namespace
}  // namespace qvx::zelk
