/*
 * Stores three targets and three LUNs in the settings and checks the totals: a and c are enabled,
 * so two are to serve, and none is alive, as nothing has been opened.
 */
#include "tests/iscsi/records.h"

TEST("which targets are to serve, and how large all LUNs are") {
  Put(kTargetFile, "");
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  for (const char *name : {"a", "b", "c"}) {
    ISCSI_TARGET_STRUCT target = ATarget(name);
    target.enabled = *name != 'b';
    EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
    ISCSI_LUN_STRUCT lun = ALun(name);
    EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  }
  EQUAL(TEBOiSCSIEnabledTargetCount(), 2);
  EQUAL(TEBOiSCSIAliveTargetCount(), 0);
  // The 7 has to be overwritten: by 3 * 1 MiB, and later by 0 when no LUN has the name.
  uint64_t bytes = 7;
  ISCSI_CONF_QUERY luns = {.flags = ISCSI_LOAD_LUNS};
  EQUAL(TEBOiSCSITotalSizeGet(&luns, &bytes), 0);
  EQUAL(bytes, uint64_t{3} << 20);
  luns = {.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LUN_NAME, .lun_name = "none"};
  EQUAL(TEBOiSCSITotalSizeGet(&luns, &bytes), 0);
  EQUAL(bytes, uint64_t{0});
}
