#include <algorithm>
#include <cstring>

#include "platform/text.h"
#include "profile/cluster/cluster_nodes.h"
#include "profile/cluster/cluster_push.h"
#include "profile/document/profile_call.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clssns.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

constexpr clsxutil_step section(const char* name) {
  return {name, std::char_traits<char>::length(name), CLSKIVEO_SECTION_URI, sizeof CLSKIVEO_SECTION_URI - 1,
          0};
}
constexpr clsxutil_step kStorage = section("Dorvo-Profile"), kServices = section("CSS-Profile");

/// Where the profile holds an item: an attribute of a section.
struct Item {
  const clsxutil_step* section;
  const char* attribute;

  const char* section_name() const { return section->name; }
};
constexpr Item kItems[] = {
    {&kStorage, "SPFile"}, {&kStorage, "DiscoveryString"}, {&kServices, "DiscoveryString"}};

const Item& item_of(const Context& context, uint32_t number) {
  if (number >= 1 && number <= std::size(kItems)) return kItems[number - 1];
  KIVEO_FAIL(context, CLSKIVEO_BAD_VALUE, "invalid item: %u \n", number);
}

std::string clskiveo_dbmsGetItem_profile(Profile& profile, const Item& item) {
  const Context& context = profile.context();
  KIVEO_TRACE(context, 3, "getting %s.%s", item.section_name(), item.attribute);
  const std::string* const value = profile.value(item.attribute, {&item.section, 1});
  if (!value)
    KIVEO_FAIL(context, CLSKIVEO_NOT_FOUND, "did not get %s.%s", item.section_name(), item.attribute);
  KIVEO_TRACE_RESULT(context, 0, CLSKIVEO_OK, "got %s.%s='%s'", item.section_name(), item.attribute,
                     value->c_str());
  return *value;
}

OwnedProfile current_profile(const Context& context, uint32_t flags) {
  clskiveop* profile = nullptr;
  const uint32_t status = clskiveo_getProfileEx(context.handle, flags, &profile);
  OwnedProfile owned(profile);
  must(status);
  return owned;
}

/// The lock of everybody who changes the profile.
class UpdateLock {
 public:
  UpdateLock(const Context& context, clsssctx* services) : context_(context), services_(services) {
    constexpr uint32_t kHeldByOthers = 1;
    KIVEO_TRACE(context, 3, "Trying non-block Lock Acquire");
    uint32_t code = clskiveo_vorel_cssLockUpdates(services, 1, nullptr);
    if (code == kHeldByOthers) {
      KIVEO_TRACE(context, 3, "Non-Blocking Lock Acquire Failed with rc=%u.Trying for Blocking Update Lock",
                  code);
      code = clskiveo_vorel_cssLockUpdates(services, 0, nullptr);
    }
    if (code != CLSSRET_SUCCESS) {
      KIVEO_TRACE(context, 0, "Lock Acquire Failed with rc=%u", code);
      throw Failure(CLSKIVEO_ERR);
    }
    KIVEO_TRACE(context, 3, "Lock Acquire Succeeded");
  }
  UpdateLock(const UpdateLock&) = delete;
  ~UpdateLock() {
    const uint32_t code = clskiveo_vorel_cssUnlockUpdates(services_, nullptr);
    if (code != CLSSRET_SUCCESS) KIVEO_TRACE(context_, 0, "Lock Release Failed rc=%u", code);
  }

 private:
  const Context& context_;
  clsssctx* const services_;
};

void trace_errors(const Context& context, const std::vector<const char*>& hosts,
                  const std::vector<OwnedErrors>& errors) {
  for (size_t i = 0; i < hosts.size(); ++i) {
    char text[8192] = "";
    if (!errors[i]) continue;
    clskErrGetBufExt(errors[i].get(), 1, text, sizeof text);
    KIVEO_TRACE(context, 0, "Host : %s Error : %s", hosts[i], text);
  }
}

std::vector<const char*> texts_of(const std::vector<std::string>& names) {
  std::vector<const char*> texts(names.size());
  std::ranges::transform(names, texts.begin(), &std::string::c_str);
  return texts;
}

/// Gives the changed profile to all nodes, and says whether they took it.
bool push(const std::shared_ptr<Context>& shared_context, clsssctx* services, clskiveop* local,
          const MakeChange& make_change) {
  const Context& context = *shared_context;
  const std::vector<std::string> names = cluster_nodes(context, services, CLSSNSQUERY_ACTIVE);
  const std::vector<const char*> hosts = texts_of(names);
  trace_hosts(context, __func__, 3, "clskiveo_dbmsSetItem", hosts);
  KIVEO_TRACE(context, 0, "Using RD recommended discovery gather delay: %d secs",
              int(rd_cxGetGatherDelay(context.discovery.get())));

  bool is_made = false;
  const auto make = [&](clskiveop* common) {
    clskiveop* const changed = make_change(common);
    is_made = true;
    return changed;
  };
  std::vector<clskErr*> given(hosts.size());
  uint32_t pushed = 0;
  const uint32_t status = push_change(shared_context, local, make, hosts, given.data(), &pushed);
  const std::vector<OwnedErrors> errors(given.begin(), given.end());
  if (!is_made) throw Failure(status);  // all have what they had
  if (status != CLSKIVEO_OK) KIVEO_FAIL(context, status, "Update state unknown! was_changed=%u", 0u);
  if (pushed) {
    KIVEO_TRACE_RESULT(context, 3, status, "Update Succeeded on all hosts was_changed=%u", pushed);
  } else {
    KIVEO_TRACE_RESULT(context, 0, status, "Update Failed, roll back success was_changed=%u", pushed);
    trace_errors(context, hosts, errors);
  }
  return pushed;
}

