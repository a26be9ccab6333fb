/*
 * Checks the way from a server's name to a socket file below the state directory. Names must stay
 * inside the sockets folder and remain distinct, and servers and clients must agree on the place
 * even when they reach it by different paths or come from different releases. The last test sees
 * that a failed bind leaves the folder as it was.
 */
#include "platform/local_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <set>
#include <string>
#include <system_error>

#include "platform/folder.h"
#include "platform/peer_socket.h"
#include "platform/state_dir.h"
#include "platform/stream.h"
#include "platform/unique_fd.h"
#include "support/child.h"
#include "support/refuse_call.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(LocalSocket, NoNameLeadsOutOfTheFolder) {
  const std::string folder = state_dir() + "/sockets/";
  std::set<std::string> paths;
  for (const std::string name : {"a", "A", "", ".", "..", "../a", "/etc/passwd", "a b", "a%20b", "=a"}) {
    const std::string path = local_socket_path(name);
    ASSERT_EQ(path.substr(0, folder.size()), folder);
    // Without a slash or dot after the folder, no name can lead elsewhere.
    EXPECT_EQ(path.find_first_of("/.", folder.size()), path.npos) << path;
    // The set finds names that share a path, such as "a b" and "a%20b" if only one of them were
    // escaped.
    EXPECT_TRUE(paths.insert(path).second) << path;
  }
  EXPECT_NE(local_socket_path(std::string(300, 'x')), local_socket_path(std::string(301, 'x')));
}

/// A container may see the same directory under another one.
TEST(LocalSocket, IsFoundUnderEachPathOfTheStateDirectory) {
  const TempDir folder;
  // A socket address holds 108 bytes of path. With 50 letters the server's path has at least 60 +
  // 9 + 50 = 119, while the client's short link may fit, so the choice of file name must not
  // depend on the folder's length.
  const std::string servers = folder.file(std::string(60, 's')), clients = folder.file("c");
  ASSERT_EQ(::mkdir(servers.c_str(), 0755), 0);
  ASSERT_EQ(::symlink(servers.c_str(), clients.c_str()), 0);
  for (const size_t length : {1, 50, 100}) {
    const Endpoint name = Endpoint::local(std::string(length, 'n'));
    ::setenv("QVX_STATE_DIR", servers.c_str(), 1);
    const Stream listener = Stream::listen(name);
    ::setenv("QVX_STATE_DIR", clients.c_str(), 1);
    bool is_pending = false;
    EXPECT_NO_THROW(Stream::connect(name, Deadline::never(), is_pending)) << length;
  }
}

/// Programs of earlier releases may run beside new ones.
TEST(LocalSocket, HasADigestForANameFromTheSameLengthOnAsEver) {
  // A path ends with the name itself until a digest takes its place; the first length where the
  // final 'n' is gone is returned.
  const auto first_length = [](std::string (*path)(std::string_view)) {
    size_t length = 1;
    while (path(std::string(length, 'n')).ends_with('n')) ++length;
    return length;
  };
  // Names of 77 letters still stand in the path, those of 78 don't.
  EXPECT_EQ(first_length(local_socket_path), 78u);
  EXPECT_EQ(first_length(secret_socket_path), 75u);
}

TEST(LocalSocket, LeavesNoFileWithoutDescriptors) {
  for (int i = 0; i < 2; ++i) local_socket_path("any");  // makes the folders, and finds them in order
  const std::string folder = state_dir() + "/sockets";
  const auto before = names_in(folder);
  // Refusing openat would hinder the rest of the program too, so it is done in a child.
  Child server([] {
    const PeerSocket socket = PeerSocket::open_locally(0);
    if (refuse_call(SYS_openat, EMFILE)) SocketFile::bind(socket.get());
    return 0;
  });
  EXPECT_EQ(server.wait(), 0);
  EXPECT_EQ(names_in(folder), before);
}

}  // namespace
}  // namespace qvx
