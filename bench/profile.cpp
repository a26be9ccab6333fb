// A profile from the daemon beside a plain exchange of the same bytes, and one from the cache beside reading
// the same file and parsing it. The argument is the size of the profile.

#include <benchmark/benchmark.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <stdlib.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>

#include "qvx/clskiveo_cache.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_key.h"
#include "qvx/clskiveo_signature.h"
#include "qvx/clsxutil_text.h"
#include "qvx/zelk.h"

namespace {

// Aborts without a message, so a debugger or core dump shows the place.
void check(bool is_good) {
  if (!is_good) std::abort();
}

std::string profile_text(int64_t size) {
  std::string text = "<kp:Kiveo-Profile xmlns:kp=\"" CLSKIVEO_PROFILE_URI
                     "\" ProfileSequence=\"1\" ClusterName=\"clu\"><kp:Network-Profile>";
  // Stops at the first line that reaches the size, so the text is longer than asked by part of a
  // line and the closing tags.
  for (int i = 0; int64_t(text.size()) < size; ++i) {
    text += "<kp:Network id=\"net" + std::to_string(i) +
            "\" IP=\"192.168.0.0\" Adapter=\"eth0\" Use=\"public,cluster_interconnect\"/>\n";
  }
  return text + "</kp:Network-Profile></kp:Kiveo-Profile>";
}

/// A context with a home of its own.
class Client {
 public:
  // The folder and both variables must be there before the context is made. folder_ already holds
  // its pattern, and mkdtemp fills in the name.
  explicit Client(uint32_t flags) {
    check(::mkdtemp(folder_.data()));
    ::setenv("QUARVEX_HOME", folder_.c_str(), 1);
    ::setenv("QVX_STATE_DIR", folder_.c_str(), 1);
    check(!clskiveo_Init(&context, flags | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr));
  }
  Client(const Client&) = delete;
  ~Client() {
    // The context goes before the folder that it was given as its home.
    clskiveo_Term(context);
    std::filesystem::remove_all(folder_);
  }

  const std::string& folder() const { return folder_; }

  clskiveocx* context = nullptr;

 private:
  std::string folder_ = std::filesystem::temp_directory_path() / "qvx-bench-XXXXXX";
};

// From the daemon -------------------------------------------------------------------------------------------

using Pieces = std::array<std::string, 2>;  // the header and the body

/// Gives the context a key of its own, and returns a profile that is signed with it.
std::string signed_text(clskiveocx* context, const std::string& text) {
  EVP_PKEY* const key = EVP_RSA_gen(2048);
  const auto record = [&](uint32_t kind, int (*encode)(const EVP_PKEY*, unsigned char**)) {
    // Null tells OpenSSL to allocate the buffer itself, which is why it is freed with OPENSSL_free
    // below.
    unsigned char* bytes = nullptr;
    clsxsecCK made{};
    made.kind = kind;
    made.length = uint32_t(encode(key, &bytes));
    made.data = bytes;
    return made;
  };
  const clsxsecCK private_key = record(CLSXSEC_RSA_PRIVATE, i2d_PrivateKey),
                  public_key = record(CLSXSEC_RSA_PUBLIC, i2d_PUBKEY);
  // The authority must be set before the profile is signed with it.
  check(!clskiveo_setAuthority(context, CLSKIVEO_PEER, &private_key, &public_key));
  OPENSSL_free(private_key.data);
  OPENSSL_free(public_key.data);
  EVP_PKEY_free(key);

  clskiveop* profile;
  const char* whole;
  uint32_t length;
  check(!clskiveo_makeProfile(context, &profile) && !clskiveo_profileSetXmlText(profile, text.c_str()) &&
        !clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr) &&
        !clskiveo_profileGetXmlTextRef(profile, &whole, &length));
  // Copied while the profile still exists, since `whole` points to text obtained from it.
  std::string copy(whole, length);
  clskiveo_profileDestroy(profile);
  // Drops what stands before the root element, such as an XML declaration, which may not occur
  // inside the envelope. If there were no such element, substr would throw.
  return copy.substr(copy.find("<kp:"));
}

