#include "resapi/names.h"

#include "resapi/texts.h"

namespace qvx::resapi {
namespace {

constexpr char kAttributeEnd = '\2';

bool can_be_sent(std::string_view name) {
  return !name.empty() && name.size() <= 255 && name.find(kNameSeparator) == name.npos;
}

template <class Item>
Names collect(const NamedChain<Item>& chain) {
  Names names;
  names.reserve(chain.count());
  for (const Item* item = chain.first(); item; item = item->next) names.push_back(item->name);
  return names;
}

}  // namespace

Names names_of(const clsvorel_splist& list) { return collect(list.pairs); }
Names names_of(const clsvorel_reslist& list) { return collect(list.records); }

NameText join_names(const clsvorel_ctx* context, const Display& display, const Names& names) {
  NameText joined;
  for (const std::string_view name : names) {
    if (!can_be_sent(name)) {
      clsvorellogMessage(context, display, CLSVOREL_BAD_ENTITY, name);
      joined.result = CLSVOREL_BAD_ENTITY;
      joined.lacks_names |= !name.empty();
    } else if (joined.text) {
      joined.text->append(1, kNameSeparator).append(name);
    } else {
      joined.text = name;
    }
  }
  return joined;
}

bool can_be_sent(const clsvorel_splist& attributes) {
  const auto is_one = [](std::string_view text) {
    return text.find(kNameSeparator) == text.npos && text.find(kAttributeEnd) == text.npos;
  };
  for (const clsvorel_sp* pair = attributes.pairs.first(); pair; pair = pair->next) {
    if (!is_one(pair->name) || !is_one(pair->value.value_or(""))) return false;
  }
  return true;
}

std::string clsvorelcmd_listAttributes(const clsvorel_reslist& records) {
  std::string text;
  for (const clsvorel_res* record = records.records.first(); record; record = record->next) {
    if (!can_be_sent(record->name)) continue;
    for (const clsvorel_sp* pair = record->attributes->pairs.first(); pair; pair = pair->next) {
      if (!pair->name.empty()) text.append(pair->name).append(1, '=');
      text.append(pair->value.value_or("")).append(1, kAttributeEnd);
    }
    text += kNameSeparator;
  }
  return text;
}

}  // namespace qvx::resapi
