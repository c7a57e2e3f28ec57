// Records to put into the iSCSI settings, and a look at what is there.
#pragma once

#include <tebosdk/iscsi.h>

#include "tests/test.h"

inline constexpr char kTargetFile[] = "/usr/tebo/etc/iscsi_target.conf", kLunFile[] = "/usr/tebo/etc/iscsi_lun.conf",
                      kMappingFile[] = "/usr/tebo/etc/iscsi_mapping.conf", kAclFile[] = "/usr/tebo/etc/iscsi_acl.conf";

// An initiator's look for its disks, to begin a command with. The kernel knows of a disk some time before it can be read.
inline constexpr char kLookForDisks[] =
    "iscsiadm -m session -R > /dev/null 2>&1; for d in /sys/class/iscsi_session/session*/device/target*/*:*; do "
    "for i in $(seq 600); do [ \"$(cat $d/type 2> /dev/null)\" = 0 ] && [ ! -e $d/block ] || break; sleep 0.1; done; "
    "done; "
    "udevadm settle; ";

// LUNs are only where a volume is mounted.
inline void MountMemory(const std::string &volume) {
  Shell("mkdir -p " + volume + " && mount -t tmpfs none " + volume);
}

inline ISCSI_TARGET_STRUCT ATarget(const std::string &name, int tid = 0) {
  ISCSI_TARGET_STRUCT target{};
  target.tid = tid;
  CopyText(target.name, sizeof target.name, name);
  CopyText(target.iqn, sizeof target.iqn, "iqn.2000-01.net.example:" + name);
  target.recv_seg_bytes = target.send_seg_bytes = 262144;
  target.max_sessions = 4;
  return target;
}

inline ISCSI_LUN_STRUCT ALun(const std::string &name, int lid = 0, const std::string &rootpath = "/volume1") {
  ISCSI_LUN_STRUCT lun{};
  lun.lid = lid;
  CopyText(lun.name, sizeof lun.name, name);
  CopyText(lun.rootpath, sizeof lun.rootpath, rootpath);
  lun.type = rootpath.starts_with("/dev") ? ISCSI_LUN_BLOCK : ISCSI_LUN_FILE;
  lun.bytes = 1 << 20;
  lun.blocksize = 512;
  return lun;
}
