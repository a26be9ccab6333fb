#pragma once

#include <array>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qvx/clsinet_netdata.h"

namespace qvx::net {

class Context;

/// The names in a text, between commas or blanks.
std::vector<std::string> split_uses(std::string_view text);

/// Without regard to case.
bool begins_with(std::string_view text, std::string_view start);

/// What is known of an interface's address, or what a definition asks of one.
struct InterfaceTexts {
  std::optional<std::string> ip = {}, mac = {}, mask = {}, net = {}, ifname = {}, use = {};
};

/// An entry as callers see it, which owns what it points to.
class InterfaceEntry : public clsinet_infdata {
 public:
  explicit InterfaceEntry(InterfaceTexts texts) : clsinet_infdata{} { set(std::move(texts)); }
  InterfaceEntry(const InterfaceEntry&) = delete;

  const InterfaceTexts& texts() const { return texts_; }
  void set(InterfaceTexts texts);

  /// Whether one of its uses begins with the name, without regard to case.
  bool has_use(std::string_view name) const;

 private:
  InterfaceTexts texts_;
  std::vector<std::string> use_names_;
  std::vector<char*> use_array_;
};

using InterfaceEntries = std::list<InterfaceEntry>;

/// Adds copies of the entries that have one of the uses.
void copy_used(const InterfaceEntries& from, const std::vector<std::string>& uses, InterfaceEntries& to);
void copy_all(const InterfaceEntries& from, InterfaceEntries& to);

/// Removes the entries whose texts begin with those of a given one.
void remove_equal(const InterfaceEntries& given, InterfaceEntries& from);

/// Entries with an address but without interface take what they lack from the one of that address.
void complete(const InterfaceEntries& known, InterfaceEntries& entries);

/// The interfaces of a host, in the lists that choosing among them moves them between.
struct NetData : clsinet_netdata {
  NetData() : clsinet_netdata{} {}
  NetData(const NetData&) = delete;
  ~NetData() { tag[0] = 0; }

  /// What a caller's pointer leads to; null when it is no net data.
  static NetData* of(clsinet_netdata* data);
  static const NetData* of(const clsinet_netdata* data) { return of(const_cast<clsinet_netdata*>(data)); }

  /// Shows the selected entries to the caller. What was not chosen is excluded.
  void finalize(const Context* context);

  /// Takes the selected entries back for another choice, and the excluded ones if wanted.
  void reset(bool with_excluded);

  static constexpr std::array kTag = {'C', 'L', 'S', 'I', 'N', 'e', 't', 'D'};
  std::array<char, 8> tag = kTag;
  InterfaceEntries discovered, excluded, selected, definitions;

 private:
  std::vector<clsinet_infdata*> shown_;
};

/// The bits of the uses in a text.
uint32_t clsinet_IntAttrStr2Flags(std::string_view uses);

}  // namespace qvx::net
