/*
 * Sets the stored settings of LUNs against files, disks and lists of spaces that disagree with
 * them, and checks what repair, restoring and removal make of it. A repair deals with LUNs that
 * the settings know, restoring with those found only on a volume or space; afterwards Settings()
 * and AllFiles() are compared as whole texts, so an unwanted change shows as well. ChangeBefore
 * adds the races: a child works on a LUN while the parent holds its lock and changes it.
 */
#include <sys/wait.h>
#include <tebosdk/iscsilun.h>

#include "base/change.h"
#include "common/iscsi/iscsi_conf.h"
#include "tests/iscsilun/volumes.h"

namespace {

// Makes one link of a list that is built from its end: next is only pointed to, so it has to
// outlive the calls that get the list. The size is 1 MiB for all of them; a repaired LUN gets that
// of its device, 8388608 for the 8M disk below.
SPACE_INFO ASpace(int type, const std::string &reference, const std::string &path, SPACE_INFO *next) {
  SPACE_INFO space{};
  space.size = 1 << 20;
  space.referenceType = type;
  CopyText(space.reference, sizeof space.reference, reference);
  CopyText(space.path, sizeof space.path, path);
  space.next = next;
  return space;
}

// Loads the settings anew at each call, so it shows what was stored and not what a test holds in
// its own variables. One line a LUN, then the count of mappings without a line end.
std::string Settings() {
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_LOAD_MAPPINGS});
  std::string text;
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns())
    text += Format("%d %s %s %llu\n", lun.lid, lun.name, lun.rootpath, static_cast<unsigned long long>(lun.bytes));
  return text + Format("%d mappings", conf.mapping_count);
}

// Adds settings only, neither file nor disk, which is how a LUN comes to be missing. Its callers
// add the target first, for the mapping to target 1.
void Configure(ISCSI_LUN_STRUCT lun) {
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, lun.lid, lun.lid), 0);
}

}  // namespace

TEST("after a repair the settings of LUNs are what the disks have; a volume that isn't mounted keeps its LUNs") {
  MountVolumes("20M");
  ISCSI_TARGET_STRUCT target = ATarget("disk");
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  ISCSI_LUN_STRUCT grown = ALun("grown");
  EQUAL(TEBOiSCSILunCreate(&grown), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, grown.lid, grown.lid), 0);
  Shell("truncate -s 3M /volume1/@iSCSITrg/iSCSI_1_grown_000");
  Configure(ALun("deleted", 2));
  Configure(ALun("waiting", 3, "/volume3"));
  Configure(ALun("lost", 4, "/volume4"));
  Configure(ALun("stick", 5, "/volumeUSB1/usbshare"));
  Configure(ALun("block", 6, "/dev/md7"));
  Configure(ALun("gone", 7, "/dev/md8"));
  Shell("mkdir -p /volume2/@iSCSITrg; truncate -s 2M /volume2/@iSCSITrg/iSCSI_9_found_000");
  // Left of a move to here that was killed when the settings had it: they know the new place.
  Shell("cd /volume2/@iSCSITrg; truncate -s 1M iSCSI_1_grown_000; ln iSCSI_1_grown_000 .iSCSI_1_grown_000");
  Shell("cd /volume1/@iSCSITrg; ln iSCSI_1_grown_000 .iSCSI_1_grown_000; truncate -s 8M /tmp/disk");
  // The same of one whose own volume isn't mounted: nobody knows whether it is whole there.
  Shell("cd /volume2/@iSCSITrg; truncate -s 1M iSCSI_3_waiting_000; ln iSCSI_3_waiting_000 .iSCSI_3_waiting_000");
  // Another machine's, which has the id of a LUN here.
  Shell("cd /volume2/@iSCSITrg; truncate -s 1M iSCSI_1_theirs_000; ln iSCSI_1_theirs_000 .iSCSI_1_theirs_000");

  const std::string left =
      "volume2/@iSCSITrg/.iSCSI_3_waiting_000 volume2/@iSCSITrg/iSCSI_1_theirs_000 "
      "volume2/@iSCSITrg/iSCSI_3_waiting_000 volume2/@iSCSITrg/iSCSI_9_found_000\n";

  const std::string device(Trim(Shell("losetup -f --show /tmp/disk")));
  SPACE_INFO block = ASpace(SPACE_REF_ISCSI, "block", device, nullptr),
             third = ASpace(SPACE_REF_VOLUME, "/volume3", "/dev/md4", &block),
             second = ASpace(SPACE_REF_VOLUME, "/volume2", "/dev/md3", &third),
             first = ASpace(SPACE_REF_VOLUME, "/volume1", "/dev/md2", &second);
  const int repaired = TEBOiSCSIRepairConfig(&first), restored = TEBOiSCSIRestoreSpaces(&first),
            again = TEBOiSCSIRepairConfig(&first) + TEBOiSCSIRestoreSpaces(&first);
  Shell("losetup -d " + device);
  // Seven LUNs were mapped; deleted, lost and gone go with their mappings, which leaves 4, and
  // found gets none. waiting stays because /volume3 is in the list, stick although no space has
  // its path.
  EQUAL(Settings(),
        "1 grown /volume1 3145728\n3 waiting /volume3 1048576\n5 stick /volumeUSB1/usbshare 1048576\n6 block " +
            device + " 8388608\n9 found /volume2 2097152\n4 mappings");
  // Two are corrected, grown and block; three are removed, deleted, lost and gone.
  EQUAL(repaired, 5);
  EQUAL(restored, 1);
  EQUAL(again, 0);
  EQUAL(AllFiles(), "volume1/@iSCSITrg/iSCSI_1_grown_000 " + left);

  // All LUNs of a volume go; from one that can't be written only their settings.
  Shell("mount -o remount,ro /volume2");
  EQUAL(TEBOiSCSIVolumeLunsRemove("/volume1/", 0), 0);
  EQUAL(TEBOiSCSIVolumeLunsRemove("/volume2", 0), 0);
  EQUAL(TEBOiSCSIVolumeLunsRemove("/volume2", 0), 0);
  EQUAL(Settings(),
        "3 waiting /volume3 1048576\n5 stick /volumeUSB1/usbshare 1048576\n6 block " + device + " 8388608\n3 mappings");
  EQUAL(AllFiles(), left);
  Shell("umount /volume1 /volume2");
}

