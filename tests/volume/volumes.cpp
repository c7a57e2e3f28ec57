/*
 * Checks what the library says and does about volumes, mostly with tmpfs mounts and hand-written
 * files in place of real arrays. PutVolumes writes the volume table and mounts file systems of
 * telling sizes, and Told turns a list into text and frees it, so the list is gone afterwards.
 * Later tests write the space mapping or the table themselves and follow updates, mounting,
 * unmounting, the end of LUN copies and the cache of file system features.
 */
#include <signal.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/volume.h>

#include "tests/volume/writer.h"

namespace {

constexpr char kTable[] = "/run/tebostorage/volumetab";

// Volumes 1 to 4: mounted, read-only, crashed and not mounted. The table has them in another order, with lines that are
// none, and an external disk.
void PutVolumes() {
  // Three lines are dropped: volume 9 lacks its last field, volume 8 has one too many and volume 7
  // has an unknown location. Volume 3 stays in the list although its cnr word is unknown too.
  Put(kTable,
      "/dev/md4 /volume4 normal not-building loc-internal cnr-eunit\n"
      "/dev/md2 /volume2 normal not-building loc-eunit cnr-cross\n"
      "/dev/md9 /volume9 normal not-building loc-internal\n"
      "/dev/md8 /volume8 normal not-building loc-internal cnr-internal more\n"
      "/dev/md7 /volume7 normal not-building loc-moon cnr-internal\n"
      "/dev/md1 /volume1 normal not-building loc-internal cnr-internal\n"
      "/dev/sdq1 /volumeUSB1/usbshare normal not-building loc-usb cnr-none\n"
      "/dev/md3 /volume3 crashed not-building loc-internal cnr-moon\n");
  Shell(
      "mkdir -p /volume1 /volume2 /volume3 /volume4 /volumeUSB1/usbshare; mount -t tmpfs -o size=64M vol1 /volume1; "
      "mount -t tmpfs -o size=8M,ro vol2 /volume2; mount -t tmpfs -o size=128M vol3 /volume3; "
      "mount -t tmpfs -o size=4M usb /volumeUSB1/usbshare");
}

std::string Told(MOUNT_VOL_INFO *list) {
  std::string text;
  for (const MOUNT_VOL_INFO *each = list; each; each = each->next)
    text += Format("%s %s c%d m%d w%d fs%d %dM; ", each->path, each->device, each->container, each->mounted,
                   each->writable, each->fsType, static_cast<int>(each->total >> 20));
  TEBOMountVolInfoFree(list);
  return text;
}

}  // namespace

TEST("the volumes of the table are listed as they are mounted") {
  EQUAL(Told(TEBOMountVolAllEnum(0, VOLUME_LOC_USB, 0)), "");
  PutVolumes();
  // Volume 3 is mounted for writing but counts as not writable because the table calls it crashed.
  // Volume 4 isn't mounted, hence file system -1 and size 0.
  const std::string internal =
      "/volume1 /dev/md1 c2 m1 w1 fs1 64M; /volume2 /dev/md2 c1 m1 w0 fs1 8M; /volume3 /dev/md3 c8 m1 w0 fs1 128M; "
      "/volume4 /dev/md4 c4 m0 w0 fs-1 0M; ";
  const std::string usb = "/volumeUSB1/usbshare /dev/sdq1 c8 m1 w1 fs1 4M; ";
  EQUAL(Told(TEBOMountVolInfoEnum(0, 0)), internal);
  EQUAL(Told(TEBOMountVolAllEnum(0, 0, 0)), internal);
  EQUAL(Told(TEBOMountVolAllEnum(0, VOLUME_LOC_USB, 0)), usb);
  EQUAL(Told(TEBOMountVolAllEnum(0, VOLUME_LOC_USB | VOLUME_LOC_EUNIT, 0)), internal + usb);
  MOUNT_VOL_INFO *single = TEBOMountVolInfoEnum(1, 0);
  EQUAL(TEBOMountVolInfoCount(single, nullptr), 1);
  TEBOMountVolInfoFree(single);

  const struct {
    const char *path;
    int result, number, mounted, writable;
  } cases[] = {{"/volume1/share/file", 0, 1, 1, 1},
               {"/volume4/x", 0, 4, 0, 0},
               {"/volume5", -1, 0, 0, 0},
               {"/volumeUSB1/usbshare/a", 0, 1, 1, 1},
               {"/volumeUSB1/usbshare2/a", -1, 0, 0, 0},
               {"/home", -1, 0, 0, 0},
               {"/volume1/../volume2", -1, 0, 0, 0}};
  // usbshare2 must not pass for usbshare because it begins alike, and a path with .. is refused
  // rather than followed to /volume2.
  for (const auto &each : cases) {
    MOUNT_VOL_INFO info{};
    const int result = TEBOMountVolInfoGet(each.path, &info);
    EQUAL(Format("%s %d %d %d %d", each.path, result, info.number, info.mounted, info.writable),
          Format("%s %d %d %d %d", each.path, each.result, each.number, each.mounted, each.writable));
    EQUAL(TEBOVolumeIsWritable(each.path), each.writable);
  }
}

