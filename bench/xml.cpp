// Canonical text of documents beside libxml2's, which also has to follow the recommendations for it. The
// argument is the number of elements or attributes: time must grow like it.

#include <benchmark/benchmark.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>

#include <cstdlib>
#include <string>

#include "qvx/clsxc14n.h"
#include "qvx/clsxutil_text.h"

namespace {

/// Shaped like a cluster profile; 8,000 elements are 1 MB.
std::string profile(int64_t elements) {
  std::string text = "<p:profile xmlns:p='urn:profile' xmlns='urn:default' name='cluster'>\n";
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
  for (int64_t i = 0; i < count; ++i) text += " b" + std::to_string(i * 7919 % count) + "='1'";
  return text + "/>";
}

std::string declarations(int64_t count) {
  std::string text = "<a";
  for (int64_t i = 0; i < count; ++i) text += " xmlns:b" + std::to_string(i) + "='urn:b'";
  text += ">";
  for (int64_t i = 0; i < count; ++i) text += "<c/>";
  return text + "</a>";
}

using Document = std::string(int64_t);

void own(benchmark::State& state, Document* make, uint32_t exclusive) {
  const std::string text = make(state.range(0));
  const clscb* const callbacks = clskgcbGetDefaultCallbacks();
  qvx_xml_node* document;
  if (clsxutil_XmlLoadDom(callbacks, nullptr, 0, nullptr, nullptr, nullptr, text.data(),
                          uint32_t(text.size()), 0, nullptr, &document)) {
    std::abort();
  }
  for (auto _ : state) {
    char* canonical;
    clsxc14n_DocC14N(callbacks, nullptr, document, exclusive, nullptr, 1, 0, 0, &canonical);
    if (!canonical) std::abort();
    clsxutil_Free(callbacks, canonical);
  }
  qvx_xml_release(document);
  state.SetBytesProcessed(state.iterations() * int64_t(text.size()));
}

void libxml2(benchmark::State& state, Document* make, uint32_t exclusive) {
  const std::string text = make(state.range(0));
  const xmlDocPtr document = xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, XML_PARSE_HUGE);
  if (!document) std::abort();
  for (auto _ : state) {
    xmlChar* canonical;
    if (xmlC14NDocDumpMemory(document, nullptr, exclusive ? XML_C14N_EXCLUSIVE_1_0 : XML_C14N_1_0, nullptr, 1,
                             &canonical) < 0) {
      std::abort();
    }
    xmlFree(canonical);
  }
  xmlFreeDoc(document);
  state.SetBytesProcessed(state.iterations() * int64_t(text.size()));
}

void sizes(benchmark::internal::Benchmark* benchmark) {
  benchmark->Arg(8000)->Arg(32000)->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(libxml2, profile, profile, 0)->Apply(sizes);
BENCHMARK_CAPTURE(own, profile, profile, 0)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, exclusive_profile, profile, 1)->Apply(sizes);
BENCHMARK_CAPTURE(own, exclusive_profile, profile, 1)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, attributes, attributes, 0)->Apply(sizes);
BENCHMARK_CAPTURE(own, attributes, attributes, 0)->Apply(sizes);
BENCHMARK_CAPTURE(libxml2, declarations, declarations, 0)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(own, declarations, declarations, 0)->Arg(200)->Apply(sizes);

}  // namespace

BENCHMARK_MAIN();
