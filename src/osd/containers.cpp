#include <charconv>
#include <csignal>
#include <filesystem>
#include <optional>

#include "osd/background_service.h"
#include "osd/context.h"
#include "osd/plain_instances.h"
#include "platform/error.h"
#include "platform/text.h"
#include "qvx/scls_container.h"

using namespace qvx;

namespace {

constexpr size_t kNameSize = 32;

struct Container {
  std::string instance;
  int32_t type;

  bool has_known_type() const { return type == SCLS_DATABASE_INSTANCE || type == SCLS_STORAGE_INSTANCE; }
  std::string service() const {
    return (type == SCLS_STORAGE_INSTANCE ? "QuarvexDorvoService" : "QuarvexService") + instance;
  }
};

/// Nothing for a text that isn't "instance:type". Names of instances that are too long have lost their type.
std::optional<Container> read_name(std::string_view name) {
  const size_t colon = name.substr(0, kNameSize).find(':');
  if (colon == name.npos) return std::nullopt;
  Container container{std::string(name.substr(0, colon)), 0};
  const char* const end = name.data() + name.size();
  if (std::from_chars(name.data() + colon + 1, end, container.type).ec != std::errc()) return std::nullopt;
  return container;
}

std::string instance_program(const char* home) {
  return std::filesystem::absolute(std::filesystem::path(home) / "bin/quarvex").lexically_normal();
}

/// Runs a step that may throw std::system_error. When it does, the error record tells it.
template <class Step>
bool attempt(slosError* error, const Label& label, Step step) {
  try {
    step();
    return true;
  } catch (const std::system_error& failure) {
    fail(error, failure, label);
    return false;
  }
}

int start(slosError* error, BackgroundService& service) {
  bool runs = false;
  if (!attempt(error, {kSystemCall, "StartService", "estblshcont8", "StartService failed"},
               [&] { runs = service.runs() || service.start(); })) {
    return SCLS_FAILURE;
  }
  if (runs) return SCLS_SUCCESS;
  return fail(error, kMisuse, 0, "QueryServiceStatus", "estblshcont9", "service stopped during startup");
}

/// Asks a service to end and says whether it did. One that goes on keeps its place: another one beside it
/// would work on the same data.
bool stop(slosError* error, BackgroundService& service) {
  constexpr int kRunning = 4;
  bool has_ended = false;
  if (!attempt(error, {kMisuse, "ControlService", "estblshcont16", "failed to stop service"},
               [&] { has_ended = service.end(SIGTERM) != BackgroundService::End::goes_on; })) {
    return false;
  }
  if (!has_ended) {
    fail(error, kMisuse, 0, "QueryServiceStatus", "estblshcont17", "failed to stop service. Err[%d]",
         kRunning);
  }
  return has_ended;
}

int create(slosError* error, BackgroundService& service, const std::string& program,
           const std::string& instance) {
  try {
    service.create(program, instance);
    return SCLS_SUCCESS;
  } catch (const std::system_error& failure) {
    const int reason = failure.code().value();
    return fail(error, kSystemCall, reason, "QvxdimMain", "estblshcont7", "QvxdimMain failed with [%d]",
                reason);
  }
}

/// Ends a container's service without asking it. Says whether it ran.
bool kill_service(slosError* error, const Container& container) {
  UniqueFd services;
  std::optional<BackgroundService> service;
  if (!attempt(error, {kSystemCall, "OpenSCManager", "sidtopid1", "OpenSCManager failed"}, [&] {
        services = open_services();
        service.emplace(services.get(), container.service());
      })) {
    return false;
  }
  bool is_killed = false;
  attempt(error, not_killed,
          [&] { is_killed = service->end(SIGKILL) != BackgroundService::End::did_not_run; });
  return is_killed;
}

}  // namespace

int scls_process_make_container_name(scls_meta_ctx* context, slosError* error, uint32_t, int32_t type,
                                     const char* instance, char* name) try {
  if (!usable(context, error, "mkcontnam1", "Invalid parameter", "badctx")) return SCLS_FAILURE;
  put(name, kNameSize, format("%s:%d", instance, type));
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_establish_container(scls_meta_ctx* context, slosError* error, uint32_t, const char* name,
                                     const char* home) try {
  if (!error) return SCLS_FAILURE;
  UniqueFd services;
  if (!attempt(error, {kSystemCall, "OpenSCManager", "estblshcont1", "OpenSCManager failed"},
               [&] { services = open_services(); })) {
    return SCLS_FAILURE;
  }
  const auto container = read_name(name);
  if (!container) {
    return fail(error, kSystemCall, 0, "badcontname", "estblshcont2", "invalid container name");
  }
  if (!container->has_known_type()) {
    return fail(error, kMisuse, 0, "badconttype", "estblshcont3", "invalid container type");
  }
  const std::string program = instance_program(home);
  if (uses_plain_instances()) {
    end_plain_instance(error, program, container->instance);
    return start_plain_instance(context, error, program, container->instance, "estblshcont5");
  }

  std::optional<BackgroundService> service;
  if (!attempt(
          error,
          {kSystemCall, "QueryServiceConfig", "estblshcont14", "failed to get config data of the service"},
          [&] { service.emplace(services.get(), container->service()); })) {
    return SCLS_FAILURE;
  }
  if (!service->exists()) return create(error, *service, program, container->instance);
  if (container->type == SCLS_STORAGE_INSTANCE || service->program() == program)
    return start(error, *service);
  if (!stop(error, *service) ||
      !attempt(error, {kMisuse, "DeleteService", "estblshcont18", "failed to delete service"},
               [&] { service->remove(); })) {
    return SCLS_FAILURE;
  }
  return create(error, *service, program, container->instance);
} catch (const std::system_error& failure) {
  return plain_instances_unknown(error, failure);
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_process_kill_container(scls_meta_ctx* context, slosError* error, uint32_t flags, const char* name,
                                const char* home) try {
  if (!error) return SCLS_FAILURE;
  const auto container = read_name(name);
  if (!container) return fail(error, kMisuse, 0, "badcontnam", "killcont1", "invalid container name");
  const bool is_plain = uses_plain_instances();
  bool is_killed = false;
  if (is_plain) {
    is_killed = end_plain_instance(error, instance_program(home), container->instance);
  } else if (container->has_known_type()) {
    is_killed = kill_service(error, *container);
  }
  const int result = is_killed ? SCLS_SUCCESS : SCLS_FAILURE;
  if (flags & SCLS_KILL_ONLY) return result;
  if (is_plain) {
    return start_plain_instance(context, error, instance_program(home), container->instance, "killcont8");
  }
  const Label no_services{kSystemCall, "OpenSCManager", "killcont2", "OpenSCManager failed"};
  UniqueFd services;
  if (!attempt(error, no_services, [&] { services = open_services(); })) return result;
  if (!container->has_known_type()) {
    fail(error, kMisuse, 0, "badconttype", "killcont4", "invalid container type");
    return result;
  }
  const Label no_service{kSystemCall, "OpenService", "killcont5", "OpenService failed"};
  if (!attempt(error, no_service, [&] {
        const BackgroundService service(services.get(), container->service());
        if (!service.exists()) throw_system_error("service", ENOENT);
      })) {
    return result;
  }
  return scls_process_establish_container(context, error, 0, name, home);
} catch (const std::system_error& failure) {
  return plain_instances_unknown(error, failure);
} catch (const std::bad_alloc&) {
  return no_memory(error);
}
