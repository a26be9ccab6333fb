// Cached profiles: files, registries, and the order in which they are asked.

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <thread>

#include "platform/clock.h"
#include "platform/text.h"
#include "profile/cache/caches.h"
#include "profile/core/calls.h"
#include "profile/profile_fixture.h"
#include "qvx/clsk.h"
#include "qvx/clskiveo_cache.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/kill_at_call.h"

namespace qvx::profile_test {
namespace {

constexpr uint32_t kCurrent = CLSKIVEO_CURRENT, kPending = CLSKIVEO_PENDING;
// read() returns the name of a status when it fails, so this is what an empty cache reads as.
constexpr char kNone[] = "CLSKIVEO_NO_PROFILE";

/// A clock after which a registry that couldn't be opened is always due.
uint32_t each_three_seconds() {
  // The time starts at 0 and moves on 3.1 seconds with each call, even from one test to the next,
  // so two readings never lie within the same three seconds.
  static uint32_t now = 0;
  return now += 3100;
}

struct ProfileCaches : ProfileTest {
  ~ProfileCaches() override {
    if (cache_.operations) cache_.operations->termf(cache_.provider);
  }

  using Open = uint32_t (*)(clskiveocx*, const char*, const clskiveocops**, clskiveoc**);
  // Closes what was open before, so a test may change providers without leaking one.
  uint32_t open(Open function) {
    if (cache_.operations) cache_.operations->termf(cache_.provider);
    return function(context_, "p", &cache_.operations, &cache_.provider);
  }

  std::string read(uint32_t type = kCurrent) {
    char* text;
    uint32_t length;
    const uint32_t result = cache_.operations->readf(cache_.provider, type, &text, &length);
    if (result) return clskiveo_getErrStr(result);
    // The text belongs to the library, so it is copied before it's freed. The length is used as
    // given, which lets zeros within a text show up.
    const std::string copy(text, length);
    clskiveoFree(text, context_);
    return copy;
  }
  // With one more byte, the zero that ends c_str() is handed over too.
  uint32_t write(const std::string& text, uint32_t type = kCurrent, size_t more = 0) {
    return cache_.operations->writef(cache_.provider, type, text.c_str(), uint32_t(text.size() + more));
  }
  uint32_t remove(uint32_t type = kCurrent) { return cache_.operations->deletef(cache_.provider, type); }

  // Reads from the disk, past the provider, so it shows what is really stored.
  std::string file(const std::string& name) { return read_file(home_.folder("profiles/peer/" + name)); }

