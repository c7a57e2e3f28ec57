// What the disks of a space say of it.
#pragma once

#include <tebosdk/space.h>

#include "tests/raid/arrays.h"

// Has disks, such as "sda sdb", say that their arrays hold a volume group. On others the machine's own isn't looked for.
inline void MarkDisks(const std::string &disks) {
  std::string paths;
  for (const std::string_view disk : Split(disks)) paths.append(" /dev/").append(disk);
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  CopyText(block->magic, sizeof block->magic, "TEBOMARK_SUPER_BLOCK");
  block->referenceType = SPACE_REF_POOL;
  block->hasVg = 1;
  EQUAL(TEBOSpaceDiskBlockSet(Words(paths), block), 0);
  TEBOSpaceBlockFree(block);
}
