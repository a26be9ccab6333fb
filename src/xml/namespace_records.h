#pragma once

#include <vector>

#include "xml/namespace_scope.h"

namespace qvx {

/// What the elements above the current one have declared in a canonical text, so that it need not be
/// repeated.
///
/// The records grow and shrink like a stack, and those of each written element are a block. Most declarations
/// hold for all that lies below an element: they are looked for in the blocks of all elements that are
/// written without a gap. The others are looked for in the last block only.
class NamespaceRecords {
 public:
  /// Whether the prefix is known to mean `uri`. An empty default namespace is known where there is no other.
  bool knows(const Prefix& prefix, std::string_view uri, bool holds_below) const;

  /// `is_outside` marks an empty default namespace that comes from a node that is not written.
  void add(Prefix& prefix, const std::string* uri, bool is_outside = false);

  /// From here on the prefix counts as unknown.
  void forget(Prefix& prefix);

  /// Whether an element without a default namespace has to say so.
  bool needs_no_default(const Prefix& default_namespace) const;

  struct Blocks {
    size_t chain = 0;  ///< where the blocks of the elements begin that are written without a gap
    size_t last = 0;   ///< where the last block begins
    size_t end = 0;    ///< and where it ends
  };

  const Blocks& blocks() const { return blocks_; }

  /// Makes a block of what was added since the last one. `after_gap`: the element's parent is not written.
  void end_block(bool after_gap);

  /// Goes back to the state of when the blocks were these.
  void go_back(const Blocks& blocks);

 private:
  struct Record {
    Prefix* prefix;
    const std::string* uri;
    size_t previous;  ///< of the same prefix
    bool is_outside;
    bool is_forgotten;
  };
  static constexpr size_t kNone = SIZE_MAX;

  void push(Prefix& prefix, const std::string* uri, bool is_outside, bool is_forgotten);

  std::vector<Record> records_;
  Blocks blocks_;
};

}  // namespace qvx
