/*
 * Turns devices into physical volumes, joins them into a group and, if a name is given, gives one
 * volume all its space. A failing step ends the work, and what the earlier ones made stays.
 */
#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMCreate(PTLIBSZLIST pvs, const char *vgPath, const char *lvName, char *uuid, size_t size) {
  if (!pvs || !vgPath) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(pvs);
  for (int i = 0; i < pvs->count; i++)
    if (LVMPvCreate(pvs->items[i]) < 0) return -1;
  if (LVMVgCreate(vgPath, pvs) < 0) return -1;
  VgSb vg;
  const int found = LVMVgSBGet(vgPath, Out(vg));
  if (found != 1) return FAIL(kErrNotFound, "failed to get VG superblock: %s, ret = %d", vgPath, found);
  if (uuid) CopyText(uuid, size, vg->uuid);
  return lvName ? LVMLvCreate(vgPath, lvName, 0) : 0;
}
