/*
 * Keeps processes from working on the same target or LUN at once, and brings the LUNs mapped to a
 * target into the kernel. LoadIscsiLunsOf finds the mappings and LoadLun handles each LUN under
 * its own lock. The count of held targets, shared by the whole process, decides whether it may
 * wait for those locks.
 */
#include "common/common.h"

#include "common/iscsi/iscsi_targets.h"

#include <tebosdk/iscsikernel.h>
#include <tebosdk/space.h>

IscsiHeldTarget::IscsiHeldTarget(int tid, Place caller) : lock_("/usr/tebo/etc/iscsi_tid." + std::to_string(tid), 60) {
  // Counted even when the lock isn't got, since the destructor counts down in either case. conf_
  // then stays empty and IsRead() is false.
  held_++;
  if (lock_.Code())
    FAIL_AT(caller, lock_.Code(), "Another operation works on tid:%d", tid);
  else
    conf_.emplace(ISCSI_CONF_QUERY{.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid});
}

static int LoadLun(int lid, bool waits) {
  constexpr int kPatience = 60;
  const AsRoot root;
  const ChangeLock lock(IscsiLunLock(lid), waits ? kPatience : 0);
  // A busy LUN that isn't waited for is left out without counting as a failure.
  if (lock.Code() == kErrLock && !waits) return 0;
  if (lock.Code()) return FAIL(lock.Code(), "Another operation works on lid:%d", lid);
  // Read only under the lock, so that it shows what the previous holder has stored.
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = lid});
  return conf.Lun() ? TEBOiSCSILIOLunLoad(conf.Lun()) : -1;
}

void LoadIscsiLunsOf(int tid, bool waits) {
  const KeepRecord record;  // what can't be shown keeps no other LUN off the network
  if (TEBOiSCSIIETLIOSupport() != ISCSI_LIO) return;
  // Waiting for a LUN while holding a target could deadlock with a process that holds the LUN and
  // waits for the target.
  waits = waits && !IscsiHeldTarget::IsAny();
  IscsiConf conf({.flags = ISCSI_LOAD_ALL | ISCSI_ONLY_MAPPED | ISCSI_BY_TID, .tid = tid});
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    if (LoadLun(mapping.lid, waits) < 0)
      LOG(LOG_ERR, "Failed to add lun into target of lio, tid: %d lid: %d", tid, mapping.lid);
}

int StoreIscsiTargetEnabled(int tid, bool enabled, Place caller) {
  constexpr char kTargets[] = "/usr/tebo/etc/iscsi_target.conf";
  const AsRoot root;
  const int lock = TEBOSpaceLock(SPACE_LOCK_ISCSI_TARGET, 10);
  const int result = lock < 0 ? -1
                              : TLIBCFileSetSectionValue(kTargets, Format("iSCSI_T%d", tid).c_str(), "enabled",
                                                         enabled ? "yes" : "no", nullptr);
  if (lock >= 0) TEBOSpaceUnLock(lock);
  if (result >= 0) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to update Enabled feature, tid:%d", tid);
  return -1;
}
