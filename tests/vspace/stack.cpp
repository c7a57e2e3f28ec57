/*
 * Stacks layers over a logical volume and asks device-mapper, not the library, what lies on what.
 * A small C library built on the spot plays the high-availability package, with a linear mapping
 * as its device, so that layer can be made, grown, refused and removed without a peer. The first
 * test moves that layer in and out below a snapshot origin, the second makes steps fail, and the
 * third kills a worker process around single dmsetup commands. Files written at the start must be
 * readable at the end wherever layers were changed over a filesystem.
 */
#include <sys/wait.h>
#include <tebosdk/steps/vspace.h>

#include "tests/vspace/volume.h"

namespace {

// A high-availability package whose replicated device is there to be stacked: it maps what is below it.
void InstallPair() {
  // TABLE names the device twice, once for its size in sectors and once as the target, which is
  // why Run passes it twice; a format without %s ignores both. The mapping starts at sector 0, so
  // drbd0 shows the same bytes as the device below. Creating /tmp/peer-is-newer makes loading
  // return -2.
  Put("/tmp/pair.c", R"(
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>
static int Run(const char *format, const char *device) {
  char line[512];
  snprintf(line, sizeof line, format, device, device);
  return system(line) ? -1 : 0;
}
#define TABLE "--table \"0 $(blockdev --getsz %s) linear %s 0\""
int HAIsRunning(void) { return 1; }
int HAIsActive(void) { return 0; }
int TEBODrbdNameGet(void *space, char *name, size_t size) { return snprintf(name, size, "/dev/mapper/drbd0") < 0; }
int TEBOHASpaceCreate(void *space, const char *device) { return Run("dmsetup create drbd0 " TABLE, device); }
int TEBOHADrbdLoad(void *space, const char *device, char *name, size_t size) {
  if (access("/tmp/peer-is-newer", F_OK) == 0) return -2;
  return TEBODrbdNameGet(space, name, size) || TEBOHASpaceCreate(space, device);
}
int TEBOHADrbdUnload(void *space) { return Run("dmsetup remove --retry drbd0", ""); }
int TEBOHASpaceDelete(void *space) { return TEBOHADrbdUnload(space); }
int TEBOHASpaceExpandResize(void *space, const char *device) {
  return Run("dmsetup reload drbd0 " TABLE " && dmsetup resume drbd0", device);
}
)");
  Shell("mkdir -p /usr/tebo/teboha/lib && gcc -w -shared -fPIC /tmp/pair.c -o /usr/tebo/teboha/lib/libteboha.so");
}

// The devices over a space, from the bottom up, as the kernel has them.
std::string Stack() {
  // Each device gives one piece such as "vg1000-lv < drbd0", and paste joins them with a space. A
  // device that doesn't exist prints nothing on standard output and drops out, so an empty stack
  // reads as a lone newline.
  return Shell(
      "for name in drbd0 vol1-origin; do dmsetup deps -o devname $name 2> /dev/null | sed \"s/.*: (\\(.*\\))/\\1 < "
      "$name/\"; done | paste -sd ' '");
}

}  // namespace

