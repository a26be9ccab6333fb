#include "platform/xml/names.h"

namespace qvx::xml {

Atom Names::atom(std::string_view text) {
  if (const auto found = atoms_.find(text); found != atoms_.end()) return &*found;
  return &*atoms_.emplace(text).first;
}

Atom Names::find(std::string_view text) const {
  const auto found = atoms_.find(text);
  return found == atoms_.end() ? nullptr : &*found;
}

const Name* Names::name(std::string_view qualified) {
  if (const auto found = names_.find(qualified); found != names_.end()) return &found->second;
  const size_t colon = qualified.find(':');
  const Name name{.qualified = atom(qualified),
                  .prefix = colon == qualified.npos ? nullptr : atom(qualified.substr(0, colon)),
                  .local = atom(qualified.substr(colon + 1))};
  return &names_.emplace(qualified, name).first->second;
}

}  // namespace qvx::xml
