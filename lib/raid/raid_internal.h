#pragma once

#include <tebosdk/raid.h>

#include <string>

#include "common/failure.h"
#include "common/kernel/raid_attribute.h"
#include "common/owned.h"
#include "common/run.h"

using RaidInfo = Owned<RAID_INFO, RAIDInfoFree>;
using RaidList = Owned<RAID_LIST, RAIDListFree>;
using RaidDisks = Owned<RAID_DISK, RAIDDiskListFree>;

// Reads an array; nothing, recorded, when it does not run or can't be read.
RaidInfo ReadRaid(const char *mdPath, Place caller = Here());

// The root and the swap array.
struct SystemRaids : RAID_SYSTEM {
  SystemRaids() : RAID_SYSTEM{}, ok(RAIDSystemGet(this) == 0) {}
  ~SystemRaids() { RAIDSystemFree(this); }
  SystemRaids(const SystemRaids &) = delete;
  SystemRaids &operator=(const SystemRaids &) = delete;
  explicit operator bool() const { return ok; }
  bool ok;
};

// Where the tool keeps the stripes at work while it reshapes an array that has no room for them.
inline constexpr char kReshapeBackups[] = "/etc/raid/bkp_reshape";
std::string LatestBackup(const char *mdPath);  // its last file there, if any

// What the members keep free before their data, in bytes. A new one leaves as much.
uint64_t DataOffset(const RAID_INFO &info);

// How long a change waits for others of the same array.
inline constexpr int kRaidLockSeconds = 30;

// The number in "/dev/md%d"; -1, recorded, for any other path.
int RaidNumber(const char *mdPath, Place caller = Here());

// Whether the driver has given an array up. Only this tells that a member without redundancy has died.
bool IsRaidBroken(int number);

// The driver's level number as this library's code, 0 for one that it doesn't use.
int RaidLevelCode(int driverLevel);

// An array's status from what its driver says now, and for a RAID 10 from the copies that its members still have. 0 or -1.
int RaidStatusByCopies(const mdu_array_info_t &array, const RAID_DISK *disks, int *status);

// Runs mdadm; 0, or -1 with the command line in the log. The second form takes the tool's path, too.
int RunMdadm(std::initializer_list<std::string> arguments, Place caller = Here());
int RunMdadm(const Arguments &command, Place caller = Here());

// Lets the device manager come to its end with what was written to disks that join an array. When it hears only afterwards
// that a partition of such a name was deleted, it takes the new one out again.
void WaitForDeviceManager();
