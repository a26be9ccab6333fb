/*
 * Keeps a trace level for each component of a context, and copies them when a context is cloned.
 */
#include "zelk/core/library_context.h"

#include "platform/immortal.h"
#include "platform/text.h"

namespace qvx::zelk {
namespace {

/// Made when the library is loaded, so that no forked process finds it half done.
Immortal<LibraryContext> silent_context(nullptr, -1, 0);

}  // namespace

LibraryContext::LibraryContext(std::shared_ptr<const TraceOutput> output, int32_t level, uint32_t field_mask)
    : output_(std::move(output)), field_mask_(field_mask) {
  // Below any level from 0 up, so a component that is never set writes nothing on account of its
  // level.
  for (auto& component : levels_) component = -1;
  // The silent context has no output, which set_trace_level would dereference.
  if (output_) set_trace_level(level);
}

std::shared_ptr<LibraryContext> LibraryContext::clone() const {
  auto copy = std::make_shared<LibraryContext>(output_, trace_level(), field_mask());
  // The constructor alone isn't enough. With a general level of 2 and an override "ZELK:5",
  // trace_level() gives 5, which the constructor would spread to components that stand at 2.
  for (size_t i = 0; i < levels_.size(); ++i) copy->levels_[i] = levels_[i].load();
  return copy;
}

const LibraryContext& LibraryContext::silent() { return *silent_context; }

void LibraryContext::set_trace_level(int32_t level) {
  for (size_t i = 0; i < levels_.size(); ++i) {
    // Component 0 is set even when it isn't registered, because trace_level() reads it.
    if (!output_->components[i] && i > 0) continue;
    levels_[i] = level;
    for (const auto& fixed : output_->overrides) {
      // No break, so the last of several overrides for one component wins.
      if (output_->names[i] && iequals(fixed.component, output_->names[i])) levels_[i] = fixed.level;
    }
  }
}

}  // namespace qvx::zelk
