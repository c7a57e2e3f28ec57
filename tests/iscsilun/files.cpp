/*
 * Works on real ext3 and ext4 file systems in loop-mounted images, because sizes and free space
 * are part of what is tested. The names of a LUN's files follow from its record, so a rename or a
 * copy takes two records, the new one first. Files and Start then show which files exist and
 * whether their data came along. The last test needs no volumes: a child process plays the one at
 * work, and the parent reads its progress record and has it ended.
 */
#include <sys/stat.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/volume.h>

#include "tests/faults.h"
#include "tests/iscsi/records.h"

namespace {

// The image is a sparse file under /tmp named after the volume, such as /tmp/volume1. Its size
// limits the room that the volume really has. The mount stays until the test unmounts it.
void MountVolume(const char *volume, const char *size, const char *type = "ext4") {
  Shell(Format("mkdir -p %s; truncate -s %s /tmp%s; mkfs.%s -q /tmp%s; mount -o loop /tmp%s %s", volume, size, volume,
               type, volume, volume, volume));
}

// xargs joins the names to one line and prints a newline even without input, so an empty folder
// gives a lone newline.
std::string Files(const char *volume) {  // with their sizes
  return Shell(Format("cd %s/@iSCSITrg && find . -type f -printf '%%f=%%s\\n' | sort | xargs", volume));
}

std::string Start(const char *volume, const char *file) {
  return Shell(Format("head -c 4 %s/@iSCSITrg/%s | tr -d '\\0'", volume, file));
}

}  // namespace

TEST("the files of a LUN are made, grown, renamed, copied and removed") {
  MountVolume("/volume1", "200M");
  MountVolume("/volume2", "200M", "ext3");
  ISCSI_LUN_STRUCT lun = ALun("vm_1", 3);
  lun.bkp_obj = 1;
  // With bkp_obj set a file holds 4 GiB at most, so 10 GiB make 4, 4 and 2. Three more fill the
  // last file up to 4 GiB and begin a fourth with 1, which has index 3. The files are sparse, else
  // they wouldn't fit on 200 MiB.
  lun.bytes = 10ULL << 30;
  EQUAL(TEBOiSCSIFileCreate(&lun), 0);
  EQUAL(Files("/volume1"),
        "iSCSI_3_vm_1_00000=4294967296 iSCSI_3_vm_1_00001=4294967296 iSCSI_3_vm_1_00002=2147483648\n");
  Shell("cd /volume1/@iSCSITrg; for i in 0 1 2; do printf old$i | dd of=iSCSI_3_vm_1_0000$i conv=notrunc; done 2>&1");
  lun.bytes += 3ULL << 30;
  EQUAL(TEBOiSCSIFileCreate(&lun), 0);
  int indexes[1000];
  EQUAL(TEBOiSCSIEnumIndexNumber(&lun, indexes), 4);
  EQUAL(indexes[3], 3);

  // The old names stay until the settings have the new ones; a second try finds its own work, and no other disk is hit.
  ISCSI_LUN_STRUCT renamed = lun;
  CopyText(renamed.name, sizeof renamed.name, "vm_2");
  EQUAL(TEBOiSCSIFileRename(&lun, &lun), -1);
  // The name in the way is that of the third file, yet the refused rename must not leave the first
  // two either: the count of 1 is this file itself.
  Put("/volume1/@iSCSITrg/iSCSI_3_vm_2_00002", "other");
  EQUAL(TEBOiSCSIFileRename(&renamed, &lun), -1);
  EQUAL(Shell("ls /volume1/@iSCSITrg | grep -c vm_2"), "1\n");
  Shell("rm /volume1/@iSCSITrg/iSCSI_3_vm_2_00002");
  EQUAL(TEBOiSCSIFileRename(&renamed, &lun), 0);
  EQUAL(TEBOiSCSIFileRename(&renamed, &lun), 0);
  EQUAL(TEBOiSCSIFileRemove(&lun), 0);
  EQUAL(Start("/volume1", "iSCSI_3_vm_2_00002"), "old2");

  ISCSI_LUN_STRUCT moved = renamed;
  CopyText(moved.rootpath, sizeof moved.rootpath, "/volume2");
  EQUAL(TEBOiSCSIFileCopy(&renamed, &renamed), -1);
  Put("/volume2/@iSCSITrg/iSCSI_3_vm_2_00003", "other");
  // The obstacle is at the last of four files, and still none of the first three may be left
  // beside it.
  EQUAL(TEBOiSCSIFileCopy(&moved, &renamed), -1);
  EQUAL(Files("/volume2"), "iSCSI_3_vm_2_00003=5\n");
  Shell("rm /volume2/@iSCSITrg/*");
  EQUAL(TEBOiSCSIFileCopy(&moved, &renamed), 0);
  EQUAL(TEBOiSCSIFileCopy(&moved, &renamed), 0);
  EQUAL(Start("/volume1", "iSCSI_3_vm_2_00001"), "old1");
  EQUAL(TEBOiSCSIFileRemove(&renamed), 0);
  EQUAL(Files("/volume1"), "\n");
  EQUAL(Start("/volume2", "iSCSI_3_vm_2_00001"), "old1");

  // As long as anything is left the LUN can be found, by its first file.
  Shell("chattr +i /volume2/@iSCSITrg/iSCSI_3_vm_2_00003");
  // Kept in a variable so that chattr clears the flag before a failed check can end the test.
  const int kept = TEBOiSCSIFileRemove(&moved);
  Shell("chattr -i /volume2/@iSCSITrg/iSCSI_3_vm_2_00003");
  EQUAL(kept, -1);
  EQUAL(Start("/volume2", "iSCSI_3_vm_2_00000"), "old0");
  EQUAL(TEBOiSCSIFileRemove(&moved), 0);
  EQUAL(Shell("ls -A /volume2/@iSCSITrg"), "");
  Shell("umount /volume1 /volume2");
}

