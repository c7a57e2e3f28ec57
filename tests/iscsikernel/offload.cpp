/*
 * Checks LUNs whose data lies in the extent pool of a volume and whose own file is only a map of
 * extents. Both cases build on a loop-mounted volume with a played space mapping. The first
 * follows deleted maps into the trash directory, where they get new names, are counted and are
 * cleaned as far as that works without the kernel. The second loads maps into the kernel's target,
 * with the pool's settings played by plain files, and then runs itself again as a child process
 * that only empties the trash.
 */
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/iscsipool.h>

#include "tests/emulated.h"
#include "tests/iscsi/records.h"

namespace {

// A volume with a pool, as the spaces tell of it.
void MakePoolVolume() {
  Shell(
      "mkdir -p /volume1; truncate -s 200M /tmp/v; mkfs.ext4 -q -b 4096 /tmp/v; mount -o loop /tmp/v /volume1; mkdir "
      "/volume1/@iSCSITrg");
  // The volume is really on a loop device; the mapping claims that it lies on the mirror /dev/md1.
  // It is written before the pool files are made.
  Put("/tmp/space/space_mapping.xml",
      "<spaces><space path=\"/dev/md1\" reference=\"/volume1\"><device><raid path=\"/dev/md1\" uuid=\"e:1\" "
      "level=\"raid1\" version=\"1.2\"></raid></device><reference><volume path=\"/volume1\" "
      "dev_path=\"/dev/md1\"></volume></reference></space></spaces>");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
}

// Makes the map file under the name that the pool uses, for example iSCSI_5_Extent_vm_1_000 for
// LUN 5 called vm_1. The size has to be in the record before the call that makes the file, as that
// gets the record.
ISCSI_LUN_STRUCT MakeOffloadLun(const std::string &name, int lid) {
  ISCSI_LUN_STRUCT lun = ALun(name, lid);
  uint64_t reached;
  lun.vaai = 1;
  lun.bytes = 64 << 20;
  const std::string map = Format("/volume1/@iSCSITrg/iSCSI_%d_Extent_%s_000", lid, name.c_str());
  EQUAL(TEBOiSCSIVAAIFileTrunc(map.c_str(), 0, &reached, &lun), 0);
  return lun;
}

// Lists the trash on one line. Runs of 190 or more n become N, so a long name may have been cut
// without the test knowing where. An empty trash gives a lone newline, since xargs then still runs
// echo once.
std::string Trash() { return Shell("ls /volume1/@EP_trash | sed 's/n\\{190,\\}/N/' | xargs"); }

}  // namespace

TEST("deleted LUNs of an extent pool get names that nobody else has") {
  MakePoolVolume();
  Put(kLunFile, "");
  // A plain file stands where the trash directory belongs; the first removal has to replace it,
  // and the directory must have mode 700.
  Put("/volume1/@EP_trash", "");
  // With 230 letters the map's name has 15 + 230 + 4 = 249 bytes. In the trash "@volume1~" and
  // "~0" would add 11 more and pass the 255 that a file name may have, so the name must be
  // shortened and still stay unique.
  const std::string name(230, 'n');
  for (const ISCSI_LUN_STRUCT &lun :
       {MakeOffloadLun("vm_1", 5), MakeOffloadLun("vm_1", 6), MakeOffloadLun(name, 7), MakeOffloadLun(name, 8)})
    EQUAL(TEBOiSCSIVAAIFileRemove(&lun, 1), 0);
  EQUAL(Trash(),
        "iSCSI_5_Extent_@volume1~vm_1~0_000 iSCSI_6_Extent_@volume1~vm_1~1_000 "
        "iSCSI_7_Extent_@volume1~N~0_000 iSCSI_8_Extent_@volume1~N~1_000\n");
  EQUAL(Shell("stat -c %a /volume1/@EP_trash; ls /volume1/@iSCSITrg"), "700\n");
  Shell("cd /volume1/@EP_trash; rm iSCSI_[678]*; touch notes FAMILY_L3_S2_vm_1 iSCSI_9_Extent_old_00000");
  // Counting also gives older names their new form. FAMILY_L3_S2_vm_1 becomes LUN 3's map with
  // number 1, as LUN 5 still has vm_1 with number 0, and the notes are not counted. The second
  // count must find the same three.
  EQUAL(TEBOiSCSIVAAITrashCount(), 3);
  EQUAL(TEBOiSCSIVAAITrashCount(), 3);
  EQUAL(Trash(),
        "iSCSI_3_Extent_@volume1~vm_1~1_000 iSCSI_5_Extent_@volume1~vm_1~0_000 iSCSI_9_Extent_@volume1~old~0_000 "
        "notes\n");

  // Nobody can free extents here: their map stays. And from a volume that can't be written nothing is deleted.
  EQUAL(TEBOiSCSIVAAITrashClean(), -1);
  // The two maps made by touch are empty, so they can go without any extents being freed.
  EQUAL(Trash(), "iSCSI_5_Extent_@volume1~vm_1~0_000 notes\n");
  const ISCSI_LUN_STRUCT last = MakeOffloadLun("last", 1);
  Shell("mount -o remount,ro /volume1");
  EQUAL(TEBOiSCSIVAAIFileRemove(&last, 0), -1);
  // With 1 as the last argument the call returns 0 although the map stays where it is, as the
  // listing shows.
  EQUAL(TEBOiSCSIVAAIFileRemove(&last, 1), 0);
  EQUAL(Shell("ls /volume1/@iSCSITrg"), "iSCSI_1_Extent_last_000\n");
  Shell("umount /volume1");
}

