#include <cstring>

#include "css/configuration/configuration.h"
#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "qvx/clsss_config.h"

// The exported functions that read and change a configuration.

namespace qvx::css {
namespace {

/// The blocks that were handed out, by their addresses alone: the memory is the caller's.
using GivenBlocks = HandleTable<clssscfg, clssscfg>;

/// Does something with a caller's configuration. `function` names the caller in the trace.
template <class Work>
uint32_t on_block(clsssctx* context, const clssscfg* configuration, const char* function, const Work& work) {
  return on<Context>(context, [&](Context&) {
    if (!configuration) CSS_FAIL(CLSSRET_BADARG, "%s: configuration argument cannot be NULL", function);
    auto block = read_callers(configuration);
    if (!block) throw Failure(CLSSRET_BADARG);
    work(*block);
  });
}

template <class Work>
uint32_t change(clsssctx* context, clssscfg* configuration, const char* function, const Work& work) {
  return on_block(context, configuration, function, [&](ConfigBlock& block) {
    work(block);
    std::memcpy(static_cast<void*>(configuration), &block, ConfigBlock::kHeaderSize);
  });
}

uint32_t get(clsssctx* context, const clssscfg* configuration, const char* function,
             uint32_t ConfigBlock::*field, uint32_t* value) {
  return on_block(context, configuration, function, [&](const ConfigBlock& found) {
    if (!value) throw Failure(CLSSRET_BADARG);
    *value = found.*field;
  });
}

/// Whether two settings contradict each other. 0xffffffff stands for none.
bool is_too_small(uint32_t larger, uint32_t smaller) {
  constexpr uint32_t kUnset = 0xffffffff;
  return larger != kUnset && smaller != kUnset && larger <= smaller;
}

}  // namespace
}  // namespace qvx::css

using namespace qvx::css;

uint32_t clsssConfigRetrieve(clsssctx* context, clssscfg** configuration, uint32_t flags) {
  if (configuration) *configuration = nullptr;
  return on<Context>(context, [&](Context& found) {
    if (flags != 0 || !configuration) {
      CSS_FAIL(CLSSRET_BADARG, "clsssConfigRetrieve: Bad arguments, flags(0x%x), pcfg(%p)\n", flags,
               static_cast<void*>(configuration));
    }
    const ConfigBlock fetched = fetch_configuration(found.global->daemon());
    void* const memory = found.allocate(sizeof fetched);
    std::memcpy(memory, &fetched, sizeof fetched);
    const auto block = static_cast<clssscfg*>(memory);
    try {
      GivenBlocks::only().add_at(block, std::shared_ptr<clssscfg>(std::shared_ptr<void>(), block));
    } catch (...) {
      found.release(block);
      throw;
    }
    *configuration = block;
  });
}

uint32_t clsssConfigDestroy(clsssctx* context, clssscfg* configuration) {
  return on<Context>(context, [&](Context& found) {
    if (!configuration) CSS_FAIL(CLSSRET_BADARG, "clsssConfigDestroy: configuration argument cannot be NULL");
    if (!GivenBlocks::only().remove(configuration)) throw Failure(CLSSRET_BADARG);
    found.release(configuration);
  });
}

uint32_t clsssGetMaxConfigSZ(clsssctx* context, uint32_t* size) {
  return on<Context>(context, [&](Context&) {
    if (!size) throw Failure(CLSSRET_BADARG);
    *size = sizeof(ConfigBlock);
  });
}

uint32_t clsssConfigGetMisscount(clsssctx* context, const clssscfg* configuration, uint32_t* value) {
  return get(context, configuration, __func__, &ConfigBlock::misscount, value);
}
uint32_t clsssConfigGetDiskTimeout(clsssctx* context, const clssscfg* configuration, uint32_t* value) {
  return get(context, configuration, __func__, &ConfigBlock::disk_timeout, value);
}
uint32_t clsssConfigGetRebootLatency(clsssctx* context, const clssscfg* configuration, uint32_t* value) {
  return get(context, configuration, __func__, &ConfigBlock::reboot_latency, value);
}
uint32_t clsssConfigGetDiagwait(clsssctx* context, const clssscfg* configuration, uint32_t* value) {
  return get(context, configuration, __func__, &ConfigBlock::diagnostic_wait, value);
}
uint32_t clsssConfigGetActiveVersion(clsssctx* context, const clssscfg* configuration, uint32_t* value) {
  return get(context, configuration, __func__, &ConfigBlock::active_version, value);
}

uint32_t clsssConfigGetVFListSZ(clsssctx* context, const clssscfg* configuration, uint32_t* count) {
  return on_block(context, configuration, __func__, [&](const ConfigBlock& block) {
    if (!count) throw Failure(CLSSRET_BADARG);
    *count = block.file_count;
  });
}

uint32_t clsssConfigGetVFGuid(clsssctx* context, const clssscfg* configuration, uint8_t* id, uint32_t index) {
  return on_block(context, configuration, "clsssConfigVFGUID", [&](const ConfigBlock& block) {
    if (!id || index >= block.file_count) throw Failure(CLSSRET_BADARG);
    block.entry(index).copy(reinterpret_cast<char*>(id), ConfigBlock::kIdSize);
  });
}

uint32_t clsssConfigSetMisscount(clsssctx* context, clssscfg* configuration, uint32_t value) {
  return change(context, configuration, __func__, [&](ConfigBlock& block) {
    if (is_too_small(value, block.reboot_latency)) {
      CSS_FAIL(CLSSRET_BADARG,
               "clsssConfigSetMisscount: The new misscount setting of %u must be greater than reboot latency "
               "of %u",
               value, block.reboot_latency);
    }
    block.misscount = value;
  });
}

uint32_t clsssConfigSetRebootLatency(clsssctx* context, clssscfg* configuration, uint32_t value) {
  return change(context, configuration, __func__, [&](ConfigBlock& block) {
    if (is_too_small(block.misscount, value)) {
      CSS_FAIL(CLSSRET_BADARG,
               "clsssConfigSetRebootLatency: The new reboot latency setting of %u must be less than the "
               "misscount of %u ",
               value, block.misscount);
    }
    block.reboot_latency = value;
  });
}

uint32_t clsssConfigSetDiskTimeout(clsssctx* context, clssscfg* configuration, uint32_t value) {
  return change(context, configuration, __func__, [&](ConfigBlock& block) {
    if (is_too_small(value, block.misscount)) {
      CSS_FAIL(CLSSRET_BADARG,
               "clsssConfigSetDiskTimeout: The new long disk I/O timeout setting of %u must be greater than "
               "misscount of %u ",
               value, block.misscount);
    }
    block.disk_timeout = value;
  });
}

uint32_t clsssConfigSetDiagwait(clsssctx* context, clssscfg* configuration, uint32_t value) {
  return change(context, configuration, __func__, [&](ConfigBlock& block) { block.diagnostic_wait = value; });
}

uint32_t clsssDiscoStrCheck(clsssctx* context, const char* discovery, uint32_t flags) {
  return on<Context>(context, [&](Context& found) {
    if (!discovery) CSS_FAIL(CLSSRET_FAILURE, "clsssDiscoStrCheck: Empty new discovery string");
    check_discovery(found.global->daemon(), discovery, flags & CLSSS_CHECK_VOTING_FILES);
  });
}
