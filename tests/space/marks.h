// What the disks of a space say of it.
#pragma once

#include <tebosdk/space.h>

#include "tests/raid/arrays.h"

// Has disks, such as "sda sdb", say that their arrays hold a volume group, or that they had a LUN. On others the machine's
// own group isn't looked for.
inline void MarkDisks(const std::string &disks, int type = SPACE_REF_POOL) {
  std::string paths;
  for (const std::string_view disk : Split(disks)) paths.append(" /dev/").append(disk);
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  CopyText(block->magic, sizeof block->magic, "TEBOMARK_SUPER_BLOCK");
  block->referenceType = type;
  block->hasVg = type == SPACE_REF_POOL;
  if (!block->hasVg) TLIBCSzListPush(&block->raidUuids, "1:2:3:4");  // of an array that is gone
  EQUAL(TEBOSpaceDiskBlockSet(Words(paths), block), 0);
  TEBOSpaceBlockFree(block);
}
