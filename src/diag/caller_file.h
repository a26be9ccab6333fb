#pragma once

#include <string>

#include "diag/log_store.h"
#include "qvx/clsd_service.h"

namespace qvx {

/// The caller's file functions with their context; false when there are none.
struct CallerFunctions {
  const clsdfilefns* table = nullptr;
  void* context = nullptr;

  explicit operator bool() const { return table; }
};

/// A log file that is kept by the caller's file functions. Its failures are not reported: they belong to the
/// caller.
class CallerFile : public LogStore {
 public:
  CallerFile(FilePlace place, const CallerFunctions& functions)
      : place_(std::move(place)), functions_(*functions.table), context_(functions.context) {}
  ~CallerFile() override { close(); }

  bool open(Troubles& troubles) override;
  size_t write(std::string_view text) override;
  Rotation rotate(uint32_t copies, Troubles& troubles) override;
  void flush() override;
  std::string directory() const override { return place_.directory; }
  std::string path() const override { return place_.path(); }

 private:
  bool open_again();
  void close();

  FilePlace place_;
  const clsdfilefns& functions_;
  void* const context_;
  void* file_ = nullptr;
};

}  // namespace qvx
