#pragma once

#include <tebosdk/spacechange.h>

#include "common/failure.h"
#include "common/spaces/bad_stripes.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/space_records.h"

using Actions = Owned<SPACE_RAID_ACTION, TEBOSpaceRAIDActionFree>;

// What the progress callback is told.
enum {
  kStepStart = 1,
  kStepMirror = 3,
  kStepRebuild = 4,  // also: arrays have grown on their own disks
  kStepReshape = 5,
  kStepGoesOff = 8,  // whatever uses the space should let go of it
  kStepIsBack = 9,
  kStepConversion = 10,
  kStepConverted = 11
};

// Which disks may fail at a time while an array is rebuilt: the states in which to stop waiting for it.
inline constexpr int kWorking = RAID_NORMAL | RAID_DEGRADED;

// A space as it is now; nothing, recorded, when there is none.
SpaceInfo ReadSpace(const SPACE_INFO &known, Place caller = Here());
RaidInfo ReadRaidOf(const char *mdPath, Place caller = Here());
// Until nothing runs on an array; -1 when its state is none of these then.
int WaitForRaid(const char *mdPath, int states = RAID_NORMAL, Place caller = Here());
const RAID_DISK *FindMember(const RAID_INFO &raid, const char *device);  // NULL when it is none
// A rebuild ends also when a new disk has died, or another one can't be read: -1 then.
int CheckMembers(const char *mdPath, PTLIBSZLIST devices, Place caller = Here());
// -1 when the array would have to be reshaped for so many more disks, and can't be. Two disks are only mirrored.
int RefuseReshape(const RAID_INFO &raid, int added, Place caller = Here());
// What the members of a space can't read, but for those on the disks that a request brings.
BadStripes KnownBadStripes(const SPACE_ADD_DISK_INPUT &request);
// -1, recorded with 0xDE00, when it is more now. What a rebuild could not read is lost, and the array looks sound.
int CheckBadStripes(const SPACE_INFO &space, BadStripes known, Place caller = Here());
int Dump(const SPACE_INFO &space, Place caller = Here());  // the mapping file, after a change

// The disks that a request brings, in one list or in groups.
int AppendDisks(const SPACE_ADD_DISK_INPUT &request, StringList &disks);
int ClaimDisks(const SPACE_ADD_DISK_INPUT &request, DiskClaims &claims);  // until the change is over
int RefuseDiskTwice(const SPACE_ADD_DISK_INPUT &request);  // it would be partitioned while it is at work already

// -1 when disks that join a space's arrays have larger sectors than what lies there can live with.
int RefuseLargerSectors(const SPACE_INFO &space, PTLIBSZLIST disks, Place caller = Here());
// -1 when an array over these devices can't join the space's group: it takes none with sectors that are new to it.
int RefuseMixedGroup(const SPACE_INFO &space, PTLIBSZLIST devices, Place caller = Here());

// ---- Changes that were cut off ----

// Where a change was cut off, the disk is in the space already, but no array uses it: as an idle spare, or, in a flexible
// space, with a partition that no array has.
bool IsLeftOver(const SPACE_INFO &space, const char *disk);
// The partitions of a flexible space's own disks that its arrays could take. 1, 0 when there are none, -1.
int FindUnusedPartitions(const SPACE_INFO &space, PartitionList &partitions);
// What such a change has begun goes on by itself, and its rest comes after that. Returns at once when a disk is new.
int WaitForOwnDisks(const SPACE_ADD_DISK_INPUT &request);
// -1 with 0xDA00 when anything but a change of this space that was cut off uses one of the disks.
int RefuseForeignDisks(const SPACE_INFO &space, PTLIBSZLIST disks);

// ---- Steps ----

// Before a disk joins an array it says what the space is: it may have been in it, when the space had another name.
int WriteBlockTo(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices);
// Prepares new disks for an array and adds them. The list, unless NULL, gets the devices.
int AddDisks(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST disks, RAID_INFO &raid, StringList *devices = nullptr);
// The same, and the array is reshaped to use them.
int WidenRaid(const SPACE_ADD_DISK_INPUT &request, const char *mdPath, PTLIBSZLIST devices);
// A member that has failed keeps the place and the name of its disk.
int RemoveFaultyMembers(const SPACE_INFO &space);
// Makes an array of a space part of its group, and says so on the disks.
int JoinGroup(const SPACE_INFO &space, const char *mdPath);

// The answer of a step that worked for some groups of disks: what they bring is used, and the change as a whole has failed.
inline constexpr int kPartly = 1;

// Does something for each group of disks and its array. The paths are those where it worked. 0, kPartly or -1.
template <class Work>
int ForEachGroup(const SPACE_ADD_DISK_INPUT &request, StringList &changed, const Work &work) {
  int result = 0;
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(request.groups)) {
    const auto *target = static_cast<const SPACE_MULTI_RAID_ADDDISK_IN *>(group.target);
    if (!target || !group.disks || group.disks->count == 0) {
      RECORD(kErrBadParameter);
      continue;
    }
    const std::string path = work(group, *target);
    if (path.empty() || !changed.Push(path)) result = kPartly;
  }
  return changed.size() > 0 ? result : -1;
}
