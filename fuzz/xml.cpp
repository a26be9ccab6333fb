// Documents from the network: they are read, written in canonical form, copied through a text, and the copy
// must have the same canonical form.

#include <cstdlib>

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

void read(std::string_view text) try {
  const auto document = xml::parse(text);
  std::string written;
  write_tree(*document, written);
  // A document type is not written, and what it adds to elements is lost with it.
  if (document->type()) return;
  const auto copy = xml::parse(written);
  for (const bool exclusive : {false, true}) {
    if (canonical(*document, exclusive) != canonical(*copy, exclusive)) std::abort();
  }
} catch (const xml::ParseError&) {
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  read({data, size});
  return 0;
}
