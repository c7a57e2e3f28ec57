#include "common/common.h"

#include <signal.h>
#include <tebosdk/disk.h>
#include <tebosdk/fs.h>
#include <tebosdk/partition.h>
#include <tebosdk/raid.h>
#include <tebosdk/swap.h>
#include <tebosdk/system.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/tmp_files.h"
#include "volume/volume_space.h"

namespace {

enum Command { kCreate = 1, kExpand = 2 };
constexpr char kSwapRaid[] = "/dev/md1", kDontWatch[] = "/tmp/.hwevd_stop_check_md1";

using SwapRaid = Owned<RAID_INFO, RAIDInfoFree>;

std::optional<SwapRaid> ReadSwapRaid(Place caller = Here()) {
  SwapRaid raid;
  if (RAIDInfoGet(kSwapRaid, Out(raid)) == 1) return raid;
  return FAIL_AT(caller, kErrQuery, "Failed to get RAID '%s' info.", kSwapRaid), std::nullopt;
}

// Working on a large file system may take more memory than the machine has.
bool NeedsSwap(const SPACE_INFO &space, int disks, int command) {
  constexpr uint64_t kLarge = uint64_t{2} << 40, kReserved = 0x3F8000000000;
  if (!TLIBCSupportRAID()) return false;
  if (!TEBOKernelVersionCheck(3, 2, 30)) return space.size > kLarge && (disks > 10 || command != kCreate);
  if (command != kExpand) return false;
  const std::string device = DeviceOfSpace(space);
  if (TEBOFSTypeGetFromDisk(device.c_str()) == FS_BTRFS) return false;  // it has no such reserve
  uint64_t reserved;
  return TEBOFSReserveSpaceForOnlineResizeGet(device.c_str(), &reserved) < 0 || reserved > kReserved;
}

// While it exists, partitions of the system's own swap array serve as swap space one by one. The array always keeps two
// members that work, and gets back those that a killed process has left outside. What one process adds serves all.
class MoreSwap {
 public:
  MoreSwap() : hasLeftOvers_(turn_.Code() == 0 && IsOwnFile(kDontWatch)) {}
  ~MoreSwap() { TakeDown(); }
  MoreSwap(const MoreSwap &) = delete;
  MoreSwap &operator=(const MoreSwap &) = delete;

  bool HasLeftOvers() const { return hasLeftOvers_; }

  int SetUp(const StringList &disks) {
    if (turn_.Code()) return 0;
    constexpr size_t kMost = 10;
    const auto raid = ReadSwapRaid();
    if (!raid) return -1;
    int kept = 0;
    for (const char *disk : disks) {
      char partition[64];
      if (taken_.size() + others_.size() == kMost) break;
      if (TEBODiskDevicePartitionPathGet(disk, 2, partition, sizeof partition) < 0) return -1;
      RAID_DISK *member = nullptr;
      const int found = RAIDDiskListSearch((*raid)->disks, partition, &member);
      if (found < 0) return FAILED("Check %s failed.", partition);
      if (found == 0) {
        const bool isActive = TEBOIsSwapEnable(partition);
        if (isActive ? !hasLeftOvers_ : !IsSystemSwap(disk, partition)) continue;
        (hasLeftOvers_ ? taken_ : others_).emplace_back(partition);
        if (isActive) continue;
      } else {
        if (kept < 2) {
          kept += member->status == RAID_DISK_IN_SYNC;
          continue;
        }
        TLIBCFileTouch(kDontWatch);
        if (RAIDRemoveDisk(kSwapRaid, partition, 1) < 0) return -1;
        taken_.emplace_back(partition);
      }
      if (MakeSwap(partition) < 0) return -1;
    }
    return 0;
  }

 private:
  // Only a partition that is known to be the system's own is written to. One that a killed process has just taken out of
  // the array holds no swap space yet.
  bool IsSystemSwap(const char *disk, const char *partition) const {
    if (!BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), nullptr)) return false;
    constexpr int kNothing = 2;
    const ToolOutput type = RunForOutput({"/sbin/blkid", "-p", "-o", "value", "-s", "TYPE", partition});
    const std::string_view name = Trim(type.text);
    const bool isTakenOut = hasLeftOvers_ && (type.status == kNothing || name == "linux_raid_member");
    return (isTakenOut || (type.status == 0 && name == "swap")) && Open(partition, O_RDWR | O_EXCL);
  }

  static int MakeSwap(const char *partition) {
    const Arguments commands[] = {{"/bin/dd", std::string("if=") + partition, "of=/dev/null", "bs=1M", "status=none"},
                                  {"/sbin/mkswap", partition}};
    for (const Arguments &command : commands) {  // it is read first: a bad sector would end a process
      const int status = Run(command);
      if (status != 0)
        return FAIL(kErrCommand, "Failed to '%s', WEXITSTATUS(r) = %d", CommandLine(command).c_str(), status);
    }
    return TEBOSwapOn(partition, 1);
  }

  static bool SwapOff(const std::string &partition) {
    constexpr int kTries = 10;
    for (int i = 0; i < kTries; i++) {
      if (i > 0) Pause(3'000'000);
      TEBOSwapOn(partition.c_str(), 0);
      if (!TEBOIsSwapEnable(partition.c_str())) return true;
    }
    return LOG(LOG_ERR, "Failed to swapoff %s", partition.c_str()), false;
  }

  void TakeDown() {
    const KeepRecord keep;
    for (const std::string &partition : others_) SwapOff(partition);
    for (const std::string &partition : taken_)
      if (SwapOff(partition) && RAIDAdd(kSwapRaid, partition.c_str()) < 0)
        LOG(LOG_ERR, "Failed to add %s into %s", partition.c_str(), kSwapRaid);
    if (!taken_.empty() || hasLeftOvers_) unlink(kDontWatch);
  }

  const ChangeLock turn_{kDontWatch, 0};
  bool hasLeftOvers_;
  std::vector<std::string> taken_, others_;
};

// The event daemon signals processes that work on volumes: neither this one nor the tools that it starts may end from
// that.
class IgnoreEvents {
 public:
  IgnoreEvents() { old_ = signal(SIGUSR1, SIG_IGN); }
  ~IgnoreEvents() { signal(SIGUSR1, old_); }
  IgnoreEvents(const IgnoreEvents &) = delete;
  IgnoreEvents &operator=(const IgnoreEvents &) = delete;

 private:
  void (*old_)(int);
};

}  // namespace

int TEBOVolManageWithTempDev(SPACE_INFO *space, int command, int fsType) {
  const AsRoot root;
  if (!space) return RECORD(kErrBadParameter);
  if (command != kCreate && command != kExpand) return FAIL(kErrBadParameter, "Invalid volume management command.");
  StringList disks;
  if (TEBOSpaceDiskEnum(space, &disks.get) <= 0) return FAILED_BY("Failed to alloc space disks,");
  const IgnoreEvents ignore;
  MoreSwap swap;
  if ((swap.HasLeftOvers() || NeedsSwap(*space, disks.size(), command)) && swap.SetUp(disks) < 0)
    return FAILED_BY("Failed to add swap.");
  const std::string device = DeviceOfSpace(*space);
  if (command == kExpand)
    return TEBOFSExpand(device.c_str()) == 0 ? 0 : FAILED("Failed to expand file system on %s", device.c_str());
  return FSCreate(device.c_str(), fsType) == 0
             ? 0
             : FAILED("Failed to create file system on %s of %d", device.c_str(), fsType);
}
