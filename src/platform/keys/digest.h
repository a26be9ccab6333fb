#pragma once

#include <string>
#include <string_view>

namespace qvx {

enum class Digest { sha1, md5 };

std::string digest(Digest kind, std::string_view bytes);

}  // namespace qvx