TEST("a volume is found for some data, or the reasons why there is none") {
  MOUNT_VOL_INFO info;
  int reasons;
  EQUAL(VolumeAvailGet(1, &info, &reasons, 0), 0);
  EQUAL(reasons, VOLUME_NONE);
  PutVolumes();
  EQUAL(VolumeAvailGet(10 << 20, &info, &reasons, 0), 1);
  EQUAL(info.path, "/volume1");
  // The volumes fail in different ways: 64 MiB are too few on volume 1, volume 2 is read-only,
  // volume 3 has 128 MiB but is crashed, and volume 4 isn't mounted. The four reasons come back as
  // one set of bits.
  EQUAL(VolumeAvailGet(100 << 20, &info, &reasons, 0), 0);
  EQUAL(reasons, VOLUME_CRASHED | VOLUME_TOO_SMALL | VOLUME_READ_ONLY | VOLUME_NOT_MOUNTED);
  Put(kTable, "/dev/md1 /volume1 normal building loc-internal cnr-internal\n");
  EQUAL(VolumeAvailGet(1, &info, &reasons, 0), 0);
  EQUAL(reasons, VOLUME_IS_BUILDING);
  Put("/etc.defaults/teboinfo.conf", "support_usb_volume=\"yes\"\n");
  // Volume 1 is normal again and has room for 1 MiB, yet with this setting the USB volume is the
  // one chosen.
  PutVolumes();
  EQUAL(VolumeAvailGet(1 << 20, &info, &reasons, 0), 1);
  EQUAL(info.path, "/volumeUSB1/usbshare");

  Shell("mkdir /volume1/@tmp && chown nobody /volume1/@tmp");
  EQUAL(VolumeCreateTmpDir("/volume1"), 0);
  EQUAL(Shell("stat -c '%a %u:%g' /volume1/@tmp"), "1777 0:0\n");
  // Following the link would open /precious to everybody with mode 1777, so the call must fail and
  // leave its 755.
  Shell("rmdir /volume1/@tmp && mkdir /precious && ln -s /precious /volume1/@tmp");
  EQUAL(VolumeCreateTmpDir("/volume1"), -1);
  EQUAL(Shell("stat -c %a /precious"), "755\n");
}

TEST("the volume table follows the spaces and keeps what is about other disks") {
  const auto space = [](int number) {
    return Format(
        "<space path=\"/dev/md%d\" reference=\"/volume%d\"><device><raid path=\"/dev/md%d\" uuid=\"e:%d\" "
        "level=\"raid1\" version=\"1.2\"></raid></device><reference><volume path=\"/volume%d\" "
        "dev_path=\"/dev/md%d\"></volume></reference></space>",
        number, number, number, number, number, number);
  };
  PutVolumes();
  Put("/tmp/space/space_mapping.xml", "<spaces>" + space(1) + space(6) + "</spaces>");
  EQUAL(TLIBVolumeTableUpdate(), 0);  // the arrays don't run here
  const std::string table = Text(kTable);
  EQUAL(table.substr(table.find("/dev/md1")),
        "/dev/md1 /volume1 crashed not-building loc-internal cnr-none\n"
        "/dev/sdq1 /volumeUSB1/usbshare normal not-building loc-usb cnr-none\n"
        "/dev/md6 /volume6 crashed not-building loc-internal cnr-none\n");
  for (const char *gone : {"/volume2", "/volume3", "/volume4"}) CHECK(table.find(gone) == std::string::npos);
  const std::string inode = Shell("stat -c %i /run/tebostorage/volumetab");
  EQUAL(TLIBVolumeTableUpdate(), 0);
  EQUAL(Shell("stat -c %i /run/tebostorage/volumetab"), inode);  // nothing was written

  // A process that has waited for the lock sees what has changed meanwhile.
  int held[2];
  CHECK(pipe(held) == 0);
  if (fork() == 0) {
    // The byte goes into the pipe once the lock is held, so the parent's update can't get in
    // first. The mapping changes 0.3 s later, still under the lock; an update that read it before
    // waiting would leave volume 6 in the table.
    CHECK(TLIBCFileLock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 5) == 0 && write(held[1], "", 1) == 1);
    usleep(300'000);
    Put("/tmp/space/space_mapping.xml", "<spaces>" + space(1) + "</spaces>");
    _exit(TLIBCFileUnlock(LOCK_SPACE));
  }
  char none;
  CHECK(read(held[0], &none, 1) == 1);
  EQUAL(TLIBVolumeTableUpdate(), 0);
  const std::string last = Text(kTable);
  CHECK(last.find("/volume1 ") != std::string::npos && last.find("/volume6 ") == std::string::npos);

  Put("/tmp/space/space_mapping.xml", "damaged");
  EQUAL(TLIBVolumeTableUpdate(), -1);
  EQUAL(Text(kTable), last);
}

