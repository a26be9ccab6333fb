#include <pthread.h>

#include <cstring>
#include <new>

#include "platform/xml/parser.h"
#include "qvx/clsxutil_text.h"
#include "qvx/scls_lock.h"
#include "xml/call_trace.h"
#include "xml/context.h"
#include "xml/pieces.h"
#include "xml/writer.h"
#include "xml/xml_error.h"

using namespace qvx;

namespace {

constexpr uint32_t kNoMemory = 2;

/// Runs `read` and returns the parser's error, after the context's handler has heard of it.
template <class Read>
uint32_t attempt(const qvx_xml* xml, const Read& read) {
  const auto report = [&](const char* message, uint32_t error) {
    if (xml && xml->handler) xml->handler(xml->context, message, error);
    return error;
  };
  try {
    read();
    return 0;
  } catch (const xml::ParseError& error) {
    return report(error.what(), error.number);
  } catch (const std::bad_alloc&) {
    return report("There is not enough memory.", kNoMemory);
  }
}

void trace_refused_text(const TraceTarget& target, const char* function, const char* what,
                        std::string_view text) {
  clsxutil_Tprintf(target.cb, function, target.component, target.level, "%s", what);
  trace_in_pieces(target, function, text, 90);
}

class MaybeLock {
 public:
  MaybeLock(void* thread, void* mutex)
      : thread_(thread), mutex_(thread ? static_cast<pthread_mutex_t*>(mutex) : nullptr) {
    if (mutex_) sclsumxa(thread_, mutex_);
  }
  MaybeLock(const MaybeLock&) = delete;
  ~MaybeLock() {
    if (mutex_) sclsumxr(thread_, mutex_);
  }

 private:
  void* const thread_;
  pthread_mutex_t* const mutex_;
};

}  // namespace

uint64_t clsxutil_XmlLoadDom(const clscb* cb, void* component, uint32_t level, void* thread, void* mutex,
                             qvx_xml* xml, const char* text, uint32_t length, uint32_t discard_whitespace,
                             uint32_t* xml_error, qvx_xml_node** document) {
  constexpr const char* kFunction = "clsxutil_XmlLoadDom";
  if (!document) return CLSXERR_NULL;
  const TraceTarget target{cb, component, level};
  const CallTrace trace(target, kFunction, "clsxutil", __LINE__);
  *document = nullptr;
  const std::string_view source(text, text ? length : 0);
  const uint32_t error = attempt(xml, [&] {
    const MaybeLock lock(thread, mutex);
    *document = xml::parse(source, {.discard_whitespace = discard_whitespace != 0}).release();
  });
  if (xml_error) *xml_error = error;
  if (error) {
    clsxutil_dumpxmlerr(cb, component, level, xml, kFunction, error);
    if (text && error != kNoMemory)
      trace_refused_text(target, kFunction, "XML text failed to parse: ", source);
  }
  return trace.exit(result_of_xml_error(error), __LINE__);
}

uint64_t clsxutil_Text2Frag(qvx_xml* xml, const clscb* cb, qvx_xml_node* document, const char* text,
                            const char* encoding, uint32_t discard_whitespace, qvx_xml_node** fragment,
                            uint32_t* xml_error) {
  if (!document || !fragment) return CLSXERR_NULL;
  *fragment = nullptr;
  const std::string_view source = text ? text : "";
  const uint32_t error = attempt(xml, [&] {
    xml::Document& owner = document->document();
    const xml::ParseOptions options{.encoding = encoding, .discard_whitespace = discard_whitespace != 0};
    *fragment = owner.keep(xml::parse_fragment(owner, source, options));
  });
  if (xml_error) *xml_error = error;
  if (error && error != kNoMemory) {
    trace_refused_text({cb, nullptr, 0}, nullptr, "XML text frag failed to parse: ", source);
  }
  return result_of_xml_error(error);
}

uint64_t clsxutil_XmlDomDeepCloneNode(const clscb* cb, void* component, uint32_t level, void* thread,
                                      void* mutex, qvx_xml* xml, const qvx_xml_node* node,
                                      uint32_t* xml_error, qvx_xml_node** document) {
  constexpr const char* kFunction = "clsxutil_XmlDomDeepCloneNode";
  if (!document) return CLSXERR_NULL;
  const CallTrace trace({cb, component, level}, kFunction, "clsxutil", __LINE__);
  *document = nullptr;
  if (xml_error) *xml_error = 0;
  if (!node) return trace.exit(CLSXERR_NULL, __LINE__);
  char* text;
  uint64_t length;
  uint64_t result = clsxutil_XML2TextAlloc(cb, xml, node, 0, 0, &text, &length);
  if (!result && length > UINT32_MAX) result = CLSXERR_BUFFER_TOO_SMALL;
  if (!result) {
    result = clsxutil_XmlLoadDom(cb, component, level, thread, mutex, xml, text, uint32_t(length), 0,
                                 xml_error, document);
  } else if (level != 0) {
    clsxutil_Tprintf(cb, kFunction, component, 1,
                     "[at clsxutil:2700] Result: (%u) %s. Xml2TextAlloc doc:%p,len:%u", unsigned(result),
                     clsxutil_getErrStr(result), static_cast<const void*>(node), unsigned(length));
  }
  if (text) clsxutil_Free(cb, text);
  return trace.exit(result, __LINE__);
}
