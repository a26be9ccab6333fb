#include <sys/prctl.h>
#include <sys/wait.h>

#include <atomic>
#include <barrier>
#include <csignal>
#include <cstring>
#include <list>
#include <map>
#include <random>
#include <thread>

#include "qvx/zelk_memory.h"
#include "support/child.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

constexpr char kName[] = "smem://pool";

Handle make_memory(uint64_t context, uint64_t length, uint64_t header_length, uint32_t flags = 0) {
  Handle made;
  EXPECT_EQ(zelkMemoryF(ZELK_HERE, context, made.place(), kName, length, header_length, flags), 0u);
  return made;
}

struct Block {
  uint64_t id = 0;
  char* place = nullptr;
};

uint32_t allocate(uint64_t memory, uint64_t length, Block& block) {
  void* place = nullptr;
  const uint32_t code = zelkMemoryAllocF(ZELK_HERE, memory, &block.id, &place, length, 0);
  block.place = static_cast<char*>(place);
  return code;
}

uint32_t free_block(uint64_t memory, uint64_t id) { return zelkMemoryFreeF(ZELK_HERE, memory, id, 0); }

char* place_of(uint64_t memory, uint64_t id) {
  void* place = nullptr;
  EXPECT_EQ(zelkMemoryIdToPtrF(ZELK_HERE, memory, id, &place, 0), 0u);
  return static_cast<char*>(place);
}

uint64_t id_at(uint32_t offset) { return uint64_t(offset) << 32; }

template <class Number>
Number number_at(const char* segment, size_t offset) {
  Number number;
  std::memcpy(&number, segment + offset, sizeof number);
  return number;
}

class SharedBlocks : public testing::Test {
 protected:
  const Started library_;
  const Handle context_ = make_context();
};

/// What processes of other releases find in the memory.
TEST_F(SharedBlocks, LieWhereOthersLookForThem) {
  const Handle memory = make_memory(context_, 1000, 10);
  const char* const segment = place_of(memory, ZELK_MEMORY_HEADER) - 80;
  EXPECT_EQ(std::string(segment, 8), "zelkSSeg");
  const std::vector<uint32_t> words{0x0b100000, 1};
  for (size_t i = 0; i < words.size(); ++i) EXPECT_EQ(number_at<uint32_t>(segment, 8 + 4 * i), words[i]);
  // lock, continuation and number, len, fullLen, hdrLen, hdrOffset, dataOffset, dataOffsetMax
  const std::vector<uint64_t> fields{1, 0, 1000, 1136, 10, 80, 96, 1096};
  for (size_t i = 0; i < fields.size(); ++i)
    EXPECT_EQ(number_at<uint64_t>(segment, 16 + 8 * i), fields[i]) << i;

  Block first, second;
  ASSERT_EQ(allocate(memory, 100, first), 0u);
  EXPECT_EQ(first.id, id_at(136));
  EXPECT_EQ(first.place, segment + 136);
  EXPECT_EQ(std::string(segment + 240, 8), "zelkSBlk");
  EXPECT_EQ(number_at<uint64_t>(segment, 96 + 16), 104u);
  EXPECT_EQ(number_at<uint64_t>(segment, 240 + 16), 856u);
  ASSERT_EQ(allocate(memory, 100, second), 0u);

  for (const bool is_first_first : {true, false}) {
    EXPECT_EQ(free_block(memory, is_first_first ? first.id : second.id), 0u);
    EXPECT_EQ(free_block(memory, is_first_first ? second.id : first.id), 0u);
    EXPECT_EQ(number_at<uint64_t>(segment, 96 + 16), 1000u);
    ASSERT_EQ(allocate(memory, 100, first) + allocate(memory, 100, second), 0u);
  }
}

