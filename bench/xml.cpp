// Canonical text of documents beside libxml2's. The argument is the number of elements or attributes: time
// must grow like it. Then the check of a signed document, beside the least that it takes with other
// libraries: canonical text, digest, one RSA operation.

#include <benchmark/benchmark.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <cstdlib>
#include <string>

#include "qvx/clsxc14n.h"
#include "qvx/clsxdsig.h"
#include "qvx/clsxutil_text.h"

namespace {

/// Shaped like a cluster profile; 8,000 elements are 1 MB.
std::string profile(int64_t elements) {
  std::string text = "<p:profile xmlns:p='urn:profile' xmlns='urn:default' name='cluster'>\n";
  // Each round writes two elements, a network and its description, hence the step of two: 8,000
  // elements are 4,000 networks. The root is not counted.
  for (int64_t i = 0; i < elements; i += 2) {
    const std::string number = std::to_string(i);
    text += "  <p:network id='" + number + "' address='192.168.0." + number +
            "' adapter='eth0' use='public cluster_interconnect' mode='static' priority='1'>\n"
            "    <p:description p:language='en'>The network number " +
            number + " of this &amp; other clusters</p:description>\n  </p:network>\n";
  }
  return text + "</p:profile>\n";
}

std::string attributes(int64_t count) {
  std::string text = "<a";
  // The names come out of order, so that canonical text has to sort them: for 8,000 they begin b0,
  // b7919, b7838. They stay distinct, as XML demands, as long as the count is no multiple of the
  // prime 7919.
  for (int64_t i = 0; i < count; ++i) text += " b" + std::to_string(i * 7919 % count) + "='1'";
  return text + "/>";
}

// Every prefix is in scope for every child. Code that goes through all declarations at each
// element does work that grows with the square of the count: 200 of them already make 40,000
// pairs.
std::string declarations(int64_t count) {
  std::string text = "<a";
  for (int64_t i = 0; i < count; ++i) text += " xmlns:b" + std::to_string(i) + "='urn:b'";
  text += ">";
  for (int64_t i = 0; i < count; ++i) text += "<c/>";
  return text + "</a>";
}

using Document = std::string(int64_t);

const clscb* const kCallbacks = clskgcbGetDefaultCallbacks();

// Aborts if the text cannot be parsed. The caller owns the document and gives it back with
// qvx_xml_release.
qvx_xml_node* load(const std::string& text) {
  qvx_xml_node* document;
  if (clsxutil_XmlLoadDom(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr, text.data(),
                          uint32_t(text.size()), 0, nullptr, &document)) {
    std::abort();
  }
  return document;
}

// Parsing stays outside the timed loop; each round makes the canonical text and frees it.
// Throughput is counted in bytes of the source text, as in libxml2(), so the two can be compared.
void own(benchmark::State& state, Document* make, uint32_t exclusive) {
  const std::string text = make(state.range(0));
  qvx_xml_node* const document = load(text);
  for (auto _ : state) {
    char* canonical;
    clsxc14n_DocC14N(kCallbacks, nullptr, document, exclusive, nullptr, 1, 0, 0, &canonical);
    if (!canonical) std::abort();
    clsxutil_Free(kCallbacks, canonical);
  }
  qvx_xml_release(document);
  state.SetBytesProcessed(state.iterations() * int64_t(text.size()));
}

void libxml2(benchmark::State& state, Document* make, uint32_t exclusive) {
  const std::string text = make(state.range(0));
  // XML_PARSE_HUGE lifts the parser's built-in limits, as these documents are far larger than
  // common ones.
  const xmlDocPtr document = xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, XML_PARSE_HUGE);
  if (!document) std::abort();
  for (auto _ : state) {
    xmlChar* canonical;
    // A null node set means the whole document, and the 1 keeps comments, as in own().
    if (xmlC14NDocDumpMemory(document, nullptr, exclusive ? XML_C14N_EXCLUSIVE_1_0 : XML_C14N_1_0, nullptr, 1,
                             &canonical) < 0) {
      std::abort();
    }
    xmlFree(canonical);
  }
  xmlFreeDoc(document);
  state.SetBytesProcessed(state.iterations() * int64_t(text.size()));
}

/// A profile of 100 KB.
constexpr int64_t kSigned = 860;

