#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qvx/clsvorel_entity.h"
#include "resapi/named_chain.h"
#include "resapi/pair_list.h"

struct clsvorel_reslist;

struct clsvorel_res {
  clsvorel_ctx* context;
  std::string name;
  uint32_t kind = CLSVOREL_RESOURCE;
  int8_t registered = 0;
  uint32_t status = 0;
  std::optional<std::string> status_text = {};  // none until there was an operation
  std::unique_ptr<clsvorel_splist> attributes = {};
  clsvorel_splist nodes = {context};
  std::unique_ptr<clsvorel_reslist> children = {};
  clsvorel_res* next = nullptr;
  clsvorel_res* previous = nullptr;
};

struct clsvorel_reslist {
  clsvorel_ctx* context;
  uint32_t sequence_number = 0;
  qvx::resapi::NamedChain<clsvorel_res> records = {};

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
