/*
 * Tests the registry of spaces: the mapping file, the files that announce running tasks, and the
 * lookups that join both. PutMapping writes a fixed registry of a pool, a volume and a cache, and
 * Names and Listed turn what is read back into one line of text. Lists belong to the caller, who
 * frees them with TEBOSpaceInfoFree. Later tests fork processes and replace vgs by a script, to
 * check that making the registry anew neither holds the lock while it looks at the machine nor
 * overwrites newer facts.
 */
#include <sys/wait.h>
#include <tebosdk/space.h>

#include <functional>

#include "base/change.h"
#include "tests/test.h"

namespace {

constexpr char kMapping[] = "/tmp/space/space_mapping.xml";

// A pool with two volumes and a LUN, a volume on an array of its own, and the cache of that volume.
void PutMapping() {
  // The cache's reference ends in e:f, the uuid of /dev/md4, which is how it is tied to that
  // volume. The LUN's name has an escaped character, so that reading has to undo it.
  Put(kMapping, R"(<?xml version="1.0" encoding="UTF-8"?>
<spaces>
  <space path="/dev/vg1" reference="@storage_pool" >
    <device>
      <lvm path="/dev/vg1" uuid="vg-uuid" designed_pv_counts="2" status="normal" total_size="8589934592" free_size="5" pe_size="4194304">
        <raids>
          <raid path="/dev/md2" uuid="a:b" level="raid5+spare" version="1.2"></raid>
          <raid path="/dev/md3" uuid="c:d" level="raid10" version="1.2"></raid>
        </raids>
      </lvm>
    </device>
    <reference>
      <volumes>
        <volume path="/volume1" dev_path="/dev/vg1/volume_1"></volume>
        <volume path="/volume2" dev_path="/dev/vg1/volume_2"></volume>
      </volumes>
      <iscsitrgs><iscsitrg path="Tom &amp; Ann" dev_path="/dev/vg1/iscsi_0"></iscsitrg></iscsitrgs>
    </reference>
  </space>
  <space path="/dev/md4" reference="/volume3" >
    <device><raid path="/dev/md4" uuid="e:f" level="raid1" version="1.2"></raid></device>
    <reference><volume path="/volume3" dev_path="/dev/md4"></volume></reference>
  </space>
  <space path="/dev/md5" reference="@ssd_cache:e:f" >
    <device><raid path="/dev/md5" uuid="g:h" level="raid0" version="1.2"></raid></device>
    <reference></reference>
  </space>
</spaces>
)");
}

std::string Names(const SPACE_INFO *list) {
  std::string names;
  // The number in brackets is the type: 1 for a volume, 4 for a pool, 8 for a cache.
  for (; list; list = list->next) names += Format("%s=%s(%d) ", list->path, list->reference, list->referenceType);
  return names;
}

std::string Listed(const SPACE_FILTER &filter) {
  SPACE_INFO *list = nullptr;
  const int count = TEBOSpaceInfoFilter(&filter, &list);
  const std::string names = Names(list);
  // Each space adds one bracket to the text, so this compares the returned count with the real
  // length of the list. A failure, being negative, doesn't pass either.
  CHECK(count == std::count(names.begin(), names.end(), '('));
  TEBOSpaceInfoFree(list);
  return names;
}

}  // namespace

