#include "resapi/request_builder.h"

#include <cstring>

#include "qvx/clsd.h"
#include "qvx/clsvorel_request.h"
#include "qvx/scls_unsupported.h"
#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcmd";

/// The caller's primary group; nothing when it cannot be found out. Empty where the platform has no such
/// group.
std::optional<std::string> clsvorelcmd_getPrimaryGroup(clsvorel_ctx* context) {
  slosError error = {};
  std::string name(1024, '\0');
  size_t needed = 0;
  const auto ask = [&] {
    return scls_idq_get_primary_privgrp_name(&find(context)->system, &error, 0, name.data(), name.size(),
                                             &needed);
  };
  int answer = ask();
  if (answer == SCLS_TOO_SHORT) {
    name.resize(needed + 1);
    answer = ask();
  }
  if (answer == SCLS_SUCCESS) return name.c_str();
  if (answer == SCLS_NO_SUCH_INFO) return "";
  clsdserr("category: %d, operation: %s, loc: %s, OS error: %d, other: %s\n", int(error.category),
           error.operation, error.location, int(error.oserr), error.other);
  VOREL_TRACE(context, 1, "clsvorelcmd_getPrimaryGroup getgroup error");
  return std::nullopt;
}

class Builder {
 public:
  Builder(clsvorel_ctx* context, const Form& form, const Input& input, const Display& display)
      : context_(context), form_(form), input_(input), display_(display), request_{form.command, {}} {}

  void add(const Field& field) {
    switch (field.source) {
      case Source::names_only:
        if (input_.is_filter && !input_.names.empty()) {
          throw Refusal{CLSVOREL_BAD_ENTITY, CLSVOREL_BAD_ENTITY, "clsvorel_unregister filter specified"};
        }
        [[fallthrough]];
      case Source::names:
        return add_names(field.key);
      case Source::names_or_filter_or_all:
        if (input_.flags & CLSVOREL_ALL) return request_.set_tag("ALL");
        [[fallthrough]];
      case Source::names_or_filter:
        return input_.is_filter ? add_names("FILTER", true) : add_names(field.key);
      case Source::attributes:
        return add_attributes(field.key);
      case Source::delay:
        return request_.set(field.key, std::to_string(input_.delay));
      case Source::host:
        return add_host(field.key);
      case Source::target:
        return add_tagged(field.key, input_.target);
      case Source::user_group:
        return add_tagged(field.key, input_.user_group);
      case Source::time_limit:
        if (input_.time_limit) request_.set(field.key, input_.time_limit);
        return;
      case Source::payload:
        return add_payload(field.key);
      case Source::group:
        if (!add_group(field.key)) refuse(CLSVOREL_NO_GROUP, form_.complaints.no_group, CLSVOREL_FAILED);
        return;
      case Source::group_if_known:
        add_group(field.key);
        return;
      case Source::flag:
        if (input_.flags & field.bit) request_.set_tag(field.key);
        return;
    }
  }

  BuiltRequest finish() { return {std::move(request_), lacks_names_}; }

 private:
  [[noreturn]] void refuse(uint32_t result, const char* complaint, uint32_t step) {
    clsvorellogMessage(context_, display_, int32_t(result), "");
    throw Refusal{result, step, complaint};
  }

  /// The names and, behind them, the environment.
  void add_names(std::string_view key, bool tagged = false) {
    if (input_.names.empty()) refuse(CLSVOREL_BAD_ENTITY, form_.complaints.no_names, CLSVOREL_BAD_ENTITY);
    NameText names = join_names(context_, display_, input_.names);
    if (!names.text) throw Refusal{form_.without_usable_names, names.result, form_.complaints.bad_names};
    // A filter without one of its tokens would choose others.
    const bool is_refused =
        form_.needs_all_names ? names.result != CLSVOREL_OK : input_.is_filter && names.lacks_names;
    if (is_refused) throw Refusal{names.result, names.result, form_.complaints.bad_names};
    names_result_ = names.result;
    lacks_names_ = names.lacks_names;
    if (input_.environment) {
      for (const auto& [attribute, value] : input_.environment->entries) {
        names.text->append(1, kNameSeparator).append(attribute).append(1, '=').append(value);
      }
    }
    if (tagged) request_.set_tag(key);
    request_.set(key, *names.text);
  }

  void add_attributes(const char* key) {
    const auto& records = input_.records->records;
    for (const clsvorel_res* record = records.first(); record; record = record->next) {
      if (record->attributes->pairs.count() > 0 && can_be_sent(*record->attributes)) continue;
      throw Refusal{CLSVOREL_INVALID, CLSVOREL_INVALID, "clsvorel_register_internal attribute error"};
    }
    request_.set(key, clsvorelcmd_listAttributes(*input_.records));
  }

  void add_host(const char* key) {
    constexpr size_t kLongest = 257;
    if (!input_.host) return;
    const size_t length = std::strlen(input_.host);
    if (length >= 1 && length <= kLongest) return request_.set(key, input_.host);
    clsvorellogMessage(context_, display_, CLSVOREL_BAD_HOST, input_.host);
    const uint32_t result = names_result_ == CLSVOREL_OK ? CLSVOREL_BAD_HOST : CLSVOREL_FAILED;
    throw Refusal{result, result, "clsvorel_start_resource invalid host"};
  }

  void add_payload(const char* key) {
    if (!input_.payload) return;
    request_.attributes.reserve(request_.attributes.size() + 1);  // nothing may fail once it is taken
    request_.set(key, std::move(*input_.payload));
    delete input_.payload;
  }

  void add_tagged(const char* key, const char* text) {
    if (text) request_.set_tagged(key, text);
  }

  bool add_group(const char* key) {
    const auto group = clsvorelcmd_getPrimaryGroup(context_);
    if (group) request_.set(key, *group);
    return group.has_value();
  }

  clsvorel_ctx* context_;
  const Form& form_;
  const Input& input_;
  const Display& display_;
  Message request_;
  uint32_t names_result_ = CLSVOREL_OK;
  bool lacks_names_ = false;
};

}  // namespace

BuiltRequest build_request(clsvorel_ctx* context, const Form& form, const Input& input,
                           const Display& display) {
  Builder builder(context, form, input, display);
  for (const Field& field : form.fields) builder.add(field);
  return builder.finish();
}

}  // namespace qvx::resapi
