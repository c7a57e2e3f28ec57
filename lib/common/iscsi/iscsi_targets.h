// iSCSI targets as their ids mean them now, for whoever opens, closes or changes one.
#pragma once

#include <optional>

#include "base/change.h"
#include "common/common.h"
#include "common/iscsi/iscsi_conf.h"

// Whether a caller's record, of a target or a LUN, means what the settings have under its id now. Records stay on screens, and
// ids are given anew: one with another name is refused, one without a name goes by its id. 0, or -1 recorded.
template <class Record>
int CheckIscsiName(const Record &wanted, const Record &stored, Place caller = Here()) {
  return !*wanted.name || strncmp(wanted.name, stored.name, sizeof stored.name) == 0
             ? 0
             : FAIL_AT(caller, kErrConflict, "That id is %s now, no longer %s", stored.name, wanted.name);
}

// Holds a target: nobody else opens or closes it, or changes its settings, its initiators or what they see. Lock order:
// a process that holds a LUN may wait for a target, never the other way round.
class IscsiHeldTarget {
 public:
  explicit IscsiHeldTarget(int tid, Place caller = Here());
  ~IscsiHeldTarget() { held_--; }
  IscsiHeldTarget(const IscsiHeldTarget &) = delete;
  IscsiHeldTarget &operator=(const IscsiHeldTarget &) = delete;
  static bool IsAny() { return held_ > 0; }                                    // of this process
  bool IsRead() const { return conf_ && *conf_; }                              // false: nobody knows; recorded
  ISCSI_TARGET_STRUCT *Get() { return IsRead() ? conf_->Target() : nullptr; }  // as the settings have it, if they do

 private:
  inline static int held_ = 0;
  AsRoot root_;
  ChangeLock lock_;
  std::optional<IscsiConf> conf_;
};

// Brings what a target shows into the kernel. A LUN that another process is changing is waited for, and comes as it is
// then. Without `waits` it is left out: the target must be in the kernel already, where the other process shows the LUN
// in the end.
void LoadIscsiLunsOf(int tid, bool waits = true);

// Whether the target is started with the machine, and nothing else of its settings: 0 or -1.
int StoreIscsiTargetEnabled(int tid, bool enabled, Place caller = Here());
