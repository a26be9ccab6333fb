#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "qvx/clsvorel_type.h"

namespace qvx::resapi_test {

using Texts = std::vector<std::string>;

/// A valid context that keeps what its callback is given.
struct TestContext {
  explicit TestContext(uint32_t flags = 0) {
    EXPECT_EQ(0u, clsvorel_init_api(&context, 0, nullptr, keep, &texts, flags));
  }
  TestContext(const TestContext&) = delete;
  ~TestContext() { clsvorel_term(&context); }

  operator clsvorel_ctx*() { return &context; }

  static int keep(void* texts, const char* text, size_t length) {
    static_cast<Texts*>(texts)->emplace_back(text, length);
    return 7;
  }

  clsvorel_ctx context = {};
  Texts texts;
};

/// The names of a list's pairs, each with "=value" when it has one.
inline Texts contents(const clsvorel_splist* list) {
  Texts result;
  clsvorel_sp* pair = nullptr;
  for (uint32_t code = clsvorel_splist_first(list, &pair); code == 0;
       code = clsvorel_splist_next(list, &pair)) {
    const char* name = nullptr;
    const char* value = nullptr;
    clsvorel_sp_get(pair, &name, &value);
    result.push_back(value ? std::string(name) + "=" + value : name);
  }
  return result;
}

}  // namespace qvx::resapi_test
