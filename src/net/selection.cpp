#include "net/selection.h"

#include <regex.h>

#include <algorithm>
#include <functional>

#include "net/context.h"
#include "net/failure.h"
#include "platform/text.h"

namespace qvx::net {
namespace {

/// A pattern that must match a whole text. "*" matches any.
class Pattern {
 public:
  Pattern(const Context& context, const std::string& text) {
    const std::string whole = text == "*" ? "" : "^(" + text + ")$";
    const int error = ::regcomp(&compiled_, whole.c_str(), REG_EXTENDED | REG_NOSUB);
    if (error == 0) return;
    trace(&context, 1, "failed to compile pattern err %d, name '%s'", error, text.c_str());
    throw Failure{clsretFail, "clsinet_IntNamePatternMatch"};
  }
  Pattern(const Pattern&) = delete;
  ~Pattern() { ::regfree(&compiled_); }

  bool matches(const std::string& text) const {
    const int result = ::regexec(&compiled_, text.c_str(), 0, nullptr, 0);
    if (result == REG_ESPACE) throw std::bad_alloc();
    return result == 0;
  }

 private:
  regex_t compiled_;
};

/// Moves the entries that are wanted; they get the given uses in place of their own.
void move_if(InterfaceEntries& from, InterfaceEntries& to, const std::optional<std::string>& use,
             const std::function<bool(const InterfaceTexts&)>& is_wanted) {
  for (auto next = from.begin(); next != from.end();) {
    const auto entry = next++;
    if (!is_wanted(entry->texts())) continue;
    InterfaceTexts texts = entry->texts();
    texts.use = use;
    entry->set(std::move(texts));
    to.splice(to.end(), from, entry);
  }
}

/// Leaves only the interfaces whose name, or name and subnet, match what the caller gave.
void apply_pattern(const Context& context, const std::string& text, NetData& data) {
  if (text.empty()) return;
  const Pattern pattern(context, text);
  move_if(data.discovered, data.excluded, std::nullopt, [&](const InterfaceTexts& interface) {
    const std::string name = interface.ifname.value_or("");
    return !pattern.matches(name) && !pattern.matches(name + ":" + interface.net.value_or(""));
  });
}

/// Moves the interfaces that match a definition, the first one first.
void apply(const Context& context, const InterfaceEntries& definitions, bool is_literal,
           InterfaceEntries& from, InterfaceEntries& to) {
  for (const InterfaceEntry& definition : definitions) {
    const InterfaceTexts& wanted = definition.texts();
    if (!wanted.ifname || !wanted.net) continue;
    const bool takes_any_net = wanted.net == "0.0.0.0" && wanted.mask == "0.0.0.0";
    std::optional<Pattern> pattern;
    if (!is_literal) pattern.emplace(context, *wanted.ifname);
    move_if(from, to, wanted.use, [&](const InterfaceTexts& interface) {
      const std::string name = interface.ifname.value_or("");
      return (takes_any_net || interface.net == wanted.net) &&
             (pattern ? pattern->matches(name) : name == *wanted.ifname);
    });
  }
}

std::vector<std::string> use_names(const Context& context, const char* const* names, bool is_literal) {
  std::vector<std::string> result;
  for (; names && *names; ++names) {
    const bool is_family = begins_with(*names, "IPv4") || begins_with(*names, "IPv6");
    if (is_literal && !is_family) {
      trace(&context, 1,
            "net use type flags are not legal with CLSINET_FLAG_IFLIST_ONLY flag; requested: '%s'", *names);
      throw Failure{clsretInvalidArgument, "clsinet_IntCheckAttrArray"};
    }
    result.emplace_back(!is_literal && begins_with(*names, "private") ? "cluster_interconnect" : *names);
  }
  return result;
}

}  // namespace

Choice::Choice(const Context& context, const char* name, const char* const* include,
               const char* const* exclude, uint32_t flags)
    : pattern(name ? name : "*"),
      include(use_names(context, include, flags & CLSINET_FLAG_IFLIST_ONLY)),
      exclude(use_names(context, exclude, flags & CLSINET_FLAG_IFLIST_ONLY)),
      is_literal(flags & CLSINET_FLAG_IFLIST_ONLY),
      starts_afresh(flags & CLSINET_FLAG_RESET_ALL) {}

std::string with_labels(const std::string& name) { return name + "(:.*)?"; }

void select(const Context& context, const Choice& choice, NetData& data) {
  data.reset(choice.starts_afresh);
  if (data.discovered.empty()) {
    trace(&context, 1, "no interfaces to filter in net data");
    throw Failure{clsretFail, "clsinet_IntFilterNetData"};
  }
  InterfaceEntries included, excluded;
  choice.include.empty() ? copy_all(data.definitions, included)
                         : copy_used(data.definitions, choice.include, included);
  copy_used(data.definitions, choice.exclude, excluded);
  if (choice.include.empty()) remove_equal(excluded, included);

  apply_pattern(context, choice.pattern, data);
  apply(context, included, choice.is_literal, data.discovered, data.selected);
  apply(context, excluded, choice.is_literal, data.discovered, data.excluded);
  data.finalize(&context);
}

}  // namespace qvx::net
