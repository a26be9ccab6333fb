#pragma once

#include <functional>
#include <unordered_set>

#include "platform/xml/node.h"

namespace qvx {

/// The part of a document that is written: all of it, the trees below some roots, or what a function says.
/// With a function, roots only say which parts need not be looked at.
class Selection {
 public:
  using Function = std::function<bool(const xml::Node&)>;

  Selection() = default;
  explicit Selection(const std::vector<const xml::Node*>& roots, Function function = nullptr);
  explicit Selection(Function function) : function_(std::move(function)) {}

  bool is_everything() const { return !function_ && !limited_; }

  /// Whether a node below a root, or one that is none, is written.
  bool has(const xml::Node& node, bool below_root) const {
    return function_ ? function_(node) : below_root || !limited_ || is_root(node);
  }
  /// The same for a node about which nothing is known.
  bool has(const xml::Node& node) const;

  bool is_root(const xml::Node& node) const { return limited_ && roots_.contains(&node); }

  /// Whether anything below a node can be written.
  bool leads_on(const xml::Node& node, bool below_root) const {
    return !limited_ || below_root || ancestors_.contains(&node);
  }

 private:
  bool limited_ = false;
  std::unordered_set<const xml::Node*> roots_;
  std::unordered_set<const xml::Node*> ancestors_;
  Function function_;
};

}  // namespace qvx