TEST("a repair gives no LUN the disk of another one, nor an older copy of its own") {
  MountVolumes("20M");
  ISCSI_TARGET_STRUCT target = ATarget("disk");
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  // The disks of another machine are in this one: their spaces have devices and names that LUNs here have, or had.
  Configure(ALun("pulled", 2, "/dev/md2"));
  Configure(ALun("twin", 3, "/dev/md3"));
  Configure(ALun("unsure", 4, "/dev/md4"));
  Configure(ALun("renamed", 5, "/dev/md5"));
  Configure(ALun("link", 6));
  // A link that leads nowhere isn't a missing file: this LUN keeps its settings.
  Shell("mkdir /volume1/@iSCSITrg; ln -s ../data /volume1/@iSCSITrg/iSCSI_6_link_000");
  // twin keeps md3 because the space there has its name, whatever md13 is called. Two spaces are
  // named unsure and neither is md4, so nothing tells which is the LUN's and it stays as it is.
  // md2 holds a space of another name, and no space has the device or name of renamed: these two
  // are the 2 that go.
  SPACE_INFO foreign = ASpace(SPACE_REF_ISCSI, "foreign", "/dev/md2", nullptr),
             twin = ASpace(SPACE_REF_ISCSI, "twin", "/dev/md3", &foreign),
             otherTwin = ASpace(SPACE_REF_ISCSI, "twin", "/dev/md13", &twin),
             unsure = ASpace(SPACE_REF_ISCSI, "unsure", "/dev/md14", &otherTwin),
             alsoUnsure = ASpace(SPACE_REF_ISCSI, "unsure", "/dev/md24", &unsure);
  EQUAL(TEBOiSCSIRepairConfig(&alsoUnsure), 2);
  EQUAL(Settings(), "3 twin /dev/md3 1048576\n4 unsure /dev/md4 1048576\n6 link /volume1 1048576\n3 mappings");

  // A LUN moved away from a volume that could only be read, was written to, and all settings were lost.
  Put(kLunFile, "");
  ISCSI_LUN_STRUCT moved = ALun("moved");
  EQUAL(TEBOiSCSILunCreate(&moved), 0);
  Shell("rm /volume1/@iSCSITrg/*link*; mount -o remount,ro /volume1");
  CopyText(moved.rootpath, sizeof moved.rootpath, "/volume2");
  EQUAL(TEBOiSCSILunUpdate(&moved), 0);
  // Makes the copy on /volume2 the newer one, though the list names /volume1 first.
  Shell("touch -d tomorrow /volume2/@iSCSITrg/iSCSI_1_moved_000");
  Put(kLunFile, "");
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1, 9), 0);  // of a LUN whose removal was interrupted
  SPACE_INFO second = ASpace(SPACE_REF_VOLUME, "/volume2", "/dev/md3", nullptr),
             first = ASpace(SPACE_REF_VOLUME, "/volume1", "/dev/md2", &second);
  for (const int restored : {1, 0}) {
    EQUAL(TEBOiSCSIRestoreSpaces(&first), restored);
    // Three mappings are left from above; the one just added for LUN 1 is dropped when the LUN is
    // restored, or it would turn up under a mapping from before.
    EQUAL(Settings(), "1 moved /volume2 1048576\n3 mappings");
    EQUAL(AllFiles(), "volume1/@iSCSITrg/iSCSI_1_moved_000 volume2/@iSCSITrg/iSCSI_1_moved_000\n");
  }
  Shell("umount /volume1 /volume2");
}

