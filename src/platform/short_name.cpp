#include "platform/short_name.h"

#include "platform/sha256.h"
#include "platform/text.h"

namespace qvx {

std::string digest_name(std::string_view text) {
  const auto hash = sha256(text);
  std::string name = "=";
  for (size_t i = 0; i < 16; ++i) name += format("%02x", hash[i]);
  return name;
}

std::string short_name(std::string_view text, size_t most) {
  if (text.size() <= most) return std::string(text);
  const std::string digest = digest_name(text);
  return std::string(text.substr(0, most - digest.size())) + digest;
}

}  // namespace qvx
