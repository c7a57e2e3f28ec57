/*
 * Checks the calls that create, change and delete a LUN as a whole, where settings, files,
 * mappings and backup tasks have to stay in step. Luns reads the settings along with the first
 * bytes of the files, AllFiles shows what lies on the volumes, and Left what stays in /tmp. Some
 * tests kill the call or refuse its writes at one point after another, then demand that the data
 * is still there and that the call can be repeated.
 */
#include <tebosdk/error.h>
#include <tebosdk/iscsilun.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/emulated.h"
#include "tests/faults.h"
#include "tests/iscsilun/volumes.h"

namespace {

std::string FileOf(const ISCSI_LUN_STRUCT &lun) {
  return Format("%s/@iSCSITrg/iSCSI_%d_%s_000", lun.rootpath, lun.lid, lun.name);
}

// All LUNs in the settings: "1 vm /volume1 1048576=data". Each must have its first file.
std::string Luns() {
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS});
  CHECK(conf);
  std::string text;
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns()) {
    // A blank file begins with zeros, at which %s stops, so a LUN without data ends in the equals
    // sign: 1 a /volume1 1048576=.
    const std::string data = Text(FileOf(lun)).substr(0, 4);
    text += Format("%s%d %s %s %llu=%s", text.empty() ? "" : ", ", lun.lid, lun.name, lun.rootpath,
                   static_cast<unsigned long long>(lun.bytes), data.c_str());
  }
  return text;
}

void WriteData(const ISCSI_LUN_STRUCT &lun) {
  Shell(Format("printf data | dd of=%s conv=notrunc 2> /dev/null", FileOf(lun).c_str()));
}

// grep fails if it finds nothing, which is the good case here.
std::string Left() { return Shell("ls /tmp | grep iscsitrg || true"); }

}  // namespace

TEST("a LUN is made, renamed, moved, grown and deleted, and its data goes with it") {
  MountVolumes("40M");
  ISCSI_LUN_STRUCT lun = ALun("vm_1", 77), twin = ALun("vm_1"), other = ALun("other");
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  EQUAL(lun.lid, 1);
  Put("/tmp/iscsitrg.progress_1", "lid=1\npid=999999999\n");  // its maker was killed in the end
  EQUAL(TEBOiSCSILunCreate(&twin), -1);
  EQUAL(TLIBCErrGet(), kErrExists);
  EQUAL(Left(), "");
  EQUAL(TEBOiSCSILunCreate(&other), 0);
  WriteData(lun);
  EQUAL(TEBOiSCSIConfMappingAdd(1, lun.lid, 0), 0);
  // The task knows its LUN by name, so the lookups further down check that it follows the renaming
  // to vm_2 and goes with the LUN.
  LUNBKP_TASK task{};
  CopyText(task.lunname, sizeof task.lunname, lun.name);
  EQUAL(lunbkp_taskconfig_set("nightly", &task), 0);

  CopyText(lun.name, sizeof lun.name, "other");
  EQUAL(TEBOiSCSILunUpdate(&lun), -1);
  CopyText(lun.name, sizeof lun.name, "vm_2");
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  EQUAL(Luns(), "1 vm_2 /volume1 1048576=data, 2 other /volume1 1048576=");
  CopyText(lun.rootpath, sizeof lun.rootpath, "/volume2");
  // Move, growth and new flags come in one call: 3 MiB are the 3145728 seen below. The block size
  // is the exception and isn't stored.
  lun.bytes = 3 << 20;
  lun.blocksize = 4096;  // its initiators have partitioned it
  lun.vaai = lun.bkp_obj = 1;
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  EQUAL(lun.pre_alloc, 0);
  EQUAL(AllFiles(), "volume1/@iSCSITrg/iSCSI_2_other_000 volume2/@iSCSITrg/iSCSI_1_vm_2_000\n");
  EQUAL(TEBOiSCSILunDelete(&other), 0);
  EQUAL(Luns(), "1 vm_2 /volume2 3145728=data");
  CHECK(Text(kLunFile).find("blocksize") == std::string::npos);
  EQUAL(TEBOiSCSILunTaskGetSchIDByName("vm_2"), 0);
  lun.bytes = 1 << 20;
  EQUAL(TEBOiSCSILunUpdate(&lun), -1);
  EQUAL(TLIBCErrGet(), kErrBufferTooSmall);

  // The caller's record may be an old one: with another name it may mean an older LUN, without one it means this.
  ISCSI_LUN_STRUCT stale = ALun("vm_1", lun.lid);
  EQUAL(TEBOiSCSILunDelete(&stale), -1);
  EQUAL(Luns(), "1 vm_2 /volume2 3145728=data");
  stale.name[0] = '\0';
  // While its volume isn't mounted it only seems to be gone: its files would come back.
  Shell("umount /volume2");
  EQUAL(TEBOiSCSILunDelete(&stale), -1);
  Shell("mount -o loop /tmp/volume2 /volume2");
  EQUAL(Luns(), "1 vm_2 /volume2 3145728=data");
  EQUAL(TEBOiSCSILunDelete(&stale), 0);
  EQUAL(TEBOiSCSILunDelete(&stale), -1);
  EQUAL(AllFiles(), "\n");
  EQUAL(TEBOiSCSILunTaskGetSchIDByName("vm_2"), -1);
  EQUAL(Left(), "");

  // Older releases took any name.
  Put(kLunFile, "[iSCSI_L1]\n\tlid=1\n\tname=a,b\n\trootpath=/volume1\n\tbytes=9\n\tpre_alloc=no\n");
  Put("/volume1/@iSCSITrg/iSCSI_1_a,b_000", "data");
  stale.lid = 1;
  EQUAL(TEBOiSCSILunDelete(&stale), 0);
  EQUAL(Luns() + AllFiles(), "\n");
  // All three lead to /volume1, but a volume is accepted under its plain path alone.
  for (const char *place : {"/volume1/", "/volume1/.", "/volume2/../volume1"})
    EQUAL(TEBOiSCSILunCreate(&(stale = ALun("odd", 0, place))), -1);

  // A file that is there may be a disk that came with the volume.
  Put("/volume1/@iSCSITrg/iSCSI_1_vm_1_000", "data");
  // With no LUN in the settings the new one would get id 1 and so just this file name. The refusal
  // must leave no entry either.
  EQUAL(TEBOiSCSILunCreate(&twin), -1);
  EQUAL(Text("/volume1/@iSCSITrg/iSCSI_1_vm_1_000"), "data");
  EQUAL(Luns(), "");
  Shell("umount /volume1 /volume2");
}

