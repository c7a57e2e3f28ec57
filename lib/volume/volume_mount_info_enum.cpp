/*
 * Turns rows of the volume table into mount records. The rows are read first, then the mounted
 * file systems for all of them in one query, and each row is joined with its result by position.
 * Volumes that serve GlusterFS are left out unless the caller's flags ask for them. The internal
 * list is sorted by number before it is returned, and external volumes are read from the table
 * separately.
 */
#include "common/common.h"

#include <teboglusterfs.h>

#include "volume/volume_internal.h"

std::vector<MountedFs> MountedAt(const VOLUME_TABLE_ROW *rows, Place caller) {
  StringList paths;
  size_t count = 0;
  for (const VOLUME_TABLE_ROW *row = rows; row; row = row->next, count++) paths.Push(row->path);
  // One slot for each row, in the same order; after a failed query all stay empty, and the volumes
  // then count as not mounted.
  std::vector<MountedFs> mounted(count);
  FS_INFO **infos = nullptr;
  if (count > 0 && FSInfoGetAll(paths.get, &infos) < 0)
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to get file system information: %s", rows->path);
  // The array and the records it points to have separate owners: this one frees the array, the
  // slots take the records.
  const Heap<FS_INFO *> array(infos);
  for (size_t i = 0; infos && i < count; i++) mounted[i].reset(infos[i]);
  return mounted;
}

int DescribeVolume(const VOLUME_TABLE_ROW &row, const FS_INFO *mounted, MOUNT_VOL_INFO *info, Place caller) {
  *info = {};
  int numberAndType[2];
  // The path must parse before anything is filled in; on failure the caller's record has been
  // cleared and stays so.
  if (VolumePathParse(row.path, numberAndType) < 1)
    return FAIL_AT(caller, kErrBadPath, "Failed to parse volume path: %s", row.path);
  info->number = numberAndType[0];
  info->type = numberAndType[1];
  info->container = row.container;
  CopyText(info->device, sizeof info->device, row.device);
  CopyText(info->path, sizeof info->path, row.path);
  info->mounted = mounted != nullptr;
  info->fsType = mounted ? mounted->type : FS_UNKNOWN;
  // A volume that isn't mounted still gets number, type, device and path, but its sizes and the
  // writable flag remain 0.
  if (!mounted) return 0;
  // A row with status 2 is never reported as writable, even when its file system is mounted for
  // writing.
  info->writable = row.status != 2 && mounted->access != FS_READ_ONLY;
  info->total = mounted->total;
  info->free = mounted->free;
  return 0;
}

int GetVolInfoListByVolTabList(MOUNT_VOL_INFO **list, const VOLUME_TABLE_ROW *rows, int single, int flags) {
  if (!list) return RECORD(kErrBadParameter);
  const auto mounted = MountedAt(rows);
  Volumes volumes;  // the last row becomes the first record: so they stand as in the table
  size_t index = 0;
  // With single set, the loop ends after the first record that is kept, not after the first row.
  // The index moves on for skipped rows too, or later rows would get the mount of another.
  for (const VOLUME_TABLE_ROW *row = rows; row && !(single && volumes); row = row->next, index++) {
    // Only an answer of 1 drops the row: if the check fails, the volume stays in the list.
    if (row->location & (VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT) && !(flags & 1) &&
        TEBOVolumeIsUsedByGlusterFs(row->path) == 1)
      continue;
    Volumes volume(TEBOMountVolInfoAlloc());
    if (!volume) return FAIL(kErrNoMemory, "Fail to allocate. errno=%m");
    // One bad path gives up the whole list; the records made so far are freed and the caller's
    // list is left as it was.
    if (DescribeVolume(*row, mounted[index].get(), volume.get()) < 0) return -1;
    volumes.reset(TEBOMountVolInfoInsert(volumes.release(), volume.release()));
  }
  while (*list) list = &(*list)->next;
  *list = volumes.release();
  return 0;
}

MOUNT_VOL_INFO *TEBOMountVolInfoEnum(int single, int flags) {
  Volumes volumes;
  const auto rows = ReadVolumeTable(VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT);
  if (rows && GetVolInfoListByVolTabList(Out(volumes), rows->get(), single, flags) < 0)
    LOG(LOG_ERR, "Fail to get vol info list by vol tab list");
  // After a failure the list is empty, and sorting that gives NULL.
  return TEBOMountVolInfoSort(volumes.release());
}

MOUNT_VOL_INFO *TEBOMountVolAllEnum(int single, int locations, int flags) {
  if (locations == 0) locations = VOLUME_LOC_INTERNAL;
  Volumes volumes;
  if (locations & (VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT)) volumes.reset(TEBOMountVolInfoEnum(single, flags));
  const int external = locations & (VOLUME_LOC_USB | VOLUME_LOC_ESATA);
  if (!external) return volumes.release();
  const auto rows = ReadVolumeTable(external);
  if (!rows || GetVolInfoListByVolTabList(Out(volumes), rows->get(), single, 0) < 0)
    LOG(LOG_ERR, "Fail to enum external volume");
  return volumes.release();
}

int TEBOVolumeIsUsedByGlusterFs(const char *volumePath) {
  const AsRoot asRoot;
  if (!volumePath) return FAIL(kErrBadParameter, "Bad Parameter.");
  const int isNode = TEBOGlusterFsIsStorageNode();
  if (isNode < 0) return FAILED("Failed to check storage node of glusterservice."), isNode;
  if (isNode == 0) return 0;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(volumePath, &volume) < 0) return -1;
  // Only internal volumes can hold bricks, and those of type VOLUME_X on a dual-head system; the
  // rest are answered without reading the folder.
  if (volume.type != VOLUME_INTERNAL && !(volume.type == VOLUME_X && TLIBCSupportDualhead())) return 0;
  StringList bricks;
  if (!bricks) return FAIL(kErrNoMemory, "Failed to alloc list.");
  const int count = TLIBCFileEnumDir(volume.root, "@brick", 0, &bricks.get);
  // Any number of matches becomes 1, while 0 and a negative error are passed on.
  return count > 0 ? 1 : count;
}
