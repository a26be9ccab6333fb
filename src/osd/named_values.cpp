/*
 * Keeps short named values in the machine's registry, one key for each id below a common root. An
 * administrator makes an id with create, which stores a placeholder; setval replaces it, getval
 * reads it and destroy removes the key. Setval and getval don't test for administrator rights
 * themselves but leave refusals to the registry. Each function notes the step it is about to take,
 * so that one handler can report whichever failed.
 */
#include <algorithm>

#include "osd/context.h"
#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "platform/text.h"
#include "qvx/scls_identity.h"
#include "qvx/scls_scr.h"

using namespace qvx;

namespace {

constexpr size_t kLongestId = 8;
constexpr size_t kLongestValue = 255;

/// What an id holds until its first value is set.
constexpr char kNoValueYet[] = "a3lkfeo131za32aaf32flkjsvh239jffsli23frj23fja";

/// The registry key above all ids. In a development setup each view has one of its own.
std::string scr_key() {
  const std::string base = "Software\\Quarvex\\SCR";
  // Both variables are needed: without the development switch, or without a view name, the common
  // root is used. With a view "v1" the root ends in "SCR\v1".
  const auto view =
      iequals(env("_SCLS_DEVELOPMENT", 63).value_or(""), "TRUE") ? env("MURL_VIEW_NAME", 63) : std::nullopt;
  return view ? base + "\\" + *view : base;
}

std::string key_of(const char* id) { return scr_key() + "\\" + id; }

// Accepts capitals too, while `scls_scr_create` insists on lower case.
bool is_id(std::string_view text) {
  return !text.empty() && text.size() <= kLongestId && std::all_of(text.begin(), text.end(), is_letter);
}

/// What an id holds. Other names than those of ids could lead to keys that are none.
std::optional<KeyValue> find(const KeyStore& store, const char* id) {
  // A malformed id looks like a missing one, so callers report both as not found.
  return is_id(id) ? store.read(key_of(id)) : std::nullopt;
}

int not_found(slosError* error, const char* operation, const char* location, const char* text) {
  // The text goes through "%s" so that a percent sign in it isn't taken for a format.
  fail(error, kSystemCall, ENOENT, operation, location, "%s", text);
  return SCLS_NO_ENTRY;
}

/// A step on the registry, as error records name it.
struct Step {
  const char* operation;
  const char* location;
  const char* text;  // null for none
};

/// The registry refused a step. Callers know rights as those to open it.
int refused(slosError* error, const KeyStoreError& refusal, const Step& opening, const Step& step) {
  // A missing right is reported as a failure to open, whatever step met it: a refused write in
  // setval is told with "scrsetval5", not "scrsetval8".
  const Step& failed = refusal.trouble() == KeyTrouble::no_right ? opening : step;
  const int number = refusal.system_error();
  const std::string text = failed.text ? format("%s failed [%d]", failed.text, number) : "";
  return fail(error, kSystemCall, number, failed.operation, failed.location, "%s", text.c_str());
}

/// Whether the caller may add and remove ids; tells why not.
bool may_administer(scls_meta_ctx* context, slosError* error, const char* operation, const char* location) {
  scls_user_id caller;
  uint32_t answer = 0;
  // The order matters: the first call fills `caller`, which the second one reads. Both are given
  // the error record, so nothing is added to it here.
  if (scls_idq_get_user_id(context, error, 0, &caller) != SCLS_SUCCESS ||
      scls_iddb_has_ha_privs(context, error, 0, &caller, &answer) != SCLS_SUCCESS) {
    return false;
  }
  // The record is written only when the answer is no; failures of the calls above return earlier.
  if (!answer) fail(error, kMisuse, 0, operation, location, "user doesnt have ha privs");
  return answer != 0;
}

bool is_lower_case(char c) { return c >= 'a' && c <= 'z'; }

}  // namespace

