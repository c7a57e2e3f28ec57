/*
 * Adds snapshot-origin layers to volumes and removes them, for one space or for all volumes, and
 * fills in the origin path of listed spaces whose device exists. Creating for all volumes first
 * turns the setting on, and turns it off again if no volume ended up with the layer.
 */
#include "common/common.h"

#include "common/owned.h"
#include "vspace/vspace_internal.h"

namespace {

constexpr char kSetting[] = "enable_snapshot_origin";
using Spaces = Owned<SPACE_INFO, TEBOSpaceInfoFree>;

}  // namespace

int TEBOSnapOriginCheck(SPACE_INFO *list) {
  const AsRoot root;
  if (!list) return -1;
  for (SPACE_INFO *space = list; space; space = space->next) {
    // Spaces that aren't volumes get a null path here, so their originPath isn't touched.
    const Heap<char> path(space->referenceType == SPACE_REF_VOLUME ? TEBOSnapOriginMapDevPathGet(space->reference)
                                                                   : nullptr);
    struct stat device;
    // stat follows links, so a link that leads to a block device counts too.
    if (path && stat(path.get(), &device) == 0 && S_ISBLK(device.st_mode))
      CopyText(space->originPath, sizeof space->originPath, path.get());
  }
  return 0;
}

int TEBOSnapOriginCreate(SPACE_INFO *space) {
  if (!space) return -1;
  if (TEBOVSpaceCreate(space, VSPACE_SNAPSHOT_ORG, nullptr, nullptr, 0) == 0) return 0;
  return FAILED_BY("failed to create snapshot-origin on [%s]", space->reference);
}

int TEBOSnapOriginRemove(SPACE_INFO *space) {
  if (!space) return -1;
  if (TEBOVSpaceDelete(space, VSPACE_SNAPSHOT_ORG, nullptr, 0, 0) == 0) return 0;
  return FAILED_BY("failed to delete snapshot_origin on [%s]", space->reference);
}

int TEBOSnapOriginCreateAll() {
  const AsRoot root;
  const auto old = KeyValue(kSettings, kSetting);
  if (SetSetting(kSetting, "yes") < 0) return FAILED("failed to set key value [%s] to yes", kSetting);
  Spaces spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) {
    const KeepRecord keep;
    if (SetSetting(kSetting, old) < 0) LOG(LOG_ERR, "failed to set key value [%s] back", kSetting);
    return FAILED("Space enumeration fail\n");
  }
  // Without any volume there is nothing that could fail, so the setting stays at yes and the call
  // succeeds.
  bool hasOrigin = !spaces;
  // A volume that has the layer already counts as a success. The error must be read right after
  // the failed call, before the next volume can replace it.
  for (SPACE_INFO *space = spaces.get(); space; space = space->next)
    hasOrigin |= TEBOSnapOriginCreate(space) == 0 || TLIBCErrGet() == kErrLayerPresent;
  if (hasOrigin) return 0;
  const KeepRecord keep;
  // The result is -1 even when the setting was turned off, since no volume has the layer.
  return SetSetting(kSetting, "no") < 0 ? FAILED("failed to set key value [%s] to no", kSetting) : -1;
}

int TEBOSnapOriginRemoveAll() {
  Spaces spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) return FAILED("Space enumeration fail\n");
  int result = 0;
  // Goes on after a failure, so that one volume doesn't keep the others from losing their origin.
  // Volumes without an origin path are skipped.
  for (SPACE_INFO *space = spaces.get(); space; space = space->next)
    if (*space->originPath && TEBOSnapOriginRemove(space) < 0) result = -1;
  return result;
}