TEST("the mapping file is read as it was written") {
  PutMapping();
  SPACE_INFO *list = nullptr;
  EQUAL(TEBOSpaceMapFileParse(kMapping, &list), 3);
  // The cache's reference loses its "@ssd_cache:" and keeps the uuid; the pool's stays whole.
  EQUAL(Names(list), "/dev/vg1=@storage_pool(4) /dev/md4=/volume3(1) /dev/md5=e:f(8) ");
  EQUAL(list->poolPath, "/dev/vg1");
  EQUAL(list->vg->name, "vg1");
  EQUAL(list->vg->pvCount, 2);
  EQUAL(list->vg->status, 1);
  EQUAL(list->vg->totalSize, 8589934592);
  EQUAL(list->vg->pvs->count, 2);
  // What follows the plus sign in "raid5+spare" doesn't change the level.
  EQUAL(list->raids->info->level, RAID_5);
  EQUAL(list->raids->next->info->level, RAID_10);
  // The two volumes come first in the pool's list, so the LUN is the third.
  const LVM_LV *lun = list->vg->lvs->next->next;
  EQUAL(lun->reference, "Tom & Ann");
  EQUAL(lun->referenceType, SPACE_REF_ISCSI);
  EQUAL(lun->path, "/dev/vg1/iscsi_0");
  // Not in the file, but derived from the device: /dev/vg1/volume_1 gives
  // /dev/mapper/vg1-volume_1.
  EQUAL(list->vg->lvs->mapperPath, "/dev/mapper/vg1-volume_1");
  TEBOSpaceInfoFree(list);

  list = nullptr;
  // A file that isn't there means no spaces and is no error; one that can't be understood is an
  // error, and leaves the list null.
  EQUAL(TEBOSpaceMapFileParse("/tmp/none.xml", &list), 0);
  EQUAL(TEBOSpaceMapFileParse("/etc/passwd", &list), -1);
  for (const char *text : {"", "<space></space>", "<spaces>"}) {
    Put("/tmp/bad.xml", text);
    EQUAL(TEBOSpaceMapFileParse("/tmp/bad.xml", &list), -1);
  }
  CHECK(!list);
}

TEST("spaces are listed with the volumes of their pools, and found by what is known of them") {
  EQUAL(Listed({}), "");
  PutMapping();
  // Nothing of it runs on this machine: a pool without arrays can't be described, the others are crashed.
  EQUAL(Listed({}), "/dev/md4=/volume3(1) /dev/md5=e:f(8) ");
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet("/dev/md4", &space), 1);
  EQUAL(TEBOSpaceIsCrashed(space), 1);
  EQUAL(space->action, SPACE_ACTION_IDLE);
  TEBOSpaceInfoFree(space);
  space = nullptr;
  // Paths are compared whole: /dev/md4 is registered, but it is no match for /dev/md40.
  EQUAL(TEBOSpaceInfoGet("/dev/md40", &space), 0);

  SPACE_FILTER filter = {};
  filter.reference = "/volume3";
  EQUAL(Listed(filter), "/dev/md4=/volume3(1) ");
  // The types are bits of a mask, and the filter holds a pointer to it, so the variable has to
  // outlive the calls. The pool matches too, but is not listed for the reason above.
  const int cachesAndPools = SPACE_REF_SSD_CACHE | SPACE_REF_POOL;
  filter = {};
  filter.referenceTypes = &cachesAndPools;
  EQUAL(Listed(filter), "/dev/md5=e:f(8) ");

  // The device of a layer stands for the space below it.
  Put("/tmp/vspace_layer.status", "e:f=\"SPACE:/dev/md4,FCACHE:/dev/mapper/cachedev_0,REFERENCE:/volume3\"\n");
  // The layer's line is found by the uuid e:f. The path stays that of the space, and the device
  // asked for becomes topPath.
  EQUAL(TEBOSpaceInfoGet("/dev/mapper/cachedev_0", &space), 1);
  EQUAL(space->path, "/dev/md4");
  EQUAL(space->topPath, "/dev/mapper/cachedev_0");
  TEBOSpaceInfoFree(space);

  Put("/tmp/.no_volume", "");
  // While this file exists, no space is listed, though the mapping is still there.
  EQUAL(Listed({}), "");
}

