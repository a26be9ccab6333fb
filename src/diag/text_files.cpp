/*
 * Offers C callers small operations on paths, files and folders, and reads lines from the standard
 * input. Paths are put together with std::filesystem, while files are reached through system calls
 * and platform helpers. Exceptions are turned into CLSP_FAILED where a function can meet them, so
 * that they don't reach the caller.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <system_error>

#include "osd/error.h"
#include "platform/regular_file.h"
#include "platform/text.h"
#include "platform/whole_file.h"
#include "qvx/clsp.h"

using namespace qvx;

namespace {

/// Stays below the directory also when the component begins with a separator.
std::filesystem::path join(const std::filesystem::path& directory, const char* component) {
  // An absolute right side would replace the directory: "/a" / "/b" is "/b". Without its root the
  // component gives "/a/b".
  return directory / std::filesystem::path(component).relative_path();
}

// A null or empty extension adds no dot either.
std::string file_path(const char* directory, const char* name, const char* extension) {
  std::string path = join(directory, name);
  if (extension && *extension) path.append(".").append(extension);
  return path;
}

uint32_t result_of(bool success) { return success ? 0 : CLSP_FAILED; }

bool is_folder(const char* path) {
  struct stat found;
  return ::stat(path, &found) == 0 && S_ISDIR(found.st_mode);
}

}  // namespace

// The components must end with a null pointer, which stops the loop. Joining with an empty path at
// the end adds a separator: "/a" and "b" become "/a/b/".
uint32_t clsp_addToPath(char* path, size_t size, const char* directory, ...) try {
  std::filesystem::path joined(directory);
  va_list components;
  va_start(components, directory);
  while (const char* const component = va_arg(components, const char*)) joined = join(joined, component);
  va_end(components);
  return result_of(put(path, size, (joined / "").string()));
} catch (const std::bad_alloc&) {
  return CLSP_FAILED;
}

uint32_t clsp_getFile(char* path, size_t size, const char* directory, const char* name,
                      const char* extension) try {
  if (put(path, size, file_path(directory, name, extension))) return 0;
  if (extension && *extension) {
    std::printf("category: %d, operation: %s, loc: %s, OS error: %d, other: %s\n", kMisuse, "clsp_getFile",
                "getfile1", 0, "name too long");
  }
  return CLSP_FAILED;
} catch (const std::bad_alloc&) {
  return CLSP_FAILED;
}

uint32_t clsp_fileExists(const char* path) {
  struct stat found;
  if (::stat(path, &found) == 0) return 0;
  // Only these two errors prove that there is no such file. After others, such as a refused search
  // of a folder, it may well exist.
  return errno == ENOENT || errno == ENOTDIR ? CLSP_NO_FILE : CLSP_FAILED;
}

uint32_t clsp_createFile(const char* directory, const char* name, const char* extension) try {
  const std::string path = file_path(directory, name, extension);
  // A file that exists already is a success and isn't opened; a folder of that name is a failure.
  if (clsp_fileExists(path.c_str()) == 0) return result_of(!is_folder(path.c_str()));
  return result_of(bool(open_regular_file(AT_FDCWD, path.c_str(), O_WRONLY | O_CREAT, 0666)));
} catch (const std::bad_alloc&) {
  return CLSP_FAILED;
}

// A failed mkdir still counts as success if the folder is there, whoever made it.
uint32_t clsp_createDir(const char* path) { return result_of(::mkdir(path, 0777) == 0 || is_folder(path)); }

uint32_t clsp_readText(const char* path, char* buffer, size_t size) {
  const UniqueFd file = open_to_read(path);
  // Starts at 1 only to enter the loop, which goes on because read may deliver less than asked. It
  // ends at the end of the file, at an error or when the buffer is full; a longer file is cut
  // without failure.
  ssize_t got = file ? 1 : -1;
  while (size > 0 && got > 0) {
    got = ::read(file.get(), buffer, size);
    if (got > 0) {
      buffer += got;
      size -= size_t(got);
    }
  }
  return result_of(got >= 0);
}

uint32_t clsp_writeText(const char* path, const char* text) try {
  write_whole_file(path, text);
  return 0;
} catch (const std::system_error&) {
  return CLSP_FAILED;
} catch (const std::bad_alloc&) {
  return CLSP_FAILED;
}

uint32_t clsp_readStdin(char* buffer, size_t size) try {
  std::string lines;
  for (std::string line; std::getline(std::cin, line) && line != ".";) {
    line += '\1';
    // Stops at the first line that doesn't fit whole and keeps a byte for the terminator. With a
    // size of 8, "abc" and "de" take 4 + 3 = 7 bytes with their separators; "f" would make it 9
    // and is dropped, though it has been read.
    if (lines.size() + line.size() >= size) break;
    lines += line;
  }
  if (std::cin.bad()) {  // the stream keeps to itself that there was no memory for a line
    std::cin.clear();
    return CLSP_FAILED;
  }
  std::memset(buffer, 0, size);
  put(buffer, size, lines);
  return 0;
} catch (const std::bad_alloc&) {
  return CLSP_FAILED;
}