KERNEL_TEST("the kernel gets LUNs by their maps, and frees the extents of deleted ones; a long name is no other file") {
  // The child process started further down comes in here and must not repeat the setup, as it
  // works on the parent's mounts.
  if (getenv("CLEAN")) {
    EQUAL(TEBOiSCSIVAAITrashClean(), 0);
    return;
  }
  Put("/etc.defaults/teboinfo.conf",
      "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\nvaai_journal_size_in_megabyte=\"1\"\n");
  Shell("modprobe -a loop target_core_mod");
  MakePoolVolume();
  Put(kLunFile, "");
  ISCSI_LUN_STRUCT lun = ALun("vm"), plain = ALun(std::string(240, 'n'), 2);
  lun.vaai = 1;
  lun.bytes = 64 << 20;
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  EQUAL(TEBOiSCSILIOLunLoad(&lun), -1);
  EQUAL(TLIBCErrGet(), kErrNotInKernel);
  EQUAL(TEBOiSCSILIOLunFileioCreateVirtdev(&lun), -1);

  // This kernel has the target, but no pools: those are played beside it.
  Shell(
      "mkdir /tmp/config; mount -t configfs none /tmp/config; mount -t tmpfs none "
      "/sys/kernel/config; cd /sys/kernel/config; mkdir -p target pool/EP_1; mount --bind /tmp/config/target target; "
      "cd "
      "pool; touch ext_jnl_path ext_jnl_enable; cd EP_1; echo 0 > enable; touch ext_tbl_path ext_fri_path ext_dat_path "
      "vol_num");
  EQUAL(TEBOiSCSILIOLunLoad(&lun), 0);
  EQUAL(lun.extent_size, 8192);
  EQUAL(TEBOiSCSILIOLunIsLoad(&lun), 1);
  // The kernel is given the map as the file, but the LUN's full size: 64 << 20 is 67108864.
  EQUAL(Shell("grep -o 'File: .* Size: [0-9]*' /sys/kernel/config/target/core/fileio_0/vm/info"),
        "File: /volume1/@iSCSITrg/iSCSI_1_Extent_vm_000  Size: 67108864\n");

  // If the record holds all 240 letters, this name has 8 + 240 + 4 = 252 bytes and just fits,
  // while one with "Extent_" in it would not.
  const std::string file = Format("/volume1/@iSCSITrg/iSCSI_2_%s_000", plain.name);
  Put(file, std::string(1 << 20, 'x'));
  ISCSI_LUN_STRUCT endless = plain;
  // A size of 0 must be refused, though the file itself has a megabyte of data.
  endless.bytes = 0;
  EQUAL(TEBOiSCSILIOLunLoad(&endless), -1);
  EQUAL(TEBOiSCSILIOLunLoad(&plain), 0);
  // The two are the map of the first LUN and this file, so no load has made a file of another
  // name.
  EQUAL(Shell("ls /volume1/@iSCSITrg | wc -l"), "2\n");
  EQUAL(TEBOiSCSILIOLunUnload(&plain), 0);

  EQUAL(TEBOiSCSIVAAIFileRemove(&lun, 0), -1);  // the kernel serves it
  EQUAL(TEBOiSCSILunDelete(&lun), 0);
  // The trash may still be emptied after the deletion has returned, so this waits up to 600 times
  // 0.1 seconds. In an empty directory the pattern stays as it is and names no file, which ends
  // the wait.
  Shell("for i in $(seq 600); do [ -e /volume1/@EP_trash/* ] || exit 0; sleep 0.1; done; exit 1");
  lun = MakeOffloadLun("vm", 3);
  EQUAL(TEBOiSCSIVAAIFileRemove(&lun, 1), 0);
  EQUAL(Trash(), "iSCSI_3_Extent_@volume1~vm~0_000\n");

  // A process killed at this has left the kernel's object behind.
  CopyText(lun.name, sizeof lun.name, "@volume1~vm~0");
  // The first call makes an object for the map in the trash, under fileio_1 instead of fileio_0.
  // The second fails because that object is there, and the child has to clean up with it in the
  // way.
  EQUAL(TEBOiSCSIVAAILunReload(&lun), 0);
  EQUAL(TEBOiSCSIVAAILunReload(&lun), -1);
  EQUAL(Shell("grep -o 'File: .* Size: [0-9]*' /sys/kernel/config/target/core/fileio_1/*/info"),
        "File: /volume1/@EP_trash/iSCSI_3_Extent_@volume1~vm~0_000  Size: 67108864\n");
  const std::string trace = IsEmulated() ? "" : "strace -f -s 64 -e trace=write -o /tmp/writes ";
  // The leak check is off because it does not work in a process that strace follows.
  Shell("CLEAN=1 ASAN_OPTIONS=detect_leaks=0 " + trace + CaseCommand() +
        " 'iscsikernel/offload: the kernel gets LUNs by their maps, and frees the extents of deleted ones; a long name "
        "is no other file'");
  if (!IsEmulated()) Shell("grep -F 'fd_unmap_all=1\\n' /tmp/writes");
  EQUAL(Trash(), "\n");
  // grep -c prints 0 but also fails when nothing matches, hence the "|| true".
  EQUAL(Shell("ls /sys/kernel/config/target/core/fileio_1 | grep -c @ || true"), "0\n");
  EQUAL(TEBOiSCSIStopAll(), 0);
  // The inner mount of the target has to go before the one that it lies in.
  Shell("umount /sys/kernel/config/target /sys/kernel/config /tmp/config /volume1");
}
