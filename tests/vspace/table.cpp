/*
 * Tests how layers are chosen and ordered, what may be done with them, and how their library is
 * opened, mostly by writing a status file by hand and asking about it. The last test needs two
 * processes: one is held in the middle of its work by a fake library or a fake dmsetup while the
 * other changes the same line. Neither change may be lost in the line that remains.
 */
#include <sys/wait.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include <functional>

#include "tests/emulated.h"
#include "tests/test.h"

namespace {

// The layers that a stage takes, walking from the bottom up.
std::string Chosen(int stage, int type) {
  // IsMatchStage remembers in started and stop where the walk is, so both begin at 0 and the
  // layers must be visited in table order. A layer of type 0 ends the table.
  std::string names;
  int started = 0, stop = 0;
  for (const VSPACE_IMP *layer = gVSpaceImp; layer->type; layer++) {
    if (IsMatchStage(stage, layer->type, type, &started, &stop))
      names += std::string(layer->name) + ' ';
    else if (stop)
      break;
  }
  return names;
}

}  // namespace

TEST("stages part the layers of a space, which lie over each other in their order") {
  EQUAL(Chosen(VSPACE_STAGE_BEFORE, VSPACE_SNAPSHOT_ORG), "FCACHE HA ");
  EQUAL(Chosen(VSPACE_STAGE_AT, VSPACE_SNAPSHOT_ORG), "SNAPSHOT_ORG ");
  EQUAL(Chosen(VSPACE_STAGE_AT, VSPACE_FCACHE), "FCACHE ");
  EQUAL(Chosen(VSPACE_STAGE_AFTER, VSPACE_FCACHE), "HA SNAPSHOT_ORG ");
  // An unknown stage takes no layer at all.
  EQUAL(Chosen(4, VSPACE_FCACHE), "");

  PTLIBSZHASH entry = nullptr;
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/md2");
  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,FCACHE:/dev/a,SNAPSHOT_ORG:/dev/b,REFERENCE:/volume1\"\n");
  EQUAL(TEBOVSpaceCommonInputGet(&space, nullptr, &entry), 0);
  // HA isn't in the entry, so the answer for it is the nearest recorded device beneath its place,
  // /dev/a. The lowest layer and the unknown type 8 both get the space itself.
  const struct {
    int type;
    const char *below;
  } cases[] = {{VSPACE_SNAPSHOT_ORG, "/dev/a"}, {VSPACE_HA, "/dev/a"}, {VSPACE_FCACHE, "/dev/md2"}, {8, "/dev/md2"}};
  char path[128];
  for (const auto &layer : cases) {
    EQUAL(GetUnderDevPath(layer.type, entry, path, sizeof path), 0);
    EQUAL(path, layer.below);
  }
  EQUAL(GetLayerTopPath(entry, path, sizeof path), 0);
  EQUAL(path, "/dev/b");
  TEBOVSpaceCommonInputFree(nullptr, entry);
}

TEST("what can be done with a layer depends on the model, the space and its other layers") {
  // The program is the last word of the command. Without a blank, rfind gives npos, and npos + 1
  // wraps to 0, which takes the whole string.
  const std::string command = CaseCommand(), program = command.substr(command.rfind(' ') + 1);
  const std::string package = program.substr(0, program.rfind('/')) + "/libteboha.so";
  Shell("install -D " + package + " /usr/tebo/teboha/lib/libteboha.so");
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/md2");
  space.referenceType = SPACE_REF_VOLUME;
  // Gives result, answer and error in one string. The error is cleared first so that none is left
  // from the call before, and an answer still at -1 shows that the function didn't set it.
  const auto ask = [&](int action, int type) {
    TLIBCErrSetEx(0, "", 0);
    int answer = -1;
    const int result = TEBOVSpaceCanDo(&space, action, type, &answer);
    return Format("%d %d %04X", result, answer, TLIBCErrGet());
  };
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "0 -1 D100");
  // The model has to support snapshots and the second file has to enable them; the same question
  // was refused just above.
  Put("/etc.defaults/teboinfo.conf", "supportsnapshot=\"yes\"\n");
  Put("/etc/teboinfo.conf", "enable_snapshot_origin=\"yes\"\n");
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_CREATE, 8), "0 -1 BC00");
  EQUAL(ask(VSPACE_ACT_RELOAD, VSPACE_HA), "0 1 0000");
  EQUAL(ask(VSPACE_ACT_UNLOAD, VSPACE_HA), "1 0 0000");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 0 0000");

  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,HA:/dev/drbd0,REFERENCE:/volume1\"\n");
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "1 1 0000");
  // HA is recorded already and can't be created again, while the snapshot layer, still absent,
  // can.
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_HA), "0 0 C000");
  EQUAL(ask(VSPACE_ACT_CREATE_ALL, VSPACE_ALL), "0 0 C000");
  EQUAL(ask(VSPACE_ACT_LOAD_ALL, 0), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_RELOAD, VSPACE_HA), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 0 0000");
  EQUAL(ask(13, 0), "0 1 0D00");
  // With FCACHE in place of HA the answer for a resize turns from 0 to 1, though it is allowed in
  // both cases.
  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,FCACHE:/dev/mapper/cachedev_0,REFERENCE:/volume1\"\n");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 1 0000");  // a cache can't grow while it is used
  // The same request that a volume was granted is refused for a LUN, with an error of its own.
  space.referenceType = SPACE_REF_ISCSI;
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "0 -1 0300");
}

