/*
 * Takes file systems through their life on loop devices: made, filled, grown, checked, repaired,
 * marked for a check and deleted. A Device supplies the path that the library works on and can
 * grow like a volume that gets more disks. Where a tool has to fail, wait or show how it was
 * called, a test puts a script in its place. Some of these calls run in a forked child, so that
 * the parent can watch them half done or kill them.
 */
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/fs.h>

#include "tests/test.h"

namespace {

// A device over a file that can grow.
struct Device {
  explicit Device(const char *size) {
    // The object's address keeps the files of several devices apart. truncate doesn't empty a file
    // that is already there, so a later device at the same address starts with the old content.
    Shell(Format("modprobe -q loop; truncate -s %s /tmp/disk%p", size, static_cast<void *>(this)));
    CopyText(path, sizeof path, Trim(Shell(Format("losetup -f --show /tmp/disk%p", static_cast<void *>(this)))));
  }
  ~Device() { Shell(Format("losetup -d %s", path)); }
  // The destructor detaches the loop device, so a copy would detach it a second time.
  Device(const Device &) = delete;
  Device &operator=(const Device &) = delete;
  void Grow(const char *size) {
    // The kernel keeps the old size of a loop device until losetup -c has it read the file's size
    // again.
    Shell(Format("truncate -s %s /tmp/disk%p && losetup -c %s", size, static_cast<void *>(this), path));
  }
  char path[32];
};

}  // namespace

KERNEL_TEST("a file system is made with its progress shown, grows in use and out of use, and keeps its files") {
  Put("/etc.defaults/VERSION", "buildnumber=\"42218\"\n");
  for (const int type : {FS_EXT3, FS_EXT4, FS_BTRFS}) {
    Device disk("200M");
    uint64_t done = 0, total = 0, blocks;
    // The name of a progress file comes from the device, and a loop device may get the same name
    // in the next round, so an old file would answer for the new one.
    Shell("rm -f /tmp/mkfs.progress.*");
    EQUAL(FSMkfsStatusGet(disk.path, &done, &total), -1);
    EQUAL(TLIBCErrGet(), kErrVanished);
    EQUAL(FSCreate(disk.path, type), 0);
    EQUAL(TEBOFSTypeGetFromDisk(disk.path), type);
    EQUAL(FSMkfsStatusGet(disk.path, &done, &total), 0);
    // Total has to exceed 1, because 0 of 1 is what a cleared progress shows below.
    CHECK(total > 1 && done == total);
    EQUAL(FSMkfsStatusClear(disk.path), 0);
    EQUAL(FSMkfsStatusGet(disk.path, &done, &total), 0);
    CHECK(done == 0 && total == 1);

    Shell(Format("mkdir -p /volume1 && mount %s /volume1 && seq 100000 > /volume1/file", disk.path));
    // The file system already fills its device.
    EQUAL(TEBOVolExpansible(disk.path), -1);
    disk.Grow("400M");
    if (type == FS_EXT4) {
      // A resize2fs that fails must show in the result. The real one is put back for the growth
      // that follows.
      Shell("mv /sbin/resize2fs /tmp && ln -s /bin/false /sbin/resize2fs");
      EQUAL(TEBOFSExpand(disk.path), -1);
      Shell("mv /tmp/resize2fs /sbin");
    }
    EQUAL(TEBOVolExpansible(disk.path), 0);
    EQUAL(FSOnlineResizable(disk.path), 0);
    EQUAL(TEBOFSExpand(disk.path), 0);
    // No file system of 200M can have 300 MiB free, so it did grow while mounted.
    CHECK(TLIBGetFsFreeSize("/volume1") > 300ULL << 20);
    EQUAL(TEBOVolExpansible(disk.path), -1);
    // Nothing is left to gain, which TEBOVolExpansible reports as -1 but expanding counts as
    // success.
    EQUAL(TEBOFSExpand(disk.path), 0);
    Shell("umount /volume1");
    disk.Grow("500M");
    EQUAL(TEBOFSExpand(disk.path), 0);
    EQUAL(FSCheck64bitFeature(disk.path), type == FS_EXT4 ? 0 : -1);
    EQUAL(TEBOFSReserveSpaceForOnlineResizeGet(disk.path, &blocks), type == FS_BTRFS ? -1 : 0);
    // vfat is refused before anything is written: the file compared next is still whole.
    EQUAL(FSCreate(disk.path, FS_VFAT), -1);
    Shell(Format("mount %s /volume1 && seq 100000 | cmp - /volume1/file", disk.path));
    CHECK(TLIBGetFsFreeSize("/volume1") > 400ULL << 20);
    EQUAL(FSCreate(disk.path, type), -1);  // in use
    EQUAL(TEBOFSDelete(disk.path), -1);
    // No temporary folder from growing the unmounted device may be left in /run.
    Shell("seq 100000 | cmp - /volume1/file && umount /volume1 && ! ls -d /run/tebo?????? 2> /dev/null");
    // The label joins the day in UTC and the build number from the VERSION file written at the
    // start. The percent signs are doubled for Format.
    if (type == FS_BTRFS)
      Shell(Format("btrfs filesystem label %s | grep -x \"$(date -u +%%Y.%%m.%%d)-42218\"", disk.path));
    EQUAL(TEBOFSDelete(disk.path), 0);
    EQUAL(TEBOFSTypeGetFromDisk(disk.path), -1);
  }
}

