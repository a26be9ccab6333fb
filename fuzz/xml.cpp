// Documents from the network: they are read, written in canonical form, copied through a text, and the copy
// must have the same canonical form.

#include <cstdlib>

#include "documents.h"
#include "platform/xml/parser.h"
#include "xml/canonical.h"
#include "xml/failure.h"
#include "xml/writer.h"

namespace {

using namespace qvx;

std::string canonical(const xml::Document& document, bool exclusive) try {
  return canonical_text(document, {.exclusive = exclusive, .comments = true, .prefixes = {"a", "#default"}},
                        {});
} catch (const Failure& failure) {
  return failure.what();
}

void copy(const xml::Document& document) noexcept {
  std::string written;
  write_tree(document, written);
  const auto copy = xml::parse(written);
  for (const bool exclusive : {false, true}) {
    if (canonical(document, exclusive) != canonical(*copy, exclusive)) std::abort();
  }
}

void read(std::string_view text) try { copy(*xml::parse(text)); } catch (const xml::ParseError&) {
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  read({data, size});
  read(document_from({data, size}));
  read(kDocumentType + document_from({data, size}));
  return 0;
}
