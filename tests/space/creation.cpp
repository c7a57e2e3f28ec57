/*
 * Creates, lists and deletes spaces through the library and checks what is left on the disks when
 * a request is bad, a tool fails, a process is killed or somebody else gets in between. A
 * RequestedSpace names the kind and the disks; Create expects success, Refusal expects an error
 * and hands back its code. The faults come from shell scripts that stand in for the disk tools and
 * talk to the tests through files in /tmp, so those files must be reset before each worker starts.
 * Most kernel tests prepare the disks, then the system arrays md0 and md1, and compare Listed and
 * Arrays with a state noted earlier.
 */
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/disk.h>
#include <tebosdk/fs.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/steps/spacechange.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "tests/served_disk.h"
#include "tests/spacechange/volumes.h"

namespace {

// Each tool that changes disks is replaced by one that counts its runs. The chosen one fails, or kills the library.
void PutFaultyTools() {
  // The fault file starts with an empty line. As a shell pattern that matches no run, so the tools
  // work normally until CreateSpoiled writes a pattern there.
  Shell("mkdir /opt/real; mv /sbin/mdadm /opt/real/; mv /usr/libexec/tebosdk/sfdisk /opt/real/; echo > /tmp/fault");
  // The pattern in $fault is left unquoted so that its stars work. It is matched against number,
  // path and arguments: "5 /sbin/mdadm -C /dev/md4 ..." fits "*mdadm -C /dev/md4 *". The file is
  // emptied before the kill, because the waiting test reads it as soon as the worker is dead, and
  // so that the fault strikes once. The closing exec is completed for each tool and passes on its
  // exit code.
  const std::string counting = R"(#!/bin/sh
read count < /tmp/runs; count=$((count + 1)); echo $count > /tmp/runs
read -r fault < /tmp/fault
case "$count $0 $*" in $fault)
  echo > /tmp/fault
  read worker < /tmp/worker; [ ! "$worker" ] || kill -9 $worker
  exit 1 ;;
esac
exec )";
  Put("/sbin/mdadm", counting + "/opt/real/mdadm \"$@\"\n");
  Put("/usr/libexec/tebosdk/sfdisk", counting + "/opt/real/sfdisk \"$@\"\n");
  // These names are links to lvm, so each is removed first; writing through the link would
  // overwrite lvm itself. The script then calls lvm with the tool's name as its first argument.
  for (const char *tool : {"pvcreate", "vgcreate", "lvcreate", "vgremove", "pvremove"}) {
    Shell(Format("rm /sbin/%s", tool));
    Put(Format("/sbin/%s", tool), counting + "/sbin/lvm " + tool + " \"$@\"\n");
  }
}

// Creates a space in a process of its own, which a run of a tool spoils. Whether it has come to that run.
bool CreateSpoiled(const RequestedSpace &kind, const std::string &run, bool isKilled) {
  // All three files are written before the fork, so the worker's first tool is run 1. An empty
  // worker file means that the tool only fails.
  Put("/tmp/runs", "0\n");
  Put("/tmp/worker", "\n");
  Put("/tmp/fault", run + '\n');
  const pid_t worker = fork();
  if (worker == 0) {
    // The worker notes its own pid, since the kill has to hit the process that runs the library,
    // not the shell between it and the tool.
    if (isKilled) Put("/tmp/worker", std::to_string(getpid()) + '\n');
    const Request request(kind);
    char path[128];
    // _exit leaves out the exit handlers and buffered output that the child has inherited from the
    // test program.
    _exit(TEBOSpaceCreate(&request.input, path, sizeof path) == 0 ? 0 : 1);
  }
  int status;
  waitpid(worker, &status, 0);
  // The worker's status says nothing here, as a creation may get over a failed tool. An emptied
  // fault file proves that the run was reached; if the creation ended earlier, the pattern is
  // still there and the answer is false.
  return Text("/tmp/fault") == "\n";
}

// Each path is followed by a blank, as in "/dev/md2 /dev/md3 ", so expected lists can be put
// together by appending. A failure gives a text of its own, which can't be mistaken for an empty
// list.
std::string Listed() {
  SPACE_INFO *spaces = nullptr;
  if (TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces) < 0) return "a failure";
  std::string paths;
  for (const SPACE_INFO *space = spaces; space; space = space->next) paths += Format("%s ", space->path);
  TEBOSpaceInfoFree(spaces);
  return paths;
}

