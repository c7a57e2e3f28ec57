/*
 * Tells how many disks the RAID levels take, reads the split unit of RAID groups from the
 * defaults, and asks whether spaces are busy.
 */
#include "common/common.h"

#include "space/space_internal.h"

void TEBOSpaceRAIDLimitCount(int level, SPACE_DISK_LIMIT *limit) {
  constexpr struct {
    int level, least, most;
  } kLevels[] = {{RAID_0, 2, -1}, {RAID_1, 1, 4},   {RAID_5, 3, -1},
                 {RAID_6, 4, -1}, {RAID_10, 4, -1}, {RAID_LINEAR, 2, -1}};
  if (!limit) return;
  // These values stay for an unknown level. No known level has a least of 0, so HasEnoughDisks can
  // tell the two apart.
  limit->least = 0;
  limit->most = -1;
  for (const auto &known : kLevels) {
    if (known.level != level) continue;
    limit->least = known.least;
    limit->most = known.most;
  }
}

bool HasEnoughDisks(int level, PTLIBSZLIST disks) {
  SPACE_DISK_LIMIT limit = {};
  TEBOSpaceRAIDLimitCount(level, &limit);
  return limit.least > 0 && TEBOSpaceDiskLimitCheck(disks, &limit) == 0;  // else there is no such level
}

int TEBOSpaceRAIDGroupSplitUnit() {
  const AsRoot root;
  const auto value = KeyValue(kDefaults, "raidgroup_split_units");
  // The default of 12 holds only when the key is missing; text that isn't a number gives 0.
  return value ? atoi(value->c_str()) : 12;
}

// Returns 0 when all these spaces are idle, 1 as soon as one isn't, and -1 when they can't be
// read.
int RAIDBuildStatusAllNormal() {
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_POOL, Out(spaces)) < 0) return -1;
  for (const SPACE_INFO &space : Each(spaces))
    if (space.action != SPACE_ACTION_IDLE) return 1;
  return 0;
}
