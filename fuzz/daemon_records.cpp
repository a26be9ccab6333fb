// Records of this host's daemon, up to what the layer makes of them.

#include <cstdlib>
#include <cstring>
#include <string>

#include "changes.h"
#include "net/address.h"
#include "zelk/ha/daemon_dialogue.h"

using namespace qvx;
using namespace qvx::zelk;
using namespace qvx::zelk::ha;

namespace {

// Stands in for everything around the core: sockets open at once, sends succeed without going
// anywhere, and jobs run on the calling thread. With no real clock or network, an input gives the
// same run each time.
class Layer final : public NameService::User, private Outside {
 public:
  Configuration configuration() const override { return Configuration(Settings()); }
  bool is_bootstrap() const noexcept override { return false; }
  bool post(Worker::Job job) override {
    job(core_, 1000);
    // Time stands still at 1000, so each tick has to move the next due time past it. A core that
    // is still due after 100 ticks would spin forever, which counts as a failure.
    for (int ticks = 0; core_.due() <= 1000; ++ticks) {
      if (ticks == 100) std::abort();
      core_.tick(1000);
    }
    return true;
  }
  void daemon_lost() noexcept override {}

 private:
  std::optional<Sockets> open(LocalId, const Interface& what) override { return Sockets{what.address, {}}; }
  void close(LocalId) override {}
  bool send(LocalId, const Address&, std::string_view, std::string_view) override { return true; }
  EndpointId accept(EndpointId) override { return 0; }

  // Declared before the core, whose callback uses it: members are initialised in this order, so
  // the counter is ready even if the core asks for a number while it is built.
  uint32_t numbers_ = 0;
  HaCore core_{Home{Work(LibraryContext::silent()), "host", "ha", "guid", false, Timers(), *this,
                    [this] { return ++numbers_; }}};
};

}  // namespace

/// The input is a row of changes to a record, which is received after each of them.
extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  const Work work(LibraryContext::silent());
  Layer layer;
  DaemonDialogue dialogue(work, layer);
  int unanswered = 0;
  for (const auto type :
       {DaemonRecord::kCreateName, DaemonRecord::kLookupName, DaemonRecord::kInfUnpublish}) {
    DaemonDialogue::Questions questions;
    // Each question keeps its own count of answers in the mutable closure. A second answer aborts,
    // and so does a name without a terminating zero inside its array.
    questions.push_back({DaemonRecord(type), [&, answers = 0](const DaemonRecord& reply) mutable {
                           if (++answers > 1 || !std::memchr(reply.name, 0, sizeof reply.name)) std::abort();
                           --unanswered;
                         }});
    dialogue.ask(questions);
    // An answer that came during `ask` would have taken the count from 0 to -1, and this brings it
    // back to 0.
    ++unanswered;
  }
  const DaemonRecord sound(DaemonRecord::kInfUpdate);
  std::string record(reinterpret_cast<const char*>(&sound), sizeof sound);
  // Changes add up: each record received is the previous one with one more edit. A change near the
  // end can make the record longer, but none makes it shorter.
  for (std::string_view rest(data, size); change(record, rest);) dialogue.received(record);
  dialogue.give_up();
  // Giving up has to answer whatever is still open, so that all three questions end with exactly
  // one answer.
  if (unanswered != 0) std::abort();
  return 0;
}