TEST("a new LUN isn't shown to those who saw an older one of its id") {
  Put(kLunFile, "");
  // These mappings have no LUNs. The new LUN gets id 1, so the mapping of 1 has to go, or target 1
  // would show it at once; that of 2 isn't concerned and stays.
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1, 0), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 2, 1), 0);
  ISCSI_LUN_STRUCT lun = ALun("/dev/vg1/iscsi_0", 0, "/dev/vg1/iscsi_0");
  CopyText(lun.name, sizeof lun.name, "block");
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  IscsiConf conf({.flags = ISCSI_LOAD_MAPPINGS});
  EQUAL(conf.mapping_count, 1);
  EQUAL((*conf.Mappings().begin()).lid, 2);

  // Its device has become another one's, which stays.
  Put("/tmp/space/space_mapping.xml",
      "<spaces><space path=\"/dev/vg1/iscsi_0\" reference=\"other\"><device><raid path=\"/dev/vg1/iscsi_0\" "
      "uuid=\"e:1\" "
      "level=\"raid1\" version=\"1.2\"></raid></device></space></spaces>");
  // The space now names other while the LUN is called block, so deleting would take a device that
  // isn't its own. The LUN stays in the settings, too.
  EQUAL(TEBOiSCSILunDelete(&lun), -1);
  EQUAL(TLIBCErrGet(), kErrConflict);
  EQUAL(TEBOiSCSIIsLunNameExist("block"), 1);
}

