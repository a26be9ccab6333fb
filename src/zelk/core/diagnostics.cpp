/*
 * Starts the diagnostic service, registers the library's trace components and builds the
 * LibraryContext that new contexts begin with. The order counts: levels from the environment and
 * component handles go into a TraceOutput, the context is made from it, and only then can problems
 * met on the way be traced. Until that point they are collected as strings. The destructor writes
 * what is still being counted and then ends the service.
 */
#include "zelk/core/diagnostics.h"

#include <algorithm>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

constexpr uint32_t kBufferSize = 1024;  ///< of a component's binary trace
constexpr int32_t kHighestLevel = 6;

// The number is the top six bits of a Field and an index into the arrays of TraceOutput, so it
// must stay below 64. For example, kFieldNetwork, 0x44000000, shifted right by 26 is 17,
// "ZELKNET".
struct Component {
  uint32_t number;
  const char* name;
  const char* description;
};
// The order matters near the top: 62 provides the handle for components that are refused later, so
// an entry before it has no such fallback and its handle stays null.
constexpr Component kComponents[] = {
    {61, "ZELKLIB", "ZELK Library"},
    {62, "ZELKXBAD", "ZELK Invalid Comp"},
    {63, "ZELKLXPT", "ZELK Lib Exceptions"},
    {60, "ZELKUNDEF", "ZELK Unused Comp"},
    {0, "ZELK", "ZELK Communication Library"},
    {1, "ZELKGEN", "ZELK Generic"},
    {2, "ZELKTRAC", "ZELK API Tracing"},
    {3, "ZELKWAIT", "ZELK Wait facility"},
    {4, "ZELKXCPT", "ZELK Exceptions"},
    {5, "ZELKOSD", "ZELK OSD layers"},
    {10, "ZELKBASE", "ZELK Module Base"},
    {11, "ZELKCLSA", "ZELK Module CLSA"},
    {12, "ZELKCLSC", "ZELK Module CLSC"},
    {13, "ZELKEXMP", "ZELK Module Example"},
    {14, "ZELKGMOD", "ZELK Module ZELK"},
    {15, "ZELKHEAD", "ZELK Module Head"},
    {16, "ZELKMUX", "ZELK Module Shared Connections"},
    {17, "ZELKNET", "ZELK Module Network"},
    {18, "ZELKNULL", "ZELK Module NULL - Passthrough"},
    {19, "ZELKPKT", "ZELK Module Packet/Sequence"},
    {20, "ZELKSMEM", "ZELK Module Shared Memory"},
    {21, "ZELKHAUP", "ZELK HALB Upper Layer"},
    {22, "ZELKHALO", "ZELK HALB Lower Layer"},
    {23, "ZELKHTHR", "ZELK HALB Generic Threads"},
    {24, "ZELKHGEN", "ZELK HALB Generic"},
    {25, "ZELKHLCK", "ZELK HALB Locking"},
    {26, "ZELKHDEM", "ZELK HALB Daemon Thread"},
    {27, "ZELKHWRK", "ZELK HALB Worker Thread"},
};
/// "NAME:LEVEL" with a comma between them. What is wrong is put into `complaints`.
std::vector<TraceOutput::Override> read_overrides(std::vector<std::string>& complaints) {
  std::vector<TraceOutput::Override> overrides;
  // Text beyond 1023 characters is ignored, which may cut the last pair.
  const std::string table = env("ZELK_COMPONENT_TRACE").value_or("").substr(0, 1023);
  for (std::string_view rest = table; !rest.empty();) {
    const std::string_view pair = take_field(rest, ',');
    // The last colon counts: "A:B:3" sets component "A:B" to 3.
    const size_t colon = pair.rfind(':');
    const auto level =
        colon == pair.npos ? std::nullopt : leading_number(std::string(pair.substr(colon + 1)));
    // A pair without a colon or a number is reported and skipped; those after it still count.
    if (!level) {
      complaints.push_back(format("invalid component table value '%s'", std::string(pair).c_str()));
      continue;
    }
    if (*level < 0) complaints.push_back(format("level %d specified too low, setting to 0", *level));
    if (*level > kHighestLevel)
      complaints.push_back(format("level %d specified too high, setting to %d", *level, kHighestLevel));
    // Levels out of range are kept at the nearest limit, so 9 is stored as 6. The name isn't
    // checked against kComponents: set_trace_level compares it later, and an unknown one simply
    // matches nothing.
    overrides.push_back({std::string(pair.substr(0, colon)), std::clamp(*level, 0, kHighestLevel)});
  }
  return overrides;
}

}  // namespace

Diagnostics::Diagnostics(const Settings& settings, const clscb* callbacks) {
  const int32_t result =
      clscfpinit(zelklibGetProcessName().c_str(), nullptr, nullptr, nullptr, 0, 1, nullptr);
  // Results 0 to 2 count as started. The destructor ends the service only in that case.
  is_started_ = result >= 0 && result <= 2;

  std::vector<std::string> complaints;
  const auto output = std::make_shared<TraceOutput>();
  output->overrides = read_overrides(complaints);
  if (callbacks) {
    output->writer = callbacks->tracef;
    output->writer_context = callbacks->tracectx;
  }
  clsdcid* other = nullptr;  // for components that the service refuses
  for (const Component& component : kComponents) {
    clsdcid* const made = clsdcompreg(component.description, component.name, kBufferSize, 0, 0, 0);
    if (component.number == 62) other = made;
    if (!made && other)
      complaints.push_back(
          format("failed to initialize CLSD component %s using invalid instead", component.name));
    // Lines of a refused component go out under the handle of 62. The name stays its own, so
    // overrides still find it.
    output->components[component.number] = made ? made : other;
    output->names[component.number] = component.name;
  }
  // The output must be complete by now: the constructor reads its components, names and overrides
  // to set the levels, and the context holds it as const.
  context_ = std::make_shared<LibraryContext>(output, settings.trace_level, settings.field_mask);

  const Work work(*context_);
  if (!is_started_) ZELK_TRACE(work, kFieldOwn, 1, "clscfpinit failed with %d.\n", result);
  for (const std::string& complaint : complaints) ZELK_TRACE(work, kFieldOwn, 0, "%s", complaint.c_str());
}

Diagnostics::~Diagnostics() {
  // Comes before clscfpterm, as these last lines may go through the service.
  context_->output().complaints.write_rest();
  if (is_started_) clscfpterm(nullptr);
}

}  // namespace qvx::zelk
