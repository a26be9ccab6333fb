#pragma once

#include <array>
#include <memory>

#include "platform/shared_object.h"

namespace qvx::css {

/// The library of a vendor's cluster manager.
class ClusterManager {
 public:
  enum Routine {
    kGetVersionInfo,
    kGetDataTypeSize,
    kGetAttributeValue,
    kInitContext,
    kDeleteContext,
    kTrace,
    kGetNodeNum,
    kGetNodeName,
    kGetNodeList,
    kGetPgrpList,
    kGroupJoin,
    kGroupExit,
    kGroupRegister,
    kGroupDeregister,
    kGroupGetStatus,
    kGetMemberPrivateInfo,
    kGetMemberPublicInfo,
    kRoutines
  };

  /// The one that the machine's registry names, loaded by the first call. Null when none is named or that one
  /// is of no use, which holds for the life of the process; and when that can't be told now.
  static const ClusterManager* load();

  /// The same without loading it.
  static const ClusterManager* loaded();

  void* operator[](Routine routine) const { return routines_[routine]; }

  /// The only routine that gets no error record.
  int get_version_info(const uint32_t* wanted, uint32_t* own, char* text, size_t size, void* last) const;

 private:
  explicit ClusterManager(const std::string& name) : library_(name) {}
  static std::unique_ptr<const ClusterManager> open();
  bool find_routines();
  bool has_our_version() const;

  SharedObject library_;
  std::array<void*, kRoutines> routines_{};
};

}  // namespace qvx::css