TEST("what disks from elsewhere call their volume's place is believed only where it is one") {
  // The new /dev is filled before it is moved into place, because the real null device is out of
  // reach once covered. /dev/md2 is then a plain file with an ext4 file system.
  Shell(
      "mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev; "
      "truncate -s 8M /dev/md2 && mkfs.ext4 -q -F /dev/md2; rm /bin/mount");
  // The loop leaves the last argument in the variable, which is the mount point; nothing gets
  // mounted.
  Put("/bin/mount", "#!/bin/sh\nfor place; do :; done; echo $place >> /tmp/places\n");
  std::string spaces;
  for (const char *place : {"/volume1", "/volume/../opt/tools", "/volume2/../opt", "/volume2/inner", "/volume2.snap_1",
                            "/volume", "/volume02", "/volumeUSB1/usbshare", "/volumeX3"})
    spaces += Format("<space path=\"/dev/md2\" reference=\"%s\"></space>", place);
  Put("/tmp/space/space_mapping.xml", "<spaces>" + spaces + "</spaces>");
  TEBOVolumeMountAll();
  // Two of the nine are places of volumes. The others contain .., lie inside a volume, name a
  // snapshot or a share, or have no number or one with a leading zero.
  EQUAL(Text("/tmp/places"), "/volume1\n/volumeX3\n");
}

TEST("a volume that can't be unmounted keeps the programs that use it") {
  Shell("mkdir /volume1 && mount -t tmpfs vol1 /volume1 && mkdir /volume1/inner && mount -t tmpfs none /volume1/inner");
  const pid_t writer = StartWriter("/volume1/growing");
  const auto refuse = [writer] {
    EQUAL(VolumeUnmount("/volume1"), -1);
    EQUAL(TLIBCErrGet(), kErrUnmount);
    EQUAL(waitpid(writer, nullptr, WNOHANG), 0);
  };
  refuse();
  Shell("umount /volume1/inner");
  // Now the test itself holds a file there. Once that is closed the writer alone is left, and the
  // unmount may end it.
  Fd ours = Open("/volume1/ours", O_WRONLY | O_CREAT);
  refuse();
  ours.Reset();
  EQUAL(VolumeUnmount("/volume1"), 0);
  EQUAL(waitpid(writer, nullptr, 0), writer);
}

TEST("one volume in use keeps no other one mounted when all are to go") {
  PutVolumes();
  const Fd ours = Open("/volume1/ours", O_WRONLY | O_CREAT);
  TEBOVolumeUnmountAll();
  // Volumes 2 and 3 are gone in spite of the busy one; the USB volume isn't touched by this call.
  EQUAL(Shell("awk '$2 ~ /^.volume/ { print $2 }' /proc/mounts | xargs"), "/volume1 /volumeUSB1/usbshare\n");
}

