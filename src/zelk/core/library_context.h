#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "msg/complaints.h"
#include "qvx/clscb.h"
#include "qvx/clsd_component.h"

namespace qvx::zelk {

/// What a trace line is about: the component in the top 6 bits, topics below.
enum Field : uint32_t {
  kFieldLibrary = 0,
  kFieldGeneral = 0x4000000,
  kFieldCalls = 0x8000000,
  kFieldWait = 0xc000000,
  kFieldException = 0x10000000,  ///< also for failures that name no component
  kFieldBase = 0x28000000,
  kFieldClsa = 0x2c000000,
  kFieldClsc = 0x30000000,
  kFieldZelkha = 0x38000000,  ///< endpoints over the high-availability layer
  kFieldHead = 0x3c000000,
  kFieldMux = 0x40000000,
  kFieldNetwork = 0x44000000,
  kFieldPacket = 0x4c000000,
  kFieldHaUpper = 0x54000000,   ///< endpoints of the high-availability layer
  kFieldHaLower = 0x58000000,   ///< its packets
  kFieldHa = 0x60000000,        ///< its nodes and interfaces
  kFieldHaDaemon = 0x68000000,  ///< its link to the daemon of this host
  kFieldHaWorker = 0x6c000000,
  kFieldOwn = 0xf4000000,  ///< of the traces themselves
};

/// Topics of the field mask.
enum Topic : uint32_t {
  kReportedSends = 0x1,  ///< in full, as a wait reports them
  kReportedReceives = 0x2,
  kTransportSends = 0x4,  ///< in full, as the transport ends them
  kTransportReceives = 0x8,
  kShowSites = 0x10,
  kShowLevels = 0x20,
  kToStandardOutput = 0x40,
  kKeepLevel = 0x80,
  kAsksForReadyLists = 0x200,  ///< of new contexts, see `Context::Flag`
  kAsksForOtherWaits = 0x400,
  kPackets = 0x4000,
  kChecksums = 0x8000,
};

/// Where trace lines go, and the levels that the environment fixes. Shared by all contexts of one start of
/// the library.
struct TraceOutput {
  struct Override {
    std::string component;
    int32_t level;
  };

  std::array<clsdcid*, 64> components{};  ///< null: lines are dropped
  std::array<const char*, 64> names{};
  decltype(clscb::tracef) writer = nullptr;  ///< null: the diagnostic service
  void* writer_context = nullptr;
  std::vector<Override> overrides;

  /// Counts the lines that strangers cause without end.
  mutable Complaints complaints{
      [this](const std::string& line) { write(kFieldGeneral, 2, "", line.c_str()); }};

  /// Writes a line as one of the field's component.
  void write(uint32_t field, int32_t level, const char* head, const char* message) const;
};

/// The trace settings of a context. A new one begins with those of the context that it was created in.
class LibraryContext {
 public:
  LibraryContext(std::shared_ptr<const TraceOutput> output, int32_t level, uint32_t field_mask);
  std::shared_ptr<LibraryContext> clone() const;

  /// Writes nothing: for calls while the library isn't started.
  static const LibraryContext& silent();

  bool wants(uint32_t field, int32_t level) const {
    return level <= levels_[field >> 26].load(std::memory_order_relaxed) ||
           field_mask_.load(std::memory_order_relaxed) & field;
  }

  /// Of the library as a whole, which is that of component 0.
  int32_t trace_level() const { return levels_[0].load(std::memory_order_relaxed); }
  void set_trace_level(int32_t level);
  uint32_t field_mask() const { return field_mask_.load(std::memory_order_relaxed); }
  void set_field_mask(uint32_t mask) { field_mask_ = mask & 0x3ffffff; }

  /// Level 6 has everything traced that a topic would ask for.
  bool wants_topic(Topic topic) const { return trace_level() >= 6 || field_mask() & topic; }

  const TraceOutput& output() const { return *output_; }

 private:
  std::shared_ptr<const TraceOutput> output_;
  std::array<std::atomic<int32_t>, 64> levels_;
  std::atomic<uint32_t> field_mask_;
};

}  // namespace qvx::zelk
