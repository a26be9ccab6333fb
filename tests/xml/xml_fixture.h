/*
 * Gives the XML tests their common tools: loading a text into a document that releases itself,
 * writing a node back to text, and callbacks that either keep traces or drop them. load() and
 * written() are counterparts, so tests can compare documents as strings.
 */
#pragma once

#include <gmock/gmock.h>

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string>

#include "qvx/clsxutil_text.h"

namespace qvx::xml_test {

/// A callback record that keeps its traces, each with a separator behind it.
struct Traces {
  // The callbacks point back to this object, so it must stay where it is; a copy would still write
  // its traces into the original.
  Traces() : callbacks(*clskgcbGetDefaultCallbacks()) {
    callbacks.tracef = keep;
    callbacks.tracectx = this;
  }

  clscb callbacks;
  std::string text;
  const char* separator = "|";

 private:
  QVX_PRINTF(4, 5) static void keep(void* traces, void*, uint32_t, const char* format, ...) {
    // A longer trace is cut to 4999 characters.
    char line[5000];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    auto& self = *static_cast<Traces*>(traces);
    self.text.append(line).append(self.separator);
  }
};

/// The default callbacks without traces.
inline const clscb* const kCallbacks = [] {
  // Static, because the pointer outlives the lambda.
  static clscb callbacks = *clskgcbGetDefaultCallbacks();
  callbacks.tracef = nullptr;
  return &callbacks;
}();

struct ReleaseDocument {
  void operator()(qvx_xml_node* document) const { qvx_xml_release(document); }
};
using OwnedDocument = std::unique_ptr<qvx_xml_node, ReleaseDocument>;

/// Reads a document; null and a reason in the test's output when that fails.
inline OwnedDocument load(const std::string& text, bool discard_whitespace = false) {
  qvx_xml_node* document;
  uint32_t error;
  Traces traces;
  EXPECT_EQ(0u, clsxutil_XmlLoadDom(&traces.callbacks, nullptr, 0, nullptr, nullptr, nullptr, text.data(),
                                    uint32_t(text.size()), discard_whitespace, &error, &document))
      << error << " for " << text;
  return OwnedDocument(document);
}

inline std::string repeated(size_t count, const std::string& text) {
  std::string all;
  for (size_t i = 0; i < count; ++i) all += text;
  return all;
}

inline std::string written(const qvx_xml_node* node) {
  uint64_t size = 0;
  // Without a buffer the call only tells the length, which leaves out the terminator.
  clsxutil_XML2Text(kCallbacks, nullptr, node, nullptr, &size);
  std::string text(size, '\0');
  // Room for the terminator, which lands in the string's own final zero: "<a/>" has size 4 and is
  // written with 5.
  ++size;
  EXPECT_EQ(0u, clsxutil_XML2Text(kCallbacks, nullptr, node, text.data(), &size));
  return text;
}

}  // namespace qvx::xml_test