// Encodes a key into a record. Given a null pointer, the OpenSSL encoder allocates the buffer
// itself and returns its length, so the caller must free data with OPENSSL_free.
clsxsecCK record(uint32_t kind, const EVP_PKEY* key, int (*encode)(const EVP_PKEY*, unsigned char**)) {
  unsigned char* bytes = nullptr;
  clsxsecCK record{};
  record.kind = kind;
  record.length = uint32_t(encode(key, &bytes));
  record.data = bytes;
  return record;
}

// Making the key, parsing and signing are done once; only the check is timed. The private key
// serves to sign, the public one to verify.
void verify(benchmark::State& state) {
  EVP_PKEY* const key = EVP_RSA_gen(2048);
  const clsxsecCK private_key = record(1, key, i2d_PrivateKey), public_key = record(2, key, i2d_PUBKEY);
  qvx_xml_node* const document = load(profile(kSigned));
  clsxdsigctx* context;
  qvx_xml_node* signature;
  clsxdsig_Init(kCallbacks, 0, 0, 0, nullptr, nullptr, &context);
  clsxdsig_AddEnvlpdRSASha1Templ(nullptr, kCallbacks, document, nullptr, 0);
  // The template was added to the document just before, and this finds it there. The document must
  // therefore outlive the loop, which works on signature.
  clsxdsig_UtilGet1stSignature(nullptr, document, &signature, nullptr);
  clsxdsig_CKSign(context, &private_key, signature);
  for (auto _ : state) {
    uint32_t result;
    clsxdsig_CKVerify(context, &public_key, signature, &result);
    if (result != CLSXDSIG_VALID) std::abort();
  }
  clsxdsig_Term(&context);
  qvx_xml_release(document);
  OPENSSL_free(private_key.data);
  OPENSSL_free(public_key.data);
  EVP_PKEY_free(key);
}

void verify_with_others(benchmark::State& state) {
  const std::string text = profile(kSigned);
  const xmlDocPtr document = xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, 0);
  EVP_PKEY* const key = EVP_RSA_gen(2048);
  // An RSA signature is as long as its key: 2048 bits are 256 bytes.
  unsigned char signature[256];
  size_t length = sizeof signature;
  EVP_MD_CTX* const signer = EVP_MD_CTX_new();
  EVP_DigestSignInit(signer, nullptr, EVP_sha1(), nullptr, key);
  // Signs a message of zero bytes, so nothing is read from the buffer that also takes the
  // signature. The check in the loop likewise passes a length of 0: it costs a full RSA operation
  // and succeeds whatever the digest is.
  EVP_DigestSign(signer, signature, &length, signature, 0);
  EVP_MD_CTX_free(signer);
  for (auto _ : state) {
    xmlChar* canonical;
    const int size = xmlC14NDocDumpMemory(document, nullptr, XML_C14N_EXCLUSIVE_1_0, nullptr, 0, &canonical);
    unsigned char digest[EVP_MAX_MD_SIZE];
    EVP_Digest(canonical, size_t(size), digest, nullptr, EVP_sha1(), nullptr);
    xmlFree(canonical);
    EVP_MD_CTX* const verifier = EVP_MD_CTX_new();
    EVP_DigestVerifyInit(verifier, nullptr, EVP_sha1(), nullptr, key);
    if (EVP_DigestVerify(verifier, signature, length, digest, 0) != 1) std::abort();
    EVP_MD_CTX_free(verifier);
  }
  EVP_PKEY_free(key);
  xmlFreeDoc(document);
}

void sizes(benchmark::internal::Benchmark* benchmark) {
  // The second size is four times the first, so time that grows linearly grows about fourfold.
  benchmark->Arg(8000)->Arg(32000)->Unit(benchmark::kMillisecond);
}

// The second argument only names the run; the third is the function that makes the text, and the
// last chooses exclusive canonical form.
BENCHMARK_CAPTURE(libxml2, profile, profile, 0)->Apply(sizes);
BENCHMARK_CAPTURE(own, profile, profile, 0)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, exclusive_profile, profile, 1)->Apply(sizes);
BENCHMARK_CAPTURE(own, exclusive_profile, profile, 1)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, attributes, attributes, 0)->Apply(sizes);
BENCHMARK_CAPTURE(own, attributes, attributes, 0)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, declarations, declarations, 0)->Arg(200)->Unit(benchmark::kMillisecond);
// Runs with 200 and also with both large sizes, while libxml2 gets only 200. Only that size can be
// compared directly.
BENCHMARK_CAPTURE(own, declarations, declarations, 0)->Arg(200)->Apply(sizes);

BENCHMARK(verify_with_others)->Unit(benchmark::kMillisecond);
BENCHMARK(verify)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
