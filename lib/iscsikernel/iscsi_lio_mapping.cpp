// The LUNs that a target shows, and what each initiator sees of them.
#include "common/common.h"

#include <sys/statvfs.h>

#include "base/pipe.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

// Whether the LUN that a folder shows lies on a volume that can only be read.
bool IsReadOnly(const std::string &shown) {
  const AsRoot root;
  const std::string object = LioLinked(shown);
  struct statvfs volume;
  return !object.empty() && statvfs(ReadFirstLine(object + "/udev_path").value_or("").c_str(), &volume) == 0 &&
         (volume.f_flag & ST_RDONLY);
}

// Does the work in a process of its own, which ends it also when this one is killed: 0, or -1 recorded for the caller.
template <class Work>
int DoToItsEnd(const Work &work, Place caller) {
  Pipe pipe;
  if (!pipe) return FAIL_AT(caller, kErrFork, "Failed to make a pipe, errno=%m");
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork, errno=%m");
  if (child == 0) {
    setsid();  // so that a kill of the caller's group spares this process
    _exit(work() == 0 && write(pipe.in.Get(), "", 1) == 1 ? 0 : 1);
  }
  pipe.in.Reset();
  char done;
  return TEMP_FAILURE_RETRY(read(pipe.out.Get(), &done, 1)) == 1
             ? 0
             : FAIL_AT(caller, kErrWrite, "Failed to change what the kernel's target allows");
}

// Sets the rights of all initiators that have none of their own. One that is connected would keep its old rights, so a
// change ends all sessions; initiators that may connect again do so, and go on where they were.
int AllowEverybody(const std::string &group, int authority, Place caller) {
  const AsRoot root;
  const std::string protect = group + "/attrib/demo_mode_write_protect", admit = group + "/attrib/generate_node_acls";
  const std::string wanted[] = {authority == ISCSI_TARGET_AUTH_RW ? "0" : "1",
                                authority == ISCSI_TARGET_AUTH_NONE ? "0" : "1"};
  if (ReadFirstLine(protect) == wanted[0] && ReadFirstLine(admit) == wanted[1]) return 0;
  // Half of it would leave strangers in, or the target closed.
  return DoToItsEnd(
      [&] {
        // Admitting them makes the kernel remember each for ever, which would outlast their right.
        if (LioWrite(protect, wanted[0] + "\n", caller) < 0 || LioWrite(admit, wanted[1] + "\n", caller) < 0 ||
            LioWrite(group + "/attrib/cache_dynamic_acls", "0\n", caller) < 0)
          return -1;
        if (ReadFirstLine(group + "/enable") != "1" || ReadFirstLine(group + "/dynamic_sessions").value_or("").empty())
          return 0;
        return LioWrite(group + "/enable", "0\n", caller) < 0 ? -1 : LioWrite(group + "/enable", "1\n", caller);
      },
      caller);
}

int Protect(const std::string &group, const std::string &node, int number, int authority, Place caller) {
  const bool readOnly = authority != ISCSI_TARGET_AUTH_RW || IsReadOnly(LioLun(group + "/lun", number));
  return LioWrite(LioLun(node, number) + "/write_protect", readOnly ? "1\n" : "0\n", caller);
}

// The kernel links nothing twice: a link that leads elsewhere is another LUN's. The kernel has files of its own beside the
// link, so that it can't have a name that users choose.
int Link(const std::string &folder, const std::string &target, Place caller) {
  const AsRoot root;
  if (LioMake(folder, caller) < 0) return -1;
  const std::string linked = LioLinked(folder);
  if (linked == target) return 0;
  if (!linked.empty())
    return FAIL_AT(caller, kErrConflict, "%s shows %s, not %s", folder.c_str(), linked.c_str(), target.c_str());
  if (symlink(target.c_str(), (folder + "/lio_lun").c_str()) == 0) return 0;
  const int why = errno;
  if (why == EEXIST && LioLinked(folder) == target) return 0;  // another process was faster
  rmdir(folder.c_str());
  errno = why;
  return FAIL_AT(caller, kErrWrite, "Failed to link %s to %s, errno=%m", folder.c_str(), target.c_str());
}

int ShowTo(const std::string &group, const std::string &node, int number, Place caller) {
  return Link(LioLun(node, number), LioLun(group + "/lun", number), caller);
}

// All LUNs of a target that the caller holds: else one may go before it is linked.
int ShowAllTo(const std::string &group, const std::string &node, Place caller) {
  const auto numbers = LioLuns(group + "/lun", caller);
  if (!numbers) return -1;
  for (const int number : *numbers)
    if (ShowTo(group, node, number, caller) < 0) return -1;
  return 0;
}

}  // namespace

