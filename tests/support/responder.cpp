/*
 * Runs a private dbus-daemon and avahi-daemon as child processes, on a fresh tmpfs over /run, so
 * that the fixed socket path of avahi-daemon doesn't meet the machine's own. The factories enter
 * the namespaces first, because the constructor already writes below /run. It then starts the bus,
 * waits for its socket and only then starts the responder, which registers there.
 * DBUS_SYSTEM_BUS_ADDRESS is set in the test's process too, so its clients find the same bus.
 */
#include "support/responder.h"

#include <avahi-client/client.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <thread>
#include <vector>

#include "platform/local_socket.h"
#include "platform/responder_loop.h"
#include "platform/unique_fd.h"
#include "qvx/export.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

std::unique_ptr<Child> run(std::vector<std::string> arguments) {
  // The child works on its own copy of the words; `mutable` is there because execvp wants pointers
  // to writable text.
  return std::make_unique<Child>([arguments]() mutable {
    std::vector<char*> list;
    for (std::string& argument : arguments) list.push_back(argument.data());
    list.push_back(nullptr);
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // also when the test is ended
    const int nowhere = ::open("/dev/null", O_RDWR);
    ::dup2(nowhere, STDOUT_FILENO);
    ::dup2(nowhere, STDERR_FILENO);
    ::execvp(list[0], list.data());
    // Reached only when execvp fails, for instance because the program isn't installed; a shell
    // reports 127 then as well.
    return 127;
  });
}

/// The file is there a moment before anybody listens.
bool has_listener(const std::string& path) {
  const UniqueFd client(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr_un address = address_of_socket(path);
  return ::connect(client.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

void wait_for(const std::string& path) {
  // At most 1000 pauses of 10 ms, so about ten seconds before the check below reports the path.
  for (int i = 0; i < 1000 && !has_listener(path); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ASSERT_TRUE(has_listener(path)) << path;
}

/// A responder answers at once, but its host's address only when it is sure of the name.
bool has_its_name() {
  const ResponderLoop loop;
  AvahiClient* client = avahi_client_new(
      loop.poll(), AvahiClientFlags(0), [](AvahiClient*, AvahiClientState, void*) {}, nullptr, nullptr);
  if (!client) return false;
  // The client reaches this state only when the server has registered its host name; before that
  // the server is still registering or resolving a collision.
  const bool running = avahi_client_get_state(client) == AVAHI_CLIENT_S_RUNNING;
  avahi_client_free(client);
  return running;
}

}  // namespace

std::unique_ptr<Responder> Responder::make(const std::string& domain) {
  if (!enter_network_namespace()) return nullptr;
  ip("route add 224.0.0.0/4 dev lo");
  return make_here("node1", domain);
}

std::unique_ptr<Responder> Responder::make_here(const std::string& host, const std::string& domain) {
  // The order matters: mounts are made private before /run is covered, or the tmpfs could spread
  // to the machine's own namespace.
  const bool entered = ::unshare(CLONE_NEWNS) == 0 &&
                       ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                       ::mount("none", "/run", "tmpfs", 0, nullptr) == 0;
  return entered ? std::unique_ptr<Responder>(new Responder(host, domain)) : nullptr;
}

Responder::Responder(const std::string& host, const std::string& domain) {
  write_file(folder_.file("bus.conf"),
             "<busconfig><type>system</type><listen>unix:path=" + folder_.file("bus") +
                 "</listen><auth>EXTERNAL</auth><policy context=\"default\"><allow user=\"*\"/>"
                 "<allow own=\"*\"/><allow send_destination=\"*\" eavesdrop=\"true\"/>"
                 "<allow eavesdrop=\"true\"/></policy></busconfig>");
  write_file(folder_.file("avahi.conf"),
             "[server]\nhost-name=" + host + "\ndomain-name=" + domain + "\nuse-ipv6=no\n");
  ::setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + folder_.file("bus")).c_str(), 1);
  bus_ = run({"dbus-daemon", "--config-file=" + folder_.file("bus.conf"), "--nofork", "--nopidfile"});
  wait_for(folder_.file("bus"));
  std::filesystem::create_directory("/run/avahi-daemon");
  start();
}

void Responder::start() {
  daemon_ = run(
      {"avahi-daemon", "--no-drop-root", "--no-chroot", "--no-rlimits", "-f", folder_.file("avahi.conf")});
  wait_for("/run/avahi-daemon/socket");
  // A listening socket isn't enough, see has_its_name(). This wait also ends after about ten
  // seconds, but without a failure.
  for (int i = 0; i < 1000 && !has_its_name(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

// A stopped process keeps its sockets open, so clients can still connect but get no answer, unlike
// after stop().
void Responder::hang() { daemon_->kill(SIGSTOP); }
void Responder::hang_with_bus() {
  hang();
  bus_->kill(SIGSTOP);
}
void Responder::go_on() {
  // SIGCONT does nothing to a process that runs, so this serves after hang() as well as after
  // hang_with_bus().
  bus_->kill(SIGCONT);
  daemon_->kill(SIGCONT);
}

void Responder::stop_with_bus() {
  stop();
  bus_->kill(SIGKILL);
  bus_->wait();
}

void Responder::stop() {
  daemon_->kill(SIGTERM);
  daemon_->wait();
  // No error if the daemon has removed its socket itself.
  std::filesystem::remove("/run/avahi-daemon/socket");
}

}  // namespace qvx
