#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "base/change.h"
#include "common/iscsi/iscsi_targets.h"
#include "iscsi/iscsi_internal.h"

namespace {

// Shows a LUN to the initiators that are connected. The caller holds the LUN.
int AddInKernel(ISCSI_TARGET_STRUCT *target, int lid, int number) {
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = lid});  // it may just have changed
  ISCSI_LUN_STRUCT *lun = conf.Lun();
  if (!lun) return FAILED("Failed to get config");
  if (TEBOiSCSIIETLIOSupport() == ISCSI_IET) return TEBOiSCSIIETLunMappingAdd(target, lun, number);
  if (TEBOiSCSILIOLunLoad(lun) < 0) return FAILED("Failed to Load Lun lid:%d", lun->lid);
  IscsiHeldTarget held(target->tid);  // nobody takes a right away between its reading and its use
  IscsiMasking masking(target->tid);
  if (!held.IsRead() || !masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
  return held.Get() ? TEBOiSCSILIOMappingAdd(held.Get(), lun, number, &masking.get)
                    : FAIL(kErrNotFound, "tid:%d is gone", target->tid);
}

// The number of a mapping that is in the settings, but not in the kernel as its target is: the process that made it was
// killed. -1 for any other.
int UnfinishedNumber(const ISCSI_TARGET_STRUCT &target, int lid) {
  const KeepRecord keep;
  IscsiConf conf({.flags = ISCSI_LOAD_ALL | ISCSI_BY_TID | ISCSI_BY_LID, .tid = target.tid, .lid = lid});
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    if (mapping.lun_record && TEBOiSCSITargetStatusGet(target.tid, &target) != 0 &&
        TEBOiSCSIMappingStatusGet(target.tid, lid, &mapping) == 0)
      return mapping.lun;
  return -1;
}

// The number is taken in the settings first: nobody else gives it to another disk meanwhile, and should this process end,
// the target shows the LUN when it is loaded next.
int Add(ISCSI_TARGET_STRUCT *target, ISCSI_LUN_STRUCT *lun, std::optional<int> wanted, Place caller = Here()) {
  int number = UnfinishedNumber(*target, lun->lid);
  if (number < 0 || (wanted && number != *wanted)) number = IscsiMappingReserve(target->tid, lun->lid, wanted, caller);
  if (number < 0) return -1;
  if (TEBOiSCSITargetStatusGet(target->tid, target) == 0) return 0;
  constexpr int kPatience = 60;
  const AsRoot root;
  const ChangeLock lock(IscsiLunLock(lun->lid), kPatience);
  if (lock.Code())
    FAIL_AT(caller, lock.Code(), "Another operation works on lid:%d", lun->lid);
  else if (AddInKernel(target, lun->lid, number) == 0)
    return 0;
  const KeepRecord keep;
  LogLine(LOG_ERR, caller.file, caller.line, "Failed to Map lid:%d to tid:%d As lun:%d", lun->lid, target->tid, number);
  TEBOiSCSIConfMappingRemove(target->tid, lun->lid);
  return -1;
}

// Targets and LUNs of which none is mapped to another yet, with room for all: else nothing is begun.
int AddAll(const ISCSI_CONF_QUERY &targets, int targetCount, const ISCSI_CONF_QUERY &luns, int lunCount,
           Place caller = Here()) {
  IscsiConf these(targets), those(luns);
  IscsiConf all({.flags = ISCSI_LOAD_MAPPINGS});
  if (!these || !those || !all) return FAILED("Failed to get config");
  if (these.target_count != targetCount)
    return FAIL_AT(caller, kErrNotFound, "Failed to get all target, target_cnt:%d", these.target_count);
  if (those.lun_count != lunCount)
    return FAIL_AT(caller, kErrNotFound, "Failed to get all lun, lun_cnt:%d", those.lun_count);
  for (const ISCSI_TARGET_STRUCT &target : these.Targets()) {
    int taken = 0;
    for (const ISCSI_MAPPING_OBJECT &mapping : all.Mappings()) {
      if (mapping.tid != target.tid) continue;
      taken++;
      for (const ISCSI_LUN_STRUCT &lun : those.Luns())
        if (mapping.lid == lun.lid && UnfinishedNumber(target, lun.lid) < 0)
          return FAIL_AT(caller, kErrExists, "lid:%d is mapped to tid:%d already", lun.lid, target.tid);
    }
    if (taken + lunCount > ISCSI_MAX_LUN + 1)
      return FAIL_AT(caller, kErrListFull, "tid:%d has no numbers for so many LUNs", target.tid);
  }
  std::vector<std::pair<int, int>> added;
  for (ISCSI_TARGET_STRUCT &target : these.Targets())
    for (ISCSI_LUN_STRUCT &lun : those.Luns()) {
      if (Add(&target, &lun, std::nullopt, caller) == 0) {
        added.emplace_back(target.tid, lun.lid);
        continue;
      }
      const KeepRecord keep;  // all or none, so that it can be asked for again
      for (const auto &[tid, lid] : added) TEBOiSCSIMappingRemove(tid, lid);
      return -1;
    }
  return 0;
}

}  // namespace

int TEBOiSCSIMappingAdd(int tid, int lid, int lun) {
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid) || lun < 0) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiConf conf({.flags = 0x7421, .tid = tid, .lid = lid});
  if (!conf) return FAILED("Failed to get config");
  if (!conf.Target() || !conf.Lun())
    return FAIL(kErrNotFound, "Failed to zero target_cnt:%d, lun_cnt:%d, mapping_cnt:%d", conf.target_count,
                conf.lun_count, conf.mapping_count);
  return Add(conf.Target(), conf.Lun(), lun > ISCSI_MAX_LUN ? std::nullopt : std::optional(lun));
}

int TEBOiSCSITargetMappingsAdd(int tid, const int32_t *lids, int count) {
  if (!IsIscsiTid(tid) || !IscsiAreIds(lids, count, ISCSI_MAX_LID)) return FAIL(kErrBadParameter, "Bad parameters");
  return AddAll({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid}, 1,
                {.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LIDS, .lids = lids, .lid_count = count}, count);
}

int TEBOiSCSILunMappingsAdd(const int32_t *tids, int lid, int count) {
  if (!IsIscsiLid(lid) || !IscsiAreIds(tids, count, ISCSI_MAX_TID)) return FAIL(kErrBadParameter, "Bad parameters");
  return AddAll({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TIDS, .tids = tids, .tid_count = count}, count,
                {.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = lid}, 1);
}

int TEBOiSCSIIUnMappedLunsGet(const int32_t *tids, int count, int32_t luns[ISCSI_MAX_TID + 1]) {
  if (!luns || !IscsiAreIds(tids, count, ISCSI_MAX_TID)) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiConf conf({.flags = ISCSI_LOAD_MAPPINGS});
  if (!conf) return FAILED("Failed to get config");
  for (const int32_t *tid = tids; tid != tids + count; tid++) {
    std::vector<bool> taken(ISCSI_MAX_LUN + 1);
    for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
      if (mapping.tid == *tid && mapping.lun >= 0 && mapping.lun <= ISCSI_MAX_LUN)
        taken[static_cast<size_t>(mapping.lun)] = true;
    const auto lun = std::find(taken.begin(), taken.end(), false);
    luns[*tid] = lun == taken.end() ? -1 : static_cast<int32_t>(lun - taken.begin());
  }
  return 0;
}