// One that is connected as everybody may be keeps those rights, unseen, when it gets a folder. So it is linked to all LUNs at
// once: from then on a change of the folder changes its rights.
int TEBOiSCSILIOTargetNodeACLAdd(const char *iqn, int group, const char *initiator) {
  const AsRoot root;
  if (!IsLioNode(iqn, group, initiator)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string node = LioNode(iqn, group, initiator);
  if (TEBOiSCSIIsDirectory(node.c_str(), nullptr)) return 0;
  if (IsLioEverybody(initiator)) return LioMake(node);
  const LioLock lock(iqn);
  if (!lock) return -1;
  return DoToItsEnd(
      [&] {
        if (ShowAllTo(LioGroup(iqn, group), node, Here()) == 0) return LioMake(node);
        TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(node.c_str());
        LioRemove(node);
        return -1;
      },
      Here());
}

int TEBOiSCSILIOTargetLunACLInitiatorAdd(const char *iqn, int group, const char *initiator, int number) {
  if (!IsLioNode(iqn, group, initiator) || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  return ShowTo(LioGroup(iqn, group), LioNode(iqn, group, initiator), number, Here());
}

int TEBOiSCSILIOTargetLunACLInitiatorRemove(const char *iqn, int group, const char *initiator, int number) {
  if (!IsLioNode(iqn, group, initiator) || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  return LioRemove(LioLun(LioNode(iqn, group, initiator), number));
}

int TEBOiSCSILIOTargetLunInitiatorRW(const char *iqn, int group, const ISCSI_ACL_STRUCT *acl, int number) {
  if (!acl || !IsLioNode(iqn, group, acl->initiator) || !IsLunNumber(number))
    return FAIL(kErrBadParameter, "Bad parameters");
  const std::string folder = LioGroup(iqn, group), node = LioNode(iqn, group, acl->initiator);
  if (acl->authority != ISCSI_TARGET_AUTH_NONE && acl->authority != ISCSI_TARGET_AUTH_READ &&
      acl->authority != ISCSI_TARGET_AUTH_RW)
    return 0;
  if (IsLioEverybody(acl->initiator) && AllowEverybody(folder, acl->authority, Here()) < 0) return -1;
  if (acl->authority == ISCSI_TARGET_AUTH_NONE) return LioRemove(LioLun(node, number));
  return ShowTo(folder, node, number, Here()) < 0 ? -1 : Protect(folder, node, number, acl->authority, Here());
}

int TEBOiSCSILIOTargetLunACLInitiatorsAdd(const char *iqn, int group, int number, ISCSI_TARGET_MASKING *masking) {
  const AsRoot root;
  if (!IsLioGroup(iqn, group) || !IsLunNumber(number) || !masking) return FAIL(kErrBadParameter, "Bad parameters");
  const LioLock lock(iqn);
  if (!lock) return -1;
  for (const ISCSI_ACL_STRUCT &acl : IscsiRing<ISCSI_ACL_STRUCT>(masking->acls)) {
    // One without a folder was removed since the list was read.
    if (!TEBOiSCSIIsDirectory(LioNode(iqn, group, acl.initiator).c_str(), nullptr) ||
        TEBOiSCSILIOTargetLunInitiatorRW(iqn, group, &acl, number) == 0)
      continue;
    const KeepRecord record;
    for (const ISCSI_ACL_STRUCT &done : IscsiRing<ISCSI_ACL_STRUCT>(masking->acls)) {
      if (TEBOiSCSILIOTargetLunACLInitiatorRemove(iqn, group, done.initiator, number) < 0)
        LOG(LOG_ERR, "Failed When ROLLBACK");
      if (&done == &acl) break;
    }
    return -1;
  }
  return 0;
}

int TEBOiSCSILIOTargetLunACLInitiatorsRemove(const char *iqn, int group, int number) {
  if (!IsLioGroup(iqn, group) || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string nodes = LioGroup(iqn, group) + "/acls";
  const auto names = LioFolders(nodes);
  if (!names) return -1;
  for (const std::string &name : *names)
    if (LioRemove(Format("%s/%s/lun_%d", nodes.c_str(), name.c_str(), number)) < 0) return -1;
  return 0;
}

int TEBOiSCSILIOMappingAdd(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number,
                           ISCSI_TARGET_MASKING *masking) {
  const AsRoot root;
  if (!target || !lun || !masking || !IsLioGroup(target->iqn, 0) || !IsLunNumber(number) || !IsIscsiLunName(lun->name))
    return FAIL(kErrBadParameter, "Bad parameters, pTrg:%p pLun:%p mapLun:%d", static_cast<const void *>(target),
                static_cast<const void *>(lun), number);
  char object[PATH_MAX];
  if (TEBOiSCSILIOLunHbaPath(lun, object, sizeof object) < 0) return -1;
  const std::string group = LioGroup(target->iqn, 0), shown = LioLun(group + "/lun", number);
  const LioLock lock(target->iqn);
  if (!lock) return -1;
  if (!TEBOiSCSIIsDirectory(group.c_str(), nullptr))
    return FAIL(kErrNotFound, "iSCSI Target Portal Group: %s 0 does not exist", target->iqn);
  const bool wasShown = LioLinked(shown) == object;
  if (Link(shown, object, Here()) < 0) return FAILED("Unable to create iSCSI Target Logical Unit symlink");
  if (TEBOiSCSILIOTargetLunACLInitiatorsAdd(target->iqn, 0, number, masking) == 0) return 0;
  if (!wasShown) {
    const KeepRecord record;
    LioRemove(shown);
  }
  return FAILED("Failed to Add Lun ACL to Each InitiatorIQN, tid:%d tpgt:%d lun:%d", target->tid, 0, number);
}

int TEBOiSCSILIOMappingRemove(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number) {
  const AsRoot root;
  if (!target || !lun || !IsLioGroup(target->iqn, 0) || !IsLunNumber(number))
    return FAIL(kErrBadParameter, "Bad parameters");
  const LioLock lock(target->iqn);
  if (!lock) return -1;
  // The number may have become another LUN's.
  const std::string shown = LioLun(LioGroup(target->iqn, 0) + "/lun", number), object = LioLinked(shown);
  if (!object.empty() && BaseName(object) != LioObjectName(lun->name))
    return FAIL(kErrConflict, "%s shows %s, not %s", shown.c_str(), object.c_str(), lun->name);
  if (TEBOiSCSILIOTargetLunACLInitiatorsRemove(target->iqn, 0, number) < 0)
    return FAILED("Unable to delete All Initiator Mapped LUN:%d for iSCSI Target Portal Group: %s %d", number,
                  target->iqn, 0);
  return LioRemove(shown);
}

int TEBOiSCSILIOTargetPortRemove(const char *iqn, int group, int number) {
  if (!IsLioGroup(iqn, group) || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string shown = LioLun(LioGroup(iqn, group) + "/lun", number);
  if (!TEBOiSCSIIsDirectory(shown.c_str(), nullptr))
    return FAIL(kErrNotFound, "LIO-Target Port/LUN directory: %s does not exist", shown.c_str());
  return LioRemove(shown);
}

int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsSoftLink(const char *iqn, int group, const char *initiator) {
  if (!IsLioNode(iqn, group, initiator)) return FAIL(kErrBadParameter, "Bad parameters");
  const LioLock lock(iqn);
  return lock ? ShowAllTo(LioGroup(iqn, group), LioNode(iqn, group, initiator), Here()) : -1;
}

int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRWSet(const char *iqn, int group, const char *initiator,
                                                       int authority) {
  if (!IsLioNode(iqn, group, initiator)) return FAIL(kErrBadParameter, "Bad parameters");
  if (authority != ISCSI_TARGET_AUTH_READ && authority != ISCSI_TARGET_AUTH_RW)
    return LOG(LOG_ERR, "Failed to Set write_protect of %s by %d", initiator, authority), 0;
  const std::string folder = LioGroup(iqn, group), node = LioNode(iqn, group, initiator);
  const LioLock lock(iqn);
  if (!lock || (IsLioEverybody(initiator) && AllowEverybody(folder, authority, Here()) < 0)) return -1;
  const auto numbers = LioLuns(node);
  if (!numbers) return -1;
  for (const int number : *numbers)
    if (Protect(folder, node, number, authority, Here()) < 0) return -1;
  return 0;
}

int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunRemove(const char *node, int number) {
  if (!node || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  return LioRemove(LioLun(node, number));
}

int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(const char *node) {
  if (!node || !std::string_view(node).starts_with(kLioTargets)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string path = node;
  if (IsLioEverybody(path) && AllowEverybody(path.substr(0, path.rfind("/acls/")), ISCSI_TARGET_AUTH_NONE, Here()) < 0)
    return -1;
  const auto numbers = LioLuns(path);
  if (!numbers) return -1;
  for (const int number : *numbers)
    if (LioRemove(LioLun(path, number)) < 0) return -1;
  return 0;
}