TEST("where there is no room, or no data, a LUN neither grows nor moves") {
  MountVolumes("20M");
  ISCSI_LUN_STRUCT lun = ALun("vm");
  lun.pre_alloc = 1;
  lun.bytes = 4 << 20;
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  WriteData(lun);
  Shell("fallocate -l 17M /volume2/full 2> /dev/null || dd if=/dev/zero of=/volume2/full 2> /dev/null || true");
  ISCSI_LUN_STRUCT moved = lun, grown = lun;
  CopyText(moved.rootpath, sizeof moved.rootpath, "/volume2");
  grown.bytes = 1 << 30;
  for (ISCSI_LUN_STRUCT *refused : {&moved, &grown}) EQUAL(TEBOiSCSILunUpdate(refused), -1);
  // What stands at its new place is another disk.
  Shell("rm /volume2/full");
  Put("/volume2/@iSCSITrg/iSCSI_1_vm_000", "theirs");
  EQUAL(TEBOiSCSILunUpdate(&moved), -1);
  EQUAL(Text("/volume2/@iSCSITrg/iSCSI_1_vm_000"), "theirs");
  EQUAL(Luns(), "1 vm /volume1 4194304=data");
  // Where it goes its room is reserved, too.
  Shell("rm /volume2/@iSCSITrg/*; fallocate -p -o 1M -l 2M /volume1/@iSCSITrg/iSCSI_1_vm_000");
  EQUAL(TEBOiSCSILunUpdate(&moved), 0);
  // 8192 blocks of 512 bytes are the whole 4 MiB. The hole of 2 MiB punched into the source must
  // not become missing room in the copy.
  Shell("[ $(stat -c %b /volume2/@iSCSITrg/iSCSI_1_vm_000) -ge 8192 ]");
  // Its initiators would get a blank disk.
  Shell("mv /volume2/@iSCSITrg/iSCSI_1_vm_000 /volume2/lost");
  moved.bytes = 8 << 20;
  EQUAL(TEBOiSCSILunUpdate(&moved), -1);
  EQUAL(AllFiles(), "\n");
  Shell("umount /volume1 /volume2");
}

TEST("a change of a LUN that is killed or refused anywhere leaves it with its data, and can be made again") {
  MountVolumes("20M");
  for (const Fault fault : {kKilled, kRefused}) {
    ISCSI_LUN_STRUCT lun = ALun("a");
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSILunCreate(&lun) == 0; },
        [&](bool ended, bool success) {
          const std::string luns = Luns();
          // Where a kill struck is unknown, so the settings are compared with the result only if
          // the call came to its end.
          if (ended) EQUAL(luns, success ? "1 a /volume1 1048576=" : "");
          ISCSI_LUN_STRUCT made = ALun("a", 1);
          struct stat file;
          // A first file of size 0 means that the making stopped before the file got its size.
          // Then, as without an entry in the settings, creating it again has to succeed.
          const bool isHalfMade = stat(FileOf(made).c_str(), &file) == 0 && file.st_size == 0;
          if (luns.empty() || isHalfMade) EQUAL(TEBOiSCSILunCreate(&made), 0);
          EQUAL(TEBOiSCSILunDelete(&made), 0);
          EQUAL(AllFiles(), "\n");
        });

    EQUAL(TEBOiSCSILunCreate(&lun), 0);
    WriteData(lun);
    const ISCSI_LUN_STRUCT old = lun;
    ISCSI_LUN_STRUCT moved = lun;
    CopyText(moved.name, sizeof moved.name, "b");
    CopyText(moved.rootpath, sizeof moved.rootpath, "/volume2");
    moved.bytes = 2 << 20;
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSILunUpdate(&moved) == 0; },
        [&](bool ended, bool success) {
          const std::string luns = Luns();
          const bool isMoved = luns == "1 b /volume2 2097152=data";
          // The LUN is wholly old or wholly new, with nothing between. A call that reports failure
          // must have left the old state, while a killed one may have finished the move.
          if (!isMoved || (ended && !success)) EQUAL(luns, "1 a /volume1 1048576=data");
          ISCSI_LUN_STRUCT again = moved;
          EQUAL(TEBOiSCSILunUpdate(&again), 0);
          EQUAL(Luns(), "1 b /volume2 2097152=data");
          ISCSI_LUN_STRUCT back = old;
          // Going back keeps the 2 MiB, since an update refuses to shrink. File and settings are
          // cut to 1 MiB by hand below, so the next pass starts from the same state.
          back.bytes = moved.bytes;
          EQUAL(TEBOiSCSILunUpdate(&back), 0);
          EQUAL(Luns(), "1 a /volume1 2097152=data");
          EQUAL(AllFiles(), "volume1/@iSCSITrg/iSCSI_1_a_000\n");
          Shell("truncate -s 1M /volume1/@iSCSITrg/iSCSI_1_a_000");
          back.bytes = old.bytes;
          EQUAL(TEBOiSCSIConfLunUpdate(&back), 0);
        });

    SpoilEachWrite(
        fault, [&] { return TEBOiSCSILunDelete(&lun) == 0; },
        [&](bool ended, bool success) {
          const std::string luns = Luns();
          if (ended && !success) EQUAL(luns, "1 a /volume1 1048576=data");
          // If the entry is gone but files remain, the volume alone must suffice to bring the one
          // LUN back, which is then deleted the regular way.
          if (luns.empty() && AllFiles() != "\n") EQUAL(TEBOiSCSIConfRestoreFile("/volume1"), 1);
          if (!Luns().empty()) EQUAL(TEBOiSCSILunDelete(&lun), 0);
          EQUAL(AllFiles(), "\n");
          lun.lid = 0;
          EQUAL(TEBOiSCSILunCreate(&lun), 0);
          WriteData(lun);
        });
    EQUAL(TEBOiSCSILunDelete(&lun), 0);
  }
  Shell("umount /volume1 /volume2");
}