TEST("a library that may be missing is opened once for several of its functions") {
  void *handle = nullptr;
  CHECK(!MyDlOpen(&handle, "libnone.so", "cos") && !handle);
  EQUAL(TLIBCErrGet(), kErrOpen);
  // Here the library opens but the function is absent. The error differs from that of a missing
  // library, and the handle must be null again, so there is nothing to close.
  CHECK(!MyDlOpen(&handle, "libm.so.6", "no_such_function") && !handle);
  EQUAL(TLIBCErrGet(), kErrStep);
  const auto cosine = reinterpret_cast<double (*)(double)>(MyDlOpen(&handle, "libm.so.6", "cos"));
  // With a handle already open no library name is needed.
  const auto root = reinterpret_cast<double (*)(double)>(MyDlOpen(&handle, nullptr, "sqrt"));
  CHECK(cosine && cosine(0) == 1 && root && root(4) == 2);
  MyDlClose(handle);
}

TEST(
    "a space keeps the name that it gets while others load its layers, and the layers that it gets while it is "
    "renamed") {
  if (IsEmulated()) TestSkipped("gcc makes no library for the emulated processor");
  // Loading reports through /tmp/begun that it has started, then waits for /tmp/go, which holds
  // the caller between reading the old line and writing the new one.
  Put("/tmp/pair.c", R"(
#include <stdio.h>
#include <stdlib.h>
int HAIsRunning(void) { return 1; }
int TEBOHADrbdUnload(void *space) { return 0; }
int TEBOHADrbdLoad(void *space, const char *device, char *name, size_t size) {
  snprintf(name, size, "/dev/drbd0");
  return system("touch /tmp/begun; until [ -e /tmp/go ]; do sleep 0.05; done");
}
)");
  Shell(
      "mkdir -p /usr/tebo/teboha/lib && gcc -w -shared -fPIC /tmp/pair.c -o /usr/tebo/teboha/lib/libteboha.so; "
      "rm -f /sbin/dmsetup");
  // Stops a rename in the same way, since renaming a snapshot origin goes through dmsetup.
  Put("/sbin/dmsetup", "#!/bin/sh\ntouch /tmp/begun; until [ -e /tmp/go ]; do sleep 0.05; done\n");
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/sdx3");
  CopyText(space.reference, sizeof space.reference, "/volume1");
  space.deviceType = SPACE_DEV_DISK;
  space.referenceType = SPACE_REF_VOLUME;
  const auto rename = [&space](const char *reference) {
    VSPACE_CHANGE_REQ change = {};
    change.what = VSPACE_CHANGE_REF_PATH;
    change.space = &space;
    change.reference = reference;
    return TEBOVSpaceChangeAll(&change);
  };
  // The line is keyed by the path, as the disk space here is recorded under /dev/sdx3 itself.
  const auto status = [](const char *layers, const char *reference) {
    return Format("/dev/sdx3=\"SPACE:/dev/sdx3,%s,REFERENCE:%s\"\n", layers, reference);
  };
  // Runs work in a child, waits until it is held, lets change run to its end and only then
  // releases it. The work must reach one of the fakes, or the wait for /tmp/begun never ends, and
  // while held it may not keep a lock that change needs.
  const auto beside = [](const std::function<int()> &work, const std::function<void()> &change) {
    // Marks left by an earlier call would let the child run through without stopping.
    Shell("rm -f /tmp/begun /tmp/go");
    const pid_t worker = fork();
    if (worker == 0) _exit(work() < 0);
    Shell("until [ -e /tmp/begun ]; do sleep 0.05; done");
    change();
    Put("/tmp/go", "");
    int result;
    CHECK(waitpid(worker, &result, 0) == worker && result == 0);
    return Text("/tmp/vspace_layer.status");
  };
  Put("/tmp/vspace_layer.status", status("HA:/dev/drbd0", "/volume1"));
  // The reload began with /volume1, so writing back what it read at the start would undo the
  // rename.
  EQUAL(beside([&] { return TEBOVSpaceReload(&space, VSPACE_HA, nullptr, 0); }, [&] { rename("/volume2"); }),
        status("HA:/dev/drbd0", "/volume2"));
  Put("/tmp/vspace_layer.status", status("HA:/dev/drbd0,SNAPSHOT_ORG:/dev/mapper/vol2-origin", "/volume2"));
  // The other way round: the file gets drbd1 while the rename is held. The result must combine
  // that device with the new origin vol3-origin and the new name.
  EQUAL(beside([&] { return rename("/volume3"); },
               [&] {
                 Put("/tmp/vspace_layer.status",
                     status("HA:/dev/drbd1,SNAPSHOT_ORG:/dev/mapper/vol2-origin", "/volume2"));
               }),
        status("HA:/dev/drbd1,SNAPSHOT_ORG:/dev/mapper/vol3-origin", "/volume3"));
}
