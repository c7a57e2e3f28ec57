/*
 * Takes the LUNs of a crashed space out of use: first out of the kernel, then out of the mappings,
 * while their own records stay. Under LIO this means removing folders and links in configfs, which
 * refuses to remove a folder that something still links to, so the work goes from the outermost
 * links inward. A LUN that fails doesn't keep the others from being handled, but the whole call
 * then reports the failure.
 */
#include "common/common.h"

#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "common/iscsi/iscsi_lun_files.h"
#include "common/iscsi/iscsi_luns.h"

namespace {

constexpr char kTarget[] = "/sys/kernel/config/target";

// The folder that a link of the kernel's target leads to; empty for anything else.
std::string LinkedFolder(const std::string &link) {
  struct stat status;
  if (lstat(link.c_str(), &status) != 0 || !S_ISLNK(status.st_mode)) return {};
  // A link that leads nowhere gives an empty text too, which matches no folder. What it is
  // compared with must be a resolved path, as realpath returns one.
  const Heap<char> target(realpath(link.c_str(), nullptr));
  return target ? target.get() : "";
}

// Takes down the folders that link to another one, with what links to them.
int RemoveLinksTo(const std::string &folder, const std::string &from, const std::string &outer, Place caller) {
  for (const std::string &link : Glob(from).value_or(std::vector<std::string>())) {
    if (LinkedFolder(link) != folder) continue;
    const std::string holder = link.substr(0, link.rfind('/'));
    // For a storage object, holder is a folder such as tpgt_0/lun/lun_0. The inner call first
    // removes the folders under acls that link to it. It gets an empty outer pattern, so it goes
    // no deeper.
    if (!outer.empty() && RemoveLinksTo(holder, outer, "", caller) < 0) return -1;
    if (unlink(link.c_str()) != 0 || rmdir(holder.c_str()) != 0)
      return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", holder.c_str());
  }
  return 0;
}

// What initiators see of a LUN goes before the LUN itself.
int Unload(const IscsiLun &lun, Place caller = Here()) {
  // IET knows the LUN by its number, so a record with nothing but the lid is enough.
  if (TEBOiSCSIIETLIOSupport() == ISCSI_IET) {
    ISCSI_LUN_STRUCT record{};
    record.lid = lun.number;
    return TEBOiSCSILunUnLoad(&record);
  }
  // The name becomes part of a path whose folder is removed, so it must be one single component.
  if (lun.name.empty() || lun.name.find('/') != std::string::npos) return RECORD(kErrMalformed);
  const std::string groups = std::string(kTarget) + "/iscsi/*/tpgt_*";
  for (const char *kind : {"fileio_0", "iblock_0"}) {
    const std::string object = Format("%s/core/%s/%s", kTarget, kind, LioObjectName(lun.name).c_str());
    // The object is looked for under both kinds; a LUN that isn't loaded has neither, which is no
    // failure.
    if (access(object.c_str(), F_OK) != 0) continue;
    if (RemoveLinksTo(object, groups + "/lun/lun_*/*", groups + "/acls/*/lun_*/*", caller) < 0) return -1;
    if (rmdir(object.c_str()) != 0) return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", object.c_str());
  }
  return 0;
}

// The LUN stays configured, but belongs to no target any more.
int ForgetMappings(const IscsiLun &lun, Place caller = Here()) {
  constexpr char kMappings[] = "/usr/tebo/etc/iscsi_mapping.conf";
  StringList sections;
  if (access(kMappings, F_OK) != 0) return 0;
  if (!sections || TLIBCFileEnumSection(kMappings, &sections.get) < 0) return -1;
  for (const char *section : sections) {
    int target, number, length = 0;
    // %n tells where the match ended and isn't counted in the result. "iSCSI_MAP_T1_L2x" gives
    // both numbers, but is skipped because text is left at that place.
    if (sscanf(section, "iSCSI_MAP_T%d_L%d%n", &target, &number, &length) != 2 || section[length] ||
        number != lun.number)
      continue;
    if (TLIBCFileRemoveSection(kMappings, section) < 0)
      return FAIL_AT(caller, kErrWrite, "Failed to Remove mapping of tid:%d lid:%d, Volume Crashed", target, number);
  }
  return 0;
}

}  // namespace

int TEBOiSCSICrashHandler(SPACE_INFO *space) {
  const AsRoot root;
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  const auto luns = ReadLuns();
  if (!luns) return FAILED("Failed to get lun config.");
  int result = 0;
  for (const IscsiLun &lun : *luns) {
    // On a space made for one LUN either the name or the device may match, as one of them may have
    // changed; otherwise all LUNs placed on the volume are meant.
    const bool isOnSpace = space->referenceType == SPACE_REF_ISCSI
                               ? lun.name == space->reference || lun.place == space->path
                               : lun.place == space->reference;
    // Mappings are forgotten only after the LUN has left the kernel.
    if (isOnSpace && (Unload(lun) < 0 || ForgetMappings(lun) < 0))
      result = FAILED_BY("Failed to deal with Volume Crash, name:%s path:%s", space->reference, space->path);
  }
  return result;
}
