/*
 * Announces profile daemons on the network for as long as the object lives. One discovery context,
 * opened by the constructor, carries the registrations; add() builds a service identifier from
 * text, registers it and runs the context until the callback has set the flag. The destructor
 * destroys the instances first and ends the context last, because they were registered on it.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "qvx/rd.h"

namespace qvx::profile_test {

/// Profile daemons of several nodes, registered by this process.
class Registrations {
 public:
  Registrations() { EXPECT_EQ(rd_cxInit(&context_, nullptr, 0, 0, nullptr, nullptr), 0u); }
  Registrations(const Registrations&) = delete;
  ~Registrations() {
    for (rdoi* instance : instances_) rdoi_Destroy(instance);
    rd_cxTerm(context_);
  }

  void add(const std::string& cluster, const std::string& host, int port) {
    rdsi* identifier = nullptr;
    const std::string name = "KiveoD c:" + cluster + " h:" + host;
    // A DNS label holds at most 63 bytes, so a longer instance name is cut here.
    const std::string text = "mdns:kiveo://:" + std::to_string(port) + "/cname=" + cluster + ",host=" + host +
                             "/" + name.substr(0, 63);
    ASSERT_EQ(rd_cxStringToSi(context_, 0, text.c_str(), &identifier), 0u) << text;
    bool is_done = false;
    const auto done = [](void* flag, rdoi*, rdsi*, const char*, uint32_t, uint32_t) -> uint32_t {
      *static_cast<bool*>(flag) = true;
      return RDRET_OK;
    };
    ASSERT_EQ(rd_cxRegister(context_, identifier, RDOP_REGISTER, done, &is_done, &instances_.emplace_back()),
              0u);
    for (int i = 0; i < 200 && !is_done; ++i) rd_cxWork(context_, 50);
    EXPECT_TRUE(is_done) << text;
  }

 private:
  rd_cx* context_ = nullptr;
  std::vector<rdoi*> instances_;
};

}  // namespace qvx::profile_test
