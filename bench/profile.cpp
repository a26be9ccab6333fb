// A profile from the cache and a value in it, beside reading the same file and parsing it. The argument is
// the size of the profile.

#include <benchmark/benchmark.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "qvx/clskiveo_cache.h"
#include "qvx/clsxutil_text.h"

namespace {

std::string profile_text(int64_t size) {
  std::string text = "<kp:Kiveo-Profile xmlns:kp=\"" CLSKIVEO_PROFILE_URI
                     "\" ProfileSequence=\"1\" ClusterName=\"clu\"><kp:Network-Profile>";
  for (int i = 0; int64_t(text.size()) < size; ++i) {
    text += "<kp:Network id=\"net" + std::to_string(i) +
            "\" IP=\"192.168.0.0\" Adapter=\"eth0\" Use=\"public,cluster_interconnect\"/>\n";
  }
  return text + "</kp:Network-Profile></kp:Kiveo-Profile>";
}

/// A cache in a directory of its own, with a profile of that size.
class Cache {
 public:
  explicit Cache(int64_t size) {
    if (!::mkdtemp(folder_.data())) std::abort();
    ::setenv("QUARVEX_HOME", folder_.c_str(), 1);
    ::setenv("QVX_STATE_DIR", folder_.c_str(), 1);
    std::ofstream(file()) << profile_text(size);
    if (clskiveo_Init(&context, CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr) ||
        clskiveocfProviderDirInit(context, nullptr, folder_.c_str(), &record.operations, &record.provider)) {
      std::abort();
    }
  }
  ~Cache() {
    record.operations->termf(record.provider);
    clskiveo_Term(context);
    std::filesystem::remove_all(folder_);
  }

  std::string file() const { return folder_ + "/profile.xml"; }

  clskiveocx* context = nullptr;
  clskiveocprov record{nullptr, 5, nullptr, nullptr};

 private:
  std::string folder_ = std::filesystem::temp_directory_path() / "qvx-bench-XXXXXX";
};

void from_cache(benchmark::State& state) {
  constexpr clsxutil_step kRoot{"Kiveo-Profile", 0, CLSKIVEO_PROFILE_URI, 0, 0};
  const Cache cache(state.range(0));
  for (auto _ : state) {
    clskiveop* profile;
    const char* name;
    if (clskiveoc_cacheToProfile(cache.context, &cache.record, CLSKIVEO_CURRENT, &profile) ||
        clskiveo_profileGetXmlAttrValRef(profile, &name, nullptr, "ClusterName", &kRoot, nullptr)) {
      std::abort();
    }
    benchmark::DoNotOptimize(name);
    clskiveo_profileDestroy(profile);
  }
}

void read_and_parse(benchmark::State& state) {
  const Cache cache(state.range(0));
  for (auto _ : state) {
    std::ostringstream text;
    text << std::ifstream(cache.file()).rdbuf();
    const std::string bytes = text.str();
    qvx_xml_node* document;
    if (clsxutil_XmlLoadDom(clskgcbGetDefaultCallbacks(), nullptr, 0, nullptr, nullptr, nullptr, bytes.data(),
                            uint32_t(bytes.size()), 0, nullptr, &document)) {
      std::abort();
    }
    benchmark::DoNotOptimize(document);
    qvx_xml_release(document);
  }
}

BENCHMARK(from_cache)->Arg(4 << 10)->Arg(256 << 10);
BENCHMARK(read_and_parse)->Arg(4 << 10)->Arg(256 << 10);

}  // namespace

BENCHMARK_MAIN();