Pieces reply_with(const std::string& profile) {
  const std::string body =
      "<env:Envelope xmlns:env=\"http://www.w3.org/2003/05/soap-envelope\"><env:Body>"
      "<Kiveo-Message xmlns=\"http://xmlns.quarvex/2005/12/kiveo-message#\" MessageType=\"get-response\""
      " Version=\"1.0\"><Arguments Result=\"OK\" ClaimedHost=\"*\" ClaimedName=\"*\" ClaimedAuthority=\"*\""
      " ClaimedVersion=\"*\"/>" +
      profile + "</Kiveo-Message></env:Body></env:Envelope>";
  // The length is that of the body alone, without the header.
  return {"HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n", body};
}

void send(uint64_t endpoint, const Pieces& pieces) {
  // Header first, then body, each as a message of its own; receive() takes them in the same order.
  for (const std::string& piece : pieces)
    check(!zelkSendSyncF(ZELK_HERE, endpoint, 0, piece.data(), uint32_t(piece.size()), nullptr, 0));
}

/// False when the other side has gone.
bool receive(uint64_t endpoint, Pieces& pieces) {
  // A piece's present size is the room it offers, so callers fill the strings beforehand. The
  // sizes stay as they are, whatever arrives.
  for (std::string& piece : pieces) {
    void* place = piece.data();
    uint32_t length;
    if (zelkRecvSyncF(ZELK_HERE, endpoint, &place, uint32_t(piece.size()), &length, nullptr, 0, 0))
      return false;
  }
  return true;
}

/// Answers every request with the same bytes.
class Daemon {
 public:
  Daemon(clskiveocx* context, Pieces reply) : reply_(std::move(reply)) {
    // Listens under the name that the context itself looks for, so clskiveo_getProfile finds this
    // daemon.
    check(!clskiveo_getZELKcx(context, &zelk_) &&
          !clskiveo_getDaemonLocalName(context, url_.data(), url_.size()) &&
          !zelkEndpointF(ZELK_HERE, zelk_, &listener_, url_.data(), ZELK_FRAMED | ZELK_POSTABLE) &&
          !zelkListenF(ZELK_HERE, listener_, 0));
    // Started last, when the listener is ready; a client may connect as soon as the constructor
    // returns.
    thread_ = std::thread([this] { serve(); });
  }
  Daemon(const Daemon&) = delete;
  ~Daemon() {
    // Wakes the thread from its accept, which then ends the loop. Without it the join would wait
    // forever, and the listener must outlive the thread.
    zelkPostF(ZELK_HERE, listener_, 0);
    thread_.join();
    zelkDestroyF(ZELK_HERE, listener_, 0);
  }

  /// What a client of the daemon sends and receives, without looking at it.
  void exchange() const {
    // Connects anew each time, so the cost of a connection is part of the figure.
    uint64_t endpoint, address;
    check(!zelkEndpointF(ZELK_HERE, zelk_, &endpoint, "ipc", ZELK_FRAMED) &&
          !zelkAddressF(ZELK_HERE, zelk_, &address, url_.data(), 0) &&
          !zelkConnectSyncF(ZELK_HERE, endpoint, address, 0));
    // Filler of 120 and 500 bytes; serve() doesn't read what is in it.
    send(endpoint, {std::string(120, 'h'), std::string(500, 'b')});
    // Just the room that the known reply takes.
    Pieces reply{std::string(reply_[0].size(), '\0'), std::string(reply_[1].size(), '\0')};
    check(receive(endpoint, reply));
    benchmark::DoNotOptimize(reply);
    zelkDestroyF(ZELK_HERE, endpoint, 0);
    zelkDestroyF(ZELK_HERE, address, 0);
  }

 private:
  // Serves one connection after another. The request buffers are reused and take up to 10,000
  // bytes for each piece.
  void serve() const {
    uint64_t endpoint;
    Pieces request{std::string(10'000, '\0'), std::string(10'000, '\0')};
    while (zelkAcceptSyncF(ZELK_HERE, listener_, &endpoint, 0) == 0) {
      if (receive(endpoint, request)) send(endpoint, reply_);
      // Expected to fail: it waits until the client has closed, so the daemon isn't the first to
      // drop the connection.
      receive(endpoint, request);  // the client ends the connection
      zelkDestroyF(ZELK_HERE, endpoint, 0);
    }
  }

