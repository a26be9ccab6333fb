// Values in a profile's document.

#include <algorithm>
#include <iterator>

#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/core/trace.h"
#include "profile/document/profile.h"

namespace qvx::profile {
namespace {

xml::Node* follow(xml::Node* node, Path path) {
  for (const clsxutil_step* const step : path) {
    if (!node || !step->uri || !step->name) return nullptr;
    node = xml::element_named(*node, step->uri, step->name, step->index);
  }
  return node;
}

/// The name that an element gets which the document makes for a namespace; empty when no prefix stands for
/// that.
std::string qualified_name(xml::Document& document, const clsxutil_step& step) {
  const char* const name = clsxutil_GetQNameByHRef(nullptr, &document, step.uri, step.name);
  return name ? name : "";
}

}  // namespace

xml::Node* Profile::find(Path path) {
  xml::Node* const found = follow(&root(), path);
  KIVEO_TRACE(*context_, 4, "found elt %p in profile %p", static_cast<void*>(found),
              static_cast<void*>(this));
  return found;
}

const std::string* Profile::value(const char* name, Path path) {
  const xml::Node* const element = find(path);
  if (!element) {
    KIVEO_TRACE(*context_, 4, "Didn't find element for attr '%s'", name);
    return nullptr;
  }
  const xml::Node* const attribute = element->find_attribute(name);
  if (!attribute) {
    KIVEO_TRACE(*context_, 0, "Didn't find attribute %s in profile", name);
    return nullptr;
  }
  KIVEO_TRACE(*context_, 4, "Found '%s' in profile, value '%s'", name, attribute->value().c_str());
  return &attribute->value();
}

/// Makes the last element of a path if it's a section that is known, or answers null.
xml::Node* Profile::make_section(Path path) {
  constexpr std::string_view kKnown[] = {"Dorvo-Profile", "CSS-Profile", "Pegra-Profile", "Network"};
  const clsxutil_step& step = *path.back();
  if (!step.name || !step.uri) {
    KIVEO_TRACE(*context_, 0, "Bad/missing profile elt name");
    return nullptr;
  }
  const std::string_view name = step.name;
  if (std::ranges::find(kKnown, name) == std::end(kKnown)) {
    KIVEO_TRACE(*context_, 0, "Unrecognized profile element \"%s\", ns=%s, #%u", step.name, step.uri,
                step.index);
    return nullptr;
  }
  const std::string qualified = qualified_name(*document_, step);
  xml::Node* const parent = follow(&root(), path.first(path.size() - 1));
  if (qualified.empty() || !parent) return nullptr;
  xml::OwnedNode section = document_->element(qualified, step.uri);
  section->set_attribute("id", {}, lower(name.substr(0, name.rfind('-'))));
  parent->insert(std::move(section));
  return parent->last_child();
}

void Profile::set_value(const char* name, const char* value, Path path) {
  if (value) check_text(*context_, value);
  xml::Node* element = find(path);
  if (!element && value && !path.empty()) {
    element = make_section(path);
    if (element) changed();
  }
  if (!element) {
    KIVEO_FAIL(*context_, CLSKIVEO_NOT_FOUND, "Didn't find element '%s' for attr '%s'",
               path.empty() || !path.back()->name ? "" : path.back()->name, name);
  }
  if (value) {
    must(status_of_xml(qvx_xml_set_attribute(element, name, value)));
  } else {
    xml::Node* const attribute = element->find_attribute(name);
    if (!attribute) throw Failure(CLSKIVEO_NOT_FOUND);
    attribute->detach();
  }
  KIVEO_TRACE(*context_, 4, "Set %s attr %s=\"%s\"", element->display_name(), name, value ? value : "<none>");
  changed();
}

void Profile::set_element_text(std::string_view text, Path path) {
  check_text(*context_, text);
  xml::Node* const element = find(path);
  if (!element) {
    KIVEO_FAIL(*context_, CLSKIVEO_NOT_FOUND, "Element '%s' not found in profile to set",
               path.empty() || !path.back()->name ? "" : path.back()->name);
  }
  element->set_text(text);
  changed();
}

}  // namespace qvx::profile
