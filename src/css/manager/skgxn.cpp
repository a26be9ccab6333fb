#include "qvx/skgxn.h"

#include <algorithm>
#include <cerrno>
#include <list>
#include <mutex>

#include "css/manager/cluster_manager.h"
#include "osd/error.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/text.h"
#include "platform/thread_id.h"

using namespace qvx;
using qvx::css::ClusterManager;

namespace {

/// Hands the arguments of the function `name` on to a routine, behind the error record.
template <class Result, class... Arguments>
Result call(const char* name, ClusterManager::Routine routine, Result failure, slosError* error,
            Arguments... arguments) {
  const ClusterManager* const manager = ClusterManager::loaded();
  if (!manager) {
    fail(error, SKGXN_NOT_THERE, 0, name, "forced vacuous skgxn");
    return failure;
  }
  return reinterpret_cast<Result (*)(slosError*, Arguments...)>((*manager)[routine])(error, arguments...);
}

/// Types and attributes count from 1 here and from 0 there.
uint32_t to_theirs(uint32_t number) { return number >= 1 && number <= 3 ? number - 1 : 0xffffffff; }

/// The buffer for a group's members. Without a cluster manager nobody looks at it.
uint8_t* buffer_of(uint8_t* const* map) { return map ? *map : nullptr; }

/// A context of the cluster manager, which belongs to the thread that made it.
struct OwnedContext {
  uint32_t thread;
  void* context;

  bool operator==(const OwnedContext&) const = default;
};
using Contexts = std::list<OwnedContext>;

/// The contexts that have not ended, newest first.
struct OpenContexts {
  std::mutex mutex;
  Contexts list;

  /// Takes the first one out for which `fits` says yes.
  template <class Fits>
  Contexts take(const Fits& fits) {
    Contexts taken;
    const std::lock_guard lock(mutex);
    const auto found = std::ranges::find_if(list, fits);
    if (found != list.end()) taken.splice(taken.begin(), list, found);
    return taken;
  }
};

OpenContexts& open_contexts() {
  static Immortal<OpenContexts> only;
  return *only;
}

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return open_contexts().mutex; });

}  // namespace

int skgxnload() { return ClusterManager::load() != nullptr; }

int skgxnever(slosError* error, const uint32_t* wanted, uint32_t* own, char* text, size_t size, void* last) {
  const ClusterManager* const manager = ClusterManager::load();
  if (!manager) return call(__func__, ClusterManager::kGetVersionInfo, 0, error);
  return manager->get_version_info(wanted, own, text, size, last);
}

uint32_t skgxnqtsz(slosError* error, uint32_t type, void* a, void* b) {
  ClusterManager::load();
  return call(__func__, ClusterManager::kGetDataTypeSize, 0u, error, to_theirs(type), a, b);
}

int32_t skgxnqat(slosError* error, void*, uint32_t attribute, void* a, void* b) {
  return call(__func__, ClusterManager::kGetAttributeValue, 0, error, to_theirs(attribute), a, b);
}

int skgxncin(slosError* error, void* context, const void* functions, void* functions_context, void* a,
             void* b) {
  Contexts made;
  try {
    made.push_back({uint32_t(thread_id()), context});
  } catch (const std::bad_alloc&) {
    fail(error, 2, ENOMEM, "malloc", "skgxncini1");
    return 0;
  }
  const int result =
      call(__func__, ClusterManager::kInitContext, 0, error, context, functions, functions_context, a, b);
  if (result != 1) return result;
  OpenContexts& open = open_contexts();
  const std::lock_guard lock(open.mutex);
  open.list.splice(open.list.begin(), made);
  return result;
}

int skgxncdel(slosError* error, void* context, void* a, void* b) {
  if (!ClusterManager::loaded()) return call(__func__, ClusterManager::kDeleteContext, 0, error);
  const OwnedContext ending{uint32_t(thread_id()), context};
  if (open_contexts().take([&](const OwnedContext& open) { return open == ending; }).empty()) return 1;
  return call(__func__, ClusterManager::kDeleteContext, 0, error, context, a, b);
}

void skgxnthread(uint32_t thread) {
  const auto is_its = [&](const OwnedContext& open) { return open.thread == thread; };
  for (Contexts ending; !(ending = open_contexts().take(is_its)).empty();) {
    slosError error{};
    call(__func__, ClusterManager::kDeleteContext, 0, &error, ending.front().context,
         static_cast<void*>(nullptr), static_cast<void*>(nullptr));
  }
}