TEST("a filter takes every fact into account") {
  PutMapping();
  SPACE_INFO *list = nullptr;
  TEBOSpaceMapFileParse(kMapping, &list);
  SPACE_INFO *pool = list, *volume = list->next;
  // Searches the parsed list in memory, so the state of the machine plays no part and the pool can
  // be found here.
  const auto found = [&list](const SPACE_FILTER &filter) {
    SPACE_INFO *space;
    return TEBOSpaceInfoSearch(list, &filter, &space) == 1 ? std::string(space->path) : "";
  };
  SPACE_FILTER filter = {};
  filter.vgUuid = "vg-uuid";
  EQUAL(found(filter), "/dev/vg1");
  filter = {};
  // /dev/md3 is the pool's second array, so the search has to go past the first.
  filter.raidPath = "/dev/md3";
  EQUAL(found(filter), "/dev/vg1");
  filter = {};
  filter.poolPath = "/dev/vg1";  // what lies in it, not the pool
  EQUAL(found(filter), "");
  // The pool has this poolPath itself and was passed over; now that the volume has it too, the
  // volume is found.
  CopyText(volume->poolPath, sizeof volume->poolPath, "/dev/vg1");
  EQUAL(found(filter), "/dev/md4");
  filter = {};
  // A pool can't be found by its reference.
  filter.reference = pool->reference;
  EQUAL(found(filter), "");
  volume->deviceType = SPACE_DEV_DISK;
  CopyText(volume->path, sizeof volume->path, "/dev/sdb3");
  filter = {};
  filter.disk = "/dev/sdb";
  // Leaves the volume as the one space on a bare disk, found by the disk of its partition:
  // /dev/sdb3 lies on /dev/sdb, but not on /dev/sdbb.
  pool->deviceType = volume->next->deviceType = SPACE_DEV_RAID;
  EQUAL(found(filter), "/dev/sdb3");
  filter.disk = "/dev/sdbb";
  EQUAL(found(filter), "");

  // Takes the space out of the list without freeing it, so the two are freed separately.
  EQUAL(TEBOSpaceSplitFromList(&list, volume)->path, "/dev/sdb3");
  EQUAL(Names(list), "/dev/vg1=@storage_pool(4) /dev/md5=e:f(8) ");
  TEBOSpaceInfoFree(volume);
  TEBOSpaceInfoFree(list);
}

TEST("a storage task is announced to all processes, and its space shows it") {
  SPACE_BUILD_FILE_OBJ *tasks = nullptr;
  EQUAL(TEBOSpaceBuildFileGet(&tasks), 0);
  CHECK(!tasks);
  PutMapping();
  SPACE_BUILD_FILE_OBJ *task = TEBOSpaceBuildFileObjAlloc();
  // 7 is the task's sequence, which stays the same; the 8 of the update below is the step it has
  // reached.
  EQUAL(TEBOSpaceBuildFileObjInit(7, SPACE_TASK_CREATE, 1, "/volume9", SPACE_REF_VOLUME, SPACE_DEV_RAID, task), 0);
  for (const char *disk : {"/dev/sda", "/dev/sdb", "/dev/sdc"}) TLIBCSzListPush(&task->disks, disk);
  // One of the three disks becomes the spare, so the array is shown with two disks and one spare.
  task->addsSpare = 1;
  task->raidLevel = RAID_1;
  EQUAL(TEBOSpaceBuildFileSet(task), 0);
  EQUAL(TEBOSpaceBuildFileUpdate(8, "/dev/md9", task), 0);

  SPACE_INFO *space = nullptr;
  SPACE_FILTER filter = {};
  filter.reference = "/volume9";
  // /volume9 is not in the mapping file; this space is made up from the task's file alone.
  EQUAL(TEBOSpaceInfoFilter(&filter, &space), 1);
  int code;
  EQUAL(TEBOSpaceIsActing(space, &code), 1);
  EQUAL(code, SPACE_TASK_CREATE);
  EQUAL(space->step, 8);
  EQUAL(space->pid, getpid());
  EQUAL(space->raids->info->raidDisks, 2);
  EQUAL(RAIDDiskCount(space->raids->info->disks, RAID_DISK_SPARE), 1);
  TEBOSpaceInfoFree(space);

  // Files that are being written, that have just gone or whose process is dead are no tasks.
  Put("/tmp/space/space_building_1_2.tmp", "");
  Put("/tmp/space/space_building_999999_1", "path=/dev/md4\n");
  // A link to nothing behaves like a file that went away between listing the folder and opening
  // it.
  Shell("ln -s gone /tmp/space/space_building_1_3");
  EQUAL(TEBOSpaceBuildFileGet(&tasks), 0);
  CHECK(tasks && !tasks->next);
  EQUAL(tasks->path, "/volume9");
  EQUAL(tasks->sequence, 7);
  EQUAL(tasks->buildingDevices->items[0], "/dev/md9");
  const SPACE_BUILD_FILE_SEARCH byDisk = {nullptr, "/dev/sdb"}, byOther = {"/volume8", "/dev/sdd"};
  // A task is found by one of its disks even if no reference is given.
  CHECK(TEBOSpaceBuildFileSearch(tasks, &byDisk) == tasks);
  CHECK(!TEBOSpaceBuildFileSearch(tasks, &byOther));
  // Reading the tasks also removed the file of the dead process.
  EQUAL(access("/tmp/space/space_building_999999_1", F_OK), -1);
  TEBOSpaceBuildFileObjFree(tasks);

  // A task on a registered space marks it.
  TEBOSpaceBuildFileObjInit(7, 3, 1, "/volume3", SPACE_REF_VOLUME, SPACE_DEV_RAID, task);
  // The process and the sequence are those of the task for /volume9, which this one replaces: the
  // busy spaces below are /dev/md4 alone.
  EQUAL(TEBOSpaceBuildFileSet(task), 0);
  space = nullptr;
  EQUAL(TEBOSpaceInfoGet("/dev/md4", &space), 1);
  EQUAL(space->status, SPACE_STATUS_TASK_LOCKED);
  EQUAL(space->task, 3);
  TEBOSpaceInfoFree(space);
  const int busy = SPACE_ACTION_BUILDING, idle = SPACE_ACTION_IDLE;
  SPACE_FILTER byAction = {};
  byAction.action = &busy;
  EQUAL(Listed(byAction), "/dev/md4=/volume3(1) ");
  byAction.action = &idle;
  EQUAL(Listed(byAction), "/dev/md5=e:f(8) ");
  // The file has one key=value on each line, so a line break inside a value would add a second
  // path. Such a task is refused.
  CopyText(task->poolPath, sizeof task->poolPath, "/dev/vg1\npath=/dev/md4");
  EQUAL(TEBOSpaceBuildFileSet(task), -1);
  EQUAL(TEBOSpaceBuildFileRemove(task), 0);
  // The filter still asks for /volume9, which no task announces any more.
  EQUAL(Listed(filter), "");
  TEBOSpaceBuildFileObjFree(task);
}

