/*
 * Writes the state of a handle, a block or a context as labelled hex dumps. Each entry point looks
 * up the caller's number, copies the interesting fields into flat view structs and passes their
 * bytes to the hex dumper, which hands every line back to the caller's writer or, without one, to
 * the message trace. Handles, connections and blocks are read under the block's lock, which stays
 * held while the writer runs. A number that is not known yields an empty record under the label.
 */
#include "msg/connection.h"
#include "msg/context.h"
#include "msg/global.h"
#include "msg/network_trace.h"
#include "msg/trace.h"
#include "platform/text.h"
#include "qvx/clsc_trace.h"
#include "qvx/clsu_debug.h"

namespace qvx {
namespace {

// What a dump shows of each record, in this order.

struct GlobalView {
  uint32_t contexts, trace_level, network_trace_level, option;
};

// Reads the values together under the mutex and gives it up on return, so nothing is written while
// it is held.
GlobalView view_of(MessageGlobal& global) {
  const std::lock_guard lock(global.mutex);
  return {global.contexts, message_tracer().level, network_tracer().level, global.option};
}

struct ContextView {
  const clscctx* number;
  uint32_t is_threaded, blocks;
};

struct BlockView {
  const clscugblm* number;
  uint32_t is_threaded, connections;
};

// The bytes are dumped as they lie in memory, so the layout is the output. With 8-byte pointers
// the fields before the last take 52 bytes; the reserved word fills them up to 56, where the
// compiler would otherwise add padding with no defined content.
struct ConnectionView {
  uint64_t number;
  const void* user_pointer;
  uint32_t kind, flags, status, created, peer_stamp, handles;
  int32_t socket;
  uint32_t is_usable;
  std::array<uint8_t, 4> peer_version;
  uint32_t reserved;
};

struct HandleView {
  const clsccon* number;
  const void* user_pointer;
  uint32_t id, sequence, waiting_messages, waiting_requests;
  uint8_t is_active, is_open, is_closing, is_quiesced;
  uint32_t reserved;
};

class Dump {
 public:
  Dump(clsctracefn writer, void* argument) : writer_(writer), argument_(argument) {}

  // The dumper gets this object as its context and passes it back to write() for each line.
  void record(const std::string& label, const void* address, size_t size) {
    clsuhexdump(write, this, label.c_str(), address, uint32_t(size));
  }
  template <class View>
  void record(const std::string& label, const View& view) {
    record(label, &view, sizeof view);
  }

  void handle(const std::string& label, const Handle& handle) {
    record(label, HandleView{handle.number, handle.user_pointer, handle.id, handle.sequence,
                             uint32_t(handle.messages.size()), uint32_t(handle.requests.size()),
                             handle.is_active, handle.is_open, handle.is_closing, handle.is_quiesced, 0});
  }

  void connection(const std::string& label, const Connection& connection) {
    record(label, ConnectionView{connection.number, connection.user_pointer, uint32_t(connection.kind),
                                 connection.flags, connection.status, connection.created,
                                 connection.peer_stamp, uint32_t(connection.handles.size()),
                                 connection.stream.fd(), connection.is_usable(), connection.peer_version, 0});
    // Without authentication the name is empty, and the record is still written, with size 0.
    const std::string user = connection.authentication ? connection.authentication->user : "";
    record(label + "->uid", user.data(), user.size());
  }

  // Repeats the connection after each of its handles, so one with two handles appears three times:
  // once by itself and twice below "->shconq->icon". The caller holds the block's lock.
  void connections(const std::string& label, const Block& block) {
    for (const auto& one : block.connections()) {
      connection(label, *one);
      for (const auto& [id, its_handle] : one->handles) {
        handle(label + "->shconq", *its_handle);
        connection(label + "->shconq->icon", *one);
      }
    }
  }

  void block(const std::string& label, const clscugblm* number, Block& block,
             const std::string& inner_label) {
    const Lock lock = block.lock();
    record(label, BlockView{number, block.is_threaded(), uint32_t(block.connections().size())});
    connections(inner_label, block);
  }

 private:
  // Formats the line first, since the writer takes a format of its own. The line is then passed
  // through "%s", so that percent signs in dumped text are not read as conversions.
  static int write(void* pointer, const char* text, ...) QVX_PRINTF(2, 3) {
    va_list arguments;
    va_start(arguments, text);
    const std::string line = vformat(text, arguments);
    va_end(arguments);
    const Dump& dump = *static_cast<const Dump*>(pointer);
    if (dump.writer_) {
      dump.writer_(dump.argument_, "%s", line.c_str());
    } else {
      MSG_TRACE(0, "%s", line.c_str());
    }
    return int(line.size());
  }

  const clsctracefn writer_;
  void* const argument_;
};

std::string text_or(const char* text, const char* other) { return text ? text : other; }

}  // namespace
}  // namespace qvx

using namespace qvx;

void clscconDump(clsctracefn writer, void* argument, const char* label, clsccon* connection) try {
  Dump dump(writer, argument);
  const auto handle = handles().find(connection);
  if (!handle) return dump.record(text_or(label, ""), nullptr, 0);
  const Lock lock = handle->connection->block->lock();
  dump.handle(text_or(label, ""), *handle);
  // A null label is empty for the first record but gets a default name where something is
  // appended: the records are then called "" and "clsccon->icon".
  dump.connection(text_or(label, "clsccon") + "->icon", *handle->connection);
} catch (const std::bad_alloc&) {
  // The dump ends where memory does.
}

void clscugblmDump(clsctracefn writer, void* argument, const char* label, clscugblm* number) try {
  Dump dump(writer, argument);
  const auto block = blocks().find(number);
  if (!block) return dump.record(text_or(label, ""), nullptr, 0);
  dump.block(text_or(label, ""), number, *block, text_or(label, "clscugblm") + "->iconq");
} catch (const std::bad_alloc&) {
  // The dump ends where memory does.
}

void clscctxDump(clsctracefn writer, void* argument, const char* label, clscctx* number) try {
  Dump dump(writer, argument);
  const auto context = contexts().find(number);
  if (!context) return dump.record(text_or(label, ""), nullptr, 0);
  // Only the numbers are copied under the mutex, which is free again before a block's lock is
  // taken or a line is written.
  const std::vector<clscugblm*> all = [&] {
    const std::lock_guard lock(Context::mutex);
    return context->blocks;
  }();
  dump.record(text_or(label, ""), ContextView{number, context->is_threaded, uint32_t(all.size())});
  const std::string name = text_or(label, "clscctx");
  dump.record(name + "->gctx", view_of(message_global()));
  for (clscugblm* const one : all) {
    // A block may have ended since its number was copied and is then left out, so the count in the
    // context's record can be higher than the number of blocks that follow.
    if (const auto block = blocks().find(one))
      dump.block(name + "->ugblmq", one, *block, name + "->ugblmq->iconq");
  }
} catch (const std::bad_alloc&) {
  // The dump ends where memory does.
}
