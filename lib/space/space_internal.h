#pragma once

#include <tebosdk/space.h>

#include <optional>
#include <string>
#include <vector>

#include "common/failure.h"
#include "common/owned.h"

using SpaceInfo = Owned<SPACE_INFO, TEBOSpaceInfoFree>;  // a record, or a list of them
using VgInfo = Owned<LVM_VG_INFO, LVMVgInfoFree>;
using RaidInfo = Owned<RAID_INFO, RAIDInfoFree>;
using RaidList = Owned<RAID_LIST, RAIDListFree>;
using Block = Owned<TEBO_BLOCK, TEBOSpaceBlockFree>;
using Metas = Owned<SPACE_META, TEBOSpaceMetaFree>;
using BuildTasks = Owned<SPACE_BUILD_FILE_OBJ, TEBOSpaceBuildFileObjFree>;
using PartitionList = Owned<SPACE_PARTITION_LIST, TEBOSpacePartitionListFree>;

inline constexpr char kSpaceFolder[] = "/tmp/space";
inline constexpr char kMappingFile[] = "/tmp/space/space_mapping.xml";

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

// ---- What is written on the disks ----

inline constexpr char kBlockMagic[] = "TEBOMARK_SUPER_BLOCK";
inline constexpr int kNewestBlock = 5;
inline constexpr int kNoCacheMode = 3;  // in a super block: the space is no SSD cache

// Whether a text has an end, and can stand in a file of lines.
template <size_t size>
bool IsLine(const char (&text)[size]) {
  const size_t length = strnlen(text, size);
  return length < size && strcspn(text, "\r\n") == length;
}
// The same of names; else it fails.
bool IsMetaText(const SPACE_META &meta);
// Writes the file of names alone.
int WriteSpaceMeta(const char *path, const SPACE_META &meta);

inline constexpr char kStoreVolume[] = "tebo_vg_reserved_area";  // the logical volume with a pool's store

// Gives a key of a pool's store its value, whether or not it has one.
int StorePoolMeta(const char *vgPath, const char *key, const char *value);

// ---- Registry ----

inline bool IsInPool(const SPACE_INFO &space) { return strcmp(space.path, space.poolPath) != 0; }
bool HasRaid(const SPACE_INFO &space, const char *path);

// A space that the mapping file names, with what its arrays, its volume group and its devices are now.
SpaceInfo LiveSpace(const SPACE_INFO &known);
// A space as the task that works on it describes it.
SpaceInfo BuildingSpace(const SPACE_BUILD_FILE_OBJ &task);

// Copies that nobody shares yet.
VgInfo CopyVg(const LVM_VG_INFO &vg);
RaidList CopyRaids(const RAID_LIST *raids);
bool AppendRaid(RaidList &list, RaidInfo raid);

// The mapping file of these spaces. Their references are as in the file: "@storage_pool", "@ssd_cache:" and a UUID. With
// disks it tells the members of the arrays, too.
std::string MappingDocument(const SPACE_INFO *spaces, bool withDisks);

// ---- Creating ----

// Lets everybody know that these disks, or a volume in a pool, are becoming a space. When its maker dies before the end,
// what it built is no space: it is not registered, and the next creation takes it apart.
class Announcement {
 public:
  int Make(PTLIBSZLIST disks, const std::string &volume = {});
  int Complete();  // it is a space; should nobody get to register it, the next creation does
  int End();       // it is a space, and registered
  void Reopen();   // it is none any more, and is being taken apart
  void Fail();     // what is left of it is taken apart, now or by the next creation

 private:
  int Write();

  std::string path_, volume_;
  Fd file_;
};
void RemoveUnfinishedSpaces();       // where that fails, the disks stay in use
int ForgetMarks(PTLIBSZLIST disks);  // of disks that join a space
bool IsUnfinished(const RAID_INFO &raid);

// Whether a level can be built of so many disks.
bool HasEnoughDisks(int level, PTLIBSZLIST disks);

// ---- Disks ----

// Whether a disk is a member of any array but the system's; nothing when that can't be told.
std::optional<bool> HasDataRaid(const char *disk);
int RefuseDisksWithData(PTLIBSZLIST disks);

// How the members of an array lie on their disks, by the first one that can be read.
std::optional<SPACE_DATA_PARTITION> MemberPartition(const RAID_INFO &raid, uint32_t *type = nullptr);

struct PlanLayer;
int AppendNode(PartitionList &list, const PlanLayer &layer, int fill);

// The root and the swap array.
struct SystemArrays : RAID_SYSTEM {
  explicit SystemArrays(bool isWanted = true) : RAID_SYSTEM{}, isRead(isWanted && RAIDSystemGet(this) == 0) {}
  ~SystemArrays() { RAIDSystemFree(this); }
  SystemArrays(const SystemArrays &) = delete;
  SystemArrays &operator=(const SystemArrays &) = delete;

  bool isRead;
};
