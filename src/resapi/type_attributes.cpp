/*
 * Reads and registers the attributes of a resource type, and lists the attribute names that are
 * fixed. Reading looks up a definition text by name and splits it into words: a type, a default
 * that may have several words, and flags. Registering checks its arguments, appends three pairs
 * under the attribute's name and then drops the older pairs of that name. Both translate types and
 * flags between numbers and the words of the tables at the top, and both run their work inside
 * with_memory() with CLSVOREL_NO_MEMORY as the code for a lack of memory.
 */
#include <algorithm>
#include <array>
#include <span>

#include "platform/text.h"
#include "qvx/clsvorel_type.h"
#include "resapi/context.h"
#include "resapi/entity.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelutl";
constexpr size_t kValueSize = 4096;

// The position of a word is the number of the data type: 0 for _INT, 1 for _STRING. A change of
// order changes what callers get and pass.
constexpr std::array<const char*, 2> kDataTypes = {"_INT", "_STRING"};

struct FlagWord {
  std::string_view word;
  uint32_t bit;
};
constexpr FlagWord kFlagWords[] = {{"_READONLY", CLSVOREL_READONLY},
                                   {"_CONFIG", CLSVOREL_CONFIG},
                                   {"_REQUIRED", CLSVOREL_REQUIRED},
                                   {"_NOFLAGS", 0}};

const FlagWord* flag_word(std::string_view word) {
  const auto* const found = std::ranges::find(kFlagWords, word, &FlagWord::word);
  return found == std::end(kFlagWords) ? nullptr : found;
}

// Words that are not in the table are skipped. _NOFLAGS has no bit and cancels the others wherever
// it stands: "_READONLY _NOFLAGS" gives 0.
uint32_t flags_of(std::span<const std::string_view> flag_words) {
  uint32_t flags = 0;
  for (const std::string_view word : flag_words) {
    const FlagWord* const flag = flag_word(word);
    if (flag && flag->bit == 0) return 0;
    if (flag) flags |= flag->bit;
  }
  return flags;
}

/// Reads "TYPE default value FLAGS". The default is empty when two blanks follow the type.
uint32_t clsvorel_parse_typeattr(const clsvorel_ctx* context, std::string_view definition,
                                 uint32_t* data_type, char* value, uint32_t* flags, size_t size) {
  VOREL_TRACE_CALL(context);
  const std::vector<std::string_view> parts = words(definition);
  if (parts.empty()) {
    clsvorelDebugMsg(context, "clsvorel_type_get_attr2: Invalid attribute definition.");
    return CLSVOREL_BAD_ARGUMENT;
  }

  uint32_t result = CLSVOREL_OK;
  // A refusal does not end the parsing. The later parts are still read and the outputs still
  // filled where possible, so one call can report several reasons, and the last step returns the
  // error.
  const auto refuse = [&](const char* reason) {
    clsvorelDebugMsg(context, "%s", reason);
    result = CLSVOREL_BAD_ARGUMENT;
  };
  if (data_type) {
    // The type word is checked only if the caller asks for the type; with a null data_type an
    // unknown word passes.
    const auto* const type = std::ranges::find(kDataTypes, parts[0]);
    if (type == kDataTypes.end()) {
      refuse("clsvorel_type_get_attr2: Invalid data type for attribute");
    } else {
      *data_type = uint32_t(type - kDataTypes.begin());
    }
  }

  const size_t blank = definition.find(' ');
  if (blank == definition.npos) refuse("clsvorel_type_get_attr2: Invalid attribute format.");
  // The words no longer show how many blanks stood between them, so the empty default has to be
  // found in the definition itself. With no blank at all, substr starts at the end and gives an
  // empty text, which counts as having a default and is refused below.
  const bool has_default = definition.substr(std::min(blank, definition.size())).substr(0, 2) != "  ";

  auto flags_start = parts.begin() + 1;
  if (has_default && flags_start == parts.end()) {
    refuse("clsvorel_type_get_attr2: Invalid attribute definition.");
  } else if (has_default) {
    // The first word after the type belongs to the default even if it is a flag word; the default
    // then runs to the next flag word. "_STRING a b _READONLY" gives the default "a b" and the
    // flag _READONLY, while "_INT _READONLY" gives the default "_READONLY" and no flags.
    std::string text(*flags_start++);
    for (; flags_start != parts.end() && !flag_word(*flags_start); ++flags_start) {
      text.append(" ").append(*flags_start);
    }
    // The whole of `size` bytes is cleared, not just the part that the text needs, so `value` must
    // really have that room: 4096 bytes for callers of clsvorel_type_get_attr.
    std::fill_n(value, size, '\0');
    qvx::put(value, size - 1, text);
  }
  if (flags) *flags = flags_of({flags_start, parts.end()});
  return result;
}

