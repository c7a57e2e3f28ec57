#pragma once

#include <tebosdk/partition.h>

#include "common/run.h"

// The appliance's partitioning tool. Debian's has the same name and knows other options.
inline constexpr char kPartitionTool[] = "/usr/libexec/tebosdk/sfdisk";

// -1, recorded, when the disk itself is mounted or held: where its partitions are to stand lies somebody's data. What uses
// one of its partitions keeps that one alone, by the tool.
int RefuseDiskInUse(const char *disk, Place caller = Here());

// Runs the tool on such a disk and gives its exit status. A failure is logged with the command line.
int RunPartitionTool(const char *disk, const Arguments &arguments, Place caller = Here());

// Clears both ends of the place where a partition is to be made, before it is. In sectors; without a size it takes what is
// left of the disk.
int ClearEnds(const char *disk, uint64_t start, uint64_t size, Place caller = Here());

// Where the tool puts a partition that is to begin so far behind the one before it.
uint64_t StartBehind(const char *disk, int number, uint64_t gap);

inline constexpr uint64_t kSecondTable = 40;  // what a GPT has at the end of a disk, where blocks are large

// Whether the disk's partitions 1 and 2 lie as a layout wants them.
const TEBO_PART_LAYOUT *FindLayout(const char *disk, int isRaid);

// The layout to partition a disk with. The newest version has no row on every model: then the model's newest row is taken.
const TEBO_PART_LAYOUT *ChooseLayout(const char *disk, const int *version);