  // As long as the operations are null nothing is open, and neither open() nor the destructor
  // closes anything.
  clskiveocprov cache_{"p", 5, nullptr, nullptr};
};

TEST_F(ProfileCaches, keep_the_last_two_files) {
  ASSERT_EQ(open(clskiveocfProviderInit), 0u);
  EXPECT_EQ(read(), kNone);
  // Among files, removing what isn't there counts as done. A registry reports CLSKIVEO_NO_PROFILE
  // instead.
  EXPECT_EQ(remove(), 0u);
  EXPECT_EQ(write("one"), 0u);
  EXPECT_FALSE(std::filesystem::exists(home_.folder("profiles/peer/profile.old")));
  EXPECT_EQ(write("two", kCurrent, 1), 0u);
  EXPECT_EQ(write("three", kCurrent, 10), 0u);
  EXPECT_EQ(file("profile.xml"), "three");
  // The old file has four bytes, as "two" was written together with its zero.
  EXPECT_EQ(file("profile.old"), std::string("two\0", 4));
  EXPECT_FALSE(std::filesystem::exists(home_.folder("profiles/peer/profile.new")));
  EXPECT_EQ(read(kPending), kNone);
  EXPECT_EQ(write("next", kPending), 0u);
  EXPECT_EQ(read(kPending), "next");
  EXPECT_EQ(read(), "three");
  EXPECT_EQ(remove(), 0u);
  EXPECT_EQ(read(), kNone);
  // 3 is neither the current nor the pending type.
  EXPECT_EQ(write("x", 3), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(remove(3), uint32_t(CLSKIVEO_ERR));

  const std::string most(0x100000, 'x');
  EXPECT_EQ(write(most), 0u);
  EXPECT_EQ(read(), most);
  EXPECT_EQ(write(most + "x"), uint32_t(CLSKIVEO_TOO_BIG));
  // Another program may put in a longer file than write() allows, so reading has to check the size
  // as well.
  write_file(home_.folder("profiles/peer/profile.xml"), most + "x");
  EXPECT_EQ(read(), "CLSKIVEO_TOO_BIG");

  std::filesystem::remove_all(home_.folder("profiles/peer"));
  // The folder isn't made anew: writing fails, while reading just finds no profile.
  EXPECT_EQ(write("one"), uint32_t(CLSKIVEO_IO));
  EXPECT_EQ(read(), kNone);
}

/// What a daemon was told up to a level.
std::string told;
uint32_t told_level = 0;

// Goes by told_level and not by the level of the context, so a test decides when it starts to
// listen.
QVX_PRINTF(4, 5) void tell(void*, void*, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  if (level <= told_level) told += vformat(format, arguments);
  va_end(arguments);
}

// Replaces the context of the fixture by one that traces through tell(), and puts the first one
// back at the end. Each test must call open_and_tell(), since the destructor closes the provider
// without asking whether there is one.
struct TracedCaches : ProfileCaches {
  ~TracedCaches() override {
    // Setting the operations to null keeps the destructor of ProfileCaches from closing the
    // provider a second time.
    EXPECT_EQ(std::exchange(cache_.operations, nullptr)->termf(cache_.provider), 0u);
    // After the swap silent_ is the tracing context, which ends here, and the fixture gets back
    // the one it made.
    std::swap(context_, silent_);
    clskiveo_Term(silent_);
    told_level = 0;
  }

  void open_and_tell(uint32_t level) {
    clscb callbacks = *clskgcbGetDefaultCallbacks();
    callbacks.tracef = tell;
    clskiveoinitparams parameters{};
    parameters.callbacks = &callbacks;
    silent_ = context_;
    ASSERT_EQ(clskiveo_Init(&context_, kAlone, CLSKIVEO_PEER, level, &parameters), 0u);
    ASSERT_EQ(open(clskiveocfProviderInit), 0u);
    // Set last, so that what is told while the context and the provider are made at a higher level
    // isn't kept.
    told_level = level;
  }

 private:
  clskiveocx* silent_ = nullptr;
};

TEST_F(TracedCaches, tell_what_they_cannot_keep) {
  open_and_tell(0);
  // The first size is one byte over the limit of 0x100000. The case without a folder comes last
  // because it would spoil the others.
  const std::tuple<uint32_t, size_t, uint32_t> cases[] = {
      {kCurrent, 0x100001, CLSKIVEO_TOO_BIG}, {3, 1000, CLSKIVEO_ERR}, {kCurrent, 1000, CLSKIVEO_IO}};
  for (const auto& [type, size, status] : cases) {
    told.clear();
    if (status == CLSKIVEO_IO) std::filesystem::remove_all(home_.folder("profiles/peer"));
    EXPECT_EQ(write(std::string(size, '#'), type), status);
    // Even at level 0 the text that couldn't be stored is told in full, not cut short: for the
    // first case that is 1,048,577 signs.
    EXPECT_EQ(std::ranges::count(told, '#'), ptrdiff_t(size));
  }
}

/// Who owns the folder may have put a link there to what only root can read, and reads root's log.
TEST_F(TracedCaches, show_only_profiles) {
  open_and_tell(6);
  const std::string secret = home_.folder("secret");
  std::filesystem::create_symlink(secret, home_.folder("profiles/peer/profile.xml"));
  for (const auto& [text, is_shown] :
       {std::pair<std::string, bool>("root:$6$hash:19000", false), {profile_text("", " hash=\"1\""), true}}) {
    told.clear();
    // Writes to the target of the link, so the provider gets this text when it opens profile.xml.
    write_file(secret, text);
    clskiveop* profile = nullptr;
    EXPECT_EQ(clskiveoc_cacheToProfile(context_, &cache_, kCurrent, &profile), 0u);
    clskiveo_profileDestroy(profile);
    // Both texts are read with status 0, so only the trace shows the difference: the word may
    // appear for a profile, but not for the line that isn't one.
    EXPECT_EQ(told.find("hash") != told.npos, is_shown) << told;
  }
}

TEST_F(ProfileCaches, move_profiles) {
  clskiveop* profile = make(profile_text());
  // No provider is open yet, so there are no operations to call.
  EXPECT_EQ(clskiveoc_profileToCache(context_, profile, &cache_, kCurrent), uint32_t(CLSKIVEO_INIT_FAILED));
  // This provider takes the folder as one more argument. The lambda captures nothing, as it has to
  // turn into the plain function pointer that open() wants.
  const auto open_here = [](clskiveocx* context, const char* locator, const clskiveocops** operations,
                            clskiveoc** provider) {
    return clskiveocfProviderDirInit(context, locator, std::getenv("QVX_STATE_DIR"), operations, provider);
  };
  ASSERT_EQ(open(open_here), 0u);
  EXPECT_EQ(clskiveoc_profileToCache(context_, nullptr, &cache_, kCurrent), uint32_t(CLSKIVEO_NO_PROFILE));
  EXPECT_EQ(clskiveoc_profileToCache(context_, make(), &cache_, kCurrent), uint32_t(CLSKIVEO_BAD_PROFILE));
  ASSERT_EQ(clskiveoc_profileToCache(context_, profile, &cache_, kCurrent), 0u);
  clskiveop* copy;
  ASSERT_EQ(clskiveoc_cacheToProfile(context_, &cache_, kCurrent, &copy), 0u);
  EXPECT_EQ(text_of(keep(copy)), profile_text());
  EXPECT_EQ(clskiveoc_cacheToProfile(context_, &cache_, kPending, &copy), uint32_t(CLSKIVEO_NO_PROFILE));
  // The pointer still held the profile of the call before, so a failure must set it to null and
  // not leave it alone.
  EXPECT_EQ(copy, nullptr);
  // An empty file can be written, but it counts as no profile.
  EXPECT_EQ(write(""), 0u);
  EXPECT_EQ(clskiveoc_cacheToProfile(context_, &cache_, kCurrent, &copy), uint32_t(CLSKIVEO_NO_PROFILE));
  EXPECT_EQ(clskiveoc_profileCacheDelete(context_, &cache_, kCurrent), 0u);
}

TEST_F(ProfileCaches, may_be_written_by_two_programs_at_once) {
  ASSERT_EQ(open(clskiveocfProviderInit), 0u);
  const std::string first(1000, 'a'), second(500, 'b');
  const auto write_first = [&] {
    if (write(first) != 0) throw std::runtime_error("the first one couldn't write");
  };
  // The first pass finds out how many calls a write makes, and the loop then goes on to that
  // number. So the second program writes once at each of these points.
  for (uint32_t call = 1, calls = 1; call <= calls; ++call) {
    const auto write_second = [&](uint32_t now) { EXPECT_EQ(now == call ? write(second) : 0u, 0u); };
    ASSERT_NO_THROW(calls = act_at_calls(write_first, write_second)) << call;
    const std::string found = read();
    // The lengths differ, so a mixture would show: 500 times "b" followed by the rest of the first
    // text equals neither.
    EXPECT_TRUE(found == first || found == second) << call << ": " << found;
  }
}

TEST_F(ProfileCaches, in_files_are_never_missing_or_torn) {
  ASSERT_EQ(open(clskiveocfProviderInit), 0u);
  const auto text = [](char letter) { return std::string(60000, letter); };
  // A whole text has 60,000 times the same letter. A missing file reads as empty and isn't whole
  // either.
  const auto is_whole = [&](const std::string& found) { return !found.empty() && found == text(found[0]); };
  ASSERT_EQ(write(text('a')), 0u);
  // Reads in a process of its own the whole time, so it also sees the moments between the steps of
  // a write. It goes on until the file "stop" has something in it.
  Child reader([&] {
    bool all_whole = true;
    while (file("stop").empty()) all_whole &= is_whole(file("profile.xml"));
    return all_whole ? 0 : 1;
  });
  // Each round kills the writer one call later, until a write gets through. The letters change
  // from round to round, "c" for call 1 and "d" for call 2, so parts of two texts can't pass for
  // one.
  for (uint32_t call = 1; kill_at_call(call, [&] { write(text(char('b' + call % 20))); }); ++call) {
    EXPECT_TRUE(is_whole(read())) << call;
  }
  write_file(home_.folder("profiles/peer/stop"), "now");
  EXPECT_EQ(reader.wait(), 0);
  // What the killed writers left behind must not hinder the next one.
  EXPECT_EQ(write("next"), 0u);
  EXPECT_EQ(read(), "next");
}

TEST_F(ProfileCaches, lie_in_registries_too) {
  ASSERT_EQ(open(clskiveocolProviderInit), 0u);
  EXPECT_EQ(read(), kNone);
  EXPECT_EQ(remove(), uint32_t(CLSKIVEO_NO_PROFILE));
  ASSERT_EQ(write(std::string(100, 'x')), 0u);
  const auto value = KeyStore(3u << 16).read("SYSTEM.Kiveo.profiles.peer.best");
  ASSERT_TRUE(value);
  EXPECT_EQ(value->type, KeyType::bytes);
  // The value gets a zero at its end, which read() takes off again: 101 bytes are stored for 100.
  EXPECT_EQ(value->data, std::string(100, 'x') + '\0');
  EXPECT_EQ(read(), std::string(100, 'x'));
  EXPECT_EQ(write("", kPending), uint32_t(CLSKIVEO_BAD_PROFILE));
  // With its zero this text has 512,000 bytes, the most that can be read. The value with 512,001
  // further down is refused.
  const std::string most(511'999, 'z');
  EXPECT_EQ(write(most, kPending), 0u);
  EXPECT_TRUE(read(kPending) == most);
  EXPECT_EQ(write(most + "z", kPending), uint32_t(CLSKIVEO_TOO_BIG));  // nobody could read it
  EXPECT_EQ(read(kPending), kNone);                                    // nor is the old one the newest

  // A registry that was replaced is opened again.
  const std::filesystem::path place = std::string(std::getenv("QVX_STATE_DIR")) + "/registry/local";
  // A descriptor that is open follows the renamed folder. Only by opening the path again does the
  // cache get to the copy.
  std::filesystem::rename(place, place.string() + ".old");
  for (const auto& file : std::filesystem::recursive_directory_iterator(place.string() + ".old")) {
    // Copying needs to read each file, so the owner is given that right first.
    std::filesystem::permissions(file, std::filesystem::perms::owner_read,
                                 std::filesystem::perm_options::add);
  }
  std::filesystem::copy(place.string() + ".old", place, std::filesystem::copy_options::recursive);
  EXPECT_EQ(read(), std::string(100, 'x'));

  char* text;
  uint32_t length;
  EXPECT_EQ(clskiveoco_profile2pegra(cache_.provider, CLSKIVEO_AUTHORITY, kPending, "other", 5), 0u);
  ASSERT_EQ(clskiveoco_pegra2profile(cache_.provider, CLSKIVEO_AUTHORITY, kPending, &text, &length), 0u);
  EXPECT_EQ(taken(text), "other");
  EXPECT_EQ(clskiveoco_pegradelprofile(cache_.provider, CLSKIVEO_AUTHORITY, kPending), 0u);
  EXPECT_EQ(read(kPending), kNone);

  const KeyStore store(3u << 16);
  // A value of type text is taken like bytes, but a number is no profile whatever its size.
  const std::tuple<KeyType, size_t, std::string> values[] = {{KeyType::text, 30000, std::string(30000, 'y')},
                                                             {KeyType::bytes, 512001, "CLSKIVEO_BAD_PROFILE"},
                                                             {KeyType::number, 4, "CLSKIVEO_BAD_PROFILE"}};
  for (const auto& [type, size, expected] : values) {
    store.write("SYSTEM.Kiveo.profiles.peer.best", {type, std::string(size, 'y')});
    EXPECT_EQ(read(), expected) << size;
  }
  store.remove("SYSTEM.Kiveo");
  // Writing doesn't bring back the keys above the value once they are removed.
  EXPECT_EQ(write("x"), uint32_t(CLSKIVEO_PEGRA_ERR));
}

TEST_F(ProfileCaches, stay_open_in_a_daemon_that_closes_all_descriptors) {
  const auto context = profile::look_up<profile::Context>(context_);
  KeyStore(3u << 16).set("SYSTEM.Kiveo.profiles.peer.best", KeyValue::bytes("local"));
  // This first read opens the registry before the daemon closes its descriptors, which is the case
  // the test is about.
  EXPECT_EQ(context->caches->read(kCurrent), "local");
  serve_with_own_files([&] {
    EXPECT_EQ(context->caches->read(kCurrent), "local");
    clskiveo_Term(context_);
  });
}

/// The node's registry is a link to itself.
TEST_F(ProfileCaches, serve_while_another_cannot_be_opened) {
  const auto context = profile::look_up<profile::Context>(context_);
  KeyStore(3u << 16).set("SYSTEM.Kiveo.profiles.peer.best", KeyValue::bytes("local"));
  write_file(home_.folder("profiles/peer/profile.xml"), "file");
  const std::string place = std::string(std::getenv("QVX_STATE_DIR")) + "/registry/local";
  std::filesystem::rename(place, place + ".away");
  std::filesystem::create_symlink(place, place);
  // With this clock both reads below try the registry again, fail, and go on to the file.
  profile::time_source.tick = each_three_seconds;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(context->caches->read(kCurrent), "file");
  // The link has to go first, as a folder can't be renamed to the place of a link. remove() takes
  // the link itself and doesn't follow it.
  std::filesystem::remove(place);
  std::filesystem::rename(place + ".away", place);
  EXPECT_EQ(context->caches->read(kCurrent), "local");
}

TEST_F(ProfileCaches, are_looked_for_again_when_descriptors_were_short) {
  const auto context = profile::look_up<profile::Context>(context_);
  KeyStore(3u << 16).set("SYSTEM.Kiveo.profiles.peer.best", KeyValue::bytes("local"));
  write_file(home_.folder("profiles/peer/profile.xml"), "file");
  profile::time_source.tick = each_three_seconds;
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Only the soft limit drops to 0. With the hard one kept, the process may raise it again without
  // privileges.
  const rlimit none{0, usual.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
  // A lack of descriptors is an error of its own. It must neither pass for a missing profile nor
  // be remembered, so the next read finds the registry.
  EXPECT_EQ(profile::result_of([&] { context->caches->read(kCurrent); }), uint32_t(CLSKIVEO_IO));
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_EQ(context->caches->read(kCurrent), "local");
}

TEST_F(ProfileCaches, never_go_with_others) {
  ASSERT_EQ(open(clskiveocolProviderInit), 0u);
  ASSERT_EQ(write("mine"), 0u);
  // None of these has a profile here: some pairs don't go together, and the authority has none
  // stored. Deleting them must not fall back to the peer's own value.
  const std::pair<uint32_t, uint32_t> others[] = {{CLSKIVEO_PRODUCER, kCurrent},
                                                  {CLSKIVEO_ROOT, kPending},
                                                  {CLSKIVEO_PEER, 3},
                                                  {CLSKIVEO_AUTHORITY, kCurrent}};
  for (const auto& [identity, type] : others) {
    EXPECT_EQ(clskiveoco_pegradelprofile(cache_.provider, identity, type), uint32_t(CLSKIVEO_NO_PROFILE));
    EXPECT_EQ(read(), "mine") << identity;
  }
}

// The order is the cluster's registry, the local one, then the file. The test fills them from the
// last to the first, so each new profile has to hide the one before.
TEST_F(ProfileCaches, are_asked_in_turn) {
  const auto context = profile::look_up<profile::Context>(context_);
  const auto found = [&] {
    std::string text;
    // read() reports failures by exceptions, which result_of() turns into a status, so a text and
    // a failure can be compared in the same way.
    const uint32_t result = profile::result_of([&] { text = context->caches->read(kCurrent); });
    return result ? clskiveo_getErrStr(result) : text;
  };
  EXPECT_EQ(found(), kNone);
  write_file(home_.folder("profiles/peer/profile.xml"), "file");
  EXPECT_EQ(found(), "file");
  write_file(home_.folder("profiles/peer/profile.xml"), std::string("file\0", 5));
  // The fifth byte, a zero at the end of the file, isn't part of the profile.
  EXPECT_EQ(found(), "file");
  const KeyStore local(3u << 16);
  constexpr char kKey[] = "SYSTEM.Kiveo.profiles.peer.best";
  local.set(kKey, KeyValue::number(1));  // no profile
  EXPECT_EQ(found(), "file");
  local.set(kKey, KeyValue::bytes("local"));
  EXPECT_EQ(found(), "local");

  // The cluster's registry counts when it's known to be there, and is tried every three seconds.
  KeyStore(3).set(kKey, KeyValue::bytes("cluster"));
  EXPECT_EQ(found(), "local");
  context->look_for_registry();
  // It's known to be there now, but the three seconds since the last try haven't passed.
  EXPECT_EQ(found(), "local");
  // Static, because the lambda for the clock can then use it without a capture.
  static uint32_t now;
  // From here on the time stands still, 3.1 seconds ahead. That is enough for one more try.
  now = tick_ms() + 3100;
  profile::time_source.tick = [] { return now; };
  EXPECT_EQ(found(), "cluster");

  // All threads share one context, so 80 reads use the same open registries, and none may fall
  // back to a lower place.
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int time = 0; time < 20; ++time) EXPECT_EQ(found(), "cluster");
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace qvx::profile_test
