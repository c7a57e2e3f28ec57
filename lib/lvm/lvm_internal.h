#pragma once

#include <tebosdk/lvm.h>

#include "common/kernel/same_device.h"
#include "common/owned.h"
#include "common/run.h"

using VgSb = Owned<LVM_VG_SB, LVMVgSBFree>;
using VgInfo = Owned<LVM_VG_INFO, LVMVgInfoFree>;
using Lvs = Owned<LVM_LV, LVMLvFree>;

// The tools that work on groups see those of the machine's own spaces alone, and until this ends also those on devices that
// the caller has named, whosever they are. Each may be a pattern.
class Named {
 public:
  explicit Named(Arguments list);
  explicit Named(const char *device) : Named(Arguments{device}) {}
  explicit Named(PTLIBSZLIST list) : Named(list ? Arguments(list->items, list->items + list->count) : Arguments()) {}
  ~Named();
  Named(const Named &) = delete;
  Named &operator=(const Named &) = delete;

  const Arguments devices;
  const Named *const outer;
};

// A report of the LVM tools on all that they see: a row for each line, its fields without the blanks around them. Nothing,
// recorded for the caller, when they can't tell: asked for a single object, they fail in the same way when there is none.
using LvmRows = std::vector<std::vector<std::string>>;
std::optional<LvmRows> LvmReport(const char *tool, const char *fields, Place caller = Here());

// Runs a tool that changes something and gives its exit status. It waits for the device manager, without end when that
// has died: after ten minutes it has failed. Its output goes into the log, or nowhere.
int RunLvm(const Arguments &command, Place caller = Here());
int RunLvm(const Arguments &command, const char *log, Place caller = Here());

// The UUID of the group that a device belongs to, "" for none; nothing when that can't be told.
std::optional<std::string> GroupOn(const char *device);

// 0 when nobody uses a volume of the group, which may be named by its UUID; -1, recorded, also when that can't be told.
int CheckIdle(const char *vg, Place caller = Here());

// The node of a volume, which is also what the kernel calls a mounted one: a hyphen of the name is written twice.
std::string MapperPath(std::string_view vgName, std::string_view lvName);

bool IsLive(const std::string &node);  // whether it leads to a volume

// Removes a removed group's folder below /dev with the links in it; false when that fails. It stays when another group of
// that name runs.
bool RemoveVgFolder(const std::string &path);

// Unmounts every file system whose device begins with one of these, and ends the processes that use it. The mount
// points are given back; nothing on a failure, which is logged.
std::optional<std::vector<std::string>> UnmountAll(std::string_view device, std::string_view mapped);
