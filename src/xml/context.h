/*
 * Pairs an XML handler with its context, and wraps a vector of node pointers.
 */
#pragma once

#include <vector>

#include "platform/xml/node.h"
#include "qvx/xml.h"

struct qvx_xml {
  qvx_xml_handler handler;
  void* context;
};

struct qvx_xml_list {
  std::vector<qvx_xml_node*> elements;
};
