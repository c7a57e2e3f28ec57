#pragma once

#include <tebosdk/space.h>

#include "common/owned.h"

using Block = Owned<TEBO_BLOCK, TEBOSpaceBlockFree>;
using PartitionList = Owned<SPACE_PARTITION_LIST, TEBOSpacePartitionListFree>;

inline constexpr int kNoCacheMode = 3;  // in a super block: the space is no SSD cache

// Whether the texts can stand in a file of lines; else it fails.
bool IsMetaText(const SPACE_META &meta);
// Writes the file of names alone.
int WriteSpaceMeta(const char *path, const SPACE_META &meta);

inline constexpr char kStoreVolume[] = "tebo_vg_reserved_area";  // the logical volume with a pool's store

// Gives a key of a pool's store its value, whether or not it has one.
int StorePoolMeta(const char *vgPath, const char *key, const char *value);
