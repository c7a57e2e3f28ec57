// Records of spaces and of what they consist of: owned, and walked.
#pragma once

#include <string.h>
#include <tebosdk/disk.h>
#include <tebosdk/space.h>

#include "common/owned.h"

inline constexpr char kMappingFile[] = "/tmp/space/space_mapping.xml";  // which spaces there are
inline constexpr char kLayerStatus[] = "/tmp/vspace_layer.status";      // which layers lie over them

// What a pool's store has of a volume, by the name of the logical volume and one of these: first its description, or the name
// of the LUN, then what its SSD cache is.
inline constexpr char kCacheUuidKey[] = "_cache_uuid", kCacheModeKey[] = "_cache_mode";
inline constexpr const char *kVolumeKeys[] = {"", kCacheUuidKey, kCacheModeKey};

using SpaceInfo = Owned<SPACE_INFO, TEBOSpaceInfoFree>;  // a record, or a list of them
using VgInfo = Owned<LVM_VG_INFO, LVMVgInfoFree>;
using RaidInfo = Owned<RAID_INFO, RAIDInfoFree>;
using RaidList = Owned<RAID_LIST, RAIDListFree>;
using Block = Owned<TEBO_BLOCK, TEBOSpaceBlockFree>;
using Metas = Owned<SPACE_META, TEBOSpaceMetaFree>;
using BuildTasks = Owned<SPACE_BUILD_FILE_OBJ, TEBOSpaceBuildFileObjFree>;
using PartitionList = Owned<SPACE_PARTITION_LIST, TEBOSpacePartitionListFree>;

// Walks a list of records: for (SPACE_INFO &space : Each(list)) ...
template <class Record>
class Each {
 public:
  struct Iterator {
    Record *record;
    Record &operator*() const { return *record; }
    Iterator &operator++() { return record = record->next, *this; }
    bool operator!=(const Iterator &other) const { return record != other.record; }
  };
  explicit Each(Record *list) : list_(list) {}
  template <class Free>
  explicit Each(const std::unique_ptr<Record, Free> &list) : list_(list.get()) {}
  Iterator begin() const { return {list_}; }
  Iterator end() const { return {nullptr}; }

 private:
  Record *list_;
};

inline bool IsInPool(const SPACE_INFO &space) { return strcmp(space.path, space.poolPath) != 0; }

// The array whose members have this partition number.
inline const RAID_INFO *RaidOn(const SPACE_INFO &space, int number) {
  char disk[128];
  for (const RAID_LIST &node : Each(space.raids))
    if (node.info->disks && TEBODiskPartitionNumGet(node.info->disks->path, disk, sizeof disk) == number)
      return node.info;
  return nullptr;
}
