#include "common/common.h"

#include <tebosdk/space.h>

#include "common/file_marks.h"
#include "common/tmp_files.h"
#include "volume/volume_internal.h"
#include "volume/volume_table.h"

static constexpr char kCache[] = "/tmp/space/cache_filesystem_info";

VOL_FS_CACHE *TEBOVolFSCacheAlloc() {
  auto *record = static_cast<VOL_FS_CACHE *>(calloc(1, sizeof(VOL_FS_CACHE)));
  if (!record) RECORD(kErrNoMemory);
  return record;
}

void TEBOVolFSCachePush(VOL_FS_CACHE **list, VOL_FS_CACHE *record) {
  if (!list || !record) return;
  while (*list) list = &(*list)->next;
  *list = record;
}

void TEBOVolFSCacheFree(VOL_FS_CACHE *list) {
  while (list) {
    free(list->device);
    free(std::exchange(list, list->next));
  }
}

int TEBOVolFSCacheSearch(const char **device, VOL_FS_CACHE *list, VOL_FS_CACHE **found) {
  for (; list; list = list->next) {
    if (device && *device && (!list->device || strcmp(*device, list->device) != 0)) continue;
    if (found) *found = list;
    return 1;
  }
  return 0;
}

int TEBOVolFSCacheEnum(const char **device, VOL_FS_CACHE **list) {
  const AsRoot root;
  StringList sections;
  if (!sections || !IsOwnFile(kCache) || TLIBCFileEnumSection(kCache, &sections.get) < 0)
    return FAILED_BY("failed to read [%s].", kCache), 0;
  Owned<VOL_FS_CACHE, TEBOVolFSCacheFree> records;
  int count = 0;
  for (const char *section : sections) {
    if (device && *device && strcmp(section, *device) != 0) continue;
    StringHash keys;
    if (!keys || TLIBCFileGetSection(kCache, section, &keys.get) <= 0) {
      FAILED_BY("failed to get section (%s) from [%s].", section, kCache);
      continue;
    }
    const auto number = [&](const char *key) { return keys[key] ? atoi(keys[key]) : 0; };
    Owned<VOL_FS_CACHE, TEBOVolFSCacheFree> record(TEBOVolFSCacheAlloc());
    if (!record || !(record->device = strdup(section))) return RECORD(kErrNoMemory), 0;
    record->expansible = number("is_expansible");
    record->is64bit = number("is_64bit");
    TEBOVolFSCachePush(Out(records), record.release());
    count++;
  }
  if (list && count > 0) *list = records.release();
  return count;
}

int TEBOVolFSCacheDump() {
  const AsRoot root;
  for (;;) {
    const FileMarks before({kVolumeTable, kCache});
    const Volumes volumes(TEBOMountVolInfoEnum(0, 1));
    std::string text;
    for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next)
      text += Format("[%s]\n\t is_expansible=%d \n\t is_64bit=%d \n", volume->device,
                     TEBOVolExpansible(volume->device) == 0, FSCheck64bitFeature(volume->device) == 0);
    const FileLock lock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 10);
    if (!lock) return FAILED_BY("lock 'storage manager failed, teboerr=");
    if (before.HaveChanged()) continue;
    if (TEBOSpaceTmpFolderCreate() < 0) return -1;
    if (const int code = ReplaceFile(kCache, text, 0644, Links::kReplace))
      return FAIL(code, "failed to write %s, errno=%m", kCache);
    if (volumes) return 0;
    LOG(LOG_INFO, "There is no volume");
    return -1;
  }
}
