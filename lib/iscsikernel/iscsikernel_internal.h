// The kernel's target as folders: making one creates a thing, its files are attributes, and links say what shows what.
#pragma once

#include <tebosdk/iscsikernel.h>

#include "base/change.h"
#include "common/common.h"
#include "common/iscsi/iscsi_conf.h"

inline constexpr char kLioRoot[] = "/sys/kernel/config/target", kLioObjects[] = "/sys/kernel/config/target/core",
                      kLioTargets[] = "/sys/kernel/config/target/iscsi";

inline bool IsLunNumber(int number) { return number >= 0 && number <= ISCSI_MAX_LUN; }
inline bool IsLioGroup(const char *iqn, int group) { return iqn && IsIscsiName(iqn) && group >= 0; }
inline bool IsLioNode(const char *iqn, int group, const char *initiator) {
  return IsLioGroup(iqn, group) && initiator && IsIscsiName(initiator);
}

std::string LioTarget(const char *iqn);
std::string LioGroup(const char *iqn, int group);
std::string LioNode(const char *iqn, int group, const char *initiator);
inline std::string LioLun(const std::string &folder, int number) { return Format("%s/lun_%d", folder.c_str(), number); }

// Holds a target: nobody else builds it, takes it away, or changes which LUNs it shows.
class LioLock {
 public:
  explicit LioLock(const char *iqn, Place caller = Here());
  explicit operator bool() const { return lock_.Code() == 0; }  // false: recorded

 private:
  AsRoot root_;
  ChangeLock lock_;
};

int LioStart(Place caller = Here());  // makes sure that the kernel has its target: 0 or -1

// 0, or -1 recorded for the caller. The log never has the value.
int LioWrite(const std::string &attribute, std::string_view value, Place caller = Here());
int LioMake(const std::string &folder, Place caller = Here());    // with those above it; one that is there is fine
int LioRemove(const std::string &folder, Place caller = Here());  // with its links; one that is gone is fine

// Names of the folders in a folder, none when it is missing; nothing, recorded, when nobody knows.
std::optional<std::vector<std::string>> LioFolders(const std::string &folder, Place caller = Here());
// The numbers of those that are LUNs.
std::optional<std::vector<int>> LioLuns(const std::string &folder, Place caller = Here());

// Makes a LUN's object with the options that its kind needs. It is whole when it says what it serves.
int LioCreate(const ISCSI_LUN_STRUCT &lun, const std::string &object, const std::string &options,
              const std::string &served, Place caller, bool isDeviceAsFile = false);
std::string LioMapOptions(const ISCSI_LUN_STRUCT &lun, const std::string &map);  // for a map of extents
inline constexpr size_t kLioPathSize = 256;  // the kernel cuts a longer path of a file, and makes a new one there

// Whether the space at a LUN's path is its own: 0, or -1 recorded.
int IscsiCheckSpace(const ISCSI_LUN_STRUCT &lun, const SPACE_INFO &space, Place caller);

// What the link of a LUN's folder leads to; empty when it has none.
std::string LioLinked(const std::string &folder);

// Runs the older target's tool: 0, or -1 recorded for the caller. The log never has the options.
int IetDo(const char *operation, int tid, const Arguments &options = {}, Place caller = Here());

// The initiator whose rights hold for all that have none of their own.
inline bool IsLioEverybody(std::string_view initiator) { return initiator.ends_with(":default.acl"); }
std::string LioEverybody();
