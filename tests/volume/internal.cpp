/*
 * Mounts, unmounts and crashes volumes on a running kernel, and checks that an unmount either
 * completes or leaves the volume as useful as it was. The helpers create different users of a
 * volume: served files, an encrypted folder, a half-made disk and a process with a bound socket.
 * The first test takes one volume through refusal, success, repair and crash, and its steps build
 * on the state left by earlier ones, so they can't be reordered freely. The second slows a btrfs
 * volume's reads, so that a scrub or replacement is still running when it is interrupted.
 */
#include <linux/keyctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>
#include <tebosdk/lvm.h>
#include <tebosdk/quota.h>
#include <tebosdk/volume.h>

#include "tests/machine/disks.h"
#include "tests/volume/writer.h"

namespace {

constexpr char kEvents[] = "/tmp/events";

// A plug-in that notes what it is told.
void PutPlugin(const char *event) {
  // The question for the version is answered before anything is noted, so the log holds events
  // alone. The event names both the folder of the script and the first word of its lines.
  Put(Format("/usr/libexec/volume/%s/note.sh", event),
      Format("#!/bin/sh\n[ $1 != --sdk-mod-ver ] || { echo 1.0; exit; }\n"
             "echo \"%s $1 $DEVICE $MOUNTPOINT $TYPE $LOCATION $RESULT\" >> %s\n",
             event, kEvents));
}

constexpr char kHalfMade[] = "/sys/kernel/config/target/core/fileio_0/half";
constexpr char kMappings[] = "/usr/tebo/etc/iscsi_mapping.conf";

// Serves a file of each volume as a disk, the first one to an initiator of its own.
void ServeDisks() {
  Put("/usr/tebo/etc/iscsi_lun.conf",
      "[iSCSI_LUN_1]\n\tlid=1\n\tname=data\n\trootpath=/volume1\n"
      "[iSCSI_LUN_2]\n\tlid=2\n\tname=other\n\trootpath=/volume12\n");
  // The names are chosen to catch a comparison of beginnings: L12 begins like L1, as /volume12
  // begins like /volume1, yet only L1 may go when /volume1 crashes.
  Put(kMappings, "[iSCSI_MAP_T1_L1]\n\ttid=1\n[iSCSI_MAP_T1_L2]\n\ttid=1\n[iSCSI_MAP_T2_L12]\n\ttid=2\n");
  // Each object gets its file and 8388608 bytes, which is 8 MiB, before it is enabled and linked
  // to a LUN. The initiator's link comes last, because it points to the finished lun_1.
  Shell(
      "modprobe target_core_mod; mountpoint -q /sys/kernel/config || mount -t configfs none /sys/kernel/config; "
      "cd /sys/kernel/config/target && set -e; group=$PWD/iscsi/iqn.2000-01.com.example:t/tpgt_0; "
      "mkdir -p $group/lun/lun_1 $group/lun/lun_2 $group/acls/iqn.2000-01.com.example:pc/lun_0; number=1; "
      "for each in /volume1/data /volume12/other; do object=$PWD/core/fileio_0/${each##*/}; mkdir -p $object; "
      "echo fd_dev_name=$each,fd_dev_size=8388608 > $object/control; echo 1 > $object/enable; "
      "ln -s $object $group/lun/lun_$number/it; number=2; done; "
      "ln -s $group/lun/lun_1 $group/acls/iqn.2000-01.com.example:pc/lun_0/it");
}

// Removes children before their parents, as configfs demands. The first LUN and its object must be
// gone already, or the folders above them couldn't be removed.
void StopServing() {
  Shell(
      "cd /sys/kernel/config/target && rm iscsi/*/tpgt_0/lun/lun_2/it && rmdir iscsi/*/tpgt_0/lun/lun_2 "
      "iscsi/*/tpgt_0/acls/* iscsi/*/tpgt_0 iscsi/iqn* core/fileio_0/other core/fileio_0 iscsi");
}

// An encrypted folder, with a key as the kernel wants to find it.
void MountEncrypted(const std::string &path) {
  // The kernel reads these bytes as its own structure, so the order and sizes of the members must
  // stay. The member called rest covers 512 + 64 + 32 = 608 bytes, or 152 words of four. The
  // signature is 16 characters and a final zero; it names the key here and in the mount's options,
  // which is how the two find each other.
  struct {
    uint16_t version = 4, type = 0;
    uint32_t flags = 0, session[3] = {}, rest[(512 + 64 + 32) / 4] = {};
    uint32_t passwordSize = 0, hash = 0, rounds = 0, keySize = 64, isSet = 2;
    uint8_t key[64] = {1};
    char signature[17] = "0123456789abcdef", salt[11] = "";
  } token;
  CHECK(syscall(SYS_add_key, "user", token.signature, &token, sizeof token, KEY_SPEC_USER_KEYRING) > 0);
  Shell(
      Format("modprobe ecryptfs; mkdir %s; mount -i -t ecryptfs -o ecryptfs_sig=%s,ecryptfs_cipher=aes,"
             "ecryptfs_key_bytes=16 %s %s",
             path.c_str(), token.signature, path.c_str(), path.c_str()));
}

// A disk that a killed process has left half-made: the kernel has its name alone.
void PutHalfMadeDisk(const char *path) {
  // Unlike in ServeDisks, nothing is written to enable, so the object knows its file but doesn't
  // serve it.
  Shell(
      Format("modprobe target_core_mod; mountpoint -q /sys/kernel/config || mount -t configfs none /sys/kernel/config; "
             "mkdir -p %s && truncate -s 8M %s && echo fd_dev_name=%s,fd_dev_size=8388608 > %s/control",
             kHalfMade, path, path, kHalfMade));
}

// A program that has nothing but its socket there.
pid_t StartListener(const char *path) {
  // The child never closes the socket or returns, so it lives until a signal ends it, and the
  // caller has to reap it.
  const pid_t listener = fork();
  if (listener == 0) {
    const Fd own(socket(AF_UNIX, SOCK_STREAM, 0));
    sockaddr_un name = {.sun_family = AF_UNIX};
    CopyText(name.sun_path, sizeof name.sun_path, path);
    CHECK(bind(own.Get(), reinterpret_cast<sockaddr *>(&name), sizeof name) == 0);
    for (;;) pause();
  }
  while (access(path, F_OK) != 0) usleep(10'000);
  return listener;
}

}  // namespace

KERNEL_TEST("a volume is unmounted or stays whole, comes back, and can't be written once its space has crashed") {
  PrepareDisks();
  MakePartitions("sda sdb", 300);
  Shell("mkfs.ext4 -q -F /dev/sda1 && mkfs.btrfs -q -f /dev/sdb1 && modprobe loop");
  Shell("echo 'supportquota=\"yes\"' >> /etc.defaults/teboinfo.conf");
  Put("/run/tebostorage/volumetab", "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  PutPlugin("mount");
  PutPlugin("unmount");

  EQUAL(VolumeMount("/dev/sda1", "/volume1"), 0);
  EQUAL(TEBOVolumeIsWritable("/volume1"), 1);
  EQUAL(VolumeMount("/dev/sdb1", "/volume1"), -1);  // it would hide the first
  char options[256];
  EQUAL(TEBOFSMountOptsDetect("/dev/sda1", options, sizeof options, nullptr), 0);
  EQUAL(Shell("grep ' /volume1 ' /etc/fstab"), Format("/dev/sda1 /volume1 ext4 %s 0 0\n", options));
  FillFolder("/volume1");

  // A loop device can't be asked to end: the volume stays, and its quotas hold.
  Shell("truncate -s 8M /volume1/image && losetup /dev/loop0 /volume1/image");
  EQUAL(VolumeUnmount("/volume1"), -1);
  EQUAL(TLIBCErrGet(), kErrUnmount);
  EQUAL(TEBOVolumeIsWritable("/volume1"), 1);
  Shell("quotaon -pu /volume1 | grep -q 'is on'");
  Shell("losetup -d /dev/loop0; grep -q /volume1 /etc/fstab");

  const pid_t writer = StartWriter("/volume1/growing"), listener = StartListener("/volume1/socket");
  PutHalfMadeDisk("/volume1/half");
  EQUAL(VolumeUnmount("/volume1"), 0);
  for (const pid_t user : {writer, listener}) EQUAL(waitpid(user, nullptr, 0), user);
  // The result isn't checked, so it doesn't matter whether the unmount has removed the folder
  // already.
  rmdir(kHalfMade);
  Shell("! grep -q /volume1 /etc/fstab && ! grep -q /volume1 /proc/mounts && e2fsck -fn /dev/sda1");
  // The third line has no post after it: it fits the refused mount of /dev/sdb1, and names the
  // device that already holds /volume1. The refused unmount has both lines, the second with a
  // result other than 0.
  EQUAL(Text(kEvents),
        "mount --pre /dev/sda1 /volume1 UNKONWN INTERNAL 0\nmount --post /dev/sda1 /volume1 UNKONWN INTERNAL 0\n"
        "mount --pre /dev/sda1 /volume1 ext4 INTERNAL 0\n"
        "unmount --pre /dev/sda1 /volume1 ext4 INTERNAL 0\nunmount --post /dev/sda1 /volume1 ext4 INTERNAL 32\n"
        "unmount --pre /dev/sda1 /volume1 ext4 INTERNAL 0\nunmount --post /dev/sda1 /volume1 ext4 INTERNAL 0\n");

  // What a killed process has only mounted gets the rest, and a power cut may have left a quota file without its data.
  Shell("mount /dev/sda1 /volume1 && chattr -i /volume1/aquota.user && : > /volume1/aquota.user && umount /volume1");
  Shell("mount -o usrjquota=aquota.user,grpjquota=aquota.group,jqfmt=vfsv0 /dev/sda1 /volume1");
  // The same device at its own place is accepted, unlike another device there before, and what is
  // missing is made up for: quotas and the line in fstab.
  EQUAL(VolumeMount("/dev/sda1", "/volume1"), 0);
  Shell("quotaon -pu /volume1 | grep -q 'is on' && grep -q /volume1 /etc/fstab");
  EQUAL(VolumeMount("/dev/sdb1", "/volume12"), 0);
  CheckFolder("/volume1");
  const pid_t last = StartWriter("/volume1/last");
  ServeDisks();
  EQUAL(VolumeUnmount("/volume1"), -1);  // the kernel doesn't let go of a disk: nobody ends for nothing
  EQUAL(TEBOQuotaOff("/volume1"), 0);
  // With WNOHANG, 0 means that the child is still running.
  EQUAL(waitpid(last, nullptr, WNOHANG), 0);
  MountEncrypted("/volume1/secret");
  Shell("echo > /volume1/secret/new");
  SPACE_INFO space = {};
  CopyText(space.reference, sizeof space.reference, "/volume1");
  space.referenceType = SPACE_REF_VOLUME;
  // Its open file is /srv/box/log in a mount namespace of its own, so a search for paths under
  // /volume1 in its view wouldn't find it.
  const pid_t container = fork();  // which sees the volume at another place
  if (container == 0)
    execlp("unshare", "unshare", "-m", "sh", "-c",
           "mkdir /srv/box; mount --bind /volume1 /srv/box; exec sleep 999 > /srv/box/log", nullptr);
  while (access("/volume1/log", F_OK) != 0) usleep(10'000);
  EQUAL(TEBOVolCrashedHandler(&space, 0), 0);
  for (const pid_t user : {last, container}) EQUAL(waitpid(user, nullptr, 0), user);
  EQUAL(Shell("cd /sys/kernel/config/target && ls core/fileio_0 iscsi/*/tpgt_0/lun | grep -v hba_ | xargs"),
        "core/fileio_0: other iscsi/iqn.2000-01.com.example:t/tpgt_0/lun: lun_2\n");
  EQUAL(Shell(Format("grep '^.iSCSI' %s | xargs", kMappings)), "[iSCSI_MAP_T1_L2] [iSCSI_MAP_T2_L12]\n");
  StopServing();
  for (const char *path : {"/volume1/new", "/volume1/secret/new"})
    CHECK(!Open(path, O_WRONLY | O_CREAT) && errno == EROFS);
  // Where only the volume below is read-only, those who have files open hear of it too late.
  Shell("grep ' /volume1/secret ecryptfs ro,' /proc/mounts && umount /volume1/secret");
  EQUAL(TEBOVolumeIsWritable("/volume1"), 0);
  CheckFolder("/volume1");
  CHECK(Open("/volume12/new", O_WRONLY | O_CREAT));
  space.referenceType = 3;
  EQUAL(TEBOVolCrashedHandler(&space, 0), VOLUME_CRASH_UNKNOWN_TYPE);
  EQUAL(VolumeUnmount("/volume1"), 0);
  EQUAL(VolumeUnmount("/volume12"), 0);
}

// The tools for that can be ended; the kernel goes on.
KERNEL_TEST("a btrfs volume is unmounted while it is scrubbed or gets another disk, and both can go on later") {
  PrepareDisks();
  MakePartitions("sda sdb", 400);
  // Only reads are delayed; the second delay in the table, for writes, stays 0. A reloaded table
  // takes effect only with the resume that follows.
  const auto setDelay = [](const char *action, int milliseconds) {
    Shell(
        Format("table=\"0 $(blockdev --getsz /dev/sda1) delay /dev/sda1 0 %d /dev/sda1 0 0\"; "
               "dmsetup --noudevsync %s vg-slow --table \"$table\" && dmsetup --noudevsync resume vg-slow",
               milliseconds, action));
  };
  setDelay("create", 0);
  Shell("udevadm settle; mkfs.btrfs -f /dev/mapper/vg-slow > /dev/null 2>&1");
  EQUAL(VolumeMount("/dev/mapper/vg-slow", "/volume1"), 0);
  Shell("head -c 100M /dev/urandom > /volume1/file; sync");
  const auto unmount = [] { return VolumeUnmount("/volume1"); };
  const auto crash = [] {  // which makes it read-only
    SPACE_INFO space = {"/dev/mapper/vg-slow", "/volume1"};
    space.referenceType = SPACE_REF_VOLUME;
    return TEBOVolCrashedHandler(&space, 1) ? -1 : VolumeUnmount("/volume1");
  };
  const auto powerOff = [] { return LVMPoweroff() == 0 && TEBOIBlPathMounted("/volume1") == 0 ? 0 : -1; };
  // The replacement has to come last: once it has finished, the data is on /dev/sdb1 and the
  // slowed device is no longer part of the volume. Its status command keeps printing until the
  // work is done, so grep waits for the end.
  const struct {
    const char *begin;
    int (*stop)();
    const char *goOn;
  } kWorks[] = {{"scrub start /volume1", crash, "btrfs scrub resume -B /volume1 > /dev/null"},
                {"scrub start /volume1", powerOff, "btrfs scrub resume -B /volume1 > /dev/null"},
                {"scrub start /volume1", unmount, "btrfs scrub resume -B /volume1 > /dev/null"},
                {"replace start -f 1 /dev/sdb1 /volume1", unmount, "btrfs replace status /volume1 | grep -q finished"}};
  for (const auto &work : kWorks) {
    setDelay("reload", 1000);
    Shell(Format("btrfs %s > /dev/null 2>&1 < /dev/null; sleep 3", work.begin));
    const int result = work.stop();
    // The delay goes before the result is checked, so that the next mount and the resumed work run
    // at full speed.
    setDelay("reload", 0);
    EQUAL(result, 0);
    EQUAL(VolumeMount("/dev/mapper/vg-slow", "/volume1"), 0);
    Shell(work.goOn);
  }
  EQUAL(VolumeUnmount("/volume1"), 0);
  // The kernel has to forget the device before it is removed, or btrfs would keep a name that
  // leads nowhere.
  Shell("btrfs device scan --forget; dmsetup remove vg-slow");
}
