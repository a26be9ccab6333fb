#include <cerrno>
#include <system_error>

#include "platform/random.h"
#include "platform/text.h"
#include "platform/whole_file.h"
#include "profile/cache/profile_cache.h"
#include "profile/core/tools.h"
#include "profile/core/trace.h"

namespace qvx::profile {
namespace {

constexpr size_t kLargestProfile = 0x100000;

ReplacedFile files_of(uint32_t type) {
  if (type != CLSKIVEO_CURRENT && type != CLSKIVEO_PENDING) throw Failure(CLSKIVEO_ERR);
  const std::string name = type == CLSKIVEO_CURRENT ? "profile" : "pending";
  return {name + ".xml", name + format(".%08x.new", random_number<uint32_t>()), name + ".old"};
}

}  // namespace

const char* profile_folder(uint32_t identity) {
  return identity == CLSKIVEO_PEER ? "peer" : identity == CLSKIVEO_AUTHORITY ? "pa" : nullptr;
}

std::string FileCache::directory(uint32_t identity) const {
  return directory_.empty() ? own_folder(context_, "profiles", profile_folder(identity)) : directory_;
}

void FileCache::write(uint32_t identity, uint32_t type, std::string_view text) try {
  const ReplacedFile files = files_of(type);
  const std::string folder = directory(identity);
  KIVEO_TRACE(context_, 3, "Will save profile '%s' in '%s'", files.name.c_str(), folder.c_str());
  if (text.size() > kLargestProfile) {
    KIVEO_FAIL(context_, CLSKIVEO_TOO_BIG, "Profile is too big: %u bytes", unsigned(text.size()));
  }
  try {
    replace_file(folder, files, text);
  } catch (const std::system_error& error) {
    KIVEO_FAIL(context_, CLSKIVEO_IO, "Error saving profile '%s' in '%s': %s", files.name.c_str(),
               folder.c_str(), error.what());
  }
  KIVEO_TRACE(context_, 6, "saved prf txt (%u bytes)", unsigned(text.size()));
  context_.trace_text(__func__, 6, text);
} catch (const Failure&) {  // so that the text isn't lost
  KIVEO_TRACE(context_, 0, "tmp prf txt (%u bytes)", unsigned(text.size()));
  context_.trace_text(__func__, 0, text);
  throw;
}

std::string FileCache::read(uint32_t identity, uint32_t type) {
  const std::string name = files_of(type).name, folder = directory(identity);
  KIVEO_TRACE(context_, 3, "Will read profile '%s' in '%s'", name.c_str(), folder.c_str());
  try {
    std::string text = read_whole_file(folder + "/" + name, kLargestProfile);
    KIVEO_TRACE(context_, 4, "read prf txt (%u bytes):", unsigned(text.size()));
    context_.trace_cached(__func__, 4, text);
    return text;
  } catch (const std::system_error& error) {
    if (error.code().value() == ENOENT) {
      KIVEO_TRACE_RESULT(context_, type == CLSKIVEO_CURRENT ? 0 : 3, CLSKIVEO_NO_PROFILE,
                         "Kiveo profile '%s' does not exist in '%s'", name.c_str(), folder.c_str());
      throw Failure(CLSKIVEO_NO_PROFILE);
    }
    KIVEO_FAIL(context_, error.code().value() == EFBIG ? CLSKIVEO_TOO_BIG : CLSKIVEO_IO,
               "Error reading profile '%s' in '%s': %s", name.c_str(), folder.c_str(), error.what());
  }
}

void FileCache::remove(uint32_t identity, uint32_t type) {
  const std::string name = files_of(type).name, folder = directory(identity);
  KIVEO_TRACE(context_, 3, "Will delete profile '%s' in '%s'", name.c_str(), folder.c_str());
  try {
    remove_file(folder, name);
  } catch (const std::system_error&) {
    KIVEO_FAIL(context_, CLSKIVEO_IO, "Error deleting profile '%s' in '%s'", name.c_str(), folder.c_str());
  }
}

}  // namespace qvx::profile
