#include <cstring>

#include "platform/text.h"
#include "profile/document/profile_call.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

/// The steps of a path that a null pointer ends.
std::vector<const clsxutil_step*> path_of(va_list steps) {
  std::vector<const clsxutil_step*> path;
  while (const auto step = va_arg(steps, const clsxutil_step*)) path.push_back(step);
  return path;
}

/// Does the work of an exported function on a profile, with the path that its caller gave.
template <class Work>
uint32_t on_profile_with_path(clskiveop* handle, const char* function, va_list steps, const Work& work) {
  return on_profile(handle, function, [&](Profile& profile) { return work(profile, path_of(steps)); });
}

template <class T>
void store(T* out, const std::type_identity_t<T>& value) {
  if (out) *out = value;
}

/// A profile that cannot be read gives this result, whatever is wrong with it.
void must_have_document(Profile& profile, uint32_t failure) {
  const uint32_t status = result_of([&] { profile.document(); });
  if (status != CLSKIVEO_OK) throw Failure(status == CLSKIVEO_MEMORY ? status : failure);
}

const std::string& find_value(Profile& profile, const char* name, Path path) {
  if (!name) throw Failure(CLSKIVEO_ERR);
  must_have_document(profile, CLSKIVEO_BAD_PROFILE);
  const std::string* const value = profile.value(name, path);
  if (!value) throw Failure(CLSKIVEO_NOT_FOUND);
  return *value;
}

uint32_t get_reference(clskiveop* handle, const char** value, uint32_t* length, const char* name,
                       va_list steps) {
  store(value, nullptr);
  store(length, 0);
  return on_profile_with_path(handle, "clskiveo_profileGetXmlAttrValVA", steps,
                              [&](Profile& profile, Path path) {
                                const std::string& found = find_value(profile, name, path);
                                store(value, found.c_str());
                                store(length, uint32_t(found.size()));
                              });
}

/// The text of a profile, or an empty one and why.
template <class Use>
uint32_t with_text(clskiveop* handle, const char* function, const Use& use) {
  return on_profile(handle, function, [&](Profile& profile) { use(profile.text()); });
}

}  // namespace

uint32_t clskiveo_makeProfile(clskiveocx* context, clskiveop** out) {
  *out = nullptr;
  const auto owner = look_up<Context>(context);
  return traced(*owner, __func__, [&] { *out = add_profile(std::make_shared<Profile>(owner)); });
}

uint32_t clskiveo_profileClone(clskiveop* handle, clskiveop** copy) {
  *copy = nullptr;
  return on_profile(handle, __func__,
                    [&](const Profile& profile) { *copy = add_profile(std::make_shared<Profile>(profile)); });
}

uint32_t clskiveo_profileDestroy(clskiveop* handle) {
  return on_profile(handle, __func__, [&](const Profile&) { Profiles::only().remove(handle); });
}

clskiveocx* clskiveo_profileGetKiveoCx(clskiveop* profile) {
  return profile ? look_up<Profile>(profile)->context().handle : nullptr;
}

uint32_t clskiveo_profileSetXmlText(clskiveop* handle, const char* text) {
  return on_profile(handle, __func__, [&](Profile& profile) { profile.set_text(text ? text : ""); });
}

uint32_t clskiveo_profileSetXmlDom(clskiveop* handle, const qvx_xml_node* document) {
  return on_profile(handle, __func__,
                    [&](Profile& profile) { document ? profile.set_document(*document) : profile.clear(); });
}

uint32_t clskiveo_profileGetXmlText(clskiveop* handle, char* buffer) {
  *buffer = '\0';
  return with_text(handle, __func__,
                   [&](const std::string& text) { std::memcpy(buffer, text.c_str(), text.size() + 1); });
}

uint32_t clskiveo_profileGetXmlTextLen(clskiveop* handle, uint32_t* length) {
  *length = 0;
  return with_text(handle, __func__, [&](const std::string& text) { *length = uint32_t(text.size()); });
}

uint32_t clskiveo_profileGetXmlTextRef(clskiveop* handle, const char** out, uint32_t* length) {
  *out = nullptr;
  *length = 0;
  return with_text(handle, __func__, [&](const std::string& text) {
    *out = text.c_str();
    *length = uint32_t(text.size());
  });
}

uint32_t clskiveo_profileGetXmlDom(clskiveop* handle, qvx_xml_node** document) {
  *document = nullptr;
  return on_profile(handle, __func__, [&](Profile& profile) { *document = &profile.document(); });
}