TEST("a LUN that is deleted after its move or renaming was killed leaves nothing that would bring it back") {
  MountVolumes("20M");
  // The first place makes the change a renaming on one volume, the second a move to the other.
  for (const char *place : {"/volume1", "/volume2"}) {
    ISCSI_LUN_STRUCT lun = ALun("a"), moved;
    EQUAL(TEBOiSCSILunCreate(&lun), 0);
    moved = ALun("b", lun.lid, place);
    SpoilEachWrite(
        kKilled, [&] { return TEBOiSCSILunUpdate(&moved) == 0; },
        [&](bool, bool) {
          // After a kill the caller can't know which name or volume the LUN has, so it gives the
          // id alone. Both places have to be empty then.
          ISCSI_LUN_STRUCT byId{};
          byId.lid = lun.lid;
          EQUAL(TEBOiSCSILunDelete(&byId), 0);
          EQUAL(AllFiles(), "\n");
          EQUAL(TEBOiSCSILunCreate(&lun), 0);
        });
    EQUAL(TEBOiSCSILunDelete(&lun), 0);
  }
  Shell("umount /volume1 /volume2");
}

TEST("a moved LUN is on the disk before its old files go") {
  // The test starts itself a second time under strace with MOVE set, and that process does just
  // the move of LUN 1, which the first one has prepared.
  if (getenv("MOVE")) {
    IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = 1});
    CopyText(conf.Lun()->rootpath, sizeof conf.Lun()->rootpath, "/volume2");
    EQUAL(TEBOiSCSILunUpdate(conf.Lun()), 0);
    return;
  }
  if (IsEmulated()) TestSkipped("nobody traces an emulated program");
  MountVolumes("20M");
  ISCSI_LUN_STRUCT lun = ALun("vm");
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  // Leak detection doesn't work under a tracer, so it is turned off. With -y strace prints the
  // path behind a descriptor, which the search for fsync on /volume2 needs.
  Shell("MOVE=1 ASAN_OPTIONS=detect_leaks=0 strace -f -y -e trace=fsync,unlink,unlinkat -o /tmp/calls " +
        CaseCommand() + " 'iscsilun/luns: a moved LUN is on the disk before its old files go'");
  Shell("umount /volume1 /volume2");
  // sed cuts the lines down to what follows @iSCSITrg and stops at the first with vm_000 and a
  // quote, the removal of the old file. The lines before it are flushes: of the new file, still
  // under a name with a dot, and of the folder itself, which leaves just >. A flush after the
  // removal would be missing here.
  EQUAL(
      Shell("grep -o -e 'fsync(.*volume2/@iSCSITrg[^>]*>' -e 'unlink.*volume1/@iSCSITrg/iSCSI_1_vm_000\"' /tmp/calls | "
            "sed 's/.*@iSCSITrg//; /vm_000\"/q' | sort -u"),
      "/.iSCSI_1_vm_000>\n/iSCSI_1_vm_000\"\n>\n");
}
