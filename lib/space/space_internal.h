#pragma once

#include <tebosdk/space.h>

#include <optional>
#include <string>
#include <vector>

#include "common/failure.h"
#include "common/spaces/space_records.h"

inline constexpr char kSpaceFolder[] = "/tmp/space";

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
inline constexpr char kMetaFile[] = "/tmp/space/space_meta.status";
int WriteSpaceMeta(const char *path, const SPACE_META &meta);

inline constexpr char kStoreVolume[] = "tebo_vg_reserved_area";  // the logical volume with a pool's store

// Groups have numbers from here on when a single volume fills them. Those below are pools.
inline constexpr int kFirstSingleVolume = 1000;
inline bool IsPoolPath(const char *vgPath) {
  LVM_PATH path;
  return vgPath && LVMPathParse(vgPath, &path) == 0 && path.number < kFirstSingleVolume;
}

// Lists of the spaces, each with its date. The clock may have been ahead: a file tells which was written last.
inline constexpr char kHistoryFolder[] = "/etc/space", kNewestHistory[] = "/etc/space/newest_history";

// All groups. Of two with one name, the one that doesn't run gets another name; where that fails, it is left out: its volumes
// can't be told from the other's.
using VgList = Owned<LVM_VG_SB_LIST, LVMVgSBListFree>;
int ReadGroups(VgList &groups);
// Starts a group that has got another name, and writes that on the disks of its array.
int FollowGroup(const RAID_INFO &raid, const LVM_VG_SB &group);
// Of two volumes with one place, such as "/volume1", the one that this machine had first comes first, and gets it.
void PutKnownFirst(SpaceInfo &spaces);

// Gives a key of a pool's store its value, whether or not it has one.
int StorePoolMeta(const char *vgPath, const char *key, const char *value);
// Removes all that a pool's store has of a volume.
int ForgetVolumeKeys(const char *vgPath, const std::string &volume);

// ---- Registry ----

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

// What lies on a space, by its reference in the mapping file: all that isn't special is the name of a LUN.
int ReferenceTypeOf(std::string_view reference);
// A LUN with such a name would be taken for something else, which others may give away.
inline bool IsReservedName(int referenceType, const char *reference) {
  return referenceType == SPACE_REF_ISCSI && ReferenceTypeOf(reference) != SPACE_REF_ISCSI;
}

// ---- Creating ----

// Whether a level can be built of so many disks.
bool HasEnoughDisks(int level, PTLIBSZLIST disks);

// ---- Disks ----

// How the members of an array lie on their disks, by the first one that can be read.
std::optional<SPACE_DATA_PARTITION> MemberPartition(const RAID_INFO &raid, uint32_t *type = nullptr);

struct PlanLayer;
int AppendNode(PartitionList &list, const PlanLayer &layer, int fill);