TEST("a registry that can't be read is not an empty one") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  // A folder in the place of the file: it exists but can't be read, which must give -1 and not the
  // 0 of a missing file.
  Shell("mkdir -p /tmp/space/space_mapping.xml");
  SPACE_INFO *list = nullptr;
  EQUAL(TEBOSpaceMapFileParse(kMapping, &list), -1);
  EQUAL(TEBOSpaceInfoEnum(SPACE_REF_ALL, &list), -1);
  EQUAL(TEBOSpaceInfoGet("/dev/md4", &list), -1);
  PTLIBSZLIST disks = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&disks, "/dev/sda");
  EQUAL(TEBOSpaceDiskIsInUse(disks), -1);  // a space that took it would destroy what may be there
  TLIBCSzListFree(disks);
}

TEST("a LUN gets no name that the registry takes for something else") {
  for (const char *name : {"@unused", "@storage_pool", "@ssd_cache:a", "/volume3"}) {
    SPACE_INFO lun = {"/dev/vg1000/lv", "LUN-1", "/dev/vg1000/lv"};
    lun.referenceType = SPACE_REF_ISCSI;
    // Names that begin with "@" or "/" stand for pools, caches and volumes in the registry. Both
    // functions refuse them and leave the old name.
    EQUAL(TEBOSpaceReferencePathChg(&lun, name, 0), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
    EQUAL(TEBOSpaceReferencePathUpdate(&lun, SPACE_REF_ISCSI, name), -1);
    EQUAL(lun.reference, "LUN-1");
  }
}

// A disk that answers slowly keeps nobody from the lock, and what others have found out meanwhile stays.
TEST("the registry is made anew without holding up others, and never by an older view") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  PutMapping();
  // Stands in for a slow disk: each run adds a line to /tmp/looks, then waits for /tmp/go. The
  // lines tell how often the machine was looked at.
  Put("/sbin/vgs", "#!/bin/sh\necho >> /tmp/looks; until [ -e /tmp/go ]; do sleep 0.05; done\n");
  const std::function<void()> changes[] = {[] { Put(kMapping, "<spaces></spaces>"); },
                                           [] {
                                             const SPACE_META meta = {"/dev/md4", "", "Photos"};
                                             EQUAL(TEBOSpaceMetaRegister("/dev/md4", &meta), 0);
                                           }};
  for (const auto &change : changes) {
    Shell("rm -f /tmp/go /tmp/looks");
    const pid_t worker = fork();
    if (worker == 0) _exit(TEBOSpaceMapFileDump() < 0);
    // Once the first line is there, the worker is in the middle of its look.
    Shell("until [ -e /tmp/looks ]; do sleep 0.05; done");
    // Succeeds within its short wait only if the worker doesn't hold the lock while it looks.
    EQUAL(TLIBCFileLock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 1), 0);
    change();
    Put("/tmp/go", "");
    EQUAL(TLIBCFileUnlock(LOCK_SPACE), 0);
    int status;
    waitpid(worker, &status, 0);
    EQUAL(status, 0);
    // The first look was older than the change, so the worker had to look again: two lines. One
    // line would mean that it had written its old view.
    EQUAL(Shell("wc -l < /tmp/looks"), "2\n");
  }

  // Who is at work on the names is waited for.
  Shell("rm /tmp/looks");
  std::optional<ChangeLock> held(std::in_place, "/tmp/space/space_meta.status", 5);
  const pid_t worker = fork();
  if (worker == 0) {
    // The child got a copy of the lock with the fork and drops it, so that it waits for the
    // parent's.
    held.reset();
    _exit(TEBOSpaceMapFileDump() < 0);
  }
  // /tmp/go is still there from the last round, so vgs returns at once. The pause gives the worker
  // time to reach the lock on the names.
  Shell("until [ -e /tmp/looks ]; do sleep 0.05; done; sleep 0.3");
  changes[1]();
  held.reset();
  int status;
  CHECK(waitpid(worker, &status, 0) == worker && status == 0);
  // The name was registered after the first look, so a second one is needed here too.
  EQUAL(Shell("wc -l < /tmp/looks"), "2\n");
}