TEST_F(SharedBlocks, AreUsableUpToTheLastByte) {
  const Handle memory = make_memory(context_, 1000, 0);
  Block big, last, none;
  ASSERT_EQ(allocate(memory, 936, big), 0u);
  ASSERT_EQ(allocate(memory, 24, last), 0u);
  EXPECT_EQ(place_of(memory, last.id), last.place);
  EXPECT_EQ(allocate(memory, 1, none), uint32_t(zelkretFail));
  EXPECT_EQ(free_block(memory, last.id) + free_block(memory, big.id), 0u);

  ASSERT_EQ(allocate(memory, 960, big), 0u);  // what is left has no room for a block of its own
  EXPECT_EQ(allocate(memory, 1, none), uint32_t(zelkretFail));
}

TEST_F(SharedBlocks, AreRefusedWhereThereAreNone) {
  const Handle memory = make_memory(context_, 1000, 0);
  Block block;
  ASSERT_EQ(allocate(memory, 100, block), 0u);
  EXPECT_EQ(free_block(memory, block.id), 0u);
  for (const uint64_t id : {block.id, id_at(0), id_at(121), id_at(200), id_at(1119), id_at(1200),
                            id_at(UINT32_MAX), id_at(120) | 1, id_at(120) | 100, ZELK_MEMORY_HEADER})
    EXPECT_EQ(free_block(memory, id), uint32_t(zelkretFail)) << std::hex << id;

  void* place = nullptr;
  uint64_t id = 0;
  const char* const segment = place_of(memory, id_at(0));
  for (const uint64_t missing : {ZELK_MEMORY_HEADER, id_at(1120), id_at(0) | 1})
    EXPECT_EQ(zelkMemoryIdToPtrF(ZELK_HERE, memory, missing, &place, 0), uint32_t(zelkretFail));
  EXPECT_EQ(zelkMemoryPtrToIdF(ZELK_HERE, memory, segment + 1119, &id, 0), 0u);
  EXPECT_EQ(id, id_at(1119));
  EXPECT_EQ(zelkMemoryPtrToIdF(ZELK_HERE, memory, segment + 1120, &id, 0), uint32_t(zelkretFail));
  EXPECT_EQ(zelkMemoryPtrToIdF(ZELK_HERE, memory, nullptr, &id, 0), uint32_t(zelkretFail));
  EXPECT_EQ(zelkMemoryAllocF(ZELK_HERE, memory, nullptr, nullptr, 1, 0), uint32_t(zelkretFail));
  EXPECT_EQ(allocate(memory, UINT64_MAX, block), uint32_t(zelkretFail));

  Block none;
  // Somebody who wrote over the end of his block, and over a length.
  ASSERT_EQ(allocate(memory, 8, block), 0u);
  const std::string next(block.place + 8, 40);
  std::memset(block.place + 8, 'x', 40);
  EXPECT_EQ(free_block(memory, block.id), uint32_t(zelkretFail));
  EXPECT_EQ(allocate(memory, 8, none), uint32_t(zelkretFail));
  next.copy(block.place + 8, 40);
  const uint64_t length = 16;
  std::memcpy(block.place - 24, &length, sizeof length);
  EXPECT_EQ(free_block(memory, block.id), uint32_t(zelkretFail));
  EXPECT_EQ(allocate(memory, 8, none), uint32_t(zelkretFail));
  EXPECT_EQ(zelkDumpF(ZELK_HERE, memory, 0), 0u);
}

