/*
 * Works out which nodes are written, from chosen roots or a function.
 */
#include "xml/selection.h"

namespace qvx {

using xml::Node;

Selection::Selection(const std::vector<const Node*>& roots, Function function)
    : limited_(true), roots_(roots.begin(), roots.end()), function_(std::move(function)) {
  for (const Node* root : roots) {
    // Where a node was already inserted, so was everything above it, and the climb can stop.
    for (const Node* node = root->parent(); node && ancestors_.insert(node).second;) node = node->parent();
  }
}

bool Selection::has(const Node& node) const {
  if (is_everything()) return true;
  if (function_) return function_(node);
  const Node* above = &node;
  while (above && !is_root(*above)) above = above->parent();
  return above;
}

}  // namespace qvx
