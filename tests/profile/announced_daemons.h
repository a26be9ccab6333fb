/*
 * Puts functions of its own into the table rd::dns_sd(), so that browsing and resolving are
 * answered from a list of daemons in memory. Each call that opens something makes a Reference with
 * an eventfd and, if there is an answer, a reply to run. The caller waits for the socket and calls
 * process, which runs the reply and thereby the caller's callback. The list is static and the
 * destructor empties it and resets the table, so only one object may exist at a time.
 */
#pragma once

#include <arpa/inet.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <vector>

#include "rd/dns_sd_provider.h"

namespace qvx::profile_test {

/// Profile daemons that discovery finds as long as this exists, without any responder.
class AnnouncedDaemons {
 public:
  AnnouncedDaemons() {
    rd::DnsSd& calls = rd::dns_sd();
    // Without a reply the eventfd starts at 0, so this socket never becomes readable.
    calls.create_connection = [](DNSServiceRef* out) { return open(out, {}); };
    calls.browse = [](DNSServiceRef* out, DNSServiceFlags, uint32_t, const char*, const char*,
                      DNSServiceBrowseReply found, void* argument) {
      return open(out, [=](DNSServiceRef reference) {
        // The names are gathered when the reply runs, so daemons announced between browsing and
        // processing are found too.
        for (const std::string& name : names()) {
          found(reference, kDNSServiceFlagsAdd, 1, 0, name.c_str(), "_kiveo._tcp.", "local.", argument);
        }
      });
    };
    calls.resolve = [](DNSServiceRef* out, DNSServiceFlags, uint32_t, const char* name, const char*,
                       const char*, DNSServiceResolveReply resolved, void* argument) {
      // The name begins with the daemon's index, where stoul() stops at the space: "1 c:x h:y"
      // gives 1. An index that is no longer there throws.
      const Daemon& announced = daemons_.at(std::stoul(name));
      if (announced.port == 0) return open(out, {});
      // The name is copied because the caller's pointer need not last until the reply runs.
      return open(out, [=, name = std::string(name)](DNSServiceRef reference) {
        const Daemon& daemon = daemons_.at(std::stoul(name));
        const std::string txt = entry("cname=" + daemon.cluster) + entry("host=" + daemon.host);
        resolved(reference, 0, 1, 0, name.c_str(), "127.0.0.1", htons(daemon.port), uint16_t(txt.size()),
                 reinterpret_cast<const unsigned char*>(txt.data()), argument);
      });
    };
    calls.socket = [](DNSServiceRef reference) { return played(reference)->fd; };
    calls.process = [](DNSServiceRef reference) -> DNSServiceErrorType {
      // Reading sets the count back to 0, so the socket is readable no more. EFD_NONBLOCK keeps a
      // call without a reply from hanging here.
      eventfd_t count;
      ::eventfd_read(played(reference)->fd, &count);
      if (played(reference)->reply) played(reference)->reply(reference);
      return 0;
    };
    calls.deallocate = [](DNSServiceRef reference) {
      ::close(played(reference)->fd);
      delete played(reference);
    };
  }
  // The end of a copy would empty the list and reset the table while the first object is still in
  // use.
  AnnouncedDaemons(const AnnouncedDaemons&) = delete;
  ~AnnouncedDaemons() {
    daemons_.clear();
    rd::dns_sd() = {};
  }

  /// Nobody tells where one without a port listens.
  void announce(const std::string& cluster, const std::string& host, int port) {
    daemons_.push_back({cluster, host, uint16_t(port)});
  }
  void forget() { daemons_.clear(); }

 private:
  struct Daemon {
    std::string cluster, host;
    uint16_t port;
  };
  using Reply = std::function<void(DNSServiceRef)>;
  /// Its socket is readable once, when there is a reply.
  struct Reference {
    Reply reply;
    int fd;
  };

  static std::vector<std::string> names() {
    std::vector<std::string> names;
    for (size_t i = 0; i < daemons_.size(); ++i) {
      names.push_back(std::to_string(i) + " c:" + daemons_[i].cluster + " h:" + daemons_[i].host);
    }
    return names;
  }
  // In a TXT record each entry follows a byte with its length, so "host=ab" gets a 7 in front. An
  // entry can have 255 bytes at most.
  static std::string entry(const std::string& text) { return char(text.size()) + text; }
  // The library's type is opaque, so it can carry a pointer to a Reference. This holds only for
  // references that came from open().
  static Reference* played(DNSServiceRef reference) { return reinterpret_cast<Reference*>(reference); }
  static DNSServiceErrorType open(DNSServiceRef* out, const Reply& reply) {
    *out = reinterpret_cast<DNSServiceRef>(new Reference{reply, ::eventfd(reply ? 1 : 0, EFD_NONBLOCK)});
    return 0;
  }

  static inline std::vector<Daemon> daemons_;
};

}  // namespace qvx::profile_test
