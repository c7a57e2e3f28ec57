// A name is not the thing itself: "/dev/md3", "/dev/vg1" or "/dev/vg1/iscsi_0" may belong to something else by now, or on this
// machine. Ask here before anything is stopped, wiped, deleted, mounted or renamed by the name that a record has.
#pragma once

#include <tebosdk/space.h>

#include <optional>
#include <string>
#include <string_view>

#include "common/failure.h"

// 0, or -1, recorded for the caller, when something else has the name now. An id that the record lacks, and one that is gone
// or can't be read, contradict nothing.
int RefuseOtherRaid(const RAID_INFO &raid, Place caller = Here());
int RefuseOtherGroup(const LVM_VG_INFO &group, Place caller = Here());
int RefuseOtherVolume(const LVM_LV &lv, Place caller = Here());
// By all that the space consists of, and what lies in a pool also by the LUN's name.
int RefuseOtherSpace(const SPACE_INFO &space, Place caller = Here());

// A name as lists of spaces have it. What their format can't hold, or is no character at all, is a question mark: one odd byte
// must not make a whole list unreadable.
std::string ListedName(std::string_view text);

// The UUIDs of a logical volume that runs and of its group, as LVM writes them.
struct VolumeIdentity {
  std::string group, volume;
};
std::optional<VolumeIdentity> RunningVolume(const char *path);