TEST_F(SharedBlocks, NeedMemoryThatIsWholeAndHasItsName) {
  uint64_t refused = 1;
  const auto make = [&](const char* name, uint64_t length, uint64_t header_length, uint32_t flags) {
    const uint32_t code = zelkMemoryF(ZELK_HERE, context_, &refused, name, length, header_length, flags);
    EXPECT_EQ(refused, 0u);
    return code;
  };
  EXPECT_EQ(make(kName, 0, 0, ZELK_MEMORY_OPEN), uint32_t(zelkretFail));
  EXPECT_EQ(make(kName, uint64_t(1) << 32, 0, 0), uint32_t(zelkretFail));
  EXPECT_EQ(make(kName, UINT64_MAX - 100, 0, 0), uint32_t(zelkretFail));
  EXPECT_EQ(make(kName, 0, UINT64_MAX, 0), uint32_t(zelkretFail));
  for (const char* const name : {"nothing://x", "", static_cast<const char*>(nullptr)})
    EXPECT_EQ(make(name, 1, 0, 0), uint32_t(zelkretFail));

  const Handle memory = make_memory(context_, 1000, 8);
  EXPECT_EQ(make(kName, 1000, 8, 0), uint32_t(zelkretFail));
  char* const segment = place_of(memory, ZELK_MEMORY_HEADER) - 80;
  const std::string before(segment, 80);
  const Handle second = make_memory(context_, 0, 0, ZELK_MEMORY_OPEN);
  EXPECT_EQ(std::string(segment, 80), before);
  const uint32_t unfinished = 0;
  std::memcpy(segment + 12, &unfinished, sizeof unfinished);
  EXPECT_EQ(make(kName, 0, 0, ZELK_MEMORY_OPEN), uint32_t(zelkretFail));

  // Without a module that knows memory there is none.
  Handle null;
  ASSERT_EQ(zelkMemoryF(ZELK_HERE, context_, null.place(), "null://x", 1, 0, 0), 0u);
  Block block;
  EXPECT_EQ(allocate(null, 1, block), uint32_t(zelkretFail));
  char text[8];
  EXPECT_EQ(zelkGetAttributeStringF(ZELK_HERE, memory, "name", text, sizeof text, nullptr, 0),
            uint32_t(zelkretInvalidAttribute));
}

/// A process of an earlier release leaves no sign of who it was.
TEST_F(SharedBlocks, AreRefusedWhileSomebodyUnknownKeepsTheLock) {
  const Handle memory = make_memory(context_, 1000, 8);
  const std::atomic_ref<uint64_t> lock(
      *reinterpret_cast<uint64_t*>(place_of(memory, ZELK_MEMORY_HEADER) - 80 + 16));
  lock = 2;
  Block block;
  EXPECT_EQ(allocate(memory, 1, block), uint32_t(zelkretFail));
  lock = 1;
  EXPECT_EQ(allocate(memory, 1, block), 0u);
}