bool has_value(Profile& profile, const Item& item, const std::string& value) {
  const std::string* const found = profile.value(item.attribute, {&item.section, 1});
  return found && !found->empty() && *found == value;
}

/// A copy of the profile with another value. It must have one already.
OwnedProfile change(const Context& context, clskiveop* profile, const Item& item, const std::string& value) {
  clskiveo_dbmsGetItem_profile(*look_up<Profile>(profile), item);
  clskiveop* copy = nullptr;
  must(clskiveo_profileClone(profile, &copy));
  OwnedProfile changed(copy);
  KIVEO_TRACE(context, 3, "setting %s.%s='%s'", item.section_name(), item.attribute, value.c_str());
  must(clskiveo_profileSetXmlAttrVal(copy, value.c_str(), item.attribute, item.section, nullptr));
  KIVEO_TRACE(context, 0, "set %s.%s='%s'", item.section_name(), item.attribute, value.c_str());
  return changed;
}

/// Says whether the item has the value now. Hundreds of programs write their settings at once when they
/// start, mostly what is there already, and while a node is away a search takes half a minute. So it's made
/// without the lock, for which nobody then waits who can't change anything.
bool set(const std::shared_ptr<Context>& context, clsssctx* services, const Item& item,
         const std::string& value) {
  while (true) {
    const OwnedProfile seen = current_profile(*context, 0);
    const std::vector<std::string> names = cluster_nodes(*context, services, CLSSNSQUERY_ACTIVE);
    const std::vector<const char*> hosts = texts_of(names);
    const auto has_it = [&](Profile& profile) { return has_value(profile, item, value); };
    const Survey survey =
        has_it(*look_up<Profile>(seen.get())) ? ask_all(context, seen.get(), hosts, has_it) : Survey();
    if (survey.all_agree && survey.is_complete) throw Failure(CLSKIVEO_DUPLICATE_VAL);
    if (!survey.all_agree) find_all(context, seen.get(), hosts);

    const UpdateLock lock(*context, services);
    const OwnedProfile local = current_profile(*context, 0);
    const bool is_here = has_it(*look_up<Profile>(local.get()));
    if (survey.all_agree) {
      // A change that a silent host has held up may have been taken back meanwhile. Now there is none.
      if (is_here) throw Failure(CLSKIVEO_DUPLICATE_VAL);
      continue;
    }
    const bool is_new = clskiveo_profileCompare(local.get(), seen.get()) != 0;
    if (is_new && is_here) continue;  // somebody else was quicker
    OwnedProfile changed;
    return push(context, services, local.get(), [&](clskiveop* common) {
      // This node may have missed the last change, which must not be taken back.
      changed = change(*context, common ? common : local.get(), item, value);
      return changed.get();
    });
  }
}

}  // namespace

uint32_t clskiveo_dbmsGetItem(clskiveocx* handle, uint32_t number, uint64_t size, char* buffer,
                              uint64_t* length) {
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&]() -> uint32_t {
    const OwnedProfile profile = current_profile(*context, 1);
    *length = 0;
    if (buffer && size > 0) *buffer = '\0';
    const std::string value =
        clskiveo_dbmsGetItem_profile(*look_up<Profile>(profile.get()), item_of(*context, number));
    *length = value.size();
    if (value.size() >= size) {
      if (buffer && size > 0) buffer[size - 1] = '\0';
      return CLSKIVEO_BUFSIZ;
    }
    if (buffer) put(buffer, size, value);
    return CLSKIVEO_OK;
  });
}

uint32_t clskiveo_dbmsSetItem(clskiveocx* handle, clsssctx* services, uint32_t number, uint64_t length,
                              const char* value, uint32_t* was_set) {
  *was_set = 0;
  if (!handle) return CLSKIVEO_ERR;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&]() -> uint32_t {
    if (!value) KIVEO_FAIL(*context, CLSKIVEO_ERR, "%s : Invalid input buffer \n", "clskiveo_dbmsSetItem");
    const std::string text(value, ::strnlen(value, length));
    const Item& item = item_of(*context, number);
    const uint32_t status = result_of([&] { *was_set = set(context, services, item, text); });
    if (status == CLSKIVEO_DUPLICATE_VAL) {
      *was_set = 1;
      return status;
    }
    if (status != CLSKIVEO_OK) {
      KIVEO_FAIL(*context, status, "failed to set %s.%s to '%s'", item.section_name(), item.attribute,
                 text.c_str());
    }
    KIVEO_TRACE_RESULT(*context, 0, status, "%s.%s was %sset to '%s'", item.section_name(), item.attribute,
                       *was_set ? "" : "NOT ", text.c_str());
    return status;
  });
}
