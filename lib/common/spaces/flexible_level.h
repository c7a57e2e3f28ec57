// The RAID level of the arrays that flexible spaces consist of.
#pragma once

#include <tebosdk/raid.h>

// Of an array of that many disks, in a space of which as many as `protection` (1 or 2) may fail.
inline int FlexibleLevel(int protection, int disks) { return protection == 2 ? RAID_6 : disks < 3 ? RAID_1 : RAID_5; }
