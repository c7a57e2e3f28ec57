#pragma once

#include <tebosdk/lvm.h>

#include <memory>

#include "common/run.h"

struct FreeVgSb {
  void operator()(LVM_VG_SB *vg) const { LVMVgSBFree(vg); }
};
struct FreeVgInfo {
  void operator()(LVM_VG_INFO *vg) const { LVMVgInfoFree(vg); }
};
struct FreeLvs {
  void operator()(LVM_LV *list) const { LVMLvFree(list); }
};
using VgSb = std::unique_ptr<LVM_VG_SB, FreeVgSb>;
using VgInfo = std::unique_ptr<LVM_VG_INFO, FreeVgInfo>;
using Lvs = std::unique_ptr<LVM_LV, FreeLvs>;

// A report of the LVM tools: a row for each line, its fields without the blanks around them. Nothing when the tool could
// not be run; no rows when it knows of no such object.
using LvmRows = std::vector<std::vector<std::string>>;
std::optional<LvmRows> LvmReport(const char *tool, const char *fields, const char *object = nullptr);

// Runs a tool that changes something and gives its exit status. It waits for the device manager, without end when that
// has died: after ten minutes it has failed. Its output goes into the log, or nowhere.
int RunLvm(const Arguments &command);
int RunLvm(const Arguments &command, const char *log);

// The node of a volume, which is also what the kernel calls a mounted one: a hyphen of the name is written twice.
std::string MapperPath(std::string_view vgName, std::string_view lvName);

// Removes a group's folder below /dev with the links in it; false when something stays.
bool RemoveVgFolder(const std::string &path);

// Unmounts every file system whose device begins with one of these, and ends who uses it. The mount points are given
// back; nothing on a failure, which is logged.
std::optional<std::vector<std::string>> UnmountAll(std::string_view device, std::string_view mapped);
