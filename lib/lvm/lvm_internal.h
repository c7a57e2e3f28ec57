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

// Runs a tool that changes something; 0, or -1 with the command line in the log.
int RunLvm(const Arguments &command);

// Unmounts every file system whose device begins like this, with whoever uses it. The mount points are given back.
std::vector<std::string> UnmountAll(std::string_view device);
