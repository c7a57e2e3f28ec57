/*
 * Takes LUNs with vaai set through creation, renaming, growing and a refused deletion on
 * loop-mounted volumes, then reads progress figures from an imitation of the kernel's folders. The
 * first case breaks off creation and renaming at their writes and checks after each break that the
 * settings and the map file still agree. Its steps build on each other: the LUN made after the
 * broken attempts is the one that is renamed, grown and finally kept.
 */
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/faults.h"
#include "tests/iscsi/records.h"

TEST("a LUN with storage offload is made and changed as others are, and its map is never just deleted") {
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  Put(kLunFile, "");
  // EP_TBL of the pool is longer than 4 TiB, more than an ext4 file can have with 1 KiB blocks,
  // hence -b 4096.
  Shell(
      "mkdir -p /volume1 /volume2; for i in 1 2; do truncate -s 300M /tmp/v$i; done; mkfs.ext4 -q -b 4096 /tmp/v1; "
      "mkfs.ext3 -q /tmp/v2; for i in 1 2; do mount -o loop /tmp/v$i /volume$i; done");
  Put("/run/tebostorage/volumetab", "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  ISCSI_LUN_STRUCT lun = ALun("vm_1"), old = ALun("old", 0, "/volume2");
  lun.vaai = old.vaai = 1;
  lun.bytes = 8ULL << 30;
  lun.extent_size = 65536;
  // Refused: /volume2 is ext3 and isn't in volumetab.
  EQUAL(TEBOiSCSILunCreate(&old), -1);
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault,
        [&] {
          ISCSI_LUN_STRUCT made = lun;
          return TEBOiSCSILunCreate(&made) == 0;
        },
        [&](bool ended, bool done) {
          IscsiConf conf({.flags = ISCSI_LOAD_LUNS});
          CHECK(conf);
          // A creation that ran to its end and failed has to leave no settings; a killed one may
          // leave the LUN, but then with its map.
          if (ended && !done) EQUAL(conf.lun_count, 0);
          for (ISCSI_LUN_STRUCT &made : conf.Luns()) {
            CHECK(access(Format("/volume1/@iSCSITrg/iSCSI_%d_Extent_vm_1_000", made.lid).c_str(), F_OK) == 0);
            EQUAL(TEBOiSCSIFileRemove(&made), 0);  // nothing was written to it
            EQUAL(TEBOiSCSIConfLunRemove(&made), 0);
          }
          Shell("rm -f /volume1/@iSCSITrg/*");
        });
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  uint64_t bytes;
  EQUAL(TEBOiSCSILunSizeGet(&lun, &bytes), 0);
  EQUAL(bytes, lun.bytes);
  const std::string map = "/volume1/@iSCSITrg/iSCSI_1_Extent_vm_1_000",
                    newMap = "/volume1/@iSCSITrg/iSCSI_1_Extent_b_000";
  // 8 GiB in extents of 65536 bytes are 131072 extents; at 63 to a 512-byte block that is 2080.5,
  // so 2081 blocks after the first 1 MiB.
  EQUAL(Shell("stat -c %s " + map), Format("%d\n", (1 << 20) + 512 * 2081));
  Shell("printf extents | dd bs=1M seek=1 conv=notrunc 2> /dev/null of=" + map);

  ISCSI_LUN_STRUCT changed = lun;
  CopyText(changed.name, sizeof changed.name, "b");
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSILunUpdate(&changed) == 0; },
        [&](bool, bool) {
          // Whichever name the settings have now, the file of that name must hold the data; tail
          // counts from one, so +1048577 starts at offset 1 MiB, where dd wrote.
          IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = 1});
          CHECK(conf && conf.Lun());
          EQUAL(
              Shell(Format("tail -c +1048577 /volume1/@iSCSITrg/iSCSI_1_Extent_%s_000 | head -c 7", conf.Lun()->name)),
              "extents");
          // Goes back to the first name, whether the renaming came through or not, so that the
          // next round starts alike.
          ISCSI_LUN_STRUCT back = lun;
          EQUAL(TEBOiSCSILunUpdate(&back), 0);
          CHECK(access(map.c_str(), F_OK) == 0);
        });
  changed.bytes *= 2;
  EQUAL(TEBOiSCSILunUpdate(&changed), 0);
  EQUAL(Shell("ls -A /volume1/@iSCSITrg"), "iSCSI_1_Extent_b_000\n");
  EQUAL(Shell("tail -c +1048577 " + newMap + " | head -c 7"), "extents");
  EQUAL(TEBOiSCSILunSizeGet(&changed, &bytes), 0);
  EQUAL(bytes, changed.bytes);
  CopyText(changed.rootpath, sizeof changed.rootpath, "/volume2");
  EQUAL(TEBOiSCSILunUpdate(&changed), -1);
  CopyText(changed.rootpath, sizeof changed.rootpath, "/volume1");

  // Without the kernel nobody can free its extents: the LUN stays.
  EQUAL(TEBOiSCSIFileRemove(&changed), -1);
  EQUAL(TEBOiSCSILunDelete(&changed), -1);
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = 1});
  CHECK(conf && conf.Lun() && conf.Lun()->vaai && strcmp(conf.Lun()->name, "b") == 0);
  CHECK(access(newMap.c_str(), F_OK) == 0);
  Shell("umount /volume1 /volume2");
}

TEST("others read how far the kernel has come with a LUN of an extent pool") {
  Put(kLunFile, "");
  ISCSI_LUN_STRUCT lun = ALun("vm", 5);
  lun.vaai = 1;
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  Shell("mount -t tmpfs none /sys/kernel");
  const std::string core = "/sys/kernel/config/target/core/";
  Put(core + "fileio_0/vm/info",
      "Status: ACTIVATED\n    MappedExtent: 90\n    ParentTotalExtent: 80\n    SyncExtent: 30\n");
  Put(core + "fileio_1/vm/info", "    MappedExtent: 70\n");
  ISCSI_PROGRESS progress{}, seen{};
  progress.lid = 5;
  // The first process of a machine, as this one is, does no such work.
  progress.pid = fork();
  if (progress.pid == 0) return void(pause());
  progress.use_mapped = 1;
  CopyText(progress.name, sizeof progress.name, "vm");
  // Step 4 has the 90 mapped extents of fileio_0 as its total, and 20 is those less the 70 of
  // fileio_1; steps 5 and 6 take 80 and 30 from ParentTotalExtent and SyncExtent; step 7 uses none
  // of these figures.
  const struct {
    int step;
    uint64_t total, done;
  } cases[] = {{4, 90, 20}, {5, 80, 30}, {6, 80, 30}, {7, 1, 0}};
  for (const auto &each : cases) {
    progress.step = each.step;
    EQUAL(TEBOiSCSIProgressFileBuildSet(&progress), 0);
    EQUAL(TEBOiSCSIProgressRead(5, &seen), 1);
    EQUAL(seen.total, each.total);
    EQUAL(seen.done, each.done);
  }
  kill(progress.pid, SIGKILL);
  Shell("umount /sys/kernel");
}
