// What a resource daemon answers, from the bytes to the caller's records.

#include "platform/wire.h"
#include "resapi/reply.h"

using namespace qvx::resapi;

namespace {

clsvorel_ctx* context() {
  static clsvorel_ctx made = [] {
    clsvorel_ctx context = {};
    clsvorel_init(&context, 0, nullptr);
    return context;
  }();
  return &made;
}

/// The header of a sound message before the given body, so that the fuzzer gets beyond it.
std::string with_header(std::string_view body) {
  std::string bytes = encode(Message());
  bytes.resize(140);
  const uint32_t length = uint32_t(body.size());
  bytes.replace(136, 4, reinterpret_cast<const char*>(&length), 4);
  return bytes.append(body);
}

void take(const Message& reply) {
  clsvorel_reslist entities{context()}, nodes{context()}, outcomes{context()};
  add_entities(reply, CLSVOREL_RESOURCE, entities);
  add_nodes(reply, nodes);
  add_outcomes(context(), outcomes_in(reply, {"r1"}), Display(), outcomes);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  const std::string_view bytes(data, size);
  for (const std::string& message : {std::string(bytes), with_header(bytes)}) {
    try {
      take(decode(message));
    } catch (const qvx::WireError&) {
      continue;
    }
  }
  return 0;
}