// Does some work that has to wait for a LUN, and meanwhile moves or renames it.
template <class Work, class Change>
static void ChangeBefore(const ISCSI_LUN_STRUCT &lun, const Work &work, const Change &change) {
  // Taken before the fork, so that the child's work can't get the lock before the change is made.
  std::optional<ChangeLock> held(std::in_place, IscsiLunLock(lun.lid), 5);
  const pid_t worker = fork();
  if (worker == 0) {
    // The child gives up its copy, or its work would wait for a lock that it holds itself; the
    // parent's has to go on holding until the change is done.
    held.reset();
    _exit(work() < 0);
  }
  // Were the child slower, it would read the changed settings at once, and the case would pass
  // without meeting the race.
  usleep(300'000);  // it has read the settings, as a rule
  change();
  held.reset();
  int status;
  CHECK(waitpid(worker, &status, 0) == worker && status == 0);
}

TEST("a repair and a removal go by what a LUN is once nobody works on it") {
  MountVolumes("20M");
  ISCSI_LUN_STRUCT lun = ALun("vm");
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  Shell("truncate -s 2M /volume1/@iSCSITrg/iSCSI_1_vm_000");  // the repair has something to do
  // The child has read the name vm, whose file is gone by the time it gets the lock. Going by that
  // it would remove the LUN, so it must read the settings again.
  ChangeBefore(
      lun, [] { return TEBOiSCSIRepairConfig(nullptr); },
      [&] {
        Shell("mv /volume1/@iSCSITrg/iSCSI_1_vm_000 /volume1/@iSCSITrg/iSCSI_1_new_000");
        CopyText(lun.name, sizeof lun.name, "new");
        EQUAL(TEBOiSCSIConfLunUpdate(&lun), 0);
      });
  EQUAL(TEBOiSCSIIsLunNameExist("new"), 1);
  EQUAL(AllFiles(), "volume1/@iSCSITrg/iSCSI_1_new_000\n");
  ChangeBefore(
      lun, [] { return TEBOiSCSIVolumeLunsRemove("/volume1", 0); },
      [&] {
        Shell("mkdir /volume2/@iSCSITrg; mv /volume1/@iSCSITrg/iSCSI_1_new_000 /volume2/@iSCSITrg");
        CopyText(lun.rootpath, sizeof lun.rootpath, "/volume2");
        EQUAL(TEBOiSCSIConfLunUpdate(&lun), 0);
      });
  EQUAL(AllFiles(), "volume2/@iSCSITrg/iSCSI_1_new_000\n");
  EQUAL(TEBOiSCSIIsLunNameExist("new"), 1);

  // What a killed move has left on another volume doesn't bring it back.
  Shell("cd /volume1/@iSCSITrg; truncate -s 1M .iSCSI_1_new_000; ln .iSCSI_1_new_000 iSCSI_1_new_000");
  EQUAL(TEBOiSCSILunDelete(&lun), 0);
  EQUAL(AllFiles(), "\n");
  Shell("umount /volume1 /volume2");
}

TEST("a repair keeps a LUN whose space came or got its name after the spaces were listed") {
  MountVolumes("20M");
  Shell("truncate -s 8M /tmp/disk");
  const std::string device(Trim(Shell("losetup -f --show /tmp/disk")));
  const auto call = [&](const char *reference) {
    Put("/tmp/space/space_mapping.xml",
        Format("<spaces><space path=\"%s\" reference=\"%s\"><device><raid path=\"%s\" uuid=\"u\" level=\"raid1\" "
               "version=\"1.2\"></raid></device></space></spaces>",
               device.c_str(), reference, device.c_str()));
  };
  ISCSI_LUN_STRUCT lun = ALun("old", 0, device.c_str());
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  SPACE_INFO before = ASpace(SPACE_REF_ISCSI, "old", device, nullptr);
  const auto rename = [&] {
    usleep(300'000);  // between the two steps of a renaming
    CopyText(lun.name, sizeof lun.name, "new");
    EQUAL(TEBOiSCSIConfLunUpdate(&lun), 0);
  };
  call("new");
  SPACE_INFO renamed = ASpace(SPACE_REF_ISCSI, "new", device, nullptr);
  // The space is already named new while the settings still say old; without another look at them
  // under the lock, restoring would make a second LUN on the same device.
  ChangeBefore(
      lun, [&] { return TEBOiSCSIRestoreSpaces(&renamed); }, rename);
  const std::string once = Settings();
  // An empty list, as from before the space came, and one with its former name: neither may cost
  // the LUN its settings. The cast gives both elements in the braces one type.
  for (SPACE_INFO *list : {static_cast<SPACE_INFO *>(nullptr), &before}) {
    TEBOiSCSIRepairConfig(list);
    TEBOiSCSIRestoreSpaces(list);
  }
  const std::string kept = Settings();
  Shell("losetup -d " + device + "; umount /volume1 /volume2");
  const std::string wanted = Format("1 new %s 1048576\n0 mappings", device.c_str());
  EQUAL(once, wanted);
  EQUAL(kept, wanted);
}

TEST("a disk belongs to one LUN also while its space can't get the LUN's name back, and to none once that is going") {
  MountVolumes("20M");
  Shell("truncate -s 8M /tmp/disk");
  const std::string device(Trim(Shell("losetup -f --show /tmp/disk")));
  Put("/tmp/space/space_mapping.xml",
      Format("<spaces><space path=\"%s\" reference=\"new\"><device><raid path=\"%s\" uuid=\"u\" level=\"raid1\" "
             "version=\"1.2\"></raid></device></space></spaces>",
             device.c_str(), device.c_str()));
  ISCSI_LUN_STRUCT lun = ALun("old", 0, device.c_str());
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  CHECK(TLIBCFileSetSectionValue(kLunFile, "iSCSI_L1", "next_name", "new", nullptr) >= 0);  // its renaming was killed
  SPACE_INFO renamed = ASpace(SPACE_REF_ISCSI, "new", device, nullptr);
  // next_name in the settings matches the name of the space, so the LUN old owns it: nothing is
  // repaired, and no LUN named new is made beside it.
  const int repaired = TEBOiSCSIRepairConfig(&renamed), restored = TEBOiSCSIRestoreSpaces(&renamed);
  const std::string kept = Settings();
  // Its deletion begins with the settings, and tells others of the space's.
  EQUAL(TEBOiSCSIConfLunRemove(&lun), 0);
  SPACE_BUILD_FILE_OBJ *deletion = TEBOSpaceBuildFileObjAlloc();
  EQUAL(TEBOSpaceBuildFileObjInit(0, 3, 14, "new", SPACE_REF_ISCSI, SPACE_DEV_RAID, deletion), 0);
  EQUAL(TEBOSpaceBuildFileSet(deletion), 0);
  // The LUN is gone from the settings and its space is still there; only the build file tells that
  // the space is going too. Once that is removed, the same call finds a LUN to restore.
  const int returned = TEBOiSCSIRestoreSpaces(&renamed);
  TEBOSpaceBuildFileRemove(deletion);
  TEBOSpaceBuildFileObjFree(deletion);
  const int found = TEBOiSCSIRestoreSpaces(&renamed);
  // Detached before the checks, so that a failed one can't leave the loop device behind.
  Shell("losetup -d " + device + "; umount /volume1 /volume2");
  EQUAL(kept, Format("1 old %s 1048576\n0 mappings", device.c_str()));
  EQUAL(repaired + restored, 0);
  EQUAL(returned, 0);
  EQUAL(found, 1);
}