TEST("a file system larger than its device is not cut off") {
  Device disk("200M");
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  // A second loop device shows only the first half of the disk. Fitting the file system to it
  // would mean shrinking it from 200M to 100M.
  const std::string half(Trim(Shell(Format("losetup -f --show --sizelimit 100M %s", disk.path))));
  EQUAL(TEBOFSExpand(half.c_str()), -1);
  Shell("losetup -d " + half);
  EQUAL(TEBOFSCheck(disk.path), 0);
}

TEST("a device that grew out of use is free again after whoever grew it was killed") {
  Device disk("20M");
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  disk.Grow("40M");
  // The script reports that it runs by making a file and ends when that file is gone, so the test
  // decides how long the growing takes.
  Put("/sbin/resize2fs", "#!/bin/sh\ntouch /tmp/growing\nwhile [ -e /tmp/growing ]; do sleep 0.1; done\n");
  const pid_t worker = fork();
  if (worker == 0) _exit(TEBOFSExpand(disk.path));
  Shell("until [ -e /tmp/growing ]; do sleep 0.1; done");
  // grep exits with 1 when it counts 0 lines, hence the true.
  EQUAL(Shell(Format("grep -c %s /proc/mounts || true", disk.path)), "0\n");  // nobody else can get there
  // This kills only the caller. The script lives on until its file is removed.
  kill(worker, SIGKILL);
  Shell("rm /tmp/growing");
  int result = -1;
  // The device may stay busy for a moment after the script was told to end, so the check is tried
  // for about 30 seconds.
  for (int i = 0; i < 300 && (result = TEBOFSCheck(disk.path)) < 0; i++) usleep(100'000);
  EQUAL(result, 0);
}

TEST("external disks are made with what their tools take") {
  Device disk("200M");
  // Each type is made over the one before, whose signature must neither stop the tool nor be found
  // afterwards.
  for (const int type : {FS_VFAT, FS_EXT3, FS_EXT4, FS_BTRFS}) {
    EQUAL(TEBOFSMKExternalFS(disk.path, type), 0);
    EQUAL(TEBOFSTypeGetFromDisk(disk.path), type);
  }
  EQUAL(TEBOFSMKExternalFS(disk.path, FS_NTFS), -1);
  EQUAL(TEBOFSMKExternalFS("/dev/missing", FS_VFAT), -1);
}

TEST("damage is found and repaired, and nobody touches what is in use") {
  Device disk("200M");
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  Shell(Format("mkdir -p /volume1 && mount %s /volume1 && mkdir /volume1/a && seq 9 > /volume1/a/b", disk.path));
  EQUAL(TEBOFSCheck(disk.path), -1);
  Shell("umount /volume1");
  EQUAL(TEBOFSCheck(disk.path), 0);
  // Clears the inode of /a, so that its entry leads nowhere and the file b has lost its folder.
  Shell(Format("debugfs -w -R 'clri /a' %s 2> /dev/null", disk.path));
  // 1 means that damage was found and repaired, so the second check gives 0.
  EQUAL(TEBOFSCheck(disk.path), 1);
  EQUAL(TEBOFSCheck(disk.path), 0);
  EQUAL(TEBOFSMKExternalFS(disk.path, FS_VFAT), 0);
  EQUAL(TEBOFSCheck(disk.path), -1);
  EQUAL(TLIBCErrGet(), kErrFsNotSupported);

  Shell(Format("wipefs -qa %s", disk.path));
  EQUAL(FSCreate(disk.path, FS_BTRFS), 0);
  EQUAL(TEBOFSCheck(disk.path), 0);
  // Both copies of the root of all trees are gone.
  Shell(
      Format("at=$(btrfs inspect-internal dump-super %s | awk '$1 == \"root\" { print $2 }'); "
             "for place in $(btrfs-map-logical -l $at %s | awk '/^mirror/ { print $6 }'); do "
             "dd if=/dev/zero of=%s bs=4096 seek=$((place / 4096)) count=4 conv=notrunc,fsync 2> /dev/null; done",
             disk.path, disk.path, disk.path));
  // With no copy left to read the trees from, there is nothing to repair with.
  EQUAL(TEBOFSCheck(disk.path), -1);
}

TEST("a mark has a volume checked at the next start, but not what was made on its device since") {
  Device disk("20M");
  char buffer[64], *mark = buffer;
  EQUAL(TEBOFsGetRemapFilePath("/dev/vg1/volume_1", buffer, sizeof buffer), 0);
  // The part /dev/ goes and the slash within the name becomes a dot.
  EQUAL(buffer, "/.remap.vg1.volume_1");
  EQUAL(FSSetAutoFsck("/dev/missing", &mark, sizeof buffer), -1);
  CHECK(access("/.remap.missing", F_OK) != 0);
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  EQUAL(TEBOFsIsVolumeNeedFsck(disk.path), 0);
  EQUAL(FSSetAutoFsck(disk.path, &mark, sizeof buffer), 0);
  // Adding 5 skips /dev/ in the path.
  EQUAL(buffer, std::string("/.remap.") + (disk.path + 5));
  char uuid[40];
  EQUAL(TEBOFSGetExt4Uuid(disk.path, uuid, sizeof uuid), 0);
  EQUAL(std::string(uuid) + "\n", Shell(Format("blkid -p -s UUID -o value %s", disk.path)));
  EQUAL(TEBOFsIsVolumeNeedFsck(disk.path), 1);
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  // The mark still lies there, as the check of its file below shows, but it was set for the file
  // system that has just been replaced.
  EQUAL(TEBOFsIsVolumeNeedFsck(disk.path), 0);

  // As long as this file exists, marks that no longer apply are left in place.
  Put("/.trigger_force_dialog", "");
  EQUAL(FSClearNoUsedAutoCheck(), 0);
  CHECK(access(buffer, F_OK) == 0);
  Shell("rm /.trigger_force_dialog");
  EQUAL(FSClearNoUsedAutoCheck(), 0);
  // The mark has been renamed to its old name plus 14 digits that begin with 20.
  Shell(Format("ls -A / | grep -Ex '.oldremap.%s.20[0-9]{12}' && ! ls %s 2> /dev/null", disk.path + 5, buffer));
  // No mark is left to put aside, and that is reported as something other than 0.
  CHECK(FSClearNoUsedAutoCheck() != 0);
}

TEST("what stands in /tmp under the name of a progress file leads root nowhere") {
  Shell("useradd -M guest7 2> /dev/null; echo precious > /etc/precious");
  Device disk("20M");
  const std::string progress = std::string("/tmp/mkfs.progress.") + (disk.path + 5);
  // Both clearing the progress and making the file system write under this name, and neither may
  // follow the link.
  Shell("ln -s /etc/precious " + progress);
  EQUAL(FSMkfsStatusClear(disk.path), 0);
  EQUAL(FSCreate(disk.path, FS_EXT4), 0);
  EQUAL(Text("/etc/precious"), "precious\n");
  // The file now belongs to another user, so its 7 of 20 must not be reported as progress.
  Shell("rm " + progress + "; chmod 1777 /tmp; su guest7 -s /bin/sh -c 'echo 7/20 > " + progress + "'");
  uint64_t done, total;
  EQUAL(FSMkfsStatusGet(disk.path, &done, &total), -1);
  Put(progress, "abc\n");
}

TEST("how far a file system is, is told, whatever language its maker's caller speaks") {
  // mkfs.ext4 may be a link to a program with other names. Without the unlink, the script would be
  // written over that program.
  unlink("/sbin/mkfs.ext4");
  // The English title comes only if LC_ALL begins with C. No line end follows 1/2, so the progress
  // must be taken from an unfinished line. The script then waits for /tmp/go, which gives the
  // parent time to read it.
  Put("/sbin/mkfs.ext4",
      "#!/bin/sh\ncase $LC_ALL$LANGUAGE in C*) title='Writing inode tables';; *) title='Inode-Tabellen werden "
      "geschrieben';; esac\nprintf '%s: 1/2' \"$title\"; until [ -e /tmp/go ]; do sleep 0.05; done\n");
  setenv("LC_ALL", "de_DE.UTF-8", 1);
  const pid_t maker = fork();
  if (maker == 0) _exit(FSCreate("/dev/sdy", FS_EXT4) != 0);
  uint64_t done = 0, total = 0;
  while (FSMkfsStatusGet("/dev/sdy", &done, &total) < 0 || done == 0) usleep(10'000);
  // One of two inode tables written is reported as 1500.
  EQUAL(done, 1500);
  Put("/tmp/go", "");
  int status;
  waitpid(maker, &status, 0);
  EQUAL(status, 0);
}

TEST("a file system's maker who ignores the event daemon's signal has tools that do so, too") {
  unlink("/sbin/mkfs.ext4");
  // The script sends itself the signal, which by default ends it before it can succeed.
  Put("/sbin/mkfs.ext4", "#!/bin/sh\nkill -USR1 $$\n");
  EQUAL(FSCreate("/dev/sdy", FS_EXT4), -1);
  // An ignored signal stays ignored across fork and exec, so the script now outlives its own
  // signal, provided that the library doesn't reset it on the way.
  signal(SIGUSR1, SIG_IGN);
  EQUAL(FSCreate("/dev/sdy", FS_EXT4), 0);
}