KERNEL_TEST("a layer comes, goes and grows below others, which are used again afterwards") {
  PrepareDisks();
  OfferSnapshots();
  InstallPair();
  SPACE_INFO space = MakeSpace();
  char path[128], below[128];
  EQUAL(TEBOVSpaceCreate(&space, VSPACE_SNAPSHOT_ORG, nullptr, path, sizeof path), 0);
  EQUAL(Stack(), "vg1000-lv < vol1-origin\n");
  Shell("mkdir -p /volume1 && mkfs.ext4 -q /dev/mapper/vol1-origin && mount /dev/mapper/vol1-origin /volume1");
  FillFolder("/volume1");
  // Kept to prove at the end that adding and deleting the HA layer brings the status file back
  // byte for byte.
  const std::string written = Text("/tmp/vspace_layer.status");
  EQUAL(TEBOVSpaceCreate(&space, VSPACE_HA, nullptr, path, sizeof path), -1);  // the volume is in use
  EQUAL(Stack(), "vg1000-lv < vol1-origin\n");
  Shell("umount /volume1");

  EQUAL(TEBOVSpaceCreate(&space, VSPACE_HA, nullptr, path, sizeof path), 0);
  // What comes back is the top of the stack, not the device of the layer just added below it.
  EQUAL(path, kOrigin);
  constexpr char kBoth[] = "vg1000-lv < drbd0 drbd0 < vol1-origin\n";
  EQUAL(Stack(), kBoth);
  EQUAL(TEBOVSpacePathInfoGet(&space, VSPACE_SNAPSHOT_ORG, path, sizeof path, below, sizeof below), 0);
  EQUAL(std::string(path) + " over " + below, "/dev/mapper/vol1-origin over /dev/mapper/drbd0");
  // HA is the lowest layer here, so below it lies the space's own path.
  EQUAL(TLIBVSpaceUnderDevPathGet(&space, VSPACE_HA, path, sizeof path), 0);
  EQUAL(path, space.path);

  EQUAL(TEBOVSpaceReload(&space, VSPACE_HA, path, sizeof path), 0);
  EQUAL(Stack(), kBoth);
  // 120 MiB is 120 * 1024 * 1024 = 125829120 bytes, the size that must reach the origin through
  // drbd0 in between.
  Shell("lvextend -qq -L 120M vg1000/lv > /dev/null");
  const VSPACE_RESIZE_REQ grown = {&space};
  EQUAL(TEBOVSpaceResizeAll(&grown, path, sizeof path), 0);
  EQUAL(Shell("blockdev --getsize64 /dev/mapper/vol1-origin"), "125829120\n");

  // HA lies in the middle, so the origin has to end up directly on the volume and is still the
  // top.
  EQUAL(TEBOVSpaceUnload(&space, VSPACE_HA, path, sizeof path), 0);
  EQUAL(path, kOrigin);
  EQUAL(Stack(), "vg1000-lv < vol1-origin\n");
  EQUAL(TEBOVSpaceUnload(&space, VSPACE_FCACHE, path, sizeof path), -1);  // the model has none
  EQUAL(TEBOVSpaceUnload(&space, VSPACE_HA, path, sizeof path), 0);       // nothing is to be done
  EQUAL(Stack(), "vg1000-lv < vol1-origin\n");
  EQUAL(TEBOVSpaceLoad(&space, VSPACE_HA, nullptr, path, sizeof path), 0);
  EQUAL(Stack(), kBoth);
  // This stage takes off the snapshot layer alone, which leaves drbd0 as the top.
  // TEBOVSpaceLoadAll then has to complete a stack that is half there.
  EQUAL(TEBOVSpaceUnLoadInStage(&space, VSPACE_STAGE_AT, VSPACE_SNAPSHOT_ORG, path, sizeof path), 0);
  EQUAL(path, "/dev/mapper/drbd0");
  EQUAL(TEBOVSpaceLoadAll(&space, nullptr, path, sizeof path), 0);
  EQUAL(Stack(), kBoth);
  EQUAL(TEBOVSpaceDelete(&space, VSPACE_HA, path, sizeof path, 0), 0);
  EQUAL(Stack(), "vg1000-lv < vol1-origin\n");
  // The call must also bring the caller's struct up to date.
  EQUAL(space.topPath, kOrigin);
  // The filesystem was made before HA came below it, so intact files show that no layer shifted or
  // overwrote data.
  Shell("mount /dev/mapper/vol1-origin /volume1");
  CheckFolder("/volume1");
  Shell("umount /volume1");
  EQUAL(Text("/tmp/vspace_layer.status"), written);
  EQUAL(TEBOSnapOriginRemove(&space), 0);
  EQUAL(Stack(), "\n");
}

KERNEL_TEST("layers that can't all come or go leave a space that nobody uses past one of them") {
  PrepareDisks();
  OfferSnapshots();
  InstallPair();
  SPACE_INFO space = MakeSpace();
  char path[128];
  // A directory with something in it can be neither written as a file nor replaced by renaming one
  // over it. Creation must then fail and leave no device mapped.
  Shell("mkdir -p /tmp/vspace_layer.status/full");  // the layers can't be written down
  EQUAL(TEBOVSpaceCreateAll(&space, path, sizeof path), -1);
  EQUAL(Stack(), "\n");
  Shell("rm -r /tmp/vspace_layer.status");
  EQUAL(TEBOVSpaceCreateAll(&space, path, sizeof path), 0);
  constexpr char kBoth[] = "vg1000-lv < drbd0 drbd0 < vol1-origin\n";
  EQUAL(Stack(), kBoth);

  // The layer in the middle is in use.
  Fd user = Open("/dev/mapper/drbd0", O_RDONLY);
  PTLIBSZHASH entry = nullptr;
  EQUAL(TEBOVSpaceCommonInputGet(&space, nullptr, &entry), 0);
  // The open descriptor keeps drbd0 from being removed. The snapshot origin above it must
  // nevertheless be in place when the call returns.
  EQUAL(UnloadTopLayer("uuid", &space, VSPACE_FCACHE, entry, 1, path, sizeof path), -1);
  TEBOVSpaceCommonInputFree(nullptr, entry);
  EQUAL(Stack(), kBoth);
  // Unlike the call before, this one may stop halfway: the origin is gone and drbd0 stays.
  EQUAL(TEBOVSpaceUnloadAll(&space, path, sizeof path), -1);
  EQUAL(Stack(), "vg1000-lv < drbd0\n");
  // A copy, so that the check writes its result there and leaves space as it was. With the origin
  // gone, the top has to be the highest device that still exists.
  SPACE_INFO listed = space;
  EQUAL(TEBOVSpaceInfoCheck(&listed), 0);
  EQUAL(listed.topPath, "/dev/mapper/drbd0");
  user.Reset();
  EQUAL(TEBOVSpaceUnloadAll(&space, path, sizeof path), 0);

  // A layer that has what the device below lacks, and can't give it.
  Put("/tmp/peer-is-newer", "");
  // The library's -2 must stop the whole load: the origin may not be put straight on the volume
  // without the layer that belongs between them.
  EQUAL(TEBOVSpaceLoadAll(&space, nullptr, path, sizeof path), -1);
  EQUAL(TEBOVSpaceLoad(&space, VSPACE_HA, nullptr, path, sizeof path), -1);
  EQUAL(Stack(), "\n");
  Shell("rm /tmp/peer-is-newer");
  EQUAL(TEBOVSpaceLoadAll(&space, nullptr, path, sizeof path), 0);
  EQUAL(Stack(), kBoth);
  EQUAL(TEBOVSpaceDeleteAll(&space, path, sizeof path), 0);
  EQUAL(Stack(), "\n");
}

