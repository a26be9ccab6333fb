#pragma once

#include <string>

#include "platform/xml/node.h"

namespace qvx {

/// Appends a node's own markup; for an element the start tag.
void write_node(const xml::Node& node, std::string& out);

/// Appends a node with all that is in it.
void write_tree(const xml::Node& node, std::string& out);

}  // namespace qvx
