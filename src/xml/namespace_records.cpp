#include "xml/namespace_records.h"

namespace qvx {

bool NamespaceRecords::knows(const Prefix& prefix, std::string_view uri, bool holds_below) const {
  if (records_.empty()) return false;
  const bool no_default = !prefix.name && uri.empty();
  const size_t first = no_default ? 0 : holds_below ? blocks_.chain : blocks_.last;
  if (prefix.last_record == kNone || prefix.last_record < first) return no_default;
  const Record& record = records_[prefix.last_record];
  return !record.is_forgotten && text_of(record.uri) == uri;
}

void NamespaceRecords::push(Prefix& prefix, const std::string* uri, bool is_outside, bool is_forgotten) {
  records_.push_back({&prefix, uri, prefix.last_record, is_outside, is_forgotten});
  prefix.last_record = records_.size() - 1;
}

void NamespaceRecords::add(Prefix& prefix, const std::string* uri, bool is_outside) {
  push(prefix, uri, is_outside, false);
}

void NamespaceRecords::forget(Prefix& prefix) { push(prefix, nullptr, false, true); }

bool NamespaceRecords::needs_no_default(const Prefix& default_namespace) const {
  if (default_namespace.last_record == kNone) return records_.empty();
  const Record& last = records_[default_namespace.last_record];
  return !text_of(last.uri).empty() || last.is_outside;
}

void NamespaceRecords::end_block(bool after_gap) {
  if (after_gap) blocks_.chain = blocks_.end;
  blocks_.last = blocks_.end;
  blocks_.end = records_.size();
}

void NamespaceRecords::go_back(const Blocks& blocks) {
  // Records that belong to no block stay until an element around them ends.
  const size_t kept = blocks_.end > blocks.end ? blocks.end : records_.size();
  for (; records_.size() > kept; records_.pop_back()) {
    records_.back().prefix->last_record = records_.back().previous;
  }
  blocks_ = blocks;
}

}  // namespace qvx