int skgxntrace(slosError* error, void* context, uint32_t level, void* a) {
  return call(__func__, ClusterManager::kTrace, 0, error, context, level, a);
}

int skgxnqcnum(slosError* error, void* context, uint32_t* node, void* a, void* b) {
  return call(__func__, ClusterManager::kGetNodeNum, 0, error, context, node, a, b);
}

int skgxnqname(slosError* error, void* context, uint32_t node, char* buffer, uint32_t size, uint64_t* length,
               void* a, void* b) {
  return call(__func__, ClusterManager::kGetNodeName, 0, error, context, node, buffer, size, length, a, b);
}

int skgxnqanum(slosError* error, void* context, const char* name, uint32_t* node) {
  constexpr uint32_t kNodes = 1, kNameLength = 0xffffffff;
  void* const none = nullptr;
  const auto attribute = [&](uint32_t number) {
    return call("skgxnqanum", ClusterManager::kGetAttributeValue, -1, error, number, none, none);
  };
  const int32_t nodes = attribute(kNodes), length = nodes < 0 ? -1 : attribute(kNameLength);
  if (length < 0) return 0;
  try {
    std::string found(size_t(length) + 1, '\0');
    for (uint32_t number = 0; number < uint32_t(nodes); ++number) {
      uint64_t found_length = found.size();
      if (skgxnqname(error, context, number, found.data(), uint32_t(found.size()), &found_length, none,
                     none) != 1)
        return 0;
      if (!iequals(found.c_str(), name)) continue;
      *node = number;
      return 1;
    }
  } catch (const std::bad_alloc&) {
    fail(error, 1, ENOMEM, "alloca", "skgxnqanum1");
    return 0;
  }
  fail(error, 7, 0, "skgxnqanum", "skgxnqanum2");
  return 0;
}

int skgxnqvnds(slosError* error, void* context, void* a, void* b, uint64_t* size, void* c, void* d) {
  return call(__func__, ClusterManager::kGetNodeList, 0, error, context, a, b, size, c, d);
}

int skgxnqgrp(slosError* error, void* context, const char* group, uint8_t* const* map, void* a, void* b) {
  return call(__func__, ClusterManager::kGetPgrpList, 0, error, context, group, buffer_of(map), a, b);
}

int skgxnreg(slosError* error, void* context, const char* group, uint32_t* member, const void* private_data,
             uint32_t private_size, const void* public_data, uint32_t public_size, void* member_context,
             uint32_t* group_size, uint32_t flags) {
  return call(__func__, ClusterManager::kGroupJoin, 0, error, context, group, member, private_data,
              private_size, public_data, public_size, member_context, group_size, flags);
}

int skgxndrg(slosError* error, void* member_context, void* a, void* b) {
  return call(__func__, ClusterManager::kGroupExit, 0, error, member_context, a, b);
}

int skgxnsrg(slosError* error, void* a, void* b, void* c, void* d, void* e, void* f) {
  return call(__func__, ClusterManager::kGroupRegister, 0, error, a, b, c, d, e, f);
}

int skgxnsdr(slosError* error, void* a, void* b, void* c) {
  return call(__func__, ClusterManager::kGroupDeregister, 0, error, a, b, c);
}

uint32_t skgxnpstat(slosError* error, void* member_context, uint8_t* const* maps, uint32_t limit, void* a,
                    void* b) {
  constexpr uint32_t kMillisecondsInUnit = 10, kBits[] = {0, 1, 2, 4, 8, 16};
  const uint32_t result = call(__func__, ClusterManager::kGroupGetStatus, 0u, error, member_context,
                               buffer_of(maps), limit * kMillisecondsInUnit, a, b);
  return result < std::size(kBits) ? kBits[result] : result;
}

int skgxnprdata(slosError* error, void* member_context, uint32_t member, void* buffer, uint32_t size,
                uint64_t* length, void* a, void* b) {
  return call(__func__, ClusterManager::kGetMemberPrivateInfo, 0, error, member_context, member, buffer, size,
              length, a, b);
}

int skgxnpbdata(slosError* error, void* context, const char* group, uint32_t member, void* buffer,
                uint32_t size, uint64_t* length, void* a, void* b) {
  return call(__func__, ClusterManager::kGetMemberPublicInfo, 0, error, context, group, member, buffer, size,
              length, a, b);
}