KERNEL_TEST("whenever somebody dies at work on the layers, the next one finds the volume and can go on") {
  using Work = int (*)(SPACE_INFO *);
  // Lambdas without captures turn into plain function pointers, which lets the loop compare
  // one.work with create and remove.
  const Work create = [](SPACE_INFO *space) { return TEBOVSpaceCreateAll(space, nullptr, 0); },
             remove = [](SPACE_INFO *space) { return TEBOVSpaceDeleteAll(space, nullptr, 0); },
             unload = [](SPACE_INFO *space) { return TEBOVSpaceUnloadAll(space, nullptr, 0); },
             resize = [](SPACE_INFO *space) {
               const VSPACE_RESIZE_REQ grown = {space};
               return TEBOVSpaceResizeAll(&grown, nullptr, 0);
             };
  const struct {
    Work work;
    const char *step;  // of dmsetup, at which it ends
  } cases[] = {{create, "create"}, {resize, "reload"}, {resize, "resume"}, {unload, "remove"}, {remove, "remove"}};
  PrepareDisks();
  OfferSnapshots();
  SPACE_INFO space = MakeSpace();
  Shell("mkdir -p /volume1 && mkfs.ext4 -q /dev/vg1000/lv && mount /dev/vg1000/lv /volume1");
  FillFolder("/volume1");
  // The real program moves aside so that the script written next is what everybody calls.
  Shell("umount /volume1; mv /sbin/dmsetup /sbin/dmsetup.real");
  // Field 4 of the stat line is the parent of the script's parent, so the kill hits the process
  // above the one that ran dmsetup. With /tmp/before-create the device is never made; with
  // /tmp/after-create it exists, but the worker dies before it can go on.
  Put("/sbin/dmsetup",
      "#!/bin/sh\n"
      "caller=$(cut -d ' ' -f 4 /proc/$PPID/stat)\n"
      "[ -e /tmp/before-$1 ] && kill -9 $caller && exit 1\n"
      "/sbin/dmsetup.real \"$@\" || exit\n"
      "[ -e /tmp/after-$1 ] && kill -9 $caller\n"
      "exit 0\n");
  for (const char *when : {"before", "after"}) {
    for (const auto &one : cases) {
      // Creation needs a space without layers. It finds one because the list of cases ends with
      // remove, also when the second round begins.
      EQUAL(one.work == create ? 0 : TEBOVSpaceLoadAll(&space, nullptr, nullptr, 0), 0);
      // Gives a resize something to do in every case.
      Shell("lvextend -qq -L +4M vg1000/lv > /dev/null");
      const std::string mark = Format("/tmp/%s-%s", when, one.step);
      Put(mark, "");
      const pid_t worker = fork();
      // _exit keeps the child from running the parent's exit handlers and flushing its buffers
      // twice.
      if (worker == 0) _exit(one.work(&space));
      int status;
      waitpid(worker, &status, 0);
      // A worker that ended by itself would mean that the marked step was never reached and the
      // case tested nothing.
      CHECK(WIFSIGNALED(status));
      // Without this the recovery below would be killed too.
      unlink(mark.c_str());

      // The worker changed only its own copy of space, so the parent has to look again at what
      // exists.
      EQUAL(TEBOVSpaceInfoCheck(&space), 0);
      if (one.work == remove) {
        EQUAL(remove(&space), 0);
        CHECK(!IsMapped("vol1-origin"));
        continue;
      }
      EQUAL(TEBOVSpaceLoadAll(&space, nullptr, nullptr, 0), 0);
      // The volume has grown whichever step was cut off, so the sizes agree only after a resize
      // that finishes.
      EQUAL(resize(&space), 0);
      EQUAL(space.topPath, kOrigin);
      EQUAL(Shell("blockdev --getsz /dev/mapper/vol1-origin"), Shell("blockdev --getsz /dev/vg1000/lv"));
      Shell("mount /dev/mapper/vol1-origin /volume1");
      CheckFolder("/volume1");
      Shell("umount /volume1");
    }
  }
}