// Asks the kernel and not the library, so an array that belongs to no listed space shows up, too.
std::string Arrays() { return Shell("ls /sys/block | grep ^md"); }

// The code of a creation that must fail.
int Refusal(const RequestedSpace &kind) {
  const Request request(kind);
  char path[128];
  EQUAL(TEBOSpaceCreate(&request.input, path, sizeof path), -1);
  return TLIBCErrGet();
}

}  // namespace

TEST("a request that can't become a space is refused before anything is touched") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  const RequestedSpace mirror = {"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdx sdy"};
  // Each case spoils one thing in a fresh copy of the mirror of two disks. RAID_5, for example,
  // would need a third disk, and two spares out of two disks leave no member.
  const struct {
    const char *name;
    void (*spoil)(SPACE_CREATE_INPUT &);
  } cases[] = {
      {"an expansion unit's array", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_EUNIT_RAID; }},
      {"too few disks", [](SPACE_CREATE_INPUT &input) { input.level = RAID_5; }},
      {"spares alone", [](SPACE_CREATE_INPUT &input) { input.spares = 2; }},
      {"fewer spares than none", [](SPACE_CREATE_INPUT &input) { input.spares = -1; }},
      {"no such level", [](SPACE_CREATE_INPUT &input) { input.level = 3; }},
      {"a cache", [](SPACE_CREATE_INPUT &input) { input.referenceType = SPACE_REF_SSD_CACHE; }},
      {"a disk twice", [](SPACE_CREATE_INPUT &input) { TLIBCSzListPush(&input.disks, "/dev/sdx"); }},
      {"more protection than disks",
       [](SPACE_CREATE_INPUT &input) {
         input.deviceType = SPACE_DEV_VXR;
         input.protection = 2;
       }},
      {"no protection", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_VXR; }},
      {"no groups", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_RAID_GROUP; }},
      {"two lines", [](SPACE_CREATE_INPUT &input) { strcpy(input.description, "a\n[/dev/md3]"); }},
      {"a text without end", [](SPACE_CREATE_INPUT &input) { memset(input.reference, 'a', sizeof input.reference); }},
      {"no group's path", [](SPACE_CREATE_INPUT &input) { strcpy(input.vgPath, "/dev/sda"); }},
      {"a LUN that would pass for an unused space",
       [](SPACE_CREATE_INPUT &input) {
         input.referenceType = SPACE_REF_ISCSI;
         strcpy(input.reference, "@unused");
       }},
      {"a LUN that would pass for a volume",
       [](SPACE_CREATE_INPUT &input) {
         input.referenceType = SPACE_REF_ISCSI;
         strcpy(input.reference, "/volume2");
       }},
  };
  for (const auto &each : cases) {
    Request request(mirror);
    each.spoil(request.input);
    char path[128];
    // The error code alone doesn't tell when the refusal came, so /tmp/space must not have
    // appeared either. TestFailed names the case, as all of them share this line.
    if (TEBOSpaceCreate(&request.input, path, sizeof path) != -1 || TLIBCErrGet() != kErrBadParameter ||
        access("/tmp/space", F_OK) == 0)
      TestFailed(__FILE__, __LINE__, each.name);
  }
}

TEST("a disk that another process is at work on becomes no space") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  // The pipe tells when the other process has its lock. Without it the creation could be tried too
  // early and find the disk free.
  int held[2];
  CHECK(pipe(held) == 0);
  const pid_t other = fork();
  if (other == 0) {
    const ChangeLock lock("/dev/sdy", 0);
    // The empty string still has its closing zero, which is the one byte sent. The process then
    // sleeps and keeps the lock until it is killed.
    CHECK(write(held[1], "", 1) == 1);
    pause();
  }
  char none;
  CHECK(read(held[0], &none, 1) == 1);
  const RequestedSpace mirror = {"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdx sdy"};
  EQUAL(Refusal(mirror), kErrDiskInSpace);
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  // The second way to be at work on a disk is an entry of disk and pid in this file. The pid is
  // that of the test itself, a process that is surely running.
  Put("/tmp/diskerasingpid", Format("/dev/sdy=%d\n", getpid()));
  EQUAL(Refusal(mirror), kErrDiskInSpace);
  unlink("/tmp/diskerasingpid");
  // With lock and entry gone the code changes, which shows that the two refusals before came from
  // the other process and not from the missing disk.
  EQUAL(Refusal(mirror), kErrBadParameter);  // there is no such disk
}

