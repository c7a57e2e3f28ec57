/*
 * Derives the identities of a space: a UUID, a short id made of a number or a name, the name of a
 * file that belongs to it, and the paths of its arrays. What serves as identity depends on the
 * type of the space, on the device under it and on whether it lies in a pool. The last function
 * makes the record of the one volume on a machine without RAID, without looking it up.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "space/space_internal.h"

namespace {

// Null and empty text both give an empty result, so callers have one case to check.
Heap<char> Copied(const char *text) { return Heap<char>(text && *text ? strdup(text) : nullptr); }

int ReuseNumber(const SPACE_INFO &space, int *number) {
  Metas meta;
  const int found = TEBOSpaceMetaGet(space.path, Out(meta));
  if (found < 0 || TEBOSpaceReuseIDParse(meta->reuseId, number) < 0)
    return FAILED("fail to get volume/LUN reuse id: %s", space.path);
  return 0;
}

int VolumeNumber(const SPACE_INFO &space, int *number) {
  // "/volumeX3" gives 3 by the first prefix. "/volume12" doesn't fit that one and gives 12 by the
  // second.
  for (std::string_view prefix : {"/volumeX", "/volume"}) {
    const std::string_view reference = space.reference;
    const auto parsed = reference.starts_with(prefix) ? ParseNumber(reference.substr(prefix.size())) : std::nullopt;
    if (!parsed) continue;
    *number = *parsed;
    return 0;
  }
  return FAIL(kErrBadParameter, "failed to get volume id: %s", space.reference);
}

}  // namespace

// The caller owns the text. It is the group's UUID for a pool, the device path for a plain disk,
// the first array's UUID for a space right on an array, and the logical volume's UUID for the
// rest.
char *TEBOSpaceUUIDGet(const SPACE_INFO *space) {
  if (!space) return RECORD(kErrBadParameter);
  constexpr int kOnDevice = SPACE_REF_ALL & ~SPACE_REF_POOL;
  if (space->referenceType == SPACE_REF_POOL) return Copied(space->vg ? space->vg->uuid : nullptr).release();
  // The type is a bit mask, and one with no bit of the known types is refused before the device is
  // looked at.
  if (!(space->referenceType & kOnDevice))
    return FAIL(kErrBadParameter, "Unknown space type: [%s]/[%d]", space->path, space->referenceType);
  if (space->deviceType == SPACE_DEV_DISK) return Copied(space->path).release();
  if (space->deviceType != SPACE_DEV_VXR && !IsInPool(*space))
    return Copied(space->raids ? space->raids->info->uuid : nullptr).release();
  char uuid[256];
  return LVMLvUUIDGet(space->path, uuid, sizeof uuid) < 0 ? nullptr : Copied(uuid).release();
}

// The id is a number as text, except for a LUN that has no reuse id, whose reference is copied as
// it is.
int TEBOSpaceUIIDGet(const SPACE_INFO *space, int flag, char *id, int size) {
  if (!space || !id || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  const bool hasReuseId = TLIBCSupportRAIDGroup() && !IsInPool(*space);
  int number = 0, result = 0;
  switch (space->referenceType) {
    case SPACE_REF_VOLUME:
      // A crashed volume goes by its reuse id. A flag other than 0 turns that off and takes the
      // number from the reference, such as 1 from "/volume1".
      result = hasReuseId && TEBOSpaceIsCrashed(space) && flag == 0 ? ReuseNumber(*space, &number)
                                                                    : VolumeNumber(*space, &number);
      break;
    case SPACE_REF_ISCSI:
      if (!hasReuseId) return CopyText(id, static_cast<size_t>(size), space->reference) ? 0 : RECORD(kErrFailure);
      result = ReuseNumber(*space, &number);
      break;
    case SPACE_REF_POOL:
    case SPACE_REF_UNUSED:
      if (hasReuseId) {
        result = ReuseNumber(*space, &number);
      } else {
        LVM_PATH path;
        if (LVMPathParse(space->path, &path) < 0) return FAILED("failed to get volume id: %s", space->path);
        number = path.number;
      }
      break;
    case SPACE_REF_SSD_CACHE:
      // Counts as success, but the id isn't written, so the caller must have given it a value
      // before.
      return 0;
    default:
      return FAIL(kErrBadParameter, "Bad parameters: (%d,%s)", space->referenceType, space->path);
  }
  if (result < 0) return -1;
  return CopyText(id, static_cast<size_t>(size), std::to_string(number)) ? 0 : RECORD(kErrFailure);
}

int TEBOSpaceUIStrIdentityGet(const SPACE_INFO *space, char *id, int size) {
  return TEBOSpaceUIIDGet(space, 0, id, size);
}

int TEBOSpaceFilePathGen(const char *prefix, const char *spacePath, char *path, int size) {
  if (!prefix || !spacePath || !path || size < 1) return RECORD(kErrBadParameter);
  const auto parts = Split(spacePath, "/");
  if (parts.empty()) return RECORD(kErrBadParameter);
  std::string text = prefix;
  // The parts are joined by dots and a leading "dev" is dropped: prefix "p" with the parts dev,
  // vg1 and lv gives "p.vg1.lv".
  for (size_t i = parts[0].starts_with("dev") ? 1 : 0; i < parts.size(); i++) text.append(".").append(parts[i]);
  // Equal sizes fail as well, since the closing zero needs a byte: ten characters need a size of
  // 11.
  if (text.size() >= static_cast<size_t>(size)) return RECORD(kErrFailure);
  CopyText(path, static_cast<size_t>(size), text);
  return 0;
}

int TEBOSpacePoolPathParse(const char *poolPath, LVM_PATH *path) { return LVMPathParse(poolPath, path); }

// Adds to the caller's list and returns how many paths were added, not how many it holds. A plain
// disk adds none. After a failure, the paths pushed before it remain.
int TEBOSpaceRAIDPathEnum(const SPACE_INFO *space, PTLIBSZLIST *paths) {
  if (!space || !paths || !*paths) return FAIL(kErrBadParameter, "Bad parameters");
  TLIBCSzListSortItems(*paths, 1);
  int count = 0;
  for (const RAID_LIST &node : Each(space->deviceType == SPACE_DEV_DISK ? nullptr : space->raids)) {
    if (TLIBCSzListPush(paths, node.info->path) < 0) return -1;
    count++;
  }
  return count;
}

// Null doesn't always mean failure: it is also the answer on a machine that supports RAID.
SPACE_INFO *TEBOSpace1bayVolAlloc() {
  if (TLIBCSupportRAID()) return nullptr;
  SPACE_INFO *space = TEBOSpaceInfoAlloc();
  if (!space) return FAILED("Failed to alloc space file obj");
  space->referenceType = SPACE_REF_VOLUME;
  space->deviceType = SPACE_DEV_DISK;
  space->container = SPACE_CONTAINER_INTERNAL;
  CopyText(space->reference, sizeof space->reference, "/volume1");
  if (TEBODiskFirstDataDevicePathGet(space->path, sizeof space->path) < 0) LOG(LOG_ERR, "unable to get data partition");
  // Must follow the lookup of the path. Equal paths mark the volume as one outside a pool.
  CopyText(space->poolPath, sizeof space->poolPath, space->path);
  return space;
}
