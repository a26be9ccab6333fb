// Reads and writes of registry keys, each beside the plain system calls that do the same to a file: reading
// it whole, and replacing its bytes so that they are on disk.

#include "qvx/registry.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace {

// Times reads and writes of one text key against a plain file that holds the same bytes. For each
// run the fixture makes a fresh folder, points QVX_STATE_DIR at it, opens the registry and fills
// both key and file, so that the read benchmarks find something. The helpers share value_ as the
// source of writes and the target of reads: a read puts back the bytes that a write took from it.
constexpr char kKey[] = "VOREL.CUR.web.STATE";

class Registry : public benchmark::Fixture {
 public:
  void SetUp(const benchmark::State& state) override {
    folder_ = std::filesystem::temp_directory_path() / "qvx-bench-XXXXXX";
    // mkdtemp replaces the X's in place, so folder_ holds the real path only from here on.
    if (!::mkdtemp(folder_.data())) std::abort();
    ::setenv("QVX_STATE_DIR", folder_.c_str(), 1);
    value_.assign(size_t(state.range(0)), 'v');
    plain_ = folder_ + "/plain";
    if (qvx_registry_open(3, &registry_, nullptr, 0) != 0 || write_key() != 0 || !write_plainly())
      std::abort();
  }
  void TearDown(const benchmark::State&) override {
    qvx_registry_close(registry_);
    std::filesystem::remove_all(folder_);
  }

 protected:
  uint32_t write_key() const {
    return qvx_registry_write(registry_, kKey, QVX_REGISTRY_TEXT, value_.data(), uint32_t(value_.size()));
  }
  uint32_t read_key() {
    uint32_t type = 0;
    auto length = uint32_t(value_.size());
    return qvx_registry_read(registry_, kKey, &type, value_.data(), &length);
  }
  bool write_plainly() const {
    const int file = ::open(plain_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    // Each write of a run has the same length and starts at offset 0, so the file needs no
    // truncation. fdatasync makes the call wait for the disk. After a failed open, pwrite gets -1
    // and fails too.
    const bool done = ::pwrite(file, value_.data(), value_.size(), 0) >= 0 && ::fdatasync(file) == 0;
    ::close(file);
    return done;
  }
  bool read_plainly() {
    const int file = ::open(plain_.c_str(), O_RDONLY | O_CLOEXEC);
    const bool done = ::pread(file, value_.data(), value_.size(), 0) >= 0;
    ::close(file);
    return done;
  }

 private:
  std::string folder_;
  std::string plain_;
  std::string value_;
  qvx_registry* registry_ = nullptr;
};

void sizes(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(100)->Arg(100'000); }

BENCHMARK_DEFINE_F(Registry, PlainRead)(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(read_plainly());
}
BENCHMARK_REGISTER_F(Registry, PlainRead)->Apply(sizes);

BENCHMARK_DEFINE_F(Registry, Read)(benchmark::State& state) {
  // One checked read before the clock starts; the timed loop does not look at the results.
  if (read_key() != 0) state.SkipWithError("the key cannot be read");
  for (auto _ : state) benchmark::DoNotOptimize(read_key());
}
BENCHMARK_REGISTER_F(Registry, Read)->Apply(sizes);

BENCHMARK_DEFINE_F(Registry, PlainWrite)(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(write_plainly());
}
// Waiting for the disk takes no CPU time, so wall time has to be measured.
BENCHMARK_REGISTER_F(Registry, PlainWrite)->Apply(sizes)->UseRealTime();

BENCHMARK_DEFINE_F(Registry, Write)(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(write_key());
}
BENCHMARK_REGISTER_F(Registry, Write)->Apply(sizes)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
