// A small resource daemon. It keeps resources in the node's registry and tells their state to whoever asks
// through the resource API (examples/status_query.c) or with the status tool vorelqstat. It serves until it
// is killed.

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "message.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "qvx/clsc_server.h"
#include "qvx/clsvorel.h"
#include "qvx/vorel_qstat_client.h"

namespace {

// Any user of the host can connect.
constexpr uint32_t kLongestRequest = 4096;
constexpr uint32_t kPatienceSeconds = 10;

constexpr struct {
  const char *name, *target, *state;
} kResources[] = {
    {"database", ":ONLINE,", "node1:ONLINE,"},
    {"listener", ":ONLINE,", "node2:ONLINE,"},
    {"backup", ":OFFLINE,", ":OFFLINE,"},
};
constexpr const char* kCommonAttributes[][2] = {
    {"IS_UNREGISTERING", "0"},  {"RESTART_ATTEMPTS", "1"},          {"CURRENT_RCOUNT", "0"},
    {"FAILURE_THRESHOLD", "0"}, {"HOSTING_MEMBERS", "node1 node2"}, {"OPTIONAL_RESOURCES", ""},
    {"USR_QVX_SRV", ""},        {"USR_QVX_PRECONNECT", ""},
};

qvx_registry* registry = nullptr;

void check(uint32_t status, const char* what) {
  if (status == 0) return;
  std::fprintf(stderr, "resource_daemon: %s: status %u\n", what, status);
  std::exit(1);
}

/// The message layer says in its own words what goes wrong.
QVX_PRINTF(2, 3) void complain(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
}

void keep(const std::string& resource, const char* attribute, const std::string& value) {
  const std::string key = "VOREL.CUR." + resource + "." + attribute;
  check(qvx_registry_write(registry, key.c_str(), QVX_REGISTRY_TEXT, value.data(), uint32_t(value.size())),
        key.c_str());
}

using Attributes = std::map<std::string, std::string>;

/// All resources that the registry holds, by their names.
std::map<std::string, Attributes> resources() {
  std::stringstream lines;
  const auto collect = [](void* out, uint32_t, const char* text, uint32_t length) {
    static_cast<std::stringstream*>(out)->write(text, length);
    return uint8_t(0);
  };
  vorel_qstatctx query;
  vorel_qstat_init(&query, registry);
  const uint32_t status = vorel_qstat_pegra(&query, 0, nullptr, collect, &lines);
  vorel_qstat_term(&query);
  if (status != 0) throw std::runtime_error("the registry can't be read");

  std::map<std::string, Attributes> found;
  std::string key, value, name;
  while (std::getline(lines >> std::ws, key, '=') && std::getline(lines, value)) {
    if (key == "NAME") name = value;
    found[name][key] = value;
  }
  return found;
}

/// The names in an attribute of a request.
std::set<std::string> names_in(const std::string& text) {
  std::set<std::string> names;
  std::stringstream rest(text);
  for (std::string name; std::getline(rest, name, '\1');) names.insert(name);
  return names;
}

/// The resources that are named, or all.
Container describe(std::set<std::string> names) {
  const auto known = resources();
  if (names.empty()) {
    for (const auto& [name, attributes] : known) names.insert(name);
  }
  Container reply("REPLY"), errors("ERROR");
  for (const std::string& name : names) {
    const auto found = known.find(name);
    if (found == known.end()) {
      errors.add(name, "210");  // the number of a message: could not find it
      continue;
    }
    Container resource(name);
    for (const auto& [key, value] : found->second) resource.add(key, value);
    reply.add(name, resource);
  }
  reply.add("ERROR", errors);
  return reply;
}

/// The same error for all that the request names.
Container refuse(const Request& request, std::set<std::string> names) {
  if (names.empty()) names.insert(request.name);
  Container reply("REPLY"), errors("ERROR");
  for (const std::string& name : names) {
    errors.add(name, "This example answers status queries without filter, host or attributes, nothing else.");
  }
  reply.add("ERROR", errors);
  return reply;
}

/// The answer to a status query for all resources or for those that are named; empty without a request.
std::string answer_api(clsccon* connection) {
  std::string bytes(kLongestRequest, '\0');
  if (clscreceive(connection, bytes.data(), kLongestRequest, 0, 0, 0) != CLSC_DONE) return {};
  Request request(bytes);
  auto& asked = request.attributes;
  const bool is_plain = request.name == "UI_STAT" && asked["ENTITY_TAG"] == "ENTITY_RES" &&
                        asked["HOST"].empty() && asked["FILTER"].empty() && asked["ATTR_LIST"].empty();
  const auto names = names_in(asked["RESOURCE"]);
  return (is_plain ? describe(names) : refuse(request, names)).message();
}

/// Runs the command line that the status tool sends. What it prints is the answer.
std::string answer_tool(clsccon* connection) {
  vorel_qstatctx query;
  vorel_qstat_init(&query, registry);
  vorel_qstatconctx exchange = {};
  exchange.query = &query;
  exchange.connection = connection;
  vorel_qstatmsg header;
  void* request = nullptr;
  std::string answer;
  if (vorel_qstat_getmsg(&exchange, &header, VOREL_QSTAT_REQUEST, kLongestRequest, &request) == 0) {
    const std::string command_line(static_cast<char*>(request) + sizeof header, header.variable_length);
    std::vector<const char*> arguments;
    for (size_t at = sizeof(uint32_t); at < command_line.size(); at += std::strlen(arguments.back()) + 1) {
      arguments.push_back(&command_line[at]);
    }
    const auto add = [&](const void* data, size_t size) {
      vorel_qstat_addToMsg(&exchange, 0, static_cast<const char*>(data), uint32_t(size));
    };
    add(&header, sizeof header);
    header.status = vorel_qstat_pegra(&query, uint32_t(arguments.size()), arguments.data(),
                                      vorel_qstat_addToMsg, &exchange);
    if (exchange.used == sizeof header) add("", 1);  // an answer is never empty
    header.frame.type = VOREL_QSTAT_REPLY;
    header.frame.length = uint32_t(exchange.used);
    header.variable_length = uint32_t(exchange.used - sizeof header);
    std::memcpy(exchange.message, &header, sizeof header);
    answer.assign(exchange.message, exchange.used);
  }
  std::free(request);
  std::free(exchange.message);
  vorel_qstat_term(&query);
  return answer;
}

struct Service {
  std::string (*answer)(clsccon* connection);
  uint32_t flags;
};
Service api = {answer_api, CLSC_CON_AUTHENTICATE};
Service tool = {answer_tool, 0};

/// The answers that are being sent. Their bytes stay where they are meanwhile.
std::map<clsccon*, std::string> answers;

/// Answers a request, unless the client has an answer to read first. Says whether an answer is under way.
bool answer(clsccon* connection, const Service& service) {
  if (answers.count(connection)) return false;
  std::string& message = answers[connection] = service.answer(connection);
  clscsendrqh* request = nullptr;
  return !message.empty() && clscsendx(connection, message.data(), uint32_t(message.size()), &request,
                                       kPatienceSeconds, 0) == CLSC_DONE;
}

void end(clsccon* connection) {
  clscdisc(connection);
  answers.erase(connection);
}

/// Each connection carries one request: the further handles that a client may open on it are ended, or he
/// could have any number of answers wait. Nobody is waited for, so a client that is silent or doesn't read
/// holds nobody up.
void serve(clsccon* connection, uint32_t event, clscugblm*, void* pointer) {
  const Service& service = *static_cast<Service*>(pointer);
  if (event == CLSC_EVENT_CONNECTION || event == CLSC_EVENT_SHARED) {
    clsccon* accepted = nullptr;
    clscanswer(connection, pointer, &accepted, "resource_daemon", nullptr, nullptr, 0, kPatienceSeconds,
               CLSC_ANSWER_KNOWN | CLSC_CON_ASYNC_SEND | service.flags);
    if (event == CLSC_EVENT_SHARED) clscdisc(accepted);
  } else if (event == CLSC_EVENT_AUTHENTICATED) {
    if (clscauthcheck(connection, nullptr, 0) != CLSC_DONE) clscdisc(connection);
  } else if (event == CLSC_EVENT_SENT) {
    clscsendrqh* request = nullptr;
    while (clscsendcompl(connection, &request, 0) == CLSC_DONE && request) clscsendrqhdest(request, 0);
    end(connection);
  } else if (event == CLSC_EVENT_MESSAGE) {
    try {
      if (answer(connection, service)) return;
    } catch (const std::exception& error) {
      std::fprintf(stderr, "resource_daemon: %s\n", error.what());
    }
    end(connection);
  }
}

void listen(clscugblm* block, const char* address, Service& service, uint32_t flags) {
  clsccon* listener = nullptr;
  check(clsclistentimed(block, address, &service, kPatienceSeconds, &listener, flags), address);
  check(qvx_limit_messages(listener, kLongestRequest, kPatienceSeconds), address);
}

}  // namespace

int main() {
  char reason[256] = "";
  check(qvx_registry_open(0x30000, &registry, reason, sizeof reason), reason);
  for (const auto& [name, target, state] : kResources) {
    keep(name, "TARGET", target);
    keep(name, "STATE", state);
    for (const auto& [attribute, value] : kCommonAttributes) keep(name, attribute, value);
  }

  clscctx* context = nullptr;
  clscugblm* block = nullptr;
  char api_address[256], tool_address[256];
  check(clsvorel_getconnstr(api_address, "VORELD_UI_SOCKET", 3), "address");
  vorel_qstat_connstr(nullptr, nullptr, tool_address);
  check(clscinit(nullptr, complain, &context, 1), "clscinit");
  check(clscugblmini(context, &block, 0), "clscugblmini");
  listen(block, api_address, api, CLSC_CON_AUTH_BACKGROUND);
  listen(block, tool_address, tool, 0);

  std::puts("ready");
  std::fflush(stdout);
  for (;;) clscselect(block, serve, 0, 0, CLSC_SELECT_BLOCK);
}
