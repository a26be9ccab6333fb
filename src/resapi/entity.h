#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qvx/clsvorel_entity.h"
#include "resapi/named_chain.h"
#include "resapi/pair_list.h"

struct clsvorel_reslist;

namespace qvx::resapi {

/// A record's place for a list, which is marked there: no other record may take it.
template <class List>
class HeldList {
 public:
  HeldList() = default;
  HeldList(const HeldList&) = delete;
  ~HeldList() { delete list_; }

  List* get() const { return list_; }
  List* operator->() const { return list_; }
  List& operator*() const { return *list_; }
  explicit operator bool() const { return list_; }

  /// Takes a list, or none, and gives back the one that it had.
  std::unique_ptr<List> exchange(std::unique_ptr<List> list) {
    if (list_) list_->is_held = false;
    if (list) list->is_held = true;
    return std::unique_ptr<List>(std::exchange(list_, list.release()));
  }

 private:
  List* list_ = nullptr;
};

}  // namespace qvx::resapi

struct clsvorel_res {
  clsvorel_ctx* context;
  std::string name;
  uint32_t kind = CLSVOREL_RESOURCE;
  int8_t registered = 0;
  uint32_t status = 0;
  std::optional<std::string> status_text = {};  // none until there was an operation
  qvx::resapi::HeldList<clsvorel_splist> attributes = {};
  clsvorel_splist nodes = {.context = context, .is_held = true};
  qvx::resapi::HeldList<clsvorel_reslist> children = {};
  clsvorel_reslist* list = nullptr;  // that owns it
  clsvorel_res* next = nullptr;
  clsvorel_res* previous = nullptr;
};

struct clsvorel_reslist {
  clsvorel_ctx* context;
  uint32_t sequence_number = 0;
  bool is_held = false;  // by a record, which frees it
  qvx::resapi::NamedChain<clsvorel_res> records = {};

  /// Takes the record, unless it throws.
  void take(std::unique_ptr<clsvorel_res>&& record) {
    records.append(std::move(record));
    records.last()->list = this;
  }

  /// A request fills only a list that no reply was put into before.
  bool is_fresh() const { return records.count() == 0 && sequence_number == 0; }
};

namespace qvx::resapi {

// What comes from the daemon is put into records as it is; the exported functions check callers' input.

std::unique_ptr<clsvorel_res> make_record(clsvorel_ctx* context, std::string_view name,
                                          uint32_t kind = CLSVOREL_RESOURCE);

void set_status(clsvorel_res& record, uint32_t code, std::string text);

/// Drops the record when the list has one of its name.
void add(clsvorel_reslist& list, std::unique_ptr<clsvorel_res> record);

}  // namespace qvx::resapi
