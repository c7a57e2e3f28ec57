/* Makes a LUN of so many GiB, and a target that shows it to one initiator:
 * lun disk /volume1 1 iqn.2000-01.net.example:pc */
#include <stdlib.h>
#include <tebosdk/iscsilun.h>

#include "example.h"

/* Creates a file LUN on the volume, then a target, and finally joins the two and admits the
   initiator with read and write access. The order matters, since the last step needs the ids of
   both. Each step runs only if the one before succeeded. */
int main(int count, char **arguments) {
  if (count != 5) return fprintf(stderr, "usage: %s NAME VOLUME GIB INITIATOR\n", arguments[0]), 2;
  const char *name = arguments[1], *volume = arguments[2], *initiator = arguments[4];
  /* Shifting by 30 turns GiB into bytes: "1" becomes 1073741824, which Size later shows as 1.1 GB,
     in decimal units. */
  ISCSI_LUN_STRUCT lun = {.type = ISCSI_LUN_FILE, .bytes = strtoull(arguments[3], NULL, 10) << 30};
  snprintf(lun.name, sizeof lun.name, "%s", name);
  snprintf(lun.rootpath, sizeof lun.rootpath, "%s", volume);
  if (TEBOiSCSILunCreate(&lun) < 0) return Fail("The LUN can't be made");

  ISCSI_TARGET_STRUCT target = {.enabled = 1, .recv_seg_bytes = 262144, .send_seg_bytes = 262144};
  snprintf(target.name, sizeof target.name, "%s", name);
  snprintf(target.iqn, sizeof target.iqn, "iqn.2000-01.com.tebo:%s", name);
  ISCSI_ACL_STRUCT access = {.authority = ISCSI_TARGET_AUTH_RW};
  snprintf(access.initiator, sizeof access.initiator, "%s", initiator);
  if (TEBOiSCSITargetCreate(&target) < 0) return Fail("The target can't be made");
  /* Copied only after the target's creation, since the initializer left target.tid at 0. */
  access.tid = target.tid;
  if (TEBOiSCSIMappingAdd(target.tid, lun.lid, 0) < 0 || TEBOiSCSIMaskingCreate(&access) < 0)
    return Fail("The LUN can't be shown");
  printf("%s shows LUN %s of %s to %s.\n", target.iqn, lun.name, Size(lun.bytes), initiator);
  return 0;
}
