// Two volumes to put LUNs on.
#pragma once

#include "tests/iscsi/records.h"

// Tells the library which volumes are mounted.
inline void ListVolumes() {
  // Shows the mounts of this moment, so call it again when they change; the dot in the pattern
  // stands for the slash.
  Put("/run/tebostorage/volumetab",
      Shell("awk '$2 ~ /^.volume/ { print $1, $2, \"normal not-building loc-internal cnr-internal\" }' /proc/mounts"));
}

inline void MountVolumes(const char *size) {
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  Put(kLunFile, "");
  for (const char *volume : {"/volume1", "/volume2"})
    Shell(Format("mkdir -p %s; truncate -s %s /tmp%s; mkfs.ext4 -q /tmp%s; mount -o loop /tmp%s %s", volume, size,
                 volume, volume, volume, volume));
  // Comes last, as it lists what is mounted by now.
  ListVolumes();
}

// Hidden files and links count too; finding none gives a bare line end.
inline std::string AllFiles() { return Shell("cd /; find volume?/@iSCSITrg ! -type d | sort | xargs"); }
