/*
 * Runs btrfs volumes on a device-mapper layer over a partition, so that a test can change what
 * lies beneath a mounted volume. The first test takes one volume through creation, subvolumes, a
 * failing disk, damage and repair. The second sets up a copy with the same identifier, which
 * misleads the kernel, and expects mounting and resizing to find the right device. The partitions
 * must exist before the layer is created, and the layer can go only after the last unmount.
 */
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "tests/machine/disks.h"

namespace {

constexpr char kDevice[] = "/dev/mapper/layer", kVolume[] = "/volume3";

// The table spans 614400 sectors of 512 bytes, which are the 300 MiB of the partition. A reloaded
// table takes effect only with the resume, and settling waits for udev to finish with the device.
void SetLayer(const char *action, const char *target) {
  Shell(Format("dmsetup %s layer --table '0 614400 %s' && dmsetup resume layer && udevadm settle", action, target));
}

int AccessTold() {
  FS_INFO *info;
  EQUAL(FSInfoGet(kVolume, &info), 1);
  const int access = info->access;
  FSInfoFree(info);
  return access;
}

}  // namespace

KERNEL_TEST(
    "a btrfs volume has the quotas that its tool knows, stops taking writes when its disk fails, and outlives the "
    "damage") {
  PrepareDisks();
  MakePartitions("sda", 300);
  SetLayer("create", "linear /dev/sda1 0");
  SPACE_INFO space = {"/dev/sda1", "/volume3"};
  CopyText(space.topPath, sizeof space.topPath, kDevice);
  space.deviceType = SPACE_DEV_DISK;
  EQUAL(TEBOVolumeCreate(&space, FS_BTRFS), 0);
  EQUAL(AccessTold(), FS_READ_WRITE);
  // The tool has no usrquota command, and it shows qgroups only where quotas are on.
  Shell("! btrfs usrquota 2> /dev/null && btrfs qgroup show /volume3 > /dev/null");
  FillFolder(kVolume);
  EQUAL(TEBOBtrfsCreateSubVol("/volume3/share"), 0);
  // Two answers in one number: 1 for the share and 0 for the plain folder make 10.
  EQUAL(TEBOBtrfsIsSubVol("/volume3/share") * 10 + TEBOBtrfsIsSubVol("/volume3/@tmp"), 10);
  Shell("echo first > /volume3/share/file");
  EQUAL(TEBOBtrfsSnapshotTake("/volume3/share", "/volume3/before"), 0);
  Shell("echo second > /volume3/share/file");
  EQUAL(Text("/volume3/before/file"), "first\n");
  EQUAL(TEBOBtrfsDeleteSubVol("/volume3/before"), 0);
  EQUAL(TEBOBtrfsDeleteSubVol("/volume3"), -1);

  // What was written so far must reach the disk before the layer turns into errors, since the file
  // is read again after the repair.
  Shell("sync");
  SetLayer("reload", "error");
  Shell("touch /volume3/new; sync; true");
  EQUAL(AccessTold(), FS_READ_ONLY);
  // A btrfs that went read-only after an error stays so until it is mounted anew.
  EQUAL(VolumeUnmount(kVolume), 0);
  SetLayer("reload", "linear /dev/sda1 0");

  // One copy of the root of all trees is gone.
  Shell(
      "at=$(btrfs inspect-internal dump-super /dev/sda1 | awk '$1 == \"root\" { print $2 }'); "
      "place=$(btrfs-map-logical -l $at /dev/sda1 | awk '/^mirror 1/ { print $6 }'); [ \"$place\" ]; "
      "dd if=/dev/zero of=/dev/sda1 bs=4096 seek=$((place / 4096)) count=4 conv=notrunc,fsync 2> /dev/null; "
      "! btrfs check /dev/sda1 > /tmp/said 2>&1 || grep -i 'checksum' /tmp/said");
  // Only mirror 1 was zeroed, so the check can still succeed with the other copy, although the
  // bare tool has just complained about a checksum.
  EQUAL(TEBOFSCheck(kDevice), 0);
  EQUAL(VolumeMount(kDevice, kVolume), 0);
  CheckFolder(kVolume);
  EQUAL(Text("/volume3/share/file"), "second\n");
  EQUAL(AccessTold(), FS_READ_WRITE);
  EQUAL(VolumeUnmount(kVolume), 0);
  Shell("ln -sf /bin/false /sbin/mkfs.btrfs");
  EQUAL(TEBOVolumeCreate(&space, FS_BTRFS), -1);
  EQUAL(TEBOIBlPathMounted(kVolume), 0);  // what was there before is no new volume
  Shell("dmsetup remove layer");
}

// The kernel knows one of them, the one that was written to last.
KERNEL_TEST("a btrfs volume is mounted and grows beside a LUN whose client has a younger copy of it") {
  PrepareDisks();
  MakePartitions("sda sdc", 300);
  SetLayer("create", "linear /dev/sda1 0");
  // Makes the kernel forget its btrfs devices and then learn of the copy, but not of the layer.
  // The plain mount has to fail, which proves that the mix-up is in place.
  const auto showCopy = [] {
    Shell(
        "btrfs device scan --forget && btrfs device scan /dev/sdc1 /dev/sdd /dev/sde > /dev/null && "
        "! mount -t btrfs /dev/mapper/layer /mnt/other 2> /dev/null");
  };
  // dd copies the identifier along with everything else. The thirty syncs then commit changes to
  // the copy alone, which makes it the younger one.
  Shell(
      "modprobe btrfs; mkdir -p /mnt/other; exec 2> /dev/null; mkfs.btrfs -q -f /dev/mapper/layer && "
      "mkfs.btrfs -q -f -m raid1 /dev/sdd /dev/sde && dd if=/dev/sda1 of=/dev/sdc1 bs=1M conv=fsync && "
      "btrfs device scan --forget && mount -t btrfs /dev/sdc1 /mnt/other && "
      "for i in $(seq 30); do echo > /mnt/other/copy; sync; done; umount /mnt/other");
  showCopy();
  EQUAL(VolumeMount(kDevice, kVolume), 0);
  // The copy would show its file named copy here.
  EQUAL(Shell("findmnt -no SOURCE /volume3; ls /volume3"), "/dev/mapper/layer\n@tmp\n");
  Shell("mount -t btrfs /dev/sdd /mnt/other && umount /mnt/other");  // it is on two disks
  EQUAL(VolumeUnmount(kVolume), 0);
  Shell("btrfs device scan --forget");  // as another one's mounting does
  // The kernel has just forgotten both disks of the raid1, so mounting one requires finding the
  // other first.
  EQUAL(VolumeMount("/dev/sdd", kVolume), 0);
  EQUAL(VolumeUnmount(kVolume), 0);
  showCopy();
  // The volume is not mounted now, so resizing meets the same mix-up by itself.
  EQUAL(TEBOBtrfsResize(kDevice), 0);
  Shell("btrfs device scan --forget; dmsetup remove layer");
}
