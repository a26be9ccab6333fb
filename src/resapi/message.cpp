#include "resapi/message.h"

#include <algorithm>

#include "resapi/texts.h"
#include "resapi/trace.h"

using qvx::resapi::Attribute;

namespace {

constexpr std::string_view kTagEnd = "_TAG";

template <class Value>
void set_value(clsvorelmsg& message, std::string_view key, Value value) {
  const auto found = std::ranges::find(message.attributes, key, &Attribute::key);
  if (found == message.attributes.end()) {
    message.attributes.push_back({std::string(key), std::move(value)});
  } else {
    found->value = std::move(value);
  }
}

}  // namespace

void clsvorelmsg::set(std::string_view key, std::string_view text) {
  set_value(*this, key, std::string(text));
}
void clsvorelmsg::set(std::string_view key, clsvorelmsg nested) { set_value(*this, key, std::move(nested)); }

void clsvorelmsg::set_tag(std::string_view tag) { set(std::string(tag).append(kTagEnd), "1"); }

void clsvorelmsg::set_tagged(std::string_view key, std::string_view text) {
  set_tag(key);
  set(key, text);
}

const std::string* clsvorelmsg::text(std::string_view key) const {
  const auto found = std::ranges::find(attributes, key, &Attribute::key);
  return found == attributes.end() ? nullptr : found->text();
}

bool clsvorelmsg::has_tag(std::string_view tag) const {
  const std::string* const value = text(std::string(tag).append(kTagEnd));
  return value && qvx::resapi::clsvorelStrToInt(*value) != 0;
}

void qvx::resapi::clsvorelmsgPrint(const clsvorel_ctx* context, const Message& message) {
  clsvorelDebugMsg(context, "clsvorelmsgPrint: numFields %d", int(message.attributes.size()));
  if (message.attributes.empty()) return;
  clsvorelDebugMsg(context, "Printing the message structure");
  for (const Attribute& attribute : message.attributes) {
    if (!attribute.text()) continue;
    clsvorelDebugMsg(context, "\tKEY:VALUE\t%s:%s", attribute.key.c_str(), attribute.text()->c_str());
  }
  for (const Attribute& attribute : message.attributes) {
    if (!attribute.container()) continue;
    clsvorelDebugMsg(context, "iterating...\n");
    clsvorelmsgPrint(context, *attribute.container());
  }
}
