// Blank disks for a test in the emulated machine. Its disks are shared by all tests, which run one after the other.
#pragma once

#include "tests/test.h"

// Takes down what an earlier test left on the disks and wipes them. Says what the machine is: a model with RAID, five
// disks in bays (sda to sdd alike, sde larger), an SSD on an eSATA port (sdf), one above 2 TiB in the sixth bay (sdg), and
// a USB disk (sdh).
void PrepareDisks();
void DescribeMachine();  // the last of it alone: on a machine with disks of its own

// Whether the device manager puts what it finds into arrays, as the distribution's own rule has it. It does not, until a case
// asks for it: PrepareDisks() ends that.
void AssembleArrays(bool isOn);

// Gives each disk, such as "sda sdb", a partition 1 of this size. They are the paths that come back.
PTLIBSZLIST MakePartitions(const std::string &disks, int mebibytes);

// Fills a mounted folder with files, and reads all of them back. The case fails when a byte has changed.
void FillFolder(const std::string &folder);
void CheckFolder(const std::string &folder);
