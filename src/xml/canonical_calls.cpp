/*
 * Offers canonical text to callers that work with plain pointers, flags and error codes. The
 * arguments become a CanonicalForm and a Selection, canonical_text does the work, and the result
 * is appended to a buffer. The variants for a node and a node set go through clsxc14n_DocC14NEx,
 * while clsxc14n_DocC14N makes its own buffer and hands over the block.
 */
#include "platform/text.h"
#include "qvx/clsxc14n.h"
#include "xml/canonical.h"
#include "xml/failure.h"

using namespace qvx;

namespace {

enum Mode : uint32_t { kOneNode = 1, kNodeSet = 2 };

// The prefixes are views of the caller's strings, which must live until the text is made. Null
// slots are skipped.
CanonicalForm form_of(uint32_t exclusive, uint32_t comments, const clsxarray* prefixes) {
  CanonicalForm form{.exclusive = exclusive != 0, .comments = comments != 0, .prefixes = {}};
  for (uint64_t i = 0; prefixes && i < prefixes->count; ++i) {
    if (prefixes->slots[i]) form.prefixes.push_back(static_cast<const char*>(prefixes->slots[i]));
  }
  return form;
}

Selection selection_of(uint32_t mode, const void* argument, Selection::Function function) {
  // `mode` alone tells what `argument` points to, so with an unknown mode it is not read. Then, as
  // with a null argument, the function decides, or the default Selection if there is none.
  if (!argument || (mode != kOneNode && mode != kNodeSet)) {
    return function ? Selection(std::move(function)) : Selection();
  }
  std::vector<const xml::Node*> roots;
  if (mode == kOneNode) {
    roots.push_back(static_cast<const xml::Node*>(argument));
  } else {
    const auto& nodes = *static_cast<const clsxarray*>(argument);
    for (uint64_t i = 0; i < nodes.count; ++i) {
      if (nodes.slots[i]) roots.push_back(static_cast<const xml::Node*>(nodes.slots[i]));
    }
  }
  return Selection(roots, std::move(function));
}

void append(clsxbuf* buf, const std::string& text) {
  must(clsxbuf_AppendTextN(buf, text.data(), text.size()));
}

}  // namespace

uint64_t clsxc14n_DocC14N(const clscb* cb, qvx_xml*, const qvx_xml_node* document, uint32_t exclusive,
                          const char* prefixes, uint32_t comments, uint64_t size, uint64_t step,
                          char** text) {
  *text = nullptr;
  clsxbuf buf;
  if (clsxbuf_Create(cb, size, step, &buf)) return CLSXERR_OK;
  const uint64_t result = result_of([&] {
    if (!document) return;
    CanonicalForm form = form_of(exclusive, comments, nullptr);
    for (std::string_view rest = prefixes ? prefixes : ""; !rest.empty();) {
      // Empty fields are skipped, so "a,,b" lists a and b. The default namespace therefore has to
      // be asked for as "#default" here, while an array may also hold an empty text.
      if (const std::string_view prefix = take_field(rest, ','); !prefix.empty())
        form.prefixes.push_back(prefix);
    }
    append(&buf, canonical_text(*document, form, Selection()));
  });
  // After success the block is not freed, as it passes to the caller through `text`.
  if (result) clsxbuf_Free(&buf);
  *text = buf.buf_clsxbuf;
  return CLSXERR_OK;
}

uint64_t clsxc14n_DocC14NNode(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document, uint32_t exclusive,
                              const clsxarray* prefixes, uint32_t comments, const qvx_xml_node* node,
                              clsxbuf* buf) {
  // A null node selects what the default Selection does. The cast only fits the parameter type:
  // without a callback, `argument` is just read.
  return clsxc14n_DocC14NEx(cb, xml, document, exclusive, prefixes, comments, nullptr, kOneNode,
                            const_cast<qvx_xml_node*>(node), buf);
}

uint64_t clsxc14n_DocC14NNodeSet(const clscb* cb, qvx_xml* xml, const qvx_xml_node* document,
                                 uint32_t exclusive, const clsxarray* prefixes, uint32_t comments,
                                 const clsxarray* nodes, clsxbuf* buf) {
  return clsxc14n_DocC14NEx(cb, xml, document, exclusive, prefixes, comments, nullptr, kNodeSet,
                            const_cast<clsxarray*>(nodes), buf);
}

uint64_t clsxc14n_DocC14NEx(const clscb*, qvx_xml* xml, const qvx_xml_node* document, uint32_t exclusive,
                            const clsxarray* prefixes, uint32_t comments, clsxc14n_member member,
                            uint32_t mode, void* argument, clsxbuf* buf) {
  if (!document || !buf) return CLSXERR_OK;
  return result_of([&] {
    Selection::Function function;
    // The same `argument` goes to the callback and, if `mode` says so, also names the roots, so a
    // callback used with a mode receives the node or array.
    if (member) function = [=](const xml::Node& node) { return member(xml, &node, argument) != 0; };
    // The text is complete before `append` starts, so a failure while making it leaves the buffer
    // as it was.
    append(buf, canonical_text(*document, form_of(exclusive, comments, prefixes),
                               selection_of(mode, argument, std::move(function))));
  });
}
