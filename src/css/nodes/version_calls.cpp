#include <cstring>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/nodes/node_lookup.h"
#include "css/nodes/versions.h"
#include "platform/registry/registry.h"
#include "platform/release.h"
#include "platform/text.h"

// The exported functions about releases.

namespace qvx::css {
namespace {

constexpr uint32_t kLongestText = 60;

template <class Work>
uint32_t result_of(const Work& work) try {
  work();
  return CLSV_OK;
} catch (const VersionFailure& failure) {
  return failure.code;
} catch (const std::bad_alloc&) {
  return CLSV_NO_MEMORY;
} catch (const std::system_error&) {
  return CLSV_CSS;
}

/// Hands out the text of a release that `find` answers.
template <class Find>
uint32_t give_text(char* buffer, uint32_t* length, const Find& find) {
  if (!buffer || !length) return CLSV_MISSING;
  const uint32_t size = *length;
  if (size < kLongestText) {
    *length = kLongestText;
    return CLSV_TOO_SMALL;
  }
  return result_of([&] {
    const std::string text = find();
    std::memset(buffer, 0, size);
    if (!put(buffer, size, text)) throw VersionFailure{CLSV_REGISTRY};
    *length = uint32_t(text.size() + 1);
  });
}

/// A caller's text with the names of hosts.
class HostList {
 public:
  HostList(char* text, uint32_t size) : text_(text), size_(text ? size : 0) { put(text_, size_, ""); }

  void add(const std::string& host) {
    if (size_ <= length_ + host.size() + 2) return;
    const std::string added = (length_ > 0 ? ", " : "") + host;
    put(text_ + length_, size_ - length_, added);
    length_ += added.size();
  }

 private:
  char* const text_;
  const size_t size_;
  size_t length_ = 0;
};

/// The hosts in the registry. `failure` tells the caller's trace what a failure means.
void visit_offline(const KeyStore& registry, bool without_this_one, const char* caller, const char* failure,
                   const VersionVisitor& visit) {
  CSSV_TRACE(0, "%s: OFFLINE flag is passed.", caller);
  try {
    visit_hosts(registry, without_this_one, visit);
  } catch (const VersionFailure& failed) {
    CSSV_FAIL(failed.code, "%s: %s. Retval:[%d]", caller, failure, int(failed.code));
  }
}

std::shared_ptr<Context> find_context(const clsssctx* handle, const char* caller) {
  if (auto context = HandleTable<clsssctx, Context>::only().find(handle)) return context;
  CSSV_FAIL(CLSV_MISSING, "%s: OFFLINE flag is not set and the CSS context passed is NULL.", caller);
}

}  // namespace
}  // namespace qvx::css

using namespace qvx;
using namespace qvx::css;

uint32_t clsvactversion(qvx_registry* registry, char* buffer, uint32_t* length) {
  return clsvactversion2(registry, buffer, length, nullptr);
}

uint32_t clsvactversion2(qvx_registry* registry, char* buffer, uint32_t* length, uint32_t* forced) {
  if (!registry) return CLSV_MISSING;
  return give_text(buffer, length, [&] {
    const auto store = open_registry(registry);
    if (!store) {
      CSSV_FAIL(CLSV_MISSING, "clsvactversion:3: Failure %d in trying get context type. Return [%d].",
                int(KeyTrouble::bad_argument), CLSV_MISSING);
    }
    const std::string version = active_version(*store);
    if (forced) *forced = is_upgrade_forced(*store);
    return version;
  });
}

uint32_t clsvswversion(qvx_registry* registry, clsssctx* context, const char* host, char* buffer,
                       uint32_t* length) {
  const auto store = open_registry(registry);
  if (!store) return CLSV_MISSING;
  return give_text(buffer, length, [&] {
    if (!host) return local_version(*store);
    const auto found = HandleTable<clsssctx, Context>::only().find(context);
    if (!found) throw VersionFailure{CLSV_MISSING};
    return version_of_node(*store, *found->global, host).version;
  });
}

uint32_t clsvrelversion(char* buffer, uint32_t* length) {
  if (!buffer || !length) CSSV_TRACE(0, "Null parameter passed\n");
  return give_text(buffer, length, [] {
    CSSV_TRACE(3, "Vorel release version on the cluster in [%s]\n", QVX_RELEASE);
    return std::string(QVX_RELEASE);
  });
}

uint32_t clsv_cluster_consistent(qvx_registry* registry, clsssctx* context, uint32_t version,
                                 uint32_t* consistent, char* matching, uint32_t matching_size, char* others,
                                 uint32_t others_size, uint32_t flags) {
  const char* const name = __func__;
  return result_of([&] {
    const auto store = open_registry(registry);
    if (!store) CSSV_FAIL(CLSV_MISSING, "clsv_cluster_consistent: PEGRA context passed was NULL.");
    if (!consistent)
      CSSV_FAIL(CLSV_MISSING, "clsv_cluster_consistent: The parameter consistent passed was NULL.");

    HostList same(matching, matching_size), different(others, others_size);
    bool is_consistent = true;
    const auto compare = [&](const std::string& host, uint32_t release) {
      (release == version ? same : different).add(host);
      is_consistent &= release == version;
      return true;
    };
    if (flags & CLSV_OFFLINE) {
      visit_offline(*store, false, name, "Failed to determine the cluster consistency offline", compare);
    } else {
      const NodeQuery query = flags & CLSV_ONLY_ACTIVE ? NodeQuery::active : NodeQuery::wide;
      visit_nodes(*store, *find_context(context, name)->global, query, std::nullopt, name, compare);
    }
    *consistent = is_consistent;
  });
}

uint32_t clsv_lastnode_upgrade(qvx_registry* registry, clsssctx* context, uint32_t* last, uint32_t flags) {
  const char* const name = __func__;
  const auto store = open_registry(registry);
  if (!store || !last) return CLSV_MISSING;
  return result_of([&] {
    bool is_last = true;
    const auto compare = [&](const std::string&, uint32_t release) { return is_last = release == kRelease; };
    if (flags & CLSV_OFFLINE) {
      visit_offline(*store, true, name, "Failed in clsv_lastnode_upgrade_offile", compare);
    } else {
      const auto found = find_context(context, name);
      uint32_t this_node = 0;
      if (const uint32_t code = code_of([&] { this_node = number_of_this_node(*found->global); })) {
        CSSV_FAIL(CLSV_CSS,
                  "clsv_lastnode_upgrade: Failed in clssnsqlnum while retrieving the local node number. CSS "
                  "retval:[%d]",
                  int(code));
      }
      visit_nodes(*store, *found->global, NodeQuery::wide, this_node, name, compare);
    }
    *last = is_last;
  });
}