TEST("a LUN is as large as its volume can hold; where there is no volume, there is no LUN") {
  Put(kLunFile, "");
  ISCSI_LUN_STRUCT lun = ALun("full", 1);
  lun.pre_alloc = 1;
  lun.bytes = 100 << 20;
  Shell("mkdir -p /volume1");
  EQUAL(TEBOiSCSIFileCreate(&lun), -1);
  CHECK(access("/volume1/@iSCSITrg", F_OK) != 0);
  MountVolume("/volume1", "40M", "ext3");
  EQUAL(TEBOiSCSIFileCreate(&lun), 0);
  struct stat file;
  CHECK(stat("/volume1/@iSCSITrg/iSCSI_1_full_000", &file) == 0);
  // A preallocated LUN of 100 MiB doesn't fit on 40, so it is made smaller and not refused. The
  // new size has to reach the caller's record, the file and the settings alike.
  CHECK(lun.bytes > 20 << 20 && lun.bytes < 40 << 20);
  EQUAL(lun.bytes, file.st_size);
  CHECK(Text(kLunFile).find(std::to_string(lun.bytes)) != std::string::npos);
  ISCSI_LUN_STRUCT none = ALun("none", 2), huge = ALun("huge", 3), pool = ALun("pool", 4);
  none.pre_alloc = 1;
  huge.bytes = (20ULL << 40) + 1;
  pool.vaai = 1;
  for (ISCSI_LUN_STRUCT *refused : {&none, &huge, &pool}) EQUAL(TEBOiSCSIFileCreate(refused), -1);
  EQUAL(Shell("ls /volume1/@iSCSITrg"), "iSCSI_1_full_000\n");
  // What is there but can't be opened has all the data.
  Shell("mkfifo /volume1/@iSCSITrg/iSCSI_5_shut_000");
  ISCSI_LUN_STRUCT shut = ALun("shut", 5);
  EQUAL(TEBOiSCSIFileCreate(&shut), -1);
  EQUAL(Shell("ls /volume1/@iSCSITrg"), "iSCSI_1_full_000\niSCSI_5_shut_000\n");
  uint64_t reached;
  // 4096 bytes are less than the file has, and cutting it would lose data, so this is an error.
  EQUAL(TEBOiSCSIFileTrunc("/volume1/@iSCSITrg/iSCSI_1_full_000", 4096, &reached, ISCSI_GROW_SPARSE), -1);
  EQUAL(TLIBCErrGet(), kErrBufferTooSmall);
  Shell("umount /volume1");
}