uint32_t clskiveo_profileSyncXmlText(clskiveop* handle) {
  return on_profile(handle, __func__, [](Profile& profile) { profile.changed(); });
}

uint32_t clskiveo_profileIsAltered(clskiveop* handle) {
  return !handle || look_up<Profile>(handle)->is_altered();
}

uint32_t clskiveo_profileGetSequenceRef(clskiveop* handle, const char** text, uint32_t* value) {
  store(text, nullptr);
  store(value, 0);
  return on_profile(handle, __func__, [&](Profile& profile) {
    const Profile::Sequence sequence = profile.sequence();
    store(text, sequence.text->c_str());
    store(value, sequence.value);
  });
}

uint32_t clskiveo_profileGetSequence(clskiveop* handle, char** text, uint32_t* value) {
  store(text, nullptr);
  store(value, 0);
  return on_profile(handle, __func__, [&](Profile& profile) {
    const Profile::Sequence sequence = profile.sequence();
    if (text) *text = profile.context().copy(*sequence.text);
    store(value, sequence.value);
  });
}

uint32_t clskiveo_profileSetSequence(clskiveop* handle, const char* text) {
  return on_profile(handle, __func__, [&](Profile& profile) {
    if (!text) throw Failure(CLSKIVEO_BAD_VALUE);
    profile.set_sequence(text);
  });
}

uint32_t clskiveo_profileIncrSequence(clskiveop* handle) {
  return on_profile(handle, __func__, [](Profile& profile) {
    const uint32_t next = profile.sequence().value + 1;
    profile.set_sequence(std::to_string(next ? next : 1));
  });
}

int32_t clskiveo_profileCompare(clskiveop* a, clskiveop* b) {
  if (!a || !b) return a ? 1 : b ? -1 : 0;
  uint32_t number_a, number_b;
  const bool has_a = clskiveo_profileGetSequenceRef(a, nullptr, &number_a) == CLSKIVEO_OK;
  const bool has_b = clskiveo_profileGetSequenceRef(b, nullptr, &number_b) == CLSKIVEO_OK;
  return has_a && has_b ? compare_sequences(number_a, number_b) : has_a - has_b;
}

qvx_xml_node* clskiveo_profileGetXmlElem(clskiveop* profile, ...) {
  qvx_xml_node* found = nullptr;
  va_list steps;
  va_start(steps, profile);
  on_profile_with_path(profile, __func__, steps,
                       [&](Profile& searched, Path path) { found = searched.find(path); });
  va_end(steps);
  return found;
}

uint32_t clskiveo_profileGetXmlAttrValVA(clskiveop* profile, const char** value, uint32_t* length,
                                         const char* name, va_list steps) {
  return get_reference(profile, value, length, name, steps);
}

uint32_t clskiveo_profileGetXmlAttrValRef(clskiveop* profile, const char** value, uint32_t* length,
                                          const char* name, ...) {
  va_list steps;
  va_start(steps, name);
  const uint32_t result = get_reference(profile, value, length, name, steps);
  va_end(steps);
  return result;
}

uint32_t clskiveo_profileGetXmlAttrVal(clskiveop* handle, char** value, uint32_t* length, const char* name,
                                       ...) {
  store(value, nullptr);
  store(length, 0);
  va_list steps;
  va_start(steps, name);
  const uint32_t result = on_profile_with_path(handle, __func__, steps, [&](Profile& profile, Path path) {
    const std::string& found = find_value(profile, name, path);
    if (value) *value = profile.context().copy(found);
    store(length, uint32_t(found.size()));
  });
  va_end(steps);
  return result;
}

uint32_t clskiveo_profileSetXmlAttrVal(clskiveop* handle, const char* value, const char* name, ...) {
  va_list steps;
  va_start(steps, name);
  const uint32_t result = on_profile_with_path(handle, __func__, steps, [&](Profile& profile, Path path) {
    if (!name) throw Failure(CLSKIVEO_ERR);
    must_have_document(profile, CLSKIVEO_ERR);
    profile.set_value(name, value, path);
  });
  va_end(steps);
  return result;
}

uint32_t clskiveo_profileSetXmlElemVal(clskiveop* handle, const char* value, ...) {
  va_list steps;
  va_start(steps, value);
  const uint32_t result = on_profile_with_path(handle, __func__, steps, [&](Profile& profile, Path path) {
    must_have_document(profile, CLSKIVEO_ERR);
    profile.set_element_text(value ? value : "", path);
  });
  va_end(steps);
  return result;
}
