#pragma once

#include <tebosdk/raid.h>

#include "common/failure.h"
#include "common/run.h"

#include <memory>
#include <string>

struct FreeRaidInfo {
  void operator()(RAID_INFO *info) const { RAIDInfoFree(info); }
};
struct FreeRaidList {
  void operator()(RAID_LIST *list) const { RAIDListFree(list); }
};
struct FreeRaidDisks {
  void operator()(RAID_DISK *disks) const { RAIDDiskListFree(disks); }
};
using RaidInfo = std::unique_ptr<RAID_INFO, FreeRaidInfo>;
using RaidList = std::unique_ptr<RAID_LIST, FreeRaidList>;
using RaidDisks = std::unique_ptr<RAID_DISK, FreeRaidDisks>;

// Reads an array; nothing when it does not run or can't be read.
RaidInfo ReadRaid(const char *mdPath);
RaidList ReadRaids();

// The root and the swap array.
struct SystemRaids : RAID_SYSTEM {
  SystemRaids() : RAID_SYSTEM{}, ok(RAIDSystemGet(this) == 0) {}
  ~SystemRaids() { RAIDSystemFree(this); }
  SystemRaids(const SystemRaids &) = delete;
  SystemRaids &operator=(const SystemRaids &) = delete;
  explicit operator bool() const { return ok; }
  bool ok;
};

// The number in "/dev/md%d"; -1, recorded, for any other path.
int RaidNumber(const char *mdPath);

// An array's attribute: "/sys/block/md3/md/" + name.
std::string RaidAttribute(int number, const char *name);

// Whether the driver has given an array up. Only this tells that a member without redundancy has died.
bool IsRaidBroken(int number);

// The driver's level number as this library's code, 0 for one that it doesn't use.
int RaidLevelCode(int driverLevel);

// Whether the copies of a RAID 10 array, two of each chunk on neighbouring slots, are still complete.
int Raid10Status(int raidDisks, const RAID_DISK *disks);

// Runs mdadm; 0, or -1 with the command line in the log. The second form takes the tool's path, too.
int RunMdadm(std::initializer_list<std::string> arguments, Place caller = Here());
int RunMdadm(const Arguments &command, Place caller = Here());