TEST("a copy that is killed or refused anywhere leaves the LUN as it was, and the next one succeeds") {
  MountVolume("/volume1", "20M");
  MountVolume("/volume2", "20M");
  ISCSI_LUN_STRUCT lun = ALun("a", 1), moved = ALun("a", 1, "/volume2");
  EQUAL(TEBOiSCSIFileCreate(&lun), 0);
  Shell("printf data | dd of=/volume1/@iSCSITrg/iSCSI_1_a_000 conv=notrunc 2> /dev/null");
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSIFileCopy(&moved, &lun) == 0; },
        [&](bool, bool) {
          EQUAL(Start("/volume1", "iSCSI_1_a_000"), "data");
          EQUAL(TEBOiSCSIFileCopy(&moved, &lun), 0);
          EQUAL(Start("/volume2", "iSCSI_1_a_000"), "data");
        });
  Shell("umount /volume1 /volume2");
}

TEST("others read how far an operation has come") {
  ISCSI_PROGRESS progress{}, seen{};
  progress.lid = 5;
  progress.total = 3ULL << 40;
  CopyText(progress.org_path, sizeof progress.org_path, "/volume1");
  CopyText(progress.new_path, sizeof progress.new_path, "/volume2");
  CopyText(progress.name, sizeof progress.name, "vm 1");
  // The first process of a machine, as this one is, does no such work.
  int ready[2];
  CHECK(pipe(ready) == 0);
  // In the child this sets pid to 0, so it fills in its own; the parent keeps the worker's.
  const pid_t worker = progress.pid = fork();
  if (worker == 0) {
    progress.pid = getpid();
    EQUAL(TEBOiSCSIProgressFileBuildSet(&progress), 0);
    EQUAL(TEBOiSCSIProgressFileBuildUpdate(5, ISCSI_STEP_COPY), 0);
    // Amounts add up: 1 TiB and then 5 bytes are read back as their sum.
    EQUAL(TEBOiSCSI_FileProgressWrite(1ULL << 40, 0), 0);
    EQUAL(TEBOiSCSI_FileProgressWrite(5, 0), 0);
    CHECK(write(ready[1], "", 1) == 1);
    pause();
  }
  // If the parent kept this end open, a worker that dies early would leave the read below waiting
  // for good.
  close(ready[1]);
  char done;
  CHECK(read(ready[0], &done, 1) == 1);
  EQUAL(TEBOiSCSIProgressRead(-1, &seen), 1);
  EQUAL(seen.lid, 5);
  EQUAL(seen.step, ISCSI_STEP_COPY);
  EQUAL(seen.total, progress.total);
  EQUAL(seen.done, (1ULL << 40) + 5);
  EQUAL(seen.new_path, "/volume2");
  EQUAL(seen.name, "vm 1");
  // The kernel works on another one, and no process of ours.
  ISCSI_PROGRESS others = progress;
  others.step = 7;
  CopyText(others.org_path, sizeof others.org_path, "/volume4");
  others.lid = 4;
  EQUAL(TEBOiSCSIProgressFileBuildSet(&others), 0);
  EQUAL(TEBOVolStopCGI("/volume4"), 0);  // else this test would end
  // A second copy runs, and is found first.
  others.step = ISCSI_STEP_COPY;
  CopyText(others.new_path, sizeof others.new_path, "/volume5");
  EQUAL(TEBOiSCSIProgressFileBuildSet(&others), 0);
  // They can end it by either volume, but not by another one.
  EQUAL(TEBOVolStopCGI("/volume3"), 0);
  // Gives a signal sent by mistake time to arrive before the worker is found alive.
  usleep(100'000);
  EQUAL(waitpid(worker, nullptr, WNOHANG), 0);
  EQUAL(TEBOVolStopCGI("/volume2/"), 0);
  int status;
  EQUAL(waitpid(worker, &status, 0), worker);
  EQUAL(WTERMSIG(status), SIGTERM);
  EQUAL(TEBOiSCSIProgressRead(-1, &seen), 0);
  // Turns the name into two lines, which would break a record that has one line for a value.
  progress.name[2] = '\n';
  EQUAL(TEBOiSCSIProgressFileBuildSet(&progress), -1);
  EQUAL(TEBOiSCSIProgressFileBuildUpdate(6, 1), -1);
}