int scls_scr_setval(scls_meta_ctx* context, slosError* error, const char* id, const char* value) try {
  if (!usable(context, error, "scrsetval1")) return SCLS_FAILURE;
  if (!id || !value) {
    fail(error, kMisuse, 0, "nullid", "scrsetval2", "Invalid null id");
    return SCLS_BAD_ARGUMENT;
  }
  const std::string_view text = value;
  // Counted without the ending zero, so 255 characters pass and 256 don't.
  if (text.size() > kLongestValue) {
    fail(error, kMisuse, 0, "badlen", "scrsetval3", "value length exceeds max [%d]", int(text.size()));
    return SCLS_TOO_SHORT;
  }
  if (!std::all_of(text.begin(), text.end(), is_printable)) {
    fail(error, kMisuse, 0, "value printable", "scrsetval4", "value param is not printable");
    return SCLS_BAD_ARGUMENT;
  }
  constexpr Step kOpening = {"2RegOpenKeyEx", "scrsetval5", "RegOpenKeyEx"};
  // Moved on before each registry call, since the handler below knows only from this what was
  // being tried.
  Step step = kOpening;
  try {
    const KeyStore store = KeyStore::machine();
    // Looked at first, so that a missing root and a missing id get different reports.
    if (!store.contains(scr_key()))
      return not_found(error, "RegOpenKeyEx", "scrsetval5", "Key does not exist");
    step = {"RegQueryValueEx", "scrsetval7", "RegQueryValueEx"};
    // Setting is for ids that exist; new ones come from `scls_scr_create`, which asks for
    // administrator rights. This also stops malformed ids before a key is built from them for the
    // write.
    if (!find(store, id)) return not_found(error, "RegQueryValueEx", "scrsetval6", "key not found");
    // Has no text, so `refused` reports this step with an empty one.
    step = {"RegSetValueEx", "scrsetval8", nullptr};
    store.write(key_of(id), KeyValue::text(text));
    return SCLS_SUCCESS;
  } catch (const KeyStoreError& refusal) {
    return refused(error, refusal, kOpening, step);
  }
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_scr_getval(scls_meta_ctx* context, slosError* error, const char* id, uint32_t* length,
                    char* value) try {
  if (!usable(context, error, "scrgetval1")) return SCLS_FAILURE;
  if (!id || !length || !value) {
    fail(error, kMisuse, 0, "nullid", "scrgetval2", "the id or buff null");
    return SCLS_BAD_ARGUMENT;
  }
  std::string text;
  constexpr Step kOpening = {"2RegOpenKeyEx", "scrgetval3", "RegOpenKeyEx"};
  Step step = kOpening;
  try {
    const KeyStore store = KeyStore::machine();
    step = {"RegQueryValueEx", "scrgetval5", "RegQueryValueEx"};
    const auto found = find(store, id);
    // The root is looked at only after a miss, to choose the right report; a hit needs just the
    // one read.
    if (!found && !store.contains(scr_key())) {
      return not_found(error, "RegOpenKeyEx", "scrgetval3", "Key does not exist");
    }
    if (!found) return not_found(error, "RegQueryValueEx", "scrgetval4", "key not found");
    text = found->data;
  } catch (const KeyStoreError& refusal) {
    return refused(error, refusal, kOpening, step);
  }
  // Equal is too short as well, because of the ending zero: a value of 5 characters needs a
  // `*length` of 6. On success `*length` becomes 5, so a caller that reuses the variable must set
  // it to the buffer's size again.
  if (text.size() >= *length) {
    fail(error, kMisuse, 0, "smallbuf", "scrgetval6", "Buffer not long enough");
    return SCLS_TOO_SHORT;
  }
  // Comes after the length test, so a buffer too short for the placeholder gets SCLS_TOO_SHORT
  // instead of this report.
  if (text == kNoValueYet) {
    fail(error, kMisuse, 0, "valset", "scrgetval7", "No value yet set for the id");
    return SCLS_BAD_ARGUMENT;
  }
  put(value, *length, text);
  *length = uint32_t(text.size());
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_scr_create(scls_meta_ctx* context, slosError* error, const char* id) try {
  if (!usable(context, error, "scrcreate1")) return SCLS_FAILURE;
  if (!id) {
    fail(error, kMisuse, 0, "nullid", "scrcreate2", "invalid null id");
    return SCLS_BAD_ARGUMENT;
  }
  // Asked before the id is examined, so a caller without rights gets SCLS_FAILURE even for a
  // malformed id.
  if (!may_administer(context, error, "nullui", "scrcreate3")) return SCLS_FAILURE;
  const std::string_view text = id;
  if (text.size() > kLongestId) {
    fail(error, kMisuse, 0, "buf2short", "scrcreate4", "max id length exceeded [%d]", int(text.size()));
    return SCLS_TOO_SHORT;
  }
  // The test for empty is needed because `all_of` is true for an empty range.
  if (text.empty() || !std::all_of(text.begin(), text.end(), is_lower_case)) {
    fail(error, kMisuse, 0, "nomap", "scrcreate5", "id is not completely lower case a-z");
    return SCLS_BAD_ARGUMENT;
  }
  Step step = {"RegCreateKeyEx", "scrcreate6", "cant create SCR reg root"};
  try {
    const KeyStore store = KeyStore::machine();
    // The root comes into being with the first id, which is why the other functions must reckon
    // with its absence.
    if (!store.contains(scr_key())) store.set(scr_key(), {});
    step = {"RegSetValueEx", "scrcreate8", "id will not be stored"};
    // An id that exists is reported below and keeps its value. A new one holds the placeholder
    // until setval, which getval tells apart from a real value.
    if (store.create(key_of(id), KeyValue::text(kNoValueYet))) return SCLS_SUCCESS;
    fail(error, kSystemCall, 0, "scls_scr_create", "scrcreate7", "key exists");
    return SCLS_NO_ENTRY;
  } catch (const KeyStoreError& refusal) {
    // Doesn't go through `refused`, as there is no opening step here: a missing right is reported
    // under the step that met it.
    return fail(error, kSystemCall, refusal.system_error(), step.operation, step.location, "%s", step.text);
  }
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_scr_destroy(scls_meta_ctx* context, slosError* error, const char* id) try {
  if (!usable(context, error, "scrdestroy1")) return SCLS_FAILURE;
  if (!id) return fail(error, kMisuse, 0, "nullid", "scrdestroy2", "the id is null");
  if (!may_administer(context, error, "has_ha_privs", "scrdestroy3")) return SCLS_FAILURE;
  constexpr Step kOpening = {"2RegOpenKeyEx", "scrdestroy4", "RegOpenKeyEx"};
  Step step = kOpening;
  try {
    const KeyStore store = KeyStore::machine();
    if (!store.contains(scr_key()))
      return not_found(error, "RegOpenKeyEx", "scrdestroy4", "Key does not exist");
    step = {"RegDeleteValue", "scrdestroy6", "RegDeleteValue"};
    // `is_id` comes first, so that text with a backslash or an empty one never becomes a key to
    // remove. Such a name ends as not found, like an id that doesn't exist.
    if (is_id(id) && store.remove(key_of(id), false)) return SCLS_SUCCESS;
    return not_found(error, "RegDeleteValue", "scrdestroy5", "Key not found");
  } catch (const KeyStoreError& refusal) {
    return refused(error, refusal, kOpening, step);
  }
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
