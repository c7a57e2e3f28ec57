// What the operations on LUNs share.
#pragma once

#include <tebosdk/iscsilun.h>

#include <functional>

#include "base/change.h"
#include "common/common.h"
#include "common/iscsi/iscsi_conf.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "common/last_will.h"

// Whether a record tells of a LUN in files of its own: 0 or -1.
int IscsiLunCheckFiles(const ISCSI_LUN_STRUCT *lun, Place caller = Here());

// Whether it lies where its type says: the settings tell a LUN's type by its place.
inline bool IscsiLunIsPlaced(const ISCSI_LUN_STRUCT &lun) {
  const std::string place = std::string(lun.rootpath) + "/";
  for (const char *part : {"//", "/./", "/../"})  // one volume has one name
    if (place.find(part) != std::string::npos) return false;
  return (lun.type == ISCSI_LUN_BLOCK) == place.starts_with("/dev/");
}

// The type of the volume's file system. -1, recorded, when it can't hold files of that size, or nobody can tell.
int IscsiLunVolumeType(const ISCSI_LUN_STRUCT &lun, Place caller = Here());

// The pieces that are there, in order. Nothing, recorded, when nobody can tell.
std::optional<std::vector<int>> IscsiLunPieces(const ISCSI_LUN_STRUCT &lun, Place caller = Here());

// The same of a LUN that must have all that its size needs; none, recorded, when one is missing.
std::vector<int> IscsiLunAllPieces(const ISCSI_LUN_STRUCT &lun, Place caller = Here());

// Both the old and the new files of a LUN have a second, hidden name until the settings tell of the new ones; the old ones
// have it until they are gone. What has a mark and isn't the LUN's by its settings is left of an interrupted move.
std::string IscsiLunCopyMark(const ISCSI_LUN_STRUCT &lun, int piece);
void IscsiLunMark(const ISCSI_LUN_STRUCT &lun);  // all its files, where that can be
void IscsiLunDropMarks(const ISCSI_LUN_STRUCT &lun);

void IscsiLunCountAnew(uint64_t total);  // the bytes that this process writes
void IscsiLunBeginProgress(const ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, int step);
void IscsiLunForgetDeadProgress();  // of processes that were killed
void IscsiLunEndProgress(int lid);  // with all that was counted

int IscsiLunSyncFolder(const ISCSI_LUN_STRUCT &lun, Place caller = Here());  // new names outlast a power cut

// A LUN as the settings have it, with its mappings to the targets that there are.
class IscsiStoredLun : public IscsiConf {
 public:
  explicit IscsiStoredLun(int lid);
  explicit operator bool() const { return lun_count != 0; }   // false: recorded
  bool IsRead() const { return IscsiConf::operator bool(); }  // false: nobody knows whether there is one
};

bool IscsiLunIsUp(IscsiStoredLun &stored);     // the kernel has anything of it
int IscsiLunTakeDown(IscsiStoredLun &stored);  // out of the kernel; its targets stay open

// Holds a LUN: nobody else changes it or brings it into the kernel.
class IscsiLunHold {
 public:
  explicit IscsiLunHold(int lid, Place caller = Here());
  ~IscsiLunHold() {
    const KeepRecord record;
    BringBack();
  }
  IscsiLunHold(const IscsiLunHold &) = delete;
  IscsiLunHold &operator=(const IscsiLunHold &) = delete;
  explicit operator bool() const { return lock_->Code() == 0; }

  // Takes the LUN off the network, until it is brought back or the object ends. Its targets are closed meanwhile: while
  // initiators wait for a target, they don't miss its disks.
  int TakeAway(IscsiStoredLun &stored);
  int BringBack();

 private:
  int lid_;
  std::optional<ChangeLock> lock_;
  int states_[ISCSI_MAX_TID + 1] = {};
  LastWill will_;
  bool isAway_ = false;
};

// What killed changes have left closed at the older target: the LUNs that it waits for, and its opening.
std::vector<int> IscsiLunsWithClosedTargets();
int IscsiLunOpenClosedTargets(int lid);

// Deletes a LUN with what holds its data, if what has the id now is meant: 0; 1 when it isn't, or there is none; -1, recorded,
// and all else is as it was.
using IscsiLunJudge = std::function<bool(const ISCSI_LUN_STRUCT &)>;
int IscsiLunDelete(int lid, const IscsiLunJudge &isMeant, const std::function<int(ISCSI_LUN_STRUCT &)> &removeData,
                   Place caller = Here());

// Removes the files that killed moves and renamings of a LUN have left on any volume: they would bring it back once it is
// deleted.
void IscsiLunDropCopies(const ISCSI_LUN_STRUCT &lun);

// Makes a LUN what the record says. The caller holds it, and has read it since.
int IscsiLunUpdate(IscsiLunHold &hold, IscsiStoredLun &stored, ISCSI_LUN_STRUCT &lun);
