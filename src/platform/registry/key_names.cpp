/*
 * Turns names of keys into paths of folders and back. key_path() encodes each part before it
 * measures it, and key_name() decodes part by part, starting from the top folder.
 */
#include "platform/registry/key_names.h"

#include <climits>

#include "platform/registry/key_store.h"
#include "platform/text.h"

namespace qvx {

std::string key_path(std::string_view key, char separator, bool any_case) {
  std::string path;
  for (std::string_view rest = key;;) {
    const size_t end = rest.find(separator);
    const std::string part = file_name(rest.substr(0, end));
    // Lengths count after encoding, where one byte may take three. An empty part, as in "a..b"
    // split at dots, is refused.
    if (part.empty() || part.size() > NAME_MAX || path.size() + part.size() > PATH_MAX / 2) {
      throw KeyStoreError(KeyTrouble::bad_name, "not a key's name: " + std::string(key));
    }
    if (!path.empty()) path += '/';
    path += any_case ? lower(part) : part;
    if (end == std::string_view::npos) return path;
    rest.remove_prefix(end + 1);
  }
}

std::string key_part(std::string_view folder) {
  std::string part;
  while (!folder.empty()) {
    const bool encoded = folder.size() >= 3 && folder[0] == '%';
    // "a%2eb" gives "a.b": 2e is read as hexadecimal and three bytes are used up. A '%' without
    // two such digits stays as it is.
    const auto code = encoded ? to_number<uint8_t>(folder.substr(1, 2), 16) : std::nullopt;
    part += code ? char(*code) : folder[0];
    folder.remove_prefix(code ? 3 : 1);
  }
  return part;
}

std::string key_name(std::string_view path, char separator) {
  const size_t slash = path.rfind('/');
  if (slash == std::string_view::npos) return key_part(path);
  return key_name(path.substr(0, slash), separator) + separator + key_part(path.substr(slash + 1));
}

std::pair<std::string, std::string> split_key(std::string_view key) {
  const size_t dot = key.rfind('.');
  if (dot == std::string_view::npos) return {"", std::string(key)};
  return {std::string(key.substr(0, dot)), std::string(key.substr(dot + 1))};
}

}  // namespace qvx
