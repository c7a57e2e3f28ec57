// A volume that can have layers, in the emulated machine.
#pragma once

#include <tebosdk/vspace.h>

#include "tests/machine/disks.h"

inline constexpr char kOrigin[] = "/dev/mapper/vol1-origin";

// A model and settings with snapshots.
inline void OfferSnapshots() {
  Shell(
      "grep -q ^supportsnapshot= /etc.defaults/teboinfo.conf 2> /dev/null || "
      "{ mkdir -p /etc.defaults; echo 'supportsnapshot=\"yes\"' >> /etc.defaults/teboinfo.conf; }");
  Shell("echo 'enable_snapshot_origin=\"yes\"' >> /etc/teboinfo.conf");
}

// A flexible space with a volume, on sdb.
inline SPACE_INFO MakeSpace() {
  Shell("vgcreate -q vg1000 /dev/sdb > /dev/null && lvcreate -qy -n lv -L 100M vg1000 > /dev/null");
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/vg1000/lv");
  CopyText(space.poolPath, sizeof space.poolPath, "/dev/vg1000/lv");
  CopyText(space.reference, sizeof space.reference, "/volume1");
  space.referenceType = SPACE_REF_VOLUME;
  space.deviceType = SPACE_DEV_VXR;
  return space;
}

inline bool IsMapped(const char *name) { return TLIBCFileExist((std::string("/dev/mapper/") + name).c_str()); }
