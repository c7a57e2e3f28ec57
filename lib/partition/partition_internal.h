#pragma once

#include <tebosdk/partition.h>

#include "common/run.h"

// The appliance's partitioning tool. Debian's has the same name and knows other options.
inline constexpr char kPartitionTool[] = "/usr/libexec/tebosdk/sfdisk";

// Runs it and gives its exit status. A failure is logged with the command line.
int RunPartitionTool(const Arguments &arguments, Place caller = Here());

// Whether the disk's partitions 1 and 2 lie as a layout wants them.
const TEBO_PART_LAYOUT *FindLayout(const char *disk, int isRaid);

// The layout to partition a disk with. The newest version has no row on every model: then the model's newest row is taken.
const TEBO_PART_LAYOUT *ChooseLayout(const char *disk, const int *version);
