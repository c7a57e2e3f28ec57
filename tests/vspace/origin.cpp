/*
 * Tests the snapshot-origin layer that the library puts on a volume with the device mapper. The
 * first test takes one SPACE_INFO through creation, growth, unloading, loading, renaming and
 * deletion, and its topPath must follow the layers. Writer keeps the volume busy during the
 * growth, and a snapshot made by hand shows whether old content is saved. The second test has the
 * library add the layer to the volumes it finds, and watches the setting that goes with it.
 */
#include <signal.h>
#include <sys/wait.h>

#include "tests/vspace/volume.h"

namespace {

// The size of what is mapped, in MiB, and whether a process that uses it would hang.
std::string State(const std::string &name) {
  return Shell("dmsetup info -c --noheadings -o suspended " + name + "; blockdev --getsize64 /dev/mapper/" + name +
               " | awk '{ print $1 / 1048576 }'");
}

// Writes into a file on and on, until it is told to stop.
class Writer {
 public:
  // The child never leaves this constructor: it goes round the first 64 blocks of 64 KiB, so that
  // i = 65 lands at offset 65536 again. fdatasync makes a failure of the device show at once
  // instead of staying behind the cache.
  explicit Writer(const char *path) : pid_(fork()) {
    if (pid_ != 0) return;
    const Fd file = Open(path, O_WRONLY | O_CREAT);
    const std::string block(65536, 'w');
    for (off_t i = 0;; i++)
      if (pwrite(file.Get(), block.data(), block.size(), i % 64 * 65536) < 0 || fdatasync(file.Get()) != 0) _exit(1);
  }
  // Whether it got on to the end.
  bool Stop() const {
    int status;
    // 0 means that it still ran; a writer that had met an error would have gone with _exit(1)
    // before.
    const bool runs = waitpid(pid_, &status, WNOHANG) == 0;
    kill(pid_, SIGKILL);
    return runs && waitpid(pid_, &status, 0) == pid_;
  }

 private:
  pid_t pid_;
};

}  // namespace