// Whether an attribute is required follows from the lack of a default, not from the bits in
// `flags`. The words end in a blank, as in "_READONLY _REQUIRED ", except for _NOFLAGS, which
// stands alone.
std::string registration_flags(uint32_t flags, bool required) {
  std::string text;
  if (flags & CLSVOREL_READONLY) text += "_READONLY ";
  if (required) text += "_REQUIRED ";
  return text.empty() ? "_NOFLAGS" : text;
}

constexpr const char* kExistence[] = {"EXISTS"};
constexpr const char* kConfiguration[] = {"NAME",
                                          "TYPE",
                                          "ACTION_SCRIPT",
                                          "ACTIVE_PLACEMENT",
                                          "AUTO_START",
                                          "CHECK_INTERVAL",
                                          "DESCRIPTION",
                                          "FAILOVER_DELAY",
                                          "FAILURE_INTERVAL",
                                          "FAILURE_THRESHOLD",
                                          "HOSTING_MEMBERS",
                                          "OPTIONAL_RESOURCES",
                                          "PLACEMENT",
                                          "REQUIRED_RESOURCES",
                                          "RESTART_ATTEMPTS",
                                          "SCRIPT_TIMEOUT"};
constexpr const char* kState[] = {"NAME", "TYPE", "STATE", "TARGET"};
constexpr const char* kPlacement[] = {"NAME", "STATE", "TARGET", "HOSTING_MEMBERS"};
// The selector of clsvorel_get_fixed_attrlist is the index here: 0 is an empty list, 1 the
// existence list, 4 the placement list.
constexpr std::span<const char* const> kFixedLists[] = {{}, kExistence, kConfiguration, kState, kPlacement};

}  // namespace

uint32_t clsvorel_type_set_attr(clsvorel_res* type, const char* name, uint32_t data_type,
                                const char* default_value, uint32_t flags) {
  VOREL_TRACE_CALL(context_of(type));
  if (!type || !type->attributes || !name || !is_plain(name)) return CLSVOREL_BAD_ARGUMENT;
  // The longest name that is accepted has 254 characters.
  if (std::string_view(name).size() >= 255) return CLSVOREL_NAME_TOO_LONG;
  if (data_type >= kDataTypes.size()) return CLSVOREL_BAD_ARGUMENT;
  if (default_value && !is_plain(default_value)) return CLSVOREL_BAD_ARGUMENT;

  return with_memory(CLSVOREL_NO_MEMORY, [&] {
    clsvorel_splist* const attributes = type->attributes.get();
    auto& pairs = attributes->pairs;
    // The count marks where the new pairs begin. If one of the three cannot be appended, the list
    // is cut back to this count, and the earlier declaration is still complete.
    const uint32_t before = pairs.count();
    const std::string flag_words = registration_flags(flags, !default_value);
    for (const char* const text :
         {default_value ? default_value : "_NULL", kDataTypes[data_type], flag_words.c_str()}) {
      const uint32_t result = clsvorel_splist_append_dup(attributes, name, text);
      if (result == CLSVOREL_OK) continue;
      while (pairs.count() > before) pairs.remove(pairs.last());
      return result;
    }
    // The old pairs are removed last: the caller's texts may belong to them.
    const clsvorel_sp* const declaration = pairs.last()->previous->previous;
    // find() is repeated until it meets the first of the three new pairs, which means that no
    // older pair of that name is left. The name is taken from the new pair because `name` may
    // point into a pair that the loop removes.
    for (clsvorel_sp* pair; (pair = pairs.find(declaration->name)) != declaration;) pairs.remove(pair);
    return uint32_t(CLSVOREL_OK);
  });
}

uint32_t clsvorel_type_get_attr(const clsvorel_res* type, const char* name, uint32_t* data_type, char* value,
                                uint32_t* flags) {
  VOREL_TRACE_CALL(context_of(type));
  if (!value || !type) return CLSVOREL_BAD_ARGUMENT;
  const char* definition = nullptr;
  const uint32_t result = clsvorel_splist_find(type->attributes.get(), name, &definition);
  if (result != CLSVOREL_OK) return result;
  if (!definition) return CLSVOREL_BAD_ARGUMENT;
  return with_memory(CLSVOREL_NO_MEMORY, [&] {
    return clsvorel_parse_typeattr(type->context, definition, data_type, value, flags, kValueSize);
  });
}

clsvorel_splist* clsvorel_get_fixed_attrlist(clsvorel_ctx* context, int32_t selector) {
  VOREL_TRACE_CALL(context);
  clsvorel_splist* list = nullptr;
  if (clsvorel_splist_create(context, &list) != CLSVOREL_OK) return nullptr;
  // An unknown selector is no failure: it gives an empty list, while null means that the list
  // could not be made.
  if (selector < 0 || size_t(selector) >= std::size(kFixedLists)) return list;
  for (const char* name : kFixedLists[selector]) {
    if (clsvorel_splist_append(list, name, nullptr) != CLSVOREL_OK) clsvorel_splist_destroy(&list);
  }
  return list;
}
