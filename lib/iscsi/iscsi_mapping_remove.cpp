/*
 * Takes mappings of LUNs to targets away, in the kernel first and in the settings after that. The
 * removing calls check their ids and hand a query to RemoveAll, which loads the matching mappings
 * and works through them one by one. TEBOiSCSIMappingUnload does the kernel half alone and leaves
 * the settings as they are, so a LUN can also be hidden without being forgotten.
 */
#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "iscsi/iscsi_internal.h"

namespace {

// Stops at the first failure: mappings before it stay removed, those after it are untouched. With
// mayBeNone an empty result is a success, as for a LUN that no target shows.
int RemoveAll(const ISCSI_CONF_QUERY &query, bool mayBeNone, Place caller = Here()) {
  IscsiConf conf(query);
  if (!conf) return FAILED("Failed to get config");
  if (conf.mapping_count == 0 && !mayBeNone)
    return FAIL_AT(caller, kErrNotFound, "Failed to get target tid:%d", query.tid);
  for (ISCSI_MAPPING_OBJECT &mapping : conf.Mappings()) {
    // The kernel goes first: if it refuses, the settings still hold the mapping and the removal
    // can be asked for again.
    if (TEBOiSCSIMappingUnload(mapping.tid, mapping.lid, &mapping) < 0)
      return FAILED("Failed to unload mapping config with tid:%d lid:%d", mapping.tid, mapping.lid);
    if (TEBOiSCSIConfMappingRemove(mapping.tid, mapping.lid) < 0)
      return FAILED("Failed to remove mapping config with tid:%d lid:%d", mapping.tid, mapping.lid);
    // A process that was opening the target, or changing it or the LUN, may have shown it again, perhaps under new names.
    const KeepRecord record;
    IscsiConf now({.flags = ISCSI_LOAD_TARGETS | ISCSI_LOAD_LUNS | ISCSI_BY_TID | ISCSI_BY_LID,
                   .tid = mapping.tid,
                   .lid = mapping.lid});
    // If the target or the LUN has left the settings, its old record stays and the old name is
    // tried. The new records come from now, which must outlive the unload below.
    if (now.Target()) mapping.target_record = now.Target();
    if (now.Lun()) mapping.lun_record = now.Lun();
    TEBOiSCSIMappingUnload(mapping.tid, mapping.lid, &mapping);
  }
  return 0;
}

}  // namespace

// Without a mapping it loads the one of tid and lid and calls itself with that, so the second call
// never loads.
int TEBOiSCSIMappingUnload(int tid, int lid, ISCSI_MAPPING_OBJECT *mapping) {
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid)) return FAIL(kErrBadParameter, "Bad parameters");
  if (!mapping) {
    IscsiConf conf({.flags = 0x7221, .tid = tid, .lid = lid});
    if (!conf) return FAILED("Failed to get config");
    if (conf.mapping_count == 0) return FAIL(kErrNotFound, "Failed to zero mapping_cnt:%d", conf.mapping_count);
    return TEBOiSCSIMappingUnload(tid, lid, &*conf.Mappings().begin());
  }
  // A LUN that is not shown counts as unloaded, so calling twice does no harm. The status is also
  // 0 for a kernel target that is neither IET nor LIO, so the choice below really is between these
  // two.
  if (TEBOiSCSIMappingStatusGet(tid, lid, mapping) == 0) return 0;
  const int result = TEBOiSCSIIETLIOSupport() == ISCSI_IET
                         ? TEBOiSCSIIETLunMappingRemove(mapping->target_record, mapping->lun_record, mapping->lun)
                         : TEBOiSCSILIOMappingRemove(mapping->target_record, mapping->lun_record, mapping->lun);
  return result == 0
             ? 0
             : FAILED("Unable to deleted iSCSI Target Logical Unit, tid:%d lid:%d lun:%d", tid, lid, mapping->lun);
}

int TEBOiSCSIMappingRemove(int tid, int lid) {
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid)) return FAIL(kErrBadParameter, "Bad parameters");
  return RemoveAll({.flags = 0x7221, .tid = tid, .lid = lid}, false);
}

int TEBOiSCSITargetMappingsRemove(int tid, const int32_t *lids, int count) {
  if (!IsIscsiTid(tid) || !IscsiAreIds(lids, count, ISCSI_MAX_LID)) return FAIL(kErrBadParameter, "Bad parameters");
  return RemoveAll({.flags = 0x7281, .tid = tid, .lids = lids, .lid_count = count}, false);
}

int TEBOiSCSILunMappingsRemove(const int32_t *tids, int lid, int count) {
  if (!IsIscsiLid(lid) || !IscsiAreIds(tids, count, ISCSI_MAX_TID)) return FAIL(kErrBadParameter, "Bad parameters");
  return RemoveAll({.flags = 0x7320, .lid = lid, .tids = tids, .tid_count = count}, true);
}