KERNEL_TEST("a creation that fails or is killed at any step touches no other space and is mended by the next one") {
  const struct {
    const char *run;  // "make test-faults" spoils each one
    bool isKilled;
  } faults[] = {
      {"*mdadm -C /dev/md4 *", true},        // between two arrays
      {"*mdadm --zero-superblock *", true},  // while the next one takes apart what is left
      {"*lvcreate *", false},
  };
  // The bar separates the groups, and each becomes an array of its own. The bystander has md2, so
  // these are md3 and md4, and a kill at the creation of md4 leaves md3 behind.
  const RequestedSpace kind = {"two groups", SPACE_DEV_RAID_GROUP, SPACE_REF_VOLUME, RAID_1, 0, "sdb|sdc"};
  const auto onDisk = [](const char *disk) {
    return RequestedSpace{disk, SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, disk};
  };
  PrepareDisks();
  MakeSystemArrays();
  PutFaultyTools();
  // On the system's only disk: what is taken apart is not the system.
  CHECK(CreateSpoiled(onDisk("sda"), "*pvremove *", true));
  // This space stays mounted with files in it through all faults, and CheckFolder looks at them at
  // the end.
  const std::string bystander = Create(onDisk("sda"));
  Shell("mkfs.ext4 -q -F -E nodiscard " + bystander + " 500M; mkdir -p /tmp/data; mount " + bystander + " /tmp/data");
  FillFolder("/tmp/data");
  // The states to compare with: the bystander alone, its arrays, and the list once the new space
  // has joined it, "/dev/md2 /dev/vg1000/lv ".
  const std::string others = Listed(), arrays = Arrays(), made = others + "/dev/vg1000/lv ";

  // Somebody's own disks, on eSATA and USB, get not even a mark. One in a bay may be mounted.
  for (const char *disk : {"sdf", "sdh", "md2"}) EQUAL(Refusal(onDisk(disk)), kErrBadParameter);
  Shell("for d in sdf sdh; do cmp -n 1000000 /dev/$d /dev/zero; done");
  Shell("mkfs.ext4 -q -E nodiscard /dev/sdd 100M; mkdir /tmp/own; mount /dev/sdd /tmp/own");
  EQUAL(Refusal(onDisk("sdd")), kErrDiskInSpace);
  Shell("umount /tmp/own");

  if (getenv("EVERY_FAULT")) {
    for (const bool isKilled : {true, false}) {
      // Spoils run 1, then run 2 and so on, until a creation ends before the run is reached. The
      // blank after the number matters: "1 *" fits "1 /sbin/mdadm ..." but not "11 /sbin/mdadm
      // ...".
      for (int run = 1; CreateSpoiled(kind, Format("%d *", run), isKilled); run++) {
        // A killed worker can't tidy up, so a request for a disk that doesn't exist is made: it is
        // refused, but only after the leftovers are gone. After a mere failure the library must
        // have tidied up by itself.
        if (isKilled) Refusal(onDisk("sdz"));                               // a creation begins with what others left
        if (Listed() == made) EQUAL(TEBOSpaceDelete("/dev/vg1000/lv"), 0);  // it was complete, or could do without
        EQUAL(Listed(), others);
        EQUAL(Arrays(), arrays);
      }
      // The call that ended the loop met no fault and left a whole space. It has to go before the
      // next round starts from run 1.
      EQUAL(Listed(), made);
      EQUAL(TEBOSpaceDelete("/dev/vg1000/lv"), 0);
    }
  }
  for (const auto &fault : faults) {
    // Here the run must be reached, or the pattern no longer fits what the library calls. The list
    // has to be right at once; the arrays are compared after the last fault, whose creation also
    // clears what the killed ones left.
    CHECK(CreateSpoiled(kind, fault.run, fault.isKilled));
    EQUAL(Listed(), others);
  }
  EQUAL(Arrays(), arrays);
  EQUAL(Create(kind), "/dev/vg1000/lv");
  EQUAL(Listed(), made);
  // The group is switched off first, because mdadm doesn't stop an array that is in use.
  Shell("vgchange -qan vg1000 > /dev/null && mdadm -qS /dev/md4");  // half of it is missing
  // Two are still counted, the bystander and the damaged space: one that lacks an array is
  // reported as crashed and doesn't vanish from the list.
  EQUAL(TEBOSpaceMapFileDump(), 2);
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet("/dev/vg1000/lv", &space), 1);
  EQUAL(space->status, SPACE_STATUS_VG_CRASHED);
  TEBOSpaceInfoFree(space);
  // With its second array back, the space can be deleted completely, which the comparison of the
  // arrays then shows.
  Shell("mdadm -qA /dev/md4 /dev/sdc3");
  EQUAL(TEBOSpaceMapFileDump(), 2);
  EQUAL(TEBOSpaceDelete("/dev/vg1000/lv"), 0);
  EQUAL(Listed(), others);
  EQUAL(Arrays(), arrays);
  // No file with "creat" in its name may remain. grep prints 0 but exits with 1 when nothing
  // matches, hence the "|| true".
  EQUAL(Shell("ls /etc/space | grep -c creat || true"), "0\n");

  // A group from another machine gets the name that a new one was to have.
  const PTLIBSZLIST member = MakePartitions("sde", 64);
  EQUAL(Create("/dev/md9", RAID_1, member, 1), 0);
  TLIBCSzListFree(member);
  EQUAL(LVMCreate(Words("/dev/md9"), "/dev/vg9", "lv", nullptr, 0), 0);
  // The rename happens after the library has chosen vg1 and right before the real vgcreate, which
  // then finds the name taken.
  Put("/sbin/vgcreate", "#!/bin/sh\n/sbin/lvm vgrename vg9 vg1 > /dev/null\nexec /sbin/lvm vgcreate \"$@\"\n");
  Refusal({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd"});
  // The failed creation must not remove vg1 while tidying up, although it has the expected name:
  // the volume in it is the other machine's.
  EQUAL(Shell("ls /dev/vg1"), "lv\n");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
}

KERNEL_TEST("disks whose sectors don't go with those of others are refused before anything is written to them") {
  PrepareDisks();
  // Bit 0 of the mask is sda. 0x5f covers sda to sde and sdg; 0x35f adds bits 8 and 9, which are
  // sdi and sdj.
  Shell("sed -i 's/0x5f/0x35f/' /etc.defaults/teboinfo.conf");  // also what comes as sdi is its own
  MakeSystemArrays();
  // A disk of 8 GiB with sectors of 4096 bytes, which exists as long as this object does.
  const ServedDisk disk(8ULL << 30, 4096);
  const std::string name = disk.path.substr(strlen("/dev/"));
  // A refusal that came too late would have left new partitions, and these would change this list.
  const auto partitions = [] { return Shell("ls /dev/sd[b-i]*"); };
  std::string before = partitions();
  // No group takes arrays with different sectors.
  for (const auto &[kind, disks] : {std::pair(SPACE_DEV_VXR, "sdb " + name + " sde sdg"),
                                    std::pair(SPACE_DEV_RAID_GROUP, "sdb " + name + "|sde sdg")}) {
    EQUAL(Refusal({"mixed disks", kind, SPACE_REF_VOLUME, RAID_1, 1, disks.c_str()}), kErrNotSupported);
    EQUAL(partitions(), before);
  }
  // An initiator would not find its partitions any more.
  const std::string lun = Create({"a LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdc"});
  before = partitions();
  // Ask takes a function with one argument, so the kind of task is bound here.
  const auto mirror = [](const SPACE_ADD_DISK_INPUT *request) {
    return TEBOSpaceMigrate(request, SPACE_TASK_ADD_MIRROR);
  };
  EQUAL(Ask(lun, disk.path, mirror), -1);
  EQUAL(partitions(), before);
  // A cache would write to its other SSD alone.
  Shell("echo 'support_ssd_cache=\"yes\"' >> /etc.defaults/teboinfo.conf");
  const Words ssds("/dev/sdb /dev/sdd");
  SPACE_INFO *space = ReadSpace(lun);
  char *uuid = TEBOSpaceUUIDGet(space), cache[128];
  const SSD_CACHE_CREATE_REQ request = {RAID_1, ssds, uuid, 0, nullptr, SSD_CACHE_MODE_AROUND};
  EQUAL(TEBOSpaceSSDCacheCreate(&request, cache, sizeof cache), 0);
  TEBOSpaceInfoFree(space);
  free(uuid);
  // Takes one SSD out of the mirror, so that a repair has a place to fill.
  EQUAL(RAIDRemoveDisk(cache, "/dev/sdd1", 1), 0);
  space = ReadSpace(cache);
  // The first SSD goes with the one that is left and must be accepted. It shows that the second is
  // refused for its sectors and not because the repair itself is impossible.
  for (const auto &[ssd, isValid] : {std::pair<std::string, int>("/dev/sdg", 1), {disk.path, 0}}) {
    const Words other(ssd);
    SPACE_ADD_DISK_INPUT repair = {};
    repair.space = space;
    repair.disks = other;
    EQUAL(IsAddDiskInputValid(SPACE_TASK_REPAIR, &repair), isValid);
  }
  TEBOSpaceInfoFree(space);

  const std::string path = Create({"one disk", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, name.c_str()});
  before = partitions();
  // The other way round: here the space stands on the disk with large sectors, and the ordinary
  // ones are refused.
  EQUAL(Ask(path, "/dev/sde /dev/sdg", TEBOSpaceExpand), -1);
  EQUAL(partitions(), before);
  // Everything has to let go of the served disk before it disappears at the end of the test. Its
  // partition 1 is in md0 and partition 2 in md1; each is marked as failed first, since mdadm
  // doesn't remove a working member.
  Shell(
      Format("vgchange -qan; mdadm -qS /dev/md4; for how in -f -r; do for i in 0 1; do mdadm -q /dev/md$i $how "
             "%s$((i + 1)); done; done; true",
             disk.path.c_str()));
}

KERNEL_TEST("a large array has a write-intent bitmap again after an expansion that was cut off") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = Create({"a large disk", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdg"});
  CHECK(Text("/sys/block/md2/md/bitmap/location") != "none\n");
  // Brings about the state after the cut: the array is whole but has no bitmap. An expansion
  // without new disks must put it back.
  Shell("mdadm -q --grow --bitmap=none " + path);
  EQUAL(Ask(path, "", TEBOSpaceExpandUnalloc), 0);
  CHECK(Text("/sys/block/md2/md/bitmap/location") != "none\n");
}

KERNEL_TEST("who deletes or formats a space by an old record touches none that was made since") {
  PrepareDisks();
  MakeSystemArrays();
  const RequestedSpace volume = {"a volume", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb"},
                       lun = {"a LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdc"};
  const std::string path = Create(volume);
  // The record is read before the deletion and describes md2 on sdb. Afterwards md2 is on sdc and
  // sdb belongs to md3, so neither path nor disk alone may be enough to accept it.
  SPACE_INFO *old = nullptr;
  EQUAL(TEBOSpaceInfoGet(path.c_str(), &old), 1);
  EQUAL(TEBOSpaceDelete(path.c_str()), 0);
  EQUAL(Create(lun), path);           // one has its path,
  EQUAL(Create(volume), "/dev/md3");  // another one its disk
  EQUAL(TEBOSpaceDeleteByInfo(old), -1);
  EQUAL(TEBOVolumeCreate(old, FS_EXT4), -1);
  EQUAL(TEBOSpaceMapFileDump(), 2);
  EQUAL(Listed(), "/dev/md2 /dev/md3 ");
  TEBOSpaceInfoFree(old);

  // What doesn't run any more goes from its disks, too: it would come back.
  const RequestedSpace kinds[] = {{"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdd"},
                                  {"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd"},
                                  {"two groups", SPACE_DEV_RAID_GROUP, SPACE_REF_VOLUME, RAID_1, 0, "sdd|sde"}};
  for (const RequestedSpace &kind : kinds) {
    const std::string stopped = Create(kind);
    // md2 and md3 are taken, so the space's first array is md4. Of the two groups only that one is
    // stopped, and md5 goes on running.
    Shell("udevadm settle; vgchange -qan > /dev/null; mdadm -qS /dev/md4");
    if (kind.deviceType == SPACE_DEV_RAID_GROUP) EQUAL(TEBOSpaceMapFileDump(), 3);  // which forgets the array
    EQUAL(TEBOSpaceDelete(stopped.c_str()), 0);
    // A member partition is either gone or has no superblock left. sde serves only the last kind,
    // so its partition may not exist at all.
    for (const char *member : {"/dev/sdd3", "/dev/sde3"}) {
      RAID_SB sb;
      CHECK(access(member, F_OK) != 0 || RAIDSBGet(member, &sb) == 0);
    }
    EQUAL(Listed(), "/dev/md2 /dev/md3 ");
  }
}

KERNEL_TEST("two processes create spaces at a time, and each listing meanwhile is whole") {
  const RequestedSpace kinds[] = {{"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"},
                                  {"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd sde"}};
  PrepareDisks();
  MakeSystemArrays();
  pid_t makers[2];
  for (int i = 0; i < 2; i++) {
    makers[i] = fork();
    // The child's exit code is 0 if Create returned a path, which the parent checks when it
    // collects the child.
    if (makers[i] == 0) _exit(Create(kinds[i]).empty());
  }
  int running = 2, most = 0;
  while (running > 0) {
    for (pid_t &maker : makers) {
      int status;
      // WNOHANG lets the listing go on while the makers work. A finished one is set to 0 and
      // skipped, as waitpid would take 0 for any child of the process group.
      if (maker == 0 || waitpid(maker, &status, WNOHANG) != maker) continue;
      EQUAL(status, 0);
      maker = 0;
      running--;
    }
    SPACE_INFO *spaces = nullptr;
    const int count = TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces);
    CHECK(count >= most);  // none is ever missing
    most = count;
    // Whatever is listed must be finished: no error status, its final reference, and both disks of
    // its mirror in sync.
    for (const SPACE_INFO *space = spaces; space; space = space->next) {
      EQUAL(space->status, 0);
      EQUAL(space->reference, space->referenceType == SPACE_REF_POOL ? "/dev/vg1" : "/volume1");
      CHECK(space->raids && RAIDDiskCount(space->raids->info->disks, RAID_DISK_IN_SYNC) == 2);
    }
    TEBOSpaceInfoFree(spaces);
  }
  // The pass that collects the last maker still makes a listing, so this is the final number.
  EQUAL(most, 2);
  EQUAL(Shell("ls /etc/space | grep -c creat || true"), "0\n");

  // A LUN that was cut off before it had a name takes no room from the pool, and its place goes to the next.
  const auto cutOff = [](const SPACE_CREATE_INPUT &request) {
    Shell("rm /sbin/lvcreate");
    Put("/sbin/lvcreate", "#!/bin/sh\n/sbin/lvm lvcreate \"$@\"; read worker < /tmp/worker; kill -9 $worker\n");
    const pid_t worker = fork();
    if (worker == 0) {
      Put("/tmp/worker", std::to_string(getpid()) + '\n');
      char path[128];
      _exit(TEBOSpaceCreate(&request, path, sizeof path));
    }
    waitpid(worker, nullptr, 0);
    Shell("ln -sf lvm /sbin/lvcreate; rm -r /tmp/space");  // the machine starts again
    // The two are the mirror and the pool. What lies inside the pool doesn't add to this number.
    EQUAL(TEBOSpaceMapFileDump(), 2);
  };
  SPACE_CREATE_INPUT lun = {SPACE_REF_ISCSI}, volume = {SPACE_REF_VOLUME};
  lun.mebibytes = volume.mebibytes = 100;
  for (SPACE_CREATE_INPUT *each : {&lun, &volume}) CopyText(each->poolPath, sizeof each->poolPath, "/dev/vg1");
  CopyText(lun.reference, sizeof lun.reference, "LUN-1");
  CopyText(volume.reference, sizeof volume.reference, "/volume2");
  char path[128];
  cutOff(lun);
  EQUAL(Shell("ls /dev/vg1"), "iscsi_0\ntebo_vg_reserved_area\n");
  EQUAL(TEBOSpaceCreate(&lun, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1/iscsi_0");

  // A volume that was cut off is not there, but for somebody who uses it all the same: then it stays.
  cutOff(volume);
  const std::string before = Listed();
  CHECK(before.find("volume_2") == std::string::npos);
  // Data in the second sector marks the volume as used by somebody. Switched off, it has no device
  // whose content could be looked at when the next creation clears leftovers.
  Shell("echo mine | dd of=/dev/vg1/volume_2 bs=512 seek=1 conv=fsync 2> /dev/null; lvchange -qan vg1/volume_2");
  CopyText(lun.reference, sizeof lun.reference, "lv");  // no name of the system's
  EQUAL(TEBOSpaceCreate(&lun, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1/iscsi_1");
  Shell("lvchange -qay vg1/volume_2; udevadm settle");
  EQUAL(TEBOSpaceMapFileDump(), 2);
  CHECK(Listed().find("/dev/vg1/volume_2") != std::string::npos);
  EQUAL(Shell("ls /dev/vg1 /etc/space | grep -v history | xargs"),
        "/dev/vg1: iscsi_0 iscsi_1 tebo_vg_reserved_area volume_2 /etc/space:\n");

  // A record whose array, group or volume was another one deletes nothing.
  const struct {
    const char *path;
    // Points into the record itself, so the caller can alter the id in place.
    char *(*id)(SPACE_INFO &);
  } others[] = {{"/dev/vg1", [](SPACE_INFO &space) { return space.raids->info->uuid; }},
                {"/dev/vg1", [](SPACE_INFO &space) { return space.vg->uuid; }},
                {"/dev/vg1/volume_2", [](SPACE_INFO &space) { return space.vg->uuid; }},
                {"/dev/vg1/volume_2", [](SPACE_INFO &space) {
                   LVM_LV *lv = space.vg->lvs;
                   while (strcmp(lv->path, space.path) != 0) lv = lv->next;
                   return lv->uuid;
                 }}};
  for (const auto &other : others) {
    SPACE_INFO *old = nullptr;
    EQUAL(TEBOSpaceInfoGet(other.path, &old), 1);
    // One flipped bit, such as '0' to '1', makes a record that differs from the real space in this
    // id alone.
    other.id(*old)[0] ^= 1;
    EQUAL(TEBOSpaceDeleteByInfo(old), -1);
    EQUAL(TLIBCErrGet(), kErrConflict);
    TEBOSpaceInfoFree(old);
  }
}

KERNEL_TEST("who deletes a space touches no group that others have on their disks and LUNs") {
  PrepareDisks();
  MakeSystemArrays();
  const RequestedSpace lun = {"a LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdb"};
  const std::string deleted = Create(lun),
                    other = Create({"another LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdc"});
  // A client, whose clock goes ahead, has a group on both LUNs. The disk in the next bay comes from a PC.
  Shell("date -s tomorrow > /dev/null; vgcreate -q vg7 " + deleted + " " + other +
        " && lvcreate -q -n lv -L 64M vg7 && vgchange -qan vg7 && "
        "vgcreate -q vg8 /dev/sdd; date -s yesterday > /dev/null");
  EQUAL(TEBOSpaceDelete(deleted.c_str()), 0);
  // A new array in the place of the LUN shows its part of the group, and the device manager brings that up.
  Shell("mv /sbin/mdadm /sbin/mdadm.real");
  // Runs the real mdadm, and after each successful -C switches on vg7 before the library gets
  // control back. So the new array is already in use by a foreign group at its next step.
  Put("/sbin/mdadm",
      "#!/bin/sh\n/sbin/mdadm.real \"$@\" || exit\n[ $1 != -C ] || vgchange -qay vg7 > /tmp/brought-up 2>&1\n");
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdb"}), "/dev/vg1");
  // Without this check the test would also pass if the old group had not come up at all.
  EQUAL(Shell("grep -o 'now active' /tmp/brought-up"), "now active\n");
  for (const auto &[device, group] : {std::pair(other, "vg7"), {"/dev/sdd", "vg8"}})
    EQUAL(Trim(Shell(Format("vgs --devices %s --noheadings -o name", device.c_str()))), group);
}

KERNEL_TEST("used disks without a partition table become a space where the device manager assembles arrays") {
  const RequestedSpace mirror = {"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"};
  PrepareDisks();
  MakeSystemArrays();
  Shell("mdadm -qS " + Create(mirror));
  for (const char *disk : {"sdb", "sdc"}) {
    // The disk must leave the system's arrays before its start is overwritten.
    EQUAL(TLIBDiskRemoveFromSysAndSwap(disk), 1);
    // Wiping the first MiB removes the partition table but not the superblocks further in. The new
    // array covers the whole disk with metadata 1.0, which lies at the end, so old and new traces
    // are both on the disk.
    Shell(
        Format("dd if=/dev/zero of=/dev/%s bs=1M count=1 conv=fsync 2> /dev/null; udevadm settle; "
               "mdadm -q -C /dev/md5 -R -e 1.0 -l1 -n2 -z 200M /dev/%s missing; mdadm -qS /dev/md5",
               disk, disk));  // each was a whole member, too
  }
  // From here on arrays are assembled as soon as their members appear, so any superblock that is
  // left would bring one back. It is switched off again at the end.
  AssembleArrays(true);
  EQUAL(TEBOSpaceDelete(Create(mirror).c_str()), 0);
  EQUAL(Arrays(), "md0\nmd1\n");  // and none comes back
  AssembleArrays(false);
}
