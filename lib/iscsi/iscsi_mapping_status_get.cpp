/*
 * Asks the running kernel target, not the settings, whether a mapping is shown, and answers 0x30
 * for yes and 0 for no, for bad parameters and for a failed lookup.
 */
#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "iscsi/iscsi_internal.h"

int TEBOiSCSIMappingStatusGet(int tid, int lid, const ISCSI_MAPPING_OBJECT *mapping) {
  const AsRoot root;
  constexpr int kShown = 0x30;
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid)) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  if (!mapping) {
    IscsiConf conf({.flags = 0x7221, .tid = tid, .lid = lid});
    if (!conf) return FAILED("Failed to get config"), 0;
    if (conf.mapping_count == 0) return FAIL(kErrNotFound, "Failed to get mapping of tid:%d lid:%d", tid, lid), 0;
    return TEBOiSCSIMappingStatusGet(tid, lid, &*conf.Mappings().begin());
  }
  const int type = TEBOiSCSIIETLIOSupport();
  if (type == ISCSI_IET) return TEBOiSCSIIETIsLunAlive(tid, mapping->lun) == 1 ? kShown : 0;
  if (type != ISCSI_LIO) return 0;
  struct stat status;
  // LIO has a directory for each shown LUN, lun/lun_3 for number 3. A mapping passed in needs its
  // target_record for this.
  const std::string path = Format("%s/lun/lun_%d", IscsiGroup(mapping->target_record->iqn).c_str(), mapping->lun);
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) ? kShown : 0;
}
