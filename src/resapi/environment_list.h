#pragma once

#include <memory>
#include <string>
#include <vector>

#include "qvx/clsvorel_list.h"

struct clsvorel_env {
  struct Entry {
    std::string attribute;
    std::string value;
  };

  clsvorel_ctx* context;
  std::vector<Entry> entries = {};
};