KERNEL_TEST("a volume grows under its users, while a snapshot keeps the old content; its layers survive restarts") {
  PrepareDisks();
  OfferSnapshots();
  SPACE_INFO space = MakeSpace();
  char path[128];
  EQUAL(TEBOVSpaceCreateAll(&space, path, sizeof path), 0);
  EQUAL(path, kOrigin);
  EQUAL(space.topPath, kOrigin);
  EQUAL(TEBOVSpaceCreateAll(&space, path, sizeof path), -1);
  EQUAL(TLIBCErrGet(), kErrLayerPresent);

  Shell("mkdir -p /volume1 /tmp/old && mkfs.ext4 -q /dev/mapper/vol1-origin && mount /dev/mapper/vol1-origin /volume1");
  FillFolder("/volume1");
  Shell(
      "sync; dmsetup suspend vol1-origin; dmsetup create old --table \"0 $(blockdev --getsz /dev/vg1000/lv) snapshot "
      "/dev/vg1000/lv /dev/sdc P 8\"; dmsetup resume vol1-origin; mount -o ro,noload /dev/mapper/old /tmp/old");
  // Overwrites what the snapshot shares with the volume. The old content survives only if the
  // origin layer has it copied away first.
  Shell("cd /volume1 && for f in $(find . -type f); do head -c 50000 /dev/zero > $f; done; sync");
  CheckFolder("/tmp/old");

  // The space grows, and what lies on it.
  const Writer writer("/volume1/written");
  EQUAL(TEBOVSpaceUnloadAll(&space, path, sizeof path), -1);  // it is in use
  EQUAL(space.topPath, kOrigin);
  Shell("lvextend -qq -L 200M vg1000/lv > /dev/null");
  // A string literal is never null, so CHECK fails whenever this callback runs; the growth has to
  // do without it.
  const VSPACE_RESIZE_REQ grown = {&space, [](SPACE_PROGRESS *) { CHECK(!"the volume goes off"); }};
  EQUAL(TEBOVSpaceResizeAll(&grown, path, sizeof path), 0);
  EQUAL(path, kOrigin);
  EQUAL(State("vol1-origin"), "Active\n200\n");
  Shell("resize2fs /dev/mapper/vol1-origin 2> /dev/null");
  // Otherwise the files could come from memory and hide a damaged snapshot.
  Shell("echo 3 > /proc/sys/vm/drop_caches");
  CheckFolder("/tmp/old");

  // A table that can't be loaded or used leaves the volume as it was.
  Shell("mv /sbin/dmsetup /sbin/dmsetup.real");
  for (const char *step : {"reload", "resume"}) {
    // mkdir succeeds once for the step, so that first call suspends the volume and fails, and
    // later ones reach the real tool. The library has to resume the volume itself, or State would
    // not tell Active and the writer would hang.
    Put("/sbin/dmsetup", Format("#!/bin/sh\n[ $1 = %s ] && mkdir /tmp/%s 2> /dev/null && { /sbin/dmsetup.real suspend "
                                "$2; exit 1; }\nexec /sbin/dmsetup.real \"$@\"\n",
                                step, step));
    EQUAL(TEBOVSpaceResizeAll(&grown, path, sizeof path), -1);
    EQUAL(State("vol1-origin"), "Active\n200\n");
  }
  Shell("mv /sbin/dmsetup.real /sbin/dmsetup");
  CHECK(writer.Stop());
  Shell("umount /volume1 /tmp/old");
  for (const auto takeDown : {TEBOVSpaceUnloadAll, TEBOVSpaceDeleteAll}) {  // the snapshot would change with the volume
    EQUAL(takeDown(&space, path, sizeof path), -1);
    CHECK(IsMapped("vol1-origin"));
  }
  Shell("dmsetup remove --retry old; e2fsck -fn /dev/mapper/vol1-origin > /dev/null 2>&1");

  // Down and up, and up after a power cut, which leaves nothing in memory.
  EQUAL(TEBOVSpaceUnloadAll(&space, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1000/lv");
  CHECK(!IsMapped("vol1-origin") && Text("/tmp/vspace_layer.status").empty());
  // The first round follows an orderly unload. After it the mapping and the files in /tmp are
  // removed behind the library's back, and the second round has to bring the layer up without
  // them.
  for (int restarts = 0; restarts < 2; restarts++) {
    EQUAL(TEBOVSpaceTriggerEvent(VSPACE_ALL, 1), 0);
    // The stage before succeeds without loading this layer, hence the empty path.
    EQUAL(TEBOVSpaceLoadInStage(&space, VSPACE_STAGE_BEFORE, VSPACE_SNAPSHOT_ORG, nullptr, path, sizeof path), 0);
    EQUAL(path, "");
    EQUAL(TEBOVSpaceLoadInStage(&space, VSPACE_STAGE_AT, VSPACE_SNAPSHOT_ORG, nullptr, path, sizeof path), 0);
    EQUAL(path, kOrigin);
    EQUAL(TEBOVSpaceLoadAll(&space, nullptr, path, sizeof path), 0);  // all are there
    EQUAL(path, kOrigin);
    Shell("mount /dev/mapper/vol1-origin /volume1 && [ -s /volume1/written ] && umount /volume1");
    if (restarts == 0) Shell("dmsetup remove --retry vol1-origin; rm /tmp/vspace_layer.* /tmp/snap-origin-module-init");
  }

  // The volume gets another number.
  const VSPACE_CHANGE_REQ renamed = {VSPACE_CHANGE_REF_PATH, &space, "/volume2"};
  // The layer is named after the volume's number, so /volume2 makes it vol2-origin, still with 200
  // MiB.
  EQUAL(TEBOVSpaceChangeAll(&renamed), 0);
  EQUAL(space.topPath, "/dev/mapper/vol2-origin");
  EQUAL(State("vol2-origin"), "Active\n200\n");
  EQUAL(TEBOVSpaceDeleteAll(&space, path, sizeof path), 0);
  CHECK(!IsMapped("vol2-origin") && Text("/tmp/vspace_layer.status").empty());
}

KERNEL_TEST("all volumes get an origin of snapshots, now and after each restart, unless none can have one") {
  const auto offered = [] { return Shell("grep enable_snapshot_origin /etc/teboinfo.conf | tail -1"); };
  PrepareDisks();
  OfferSnapshots();
  Put("/etc/teboinfo.conf", "enable_snapshot_origin=\"no\"\n");
  EQUAL(TEBOSnapOriginCreateAll(), 0);  // there is no volume yet
  EQUAL(offered(), "enable_snapshot_origin=\"yes\"\n");

  Shell("mdadm -qC /dev/md4 -R -l1 -n1 --force -e1.2 -z 64M /dev/sdc");
  Put("/tmp/space/space_mapping.xml",
      "<spaces><space path=\"/dev/md4\" reference=\"/volume1\"><device><raid path=\"/dev/md4\" uuid=\"e:f\" "
      "level=\"raid1\" version=\"1.2\"/></device><reference><volume path=\"/volume1\" "
      "dev_path=\"/dev/md4\"/></reference>"
      "</space></spaces>");
  // The second time the origin is there already, which must count as success.
  for (int times = 0; times < 2; times++) {
    EQUAL(TEBOSnapOriginCreateAll(), 0);
    CHECK(IsMapped("vol1-origin"));
    EQUAL(offered(), "enable_snapshot_origin=\"yes\"\n");
  }
  SPACE_INFO *volume = nullptr;
  EQUAL(TEBOSpaceInfoGet(kOrigin, &volume), 1);
  EQUAL(volume->path, "/dev/md4");
  EQUAL(volume->topPath, kOrigin);
  TEBOSpaceInfoFree(volume);
  EQUAL(TEBOSnapOriginRemoveAll(), 0);
  CHECK(!IsMapped("vol1-origin"));

  // The array is mounted directly now, so the layer can't get under it, and the setting must go
  // back to no.
  Shell("mkfs.ext4 -q /dev/md4 && mkdir -p /volume1 && mount /dev/md4 /volume1");
  EQUAL(TEBOSnapOriginCreateAll(), -1);  // it is in use without one
  EQUAL(offered(), "enable_snapshot_origin=\"no\"\n");
  Shell("umount /volume1 && mdadm -qS /dev/md4");
}