TEST("a volume that is to stop ends the copies of LUNs from and to it, and nothing else") {
  // signal is what should end the worker, 0 if it must live on. /volume11 is there because it
  // begins like /volume1.
  struct Copy {
    const char *from, *to;
    int step, signal;
    bool isOver;
    pid_t worker;
  } copies[] = {{"/volume1", "/volume2", ISCSI_STEP_COPY, SIGTERM},
                {"/volume3", "/volume1", ISCSI_STEP_COPY, SIGTERM},
                {"/volume1", "/volume1", ISCSI_STEP_FAILED, 0},  // it takes back what it has made
                {"/volume11", "/volume2", ISCSI_STEP_COPY, 0},
                {"/volume1", "/volume2", ISCSI_STEP_COPY, 0, true}};
  int lid = 1;
  const auto announce = [&lid](const Copy &copy, pid_t worker) {
    // Numbers start at 2, since the file for 1 is written by hand below.
    ISCSI_PROGRESS progress = {.lid = ++lid, .pid = worker, .step = copy.step};
    CopyText(progress.org_path, sizeof progress.org_path, copy.from);
    CopyText(progress.new_path, sizeof progress.new_path, copy.to);
    EQUAL(TEBOiSCSIProgressFileBuildSet(&progress), 0);
  };
  const auto start = [] {
    const pid_t worker = fork();
    if (worker != 0) return worker;
    alarm(10);
    for (;;) pause();
  };
  for (Copy &copy : copies) {
    announce(copy, copy.worker = start());
    if (!copy.isOver) continue;
    // It was killed, and another process has got its number.
    kill(copy.worker, SIGKILL);
    waitpid(copy.worker, nullptr, 0);
    usleep(10'000);  // the kernel's clock of processes is no finer
    // The kernel gives the next process the number after this one, so the new worker gets the
    // number that the record names, but has a later start time.
    Put("/proc/sys/kernel/ns_last_pid", std::to_string(copy.worker - 1));
    EQUAL(start(), copy.worker);
  }
  Put("/tmp/iscsitrg.progress_1", "lid=1\n");  // nobody can tell what this one does
  const pid_t caller = fork();
  if (caller == 0) {
    // The caller is recorded as a copier too, so it would end itself if it weren't left out.
    // Status 0 means that it lived on and got -1.
    announce(copies[0], getpid());
    _exit(TEBOVolStopCGI("/volume1") == -1 ? 0 : 1);
  }
  int status;
  EQUAL(waitpid(caller, &status, 0), caller);
  EQUAL(status, 0);
  for (const Copy &copy : copies) {
    // A worker ended wrongly still takes this signal while it waits to be reaped; the check of
    // WTERMSIG is what would show SIGTERM instead.
    if (!copy.signal) EQUAL(kill(copy.worker, SIGKILL), 0);
    EQUAL(waitpid(copy.worker, &status, 0), copy.worker);
    EQUAL(WTERMSIG(status), copy.signal ? copy.signal : SIGKILL);
  }
}

TEST("what file systems allow is kept by device") {
  constexpr char kCache[] = "/tmp/space/cache_filesystem_info";
  Put(kCache, "[/dev/md2]\n\t is_expansible=1 \n\t is_64bit=0 \n[/dev/vg1/volume_1]\n\t is_expansible=0 \n");
  VOL_FS_CACHE *list = nullptr, *found = nullptr;
  EQUAL(TEBOVolFSCacheEnum(nullptr, &list), 2);
  const char *device = "/dev/vg1/volume_1", *other = "/dev/md3";
  EQUAL(TEBOVolFSCacheSearch(&device, list, &found), 1);
  EQUAL(found->expansible * 10 + found->is64bit, 0);
  EQUAL(TEBOVolFSCacheSearch(nullptr, list, &found), 1);
  EQUAL(found->expansible, 1);
  EQUAL(TEBOVolFSCacheSearch(&other, list, &found), 0);
  TEBOVolFSCacheFree(list);
  EQUAL(TEBOVolFSCacheEnum(&device, &list), 1);
  TEBOVolFSCacheFree(list);
  EQUAL(TEBOVolFSCacheEnum(&other, nullptr), 0);
  EQUAL(TEBOVolFSCacheDump(), -1);  // no volumes
  EQUAL(Text(kCache), "");
  Put("/run/tebostorage/volumetab", "/dev/md2 /volume1 normal not-building loc-internal cnr-internal\n");
  EQUAL(TEBOVolFSCacheDump(), 0);
  EQUAL(Text(kCache), "[/dev/md2]\n\t is_expansible=0 \n\t is_64bit=0 \n");

  // A device that answers slowly keeps nobody from the lock: each question to this one waits for us.
  std::string table;
  for (int i = 1; i <= 4; i++)
    table += Format("/dev/slow /volume%d normal not-building loc-internal cnr-internal\n", i);
  Put("/run/tebostorage/volumetab", table);
  Shell("mkfifo /dev/slow");
  // Opening a FIFO for writing without blocking fails as long as nobody has it open for reading,
  // so this is true once the worker is at its question. Closing it at once gives the worker an end
  // of file.
  const auto answer = [] { return static_cast<bool>(Open("/dev/slow", O_WRONLY | O_NONBLOCK)); };
  const pid_t worker = fork();
  if (worker == 0) _exit(TEBOVolFSCacheDump() < 0);
  while (!answer()) usleep(10'000);
  EQUAL(TLIBCFileLock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 1), 0);
  EQUAL(TLIBCFileUnlock(LOCK_SPACE), 0);
  int status;
  // Further questions need their answers too, or the worker would hang and this loop with it.
  for (; waitpid(worker, &status, WNOHANG) == 0; usleep(10'000)) answer();
  EQUAL(status, 0);
}
