// Volumes on spaces that are about to change.
#pragma once

#include <tebosdk/fs.h>
#include <tebosdk/spacechange.h>
#include <tebosdk/volume.h>

#include "tests/space/requests.h"

inline SPACE_INFO *ReadSpace(const std::string &path) {
  SPACE_INFO *space = nullptr;
  if (TEBOSpaceInfoGet(path.c_str(), &space) != 1) TestFailed(__FILE__, __LINE__, path + " is gone");
  return space;
}

// A volume on a new space, mounted and filled.
inline std::string MakeVolume(const RequestedSpace &kind) {
  const std::string path = Create(kind);
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOVolumeCreate(space, FS_EXT4), 0);
  TEBOSpaceInfoFree(space);
  FillFolder("/volume1");
  return path;
}

// "4 3/3 0": the level, the members in sync and wanted, and the status of the space's first array
inline std::string State(const std::string &path) {
  SPACE_INFO *space = ReadSpace(path);
  const RAID_INFO &raid = *space->raids->info;
  const std::string text =
      Format("%d %d/%d %d", raid.level, RAIDDiskCount(raid.disks, RAID_DISK_IN_SYNC), raid.raidDisks, space->status);
  TEBOSpaceInfoFree(space);
  return text;
}

// What a space answers to a change that gives it disks.
inline int Ask(const std::string &path, const std::string &names, int (*change)(const SPACE_ADD_DISK_INPUT *)) {
  const Words disks(names);
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  request.disks = disks;
  const int result = change(&request);
  TEBOSpaceInfoFree(request.space);
  return result;
}

// A disk is gone, and its volume is written to meanwhile.
inline void Pull(const char *disk) {
  Shell(Format("echo 1 > /sys/block/%s/device/delete; sleep 1", disk));
  FillFolder("/volume1");
}

// Pulled disks are there again, under their old names: what held those has let go.
inline void GiveBack(const char *disks) {
  Shell(
      "for md in /dev/md?*; do [ ! -b $md ] || mdadm -q $md --remove detached; done; sleep 1; "
      "echo '- - -' | tee /sys/class/scsi_host/*/scan > /dev/null");
  Shell(
      Format("for disk in %s; do for i in $(seq 300); do [ ! -b /dev/$disk ] || break; sleep 0.1; done; "
             "[ -b /dev/$disk ] || exit 1; done; udevadm settle",
             disks));
}
