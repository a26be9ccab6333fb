#pragma once

#include <deque>
#include <string>
#include <vector>

#include "profile/document/profile.h"
#include "qvx/clskiveo_network.h"

namespace qvx::profile {

/// All elements of that name in the profile's own namespace.
std::vector<xml::Node*> elements(xml::Node& above, const char* name);

/// The one element of that name, or null. Two of them make a bad profile.
xml::Node* only_element(const Context& context, xml::Node& above, const char* name);

/// Appends an element that is named like those around it.
xml::Node& append_element(xml::Node& parent, const char* name);

/// The networks of a host, or of all hosts, that a caller reads and changes. Calls throw Failure.
class HostNetworks {
 public:
  using Handle = clskiveoxhi;
  static constexpr char kInvalid[] = "invalid clskiveoxhi context";
  static constexpr uint32_t kMost = 2048;

  /// An empty host stands for all hosts. Others are found by their very names, or else with or without a
  /// domain when only one fits.
  HostNetworks(std::shared_ptr<Profile> profile, std::string host, bool create);

  const Context& context() const { return profile_->context(); }
  uint32_t count() const { return uint32_t(networks_.size()); }
  /// Whether the host has networks that replace those of all hosts.
  bool has_own() const { return !host_.empty(); }

  /// The value of an attribute, or null.
  const std::string* value(uint32_t index, const char* name) const;
  /// The same as a text that holds until the networks are closed.
  const char* kept_value(uint32_t index, const char* name);

  void set_value(uint32_t index, bool create, const char* name, const char* value);
  void set(uint32_t index, bool create, const clskiveox_netintf& network);
  void remove(uint32_t index);

  /// The network, if it has any of the uses and its address is one.
  std::optional<clskiveox_netintf> read(uint32_t index, uint64_t uses) const;

  /// Takes networks that say nothing out of the profile.
  void tidy();
  /// Takes everything out.
  void remove_all();

 private:
  const char* shown_host() const { return host_.empty() ? "*" : host_.c_str(); }
  /// Whether the profile still has them: it may hold another document, or they were removed.
  bool are_there() const;
  /// Comes before each change, so that what is removed later needs no memory.
  void modify();
  void take_out(xml::Node& node);
  bool has_networks() const;
  xml::Node* network(uint32_t index) const;
  xml::Node& make_network(uint32_t index);
  std::string free_identifier() const;

  const std::shared_ptr<Profile> profile_;
  const std::string host_;
  std::shared_ptr<xml::Document> document_;
  xml::Node* taken_out_ = nullptr;  ///< keeps what has left the profile: others may have it open too
  xml::Node *section_ = nullptr, *element_ = nullptr;
  std::vector<xml::Node*> networks_;  ///< with those that are removed, so that indexes hold
  std::deque<std::string> texts_;
  bool modified_ = false;
  bool is_emptied_ = false;  ///< the last one was removed here, and the element with it
};

}  // namespace qvx::profile
