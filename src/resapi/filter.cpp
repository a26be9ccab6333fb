#include <array>
#include <cstdio>

#include "resapi/context.h"
#include "resapi/pair_list.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";

constexpr std::array kComparisons = {"==", "!=", ">", "<", "co", "st", "en"};
constexpr std::array kCombinations = {"&&", "||"};

/// The token of an operation that is counted from 1, or null.
template <size_t size>
const char* token(const std::array<const char*, size>& tokens, int64_t operation) {
  return operation >= 1 && operation <= int64_t(size) ? tokens[size_t(operation) - 1] : nullptr;
}

uint32_t clsvorel_filter_create(clsvorel_ctx* context, clsvorel_splist** filter) {
  VOREL_TRACE_CALL(context);
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  *filter = new (std::nothrow) clsvorel_splist{context, true};
  return *filter ? CLSVOREL_OK : CLSVOREL_NO_MEMORY;
}

/// Puts the tokens of a filter together. The filter is the caller's only when all of them were taken.
class FilterBuilder {
 public:
  explicit FilterBuilder(clsvorel_ctx* context) : result_(clsvorel_filter_create(context, &filter_)) {}
  FilterBuilder(const FilterBuilder&) = delete;
  ~FilterBuilder() { delete filter_; }

  void add(const char* name, const char* value = nullptr) {
    if (result_ == CLSVOREL_OK) result_ = clsvorel_splist_append_dup(filter_, name, value);
  }
  void add(const clsvorel_splist& filter) {
    for (const clsvorel_sp* pair = filter.pairs.first(); pair; pair = pair->next) {
      add(pair->name.c_str(), pair->value_text());
    }
  }

  uint32_t finish(clsvorel_splist** filter) {
    if (result_ == CLSVOREL_OK) *filter = std::exchange(filter_, nullptr);
    return result_;
  }

 private:
  clsvorel_splist* filter_ = nullptr;
  uint32_t result_;
};

}  // namespace

uint32_t clsvorel_compfilter_create(clsvorel_ctx* context, const char* attribute, int32_t operation,
                                    const char* value, clsvorel_splist** filter) {
  VOREL_TRACE_CALL(context);
  if (filter) *filter = nullptr;
  if (!find(context)) return CLSVOREL_NO_CONTEXT;
  if (!attribute || !value || !filter) return CLSVOREL_BAD_ARGUMENT;
  if (!is_plain(attribute) || !is_plain(value)) return CLSVOREL_BAD_NAME;
  const char* const comparison = token(kComparisons, operation);
  if (!comparison) return CLSVOREL_BAD_ARGUMENT;

  FilterBuilder builder(context);
  for (const char* text : {"(", attribute, comparison, value, ")"}) builder.add(text);
  return builder.finish(filter);
}

uint32_t clsvorel_exprfilter_create(const clsvorel_splist* first, uint32_t operation,
                                    const clsvorel_splist* second, clsvorel_splist** filter) {
  VOREL_TRACE_CALL(context_of(first));
  if (filter) *filter = nullptr;
  const char* const combination = token(kCombinations, operation);
  if (!first || !second || !filter || !combination) return CLSVOREL_BAD_ARGUMENT;

  FilterBuilder builder(first->context);
  builder.add("(");
  builder.add(*first);
  builder.add(combination);
  builder.add(*second);
  builder.add(")");
  return builder.finish(filter);
}

uint32_t clsvorel_filter_destroy(clsvorel_splist** filter) {
  if (!filter) return CLSVOREL_OK;
  VOREL_TRACE_CALL(context_of(*filter));
  destroy_list(filter);
  return CLSVOREL_OK;
}

uint32_t clsvorel_filter_print(const clsvorel_splist* filter) {
  VOREL_TRACE_CALL(context_of(filter));
  if (!filter) return CLSVOREL_BAD_ARGUMENT;
  for (const clsvorel_sp* pair = filter->pairs.first(); pair; pair = pair->next) {
    std::printf("%s ", pair->name.c_str());
  }
  std::printf("\n");
  return CLSVOREL_OK;
}
