#pragma once

#include <string>
#include <vector>

#include "net/net_data.h"

namespace qvx::net {

/// Which of the host's interfaces a caller wants.
struct Choice {
  /// The exported functions' arguments; null arrays are empty. Throws Failure for uses that make no sense.
  Choice(const Context& context, const char* name, const char* const* include, const char* const* exclude,
         uint32_t flags);

  std::string pattern;  // "*" for all
  std::vector<std::string> include, exclude;
  bool is_literal;     // the definitions are interfaces, not patterns
  bool starts_afresh;  // from all interfaces, also those that an earlier choice left out
};

/// Chooses among the interfaces of the net data by its definitions. Each one chosen gets the uses of the
/// definition that it matched.
void select(const Context& context, const Choice& choice, NetData& data);

/// The pattern for an interface with all its labels: "eth0" also stands for "eth0:1".
std::string with_labels(const std::string& name);

}  // namespace qvx::net