  const Pieces reply_;
  std::array<char, 256> url_;
  uint64_t zelk_ = 0, listener_ = 0;
  std::thread thread_;
};

// Shared by both daemon benchmarks, so that they run with the same kind of context.
constexpr uint32_t kWithoutWallet = CLSKIVEO_THREADED | CLSKIVEO_TOLERANT;

void from_daemon(benchmark::State& state) {
  const Client client(kWithoutWallet);
  // Declared after the client and so destroyed before it: the thread has stopped by the time the
  // context ends. Key, signature and text are made outside the timed loop.
  const Daemon daemon(client.context, reply_with(signed_text(client.context, profile_text(state.range(0)))));
  for (auto _ : state) {
    clskiveop* profile;
    check(!clskiveo_getProfile(client.context, &profile));
    clskiveo_profileDestroy(profile);
  }
}

void plain_exchange(benchmark::State& state) {
  const Client client(kWithoutWallet);
  const Daemon daemon(client.context, reply_with(signed_text(client.context, profile_text(state.range(0)))));
  for (auto _ : state) daemon.exchange();
}

// From the cache --------------------------------------------------------------------------------------------

/// A cache with a profile of that size.
class Cache : public Client {
 public:
  explicit Cache(int64_t size) : Client(CLSKIVEO_NO_ZELK) {
    // The temporary stream closes at the end of this statement, so the text is in the file before
    // the provider starts.
    std::ofstream(file()) << profile_text(size);
    check(
        !clskiveocfProviderDirInit(context, nullptr, folder().c_str(), &record.operations, &record.provider));
  }
  // Runs before the destructor of Client, so the provider ends while its context and folder still
  // exist.
  ~Cache() { record.operations->termf(record.provider); }

  std::string file() const { return folder() + "/profile.xml"; }

  clskiveocprov record{nullptr, 5, nullptr, nullptr};
};

void from_cache(benchmark::State& state) {
  // Names the root element, with its namespace, as the place where ClusterName is looked up.
  constexpr clsxutil_step kRoot{"Kiveo-Profile", 0, CLSKIVEO_PROFILE_URI, 0, 0};
  const Cache cache(state.range(0));
  for (auto _ : state) {
    clskiveop* profile;
    const char* name;
    // An attribute is read too, so that parsing counts even if it were put off until first use.
    check(!clskiveoc_cacheToProfile(cache.context, &cache.record, CLSKIVEO_CURRENT, &profile) &&
          !clskiveo_profileGetXmlAttrValRef(profile, &name, nullptr, "ClusterName", &kRoot, nullptr));
    benchmark::DoNotOptimize(name);
    clskiveo_profileDestroy(profile);
  }
}

void read_and_parse(benchmark::State& state) {
  const Cache cache(state.range(0));
  for (auto _ : state) {
    std::ostringstream text;
    // The temporary file stream lives until the end of the statement, long enough for its buffer
    // to be read out.
    text << std::ifstream(cache.file()).rdbuf();
    const std::string bytes = text.str();
    qvx_xml_node* document;
    check(!clsxutil_XmlLoadDom(clskgcbGetDefaultCallbacks(), nullptr, 0, nullptr, nullptr, nullptr,
                               bytes.data(), uint32_t(bytes.size()), 0, nullptr, &document));
    benchmark::DoNotOptimize(document);
    qvx_xml_release(document);
  }
}

/// A daemon's reply holds less than 256 KiB.
void sizes(benchmark::internal::Benchmark* benchmark) {
  // 256,000 leaves 6144 bytes below 256 KiB for envelope and signature. Real time is used because
  // the daemon works on another thread, whose CPU time wouldn't be counted.
  benchmark->Arg(4'000)->Arg(256'000)->Unit(benchmark::kMicrosecond)->UseRealTime();
}
BENCHMARK(from_daemon)->Apply(sizes);
BENCHMARK(plain_exchange)->Apply(sizes);
BENCHMARK(from_cache)->Apply(sizes);
BENCHMARK(read_and_parse)->Apply(sizes);

}  // namespace

BENCHMARK_MAIN();
