/*
 * Callers get numbers here for contexts and for the blocks that belong to them, and the tables
 * turn a number back into its object. A context opens the message layer's global state first and
 * closes it last, after its blocks have ended. Its list of blocks is guarded by Context::mutex,
 * while a block's own lock guards the connections that are ended with it.
 */
#include "msg/context.h"

#include <new>
#include <system_error>

#include "msg/connection.h"
#include "msg/global.h"
#include "msg/trace.h"

using namespace qvx;

namespace qvx {

HandleTable<clscctx, Context>& contexts() { return HandleTable<clscctx, Context>::only(); }

}  // namespace qvx

namespace {

// Held while the process forks: a child would otherwise inherit a mutex that another thread had
// locked, with nobody left to unlock it.
const bool is_held_over_forks = hold_over_forks(
    []() -> auto& { return Context::mutex; }, ForkOrder::rooms);

/// Room for one more; those that have ended are forgotten when there is none.
void make_room(std::vector<clscugblm*>& list) {
  // A block that ends by itself stays in the list until it is full. With 8 entries, 3 of them
  // alive, the 5 others go and room for 14 is asked.
  if (list.size() < list.capacity()) return;
  std::erase_if(list, [](clscugblm* block) { return !blocks().contains(block); });
  list.reserve(2 * list.size() + 8);
}

}  // namespace

uint32_t clscinit(void* trace_argument, clsctracefn trace, clscctx** context, uint32_t mode) try {
  if (!context) return CLSC_BAD_ARGUMENT;
  *context = nullptr;
  if (const uint32_t status = open_message_global(trace, trace_argument)) return status;
  try {
    *context = contexts().add(std::make_shared<Context>(mode & 2));
  } catch (const std::bad_alloc&) {
    // The global state was opened for this context alone, so it is given back before the caller
    // hears CLSC_MEMORY.
    close_message_global(message_global().process);
    throw;
  }
  MSG_TRACE(3, "clsc_init: initializing ctx %p, gctx %p\n", static_cast<void*>(*context),
            static_cast<void*>(&message_global()));
  return CLSC_DONE;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

void clscterm(clscctx* number) {
  // Taking the number out first lets a second call find nothing, so the global state is closed
  // once per context.
  const auto context = contexts().remove(number);
  if (!context) return;
  MSG_TRACE(3, "clscterm: terminating ctx %p\n", static_cast<void*>(number));
  std::vector<clscugblm*> left;
  {
    const std::lock_guard lock(Context::mutex);
    left.swap(context->blocks);
  }
  // Blocks that the caller has ended already are refused by number, which does no harm here.
  for (clscugblm* const block : left) clscugblmterm(block);
  close_message_global(context->counted_in);
}

uint32_t clscugblmini(clscctx* number, clscugblm** block, uint32_t flags) try {
  constexpr uint32_t kNoThread = 0x4;
  if (!block) return CLSC_BAD_ARGUMENT;
  *block = nullptr;
  const auto context = contexts().find(number);
  if (!context) return CLSC_BAD_ARGUMENT;
  const auto made =
      std::make_shared<Block>(context->is_threaded, context->is_threaded && !(flags & kNoThread));
  try {
    made->start();
  } catch (const std::system_error&) {
    MSG_TRACE(0, "clscugblmini: (%p) Monitor thread spawn failed\n", static_cast<void*>(made.get()));
    return CLSC_FAILED;
  }
  {
    const std::lock_guard lock(Context::mutex);
    // Room comes before the number: push_back then cannot throw and leave a block in the table
    // that its context doesn't know.
    make_room(context->blocks);
    *block = blocks().add(made);
    context->blocks.push_back(*block);
  }
  MSG_TRACE(2, "clscugblmini: (%p) allocated\n", static_cast<void*>(*block));
  return CLSC_DONE;
} catch (const std::system_error&) {
  MSG_TRACE(0, "clscugblmini: NS user global alloc failed\n");
  return CLSC_NETWORK;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clscugblmterm(clscugblm* number) {
  const auto block = blocks().remove(number);
  if (!block) return CLSC_BAD_ARGUMENT;
  {
    Lock lock = block->lock();
    block->set_ending();
    block->changed();
    while (const auto connection = block->any_connection()) {
      // Disconnecting takes the handle out of the map, so the loop begins anew each time and holds
      // its own pointer.
      while (!connection->handles.empty())
        disconnect(lock, std::shared_ptr(connection->handles.begin()->second));
      connection->close();
    }
    // Handles that were given up before their requests were collected.
    while (!block->eventful.empty()) {
      const auto handle = block->eventful.front()->shared_from_this();
      forget(*handle);
      handles().remove(handle->number);
    }
  }
  block->stop();
  MSG_TRACE(2, "clsc_ugblm_destroy: (%p) destroyed\n", static_cast<void*>(number));
  return CLSC_DONE;
}

uint32_t clscserverthrds(clscctx* number, void*, uint32_t flags) {
  const auto context = contexts().find(number);
  if (!context) return CLSC_BAD_ARGUMENT;
  if (flags != 0) {
    MSG_TRACE(0, "clscserverthrds: flags must be 0\n");
    return CLSC_BAD_ARGUMENT;
  }
  if (!context->is_threaded) {
    MSG_TRACE(0, "clscserverthrds: server threads supported only for threaded applications\n");
    return CLSC_BAD_ARGUMENT;
  }
  return CLSC_DONE;
}
