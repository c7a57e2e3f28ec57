// The files that hold the LUNs of a volume: how they are named, and what they tell of their LUN.
#pragma once

#include <tebosdk/iscsi.h>

#include <optional>
#include <string>
#include <string_view>

// A LUN is cut into pieces of 1 TiB, one of a backup into pieces of 4 GiB. One with storage offload has a map alone.
inline int IscsiPieceShift(const ISCSI_LUN_STRUCT &lun) { return lun.bkp_obj ? 32 : 40; }

std::string IscsiLunFolder(const std::string &volume);                 // "/volume1/@iSCSITrg"
std::string IscsiLunFile(const ISCSI_LUN_STRUCT &lun, int piece = 0);  // the path

// Whether a LUN's files can be there. Where a volume isn't mounted, older releases made blank ones in its empty folder.
bool IsIscsiVolumeMounted(const char *volume);

// What a name in the LUN folder means; nothing when it is no LUN's file. The piece follows the last "_", so that a LUN's
// name may have some, and only the file itself tells a map from a piece of a LUN named "Extent_...".
struct IscsiLunFileName {
  int lid;
  std::string name;
  int piece;
  bool isMap, isOfBackup;
};
std::optional<IscsiLunFileName> IscsiLunFileNameOf(const std::string &folder, std::string_view file);

// The name of a LUN's object in the kernel: its own, but for those that the kernel has given to files there. No LUN has a
// comma in its name.
std::string LioObjectName(const std::string &lun);

// What the kernel counts of a LUN with storage offload, such as "MappedExtent", in its folder of that kind: "fileio_0", or
// "fileio_1" while it is removed. Nothing when the kernel doesn't have it.
std::optional<uint64_t> IscsiExtentCount(const char *kind, const char *lun, const char *what);

// The number under which the kernel has the pool of the volume that holds a path: it finds all files of it below
// "/volumeNUMBER". 0 for a snapshot or an external disk, whose number is also another volume's.
int IscsiPoolNumber(const std::string &path);

// Whether a file begins as that kind of an extent pool's files does: ISCSI_POOL_...
bool IsPoolFile(const std::string &path, int kind);

// Whether nothing was ever written behind the head of such a file; also when there is none.
bool IsPoolBodyEmpty(const std::string &path);
inline constexpr uint64_t kPoolHead = 1 << 20;

// A number of such a file's head; nothing when it can't be read. A map tells there how many extents its LUN has.
std::optional<uint64_t> ReadPoolNumber(const std::string &path, off_t place, size_t size);
inline constexpr off_t kMapExtentsAt = 76;
