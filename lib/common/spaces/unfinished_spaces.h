// Spaces that are being created, and what is left of those that never came to their end.
#pragma once

#include <tebosdk/lvm.h>
#include <tebosdk/raid.h>

#include <string>

#include "base/system.h"
#include "common/containers.h"

// Held from the choice of a new space's names until it is registered: no other process can choose the same.
class CreationLock {
 public:
  CreationLock() = default;
  ~CreationLock() { Release(); }
  CreationLock(const CreationLock &) = delete;
  CreationLock &operator=(const CreationLock &) = delete;
  int Take();  // waits up to ten minutes
  void Release();

 private:
  int file_ = -1;
};

// Lets everybody know that these disks, or a volume in a pool, are becoming a space. When its maker dies before the end,
// what it built is no space: it is not registered, and the next creation takes it apart.
class Announcement {
 public:
  int Make(PTLIBSZLIST disks, const std::string &volume = {});
  int Complete();  // it is a space; if this process is killed before it registers it, the next creation does
  int End();       // it is a space, and registered
  void Reopen();   // it is none any more, and is being taken apart
  void Fail();     // what is left of it is taken apart, now or by the next creation

 private:
  int Write();

  std::string path_, volume_;
  Fd file_;
};
int RemoveGroupsOn(const StringList &raids);  // volume groups that have no other arrays
void RemoveUnfinishedSpaces();                // where that fails, the disks stay in use
int ForgetMarks(PTLIBSZLIST disks);           // of disks that join a space
bool IsUnfinished(const RAID_INFO &raid);
bool IsUnfinished(const LVM_VG_SB &group, const LVM_LV &lv);  // never one that is mounted or has a file system
