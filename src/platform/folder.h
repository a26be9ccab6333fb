#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/clock.h"

namespace qvx {

// std::filesystem ends the process when memory runs out while it reads a folder; these don't.

/// The names in a folder, sorted; some of them when there are more than `most`. Throws std::system_error when
/// it cannot be read.
std::vector<std::string> names_in(int folder, size_t most = -1);
std::vector<std::string> names_in(const std::string& path);

/// Whether something has this name. Asks no file system that a stranger may have mounted there.
bool has_name(int folder, const char* path) noexcept;

/// Makes a folder with exactly this mode, whatever the umask. `fill` gets it open and puts into it what
/// belongs there before it has its name, so others find it whole. Throws std::system_error: EEXIST when
/// something has the name.
void make_folder(
    int above, const std::string& path, mode_t mode,
    const std::function<void(int folder)>& fill = [](int) {});

/// Gives a file another name in its folder, where everybody may have taken that. What has it is asked about
/// with `may_go`, by its path of the moment, and replaced in one step: a stranger who wants to keep the name
/// would be faster than two. Answers 0, or why the file can't have it: EADDRINUSE when the other may not go.
int take_name(const std::string& file, const std::string& name,
              const std::function<bool(const char* path)>& may_go);

inline constexpr std::chrono::seconds kTimeToRemove{10};

/// Removes a file, or a folder with all it holds, as far as that can be done. Follows no links and needs no
/// memory of its own. Says no when it was getting on, but the time was over.
bool remove_tree(int folder, const char* path,
                 const Deadline& limit = Deadline::after(kTimeToRemove)) noexcept;

}  // namespace qvx