TEST("free names avoid all that are taken") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  Put("/sbin/vgs", "#!/bin/sh\n");
  PutMapping();
  const auto free = [](int kind, int count) {
    PTLIBSZLIST list = TLIBCSzListAlloc(4);
    const int result = TEBOSpacePathUnusedGet(kind, count, &list);
    // Tells an error from a success that found no free name, which gives an empty text.
    std::string names = result < 0 ? "failed" : "";
    for (int i = 0; i < list->count; i++) names += std::string(list->items[i]) + ' ';
    TLIBCSzListFree(list);
    return names;
  };
  // The mapping has /dev/md2 to /dev/md5, so the next two are 6 and 7.
  EQUAL(free(SPACE_UNUSED_RAID, 2), "/dev/md6 /dev/md7 ");
  // A process that really runs, since the files of dead ones don't count. Its output goes
  // elsewhere, or Shell would wait for it to end.
  const std::string other(Trim(Shell("sleep 60 > /dev/null & echo $!")));
  Put(Format("/tmp/space/space_building_%s_1", other.c_str()), "path=/dev/md6\n");
  Put(Format("/tmp/space/space_building_%d_1", getpid()), "path=/dev/md7\n");
  // /dev/md6 is claimed by the other process and skipped. /dev/md7 is claimed by this process
  // itself, which doesn't keep it from being offered.
  EQUAL(free(SPACE_UNUSED_RAID, 2), "/dev/md7 /dev/md8 ");
  EQUAL(free(SPACE_UNUSED_VOLUME, 1), "/volume1 ");  // that of the crashed pool is not listed
  EQUAL(free(SPACE_UNUSED_POOL, 2), "/dev/vg2 /dev/vg3 ");
  // Groups that are no pools are numbered from 1000, apart from the pools, which go on after
  // /dev/vg1.
  EQUAL(free(SPACE_UNUSED_VG, 1), "/dev/vg1000 ");
  EQUAL(free(SPACE_UNUSED_SSD_CACHE, 1), "ssd_1 ");
  EQUAL(free(SPACE_UNUSED_POOL, 0), "");
  // An unknown kind is an error, while asking for no names at all succeeds with none.
  EQUAL(free(7, 1), "failed");
  Put(kMapping, "broken");
  EQUAL(free(SPACE_UNUSED_RAID, 2), "");  // could not ask: none is known to be free
}