/// Several processes allocate and free as they like. Each fills its blocks, and nobody else's shine through.
int use_at_random(unsigned seed) {
  const Started library;
  const Handle context = make_context(), memory = make_memory(context, 0, 0, ZELK_MEMORY_OPEN);
  std::mt19937 random(seed);
  std::map<uint64_t, std::string> own;
  for (int i = 0; i < 20'000; ++i) {
    if (own.empty() || random() % 2) {
      const std::string text(random() % 300 + 1, char('a' + seed + random() % 8));
      Block block;
      if (allocate(memory, text.size(), block)) continue;  // full
      text.copy(block.place, text.size());
      own.emplace(block.id, text);
    } else {
      auto block = own.lower_bound(random() % 20'000 * (uint64_t(1) << 32));
      if (block == own.end()) block = own.begin();
      if (std::memcmp(place_of(memory, block->first), block->second.data(), block->second.size())) return 1;
      if (free_block(memory, block->first)) return 2;
      own.erase(block);
    }
  }
  for (const auto& [id, text] : own) {
    if (std::memcmp(place_of(memory, id), text.data(), text.size())) return 3;
    if (free_block(memory, id)) return 4;
  }
  return 0;
}

TEST(SharedMemories, HoldTheBlocksOfManyProcesses) {
  // Forked before the library starts.
  int ready[2];
  ASSERT_EQ(::pipe(ready), 0);
  std::list<Child> users;
  for (unsigned seed = 0; seed < 3; ++seed) {
    users.emplace_back([&, seed] {
      char byte;
      return ::read(ready[0], &byte, 1) == 1 ? use_at_random(seed * 8) : 9;
    });
  }
  const Started library;
  const Handle context = make_context(), memory = make_memory(context, 20'000, 0);
  ASSERT_EQ(::write(ready[1], "xxx", 3), 3);
  for (Child& user : users) EXPECT_EQ(user.wait(), 0);
  Block all;
  EXPECT_EQ(allocate(memory, 20'000, all), 0u);
}

TEST(SharedMemories, GoOnWithoutThoseWhoAreKilledInThem) {
  ::alarm(20);
  const auto work_until_killed = [] {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    ::raise(SIGSTOP);  // forked before the library starts
    const Started library;
    const Handle context = make_context(), memory = make_memory(context, 0, 0, ZELK_MEMORY_OPEN);
    const auto work = [&] {
      for (Block block; allocate(memory, 100, block) == 0 && free_block(memory, block.id) == 0;)
        std::atomic_ref<char>(*place_of(memory, ZELK_MEMORY_HEADER)) = 1;
    };
    const std::jthread others[] = {std::jthread(work), std::jthread(work)};
    work();
    return 0;
  };
  std::list<Child> users;
  for (int i = 0; i < 50; ++i) users.emplace_back(work_until_killed);
  const Started library;
  const Handle context = make_context(), memory = make_memory(context, 100'000, 8);
  const std::atomic_ref<char> has_begun(*place_of(memory, ZELK_MEMORY_HEADER));
  std::mt19937 random(1);
  for (Child& user : users) {
    has_begun = 0;
    int status;
    ASSERT_EQ(::waitpid(user.pid(), &status, WUNTRACED), user.pid());
    user.kill(SIGCONT);
    while (has_begun == 0) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
    user.kill(SIGKILL);
    EXPECT_EQ(user.wait(), 128 + SIGKILL);
    Block first, second;
    ASSERT_EQ(allocate(memory, 500, first) + allocate(memory, 500, second), 0u);
    ASSERT_EQ(free_block(memory, first.id) + free_block(memory, second.id), 0u);
  }
  Block most;
  EXPECT_EQ(allocate(memory, 70'000, most), 0u);  // they left some blocks behind
}

TEST(SharedMemories, EndWithTheirLastProcess) {
  Child creator([] {
    const Started library;
    const Handle context = make_context(), memory = make_memory(context, 1000, 0);
    ::raise(SIGSTOP);
    return 0;
  });
  int status;
  ASSERT_EQ(::waitpid(creator.pid(), &status, WUNTRACED), creator.pid());
  const Started library;
  const Handle context = make_context();
  Handle memory = make_memory(context, 0, 0, ZELK_MEMORY_OPEN);
  creator.kill(SIGKILL);
  creator.wait();
  Block block;
  EXPECT_EQ(allocate(memory, 1, block), 0u);
  memory.reset();
  memory = make_memory(context, 1000, 0);
}

TEST(SharedMemories, AreOpenToWhoeverCannotMakeThem) {
  const Started library;
  const Handle context = make_context();
  std::barrier both(2);
  const auto make_or_open = [&] {
    for (int i = 0; i < 1500; ++i) {
      both.arrive_and_wait();
      Handle memory;
      const auto get = [&](uint32_t flags) {
        return zelkMemoryF(ZELK_HERE, context, memory.place(), kName, 10'000, 0, flags);
      };
      EXPECT_TRUE(get(0) == 0 || get(ZELK_MEMORY_OPEN) == 0) << i;
      both.arrive_and_wait();
    }
  };
  std::thread other(make_or_open);
  make_or_open();
  other.join();
}

TEST(SharedMemories, AreGoneWithACreatorWhoWasKilled) {
  for (const uint32_t flags : {0u, ZELK_MEMORY_OPEN}) {
    Child creator([] {
      const Started library;
      const Handle context = make_context(), memory = make_memory(context, 1000, 0);
      ::raise(SIGKILL);
      return 0;
    });
    EXPECT_EQ(creator.wait(), 128 + SIGKILL);
    const Started library;
    const Handle context = make_context();
    Handle memory;
    EXPECT_EQ(zelkMemoryF(ZELK_HERE, context, memory.place(), kName, 1000, 0, flags),
              flags ? uint32_t(zelkretFail) : 0u);
  }
}

}  // namespace
}  // namespace qvx::zelk
