#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "tests/machine/disks.h"

KERNEL_TEST("a blank disk gets the system and the data partitions of its model") {
  PrepareDisks();
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
  EQUAL(PartitionCreate("/dev/sda", PARTITION_DATA, nullptr), 0);
  int version = 0;
  EQUAL(BlTEBOCheckPartitionLayout("sda", 1, &version), 1);
  EQUAL(version, 8);
  uint64_t start;
  uint32_t type;
  const int64_t size = RCPartitionConfigs(3, "/dev/sda", &start, &type);
  EQUAL(start, 2048 + 4980480 + 4194304 + 260352);
  EQUAL(type, 0xfd);
  uint64_t sectors;
  EQUAL(DiskSizeGet("/dev/sda", &sectors), 1);
  CHECK(start + static_cast<uint64_t>(size) > sectors - 4096);

  DISK_PARTITIONS_LAYOUT layout;
  EQUAL(DiskPartitionsLayoutGet("sda", &layout), 0);
  EQUAL(layout.count, 4);
  EQUAL(Format("%d %d %d %d", layout.partitions[0].kind, layout.partitions[1].kind, layout.partitions[2].kind,
               layout.partitions[3].kind),
        "1 2 2 3");
}

KERNEL_TEST("data partitions are deleted while the system's are in use") {
  PrepareDisks();
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
  Shell("mkfs.ext4 -q /dev/sda1 && mkdir /tmp/data && mount /dev/sda1 /tmp/data");
  FillFolder("/tmp/data");
  const int version = 8;
  EQUAL(PartitionLogicalCreate("/dev/sda", &version, 5, 1 << 18, 0xfd), 0);
  EQUAL(PartitionLogicalCreate("/dev/sda", &version, 6, 0, 0xfd), 0);
  uint64_t start5, start6;
  uint32_t type;
  const int64_t size5 = RCPartitionConfigs(5, "/dev/sda", &start5, &type);
  EQUAL(size5, 1 << 18);
  CHECK(RCPartitionConfigs(6, "/dev/sda", &start6, &type) > 0);
  EQUAL(start6, start5 + (1 << 18) + 16096);
  EQUAL(PartitionIsExtended("/dev/sda3"), 1);
  EQUAL(PartitionIsExtended("/dev/sda1"), 0);
  EQUAL(PartitionClean("/dev/sda", PARTITION_DATA), 0);
  EQUAL(Shell("ls /dev/sda?*"), "/dev/sda1\n/dev/sda2\n");
  CHECK(PartitionClean("/dev/sda", PARTITION_ALL) < 0);  // in use
  EQUAL(Shell("ls /dev/sda?*"), "/dev/sda1\n/dev/sda2\n");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(PartitionClean("/dev/sda", PARTITION_ALL), 0);
  EQUAL(Shell("ls /dev/sda*"), "/dev/sda\n");
}

KERNEL_TEST("a disk above 2 TiB is used to its end") {
  PrepareDisks();
  int table;
  EQUAL(PartitionTableTypeGet("/dev/sdg", &table), 0);
  EQUAL(table, PARTITION_TABLE_NONE);
  EQUAL(PartitionCreate("/dev/sdg", PARTITION_SYSTEM, nullptr), 0);
  EQUAL(PartitionCreate("/dev/sdg", PARTITION_DATA, nullptr), 0);
  EQUAL(PartitionTableTypeGet("/dev/sdg", &table), 0);
  EQUAL(table, PARTITION_TABLE_GPT);
  uint64_t start;
  uint32_t type;
  CHECK(RCPartitionConfigs(3, "/dev/sdg", &start, &type) > 6'400'000'000);
  EQUAL(BlTEBOCheckPartitionLayout("/dev/sdg", 1, nullptr), 1);
  const int version = 8;
  EQUAL(PartitionLogicalCreate("/dev/sdg", &version, 5, 5'000'000'000, 0xfd), 0);
  EQUAL(RCPartitionConfigs(5, "/dev/sdg", &start, &type), 5'000'000'000);
}

KERNEL_TEST("single partitions are made and deleted by a specification") {
  PrepareDisks();
  const PARTITION_SPEC first = {1, 0x83, 2048, 1 << 18}, second = {2, 0x82, 100, 0};
  EQUAL(PartitionExec(1, "/dev/sdb", &first), 0);
  EQUAL(PartitionExec(1, "/dev/sdb", &second), 0);
  uint64_t start;
  uint32_t type;
  CHECK(RCPartitionConfigs(2, "/dev/sdb", &start, &type) > 0);
  EQUAL(start, 2048 + (1 << 18) + 100);
  EQUAL(type, 0x82);
  EQUAL(TEBOPartitionModifyPartitionFSType("/dev/sdb", 1, 0), 0);
  CHECK(RCPartitionConfigs(1, "/dev/sdb", &start, &type) > 0);
  EQUAL(type, 0x0b);
  EQUAL(PartitionExec(2, "/dev/sdb", &first), 0);
  EQUAL(Shell("ls /dev/sdb*"), "/dev/sdb\n/dev/sdb2\n");
}

KERNEL_TEST("a sector is read and written beyond 4 GiB") {
  PrepareDisks();
  char written[512], read[512];
  memset(written, 'x', sizeof written);
  EQUAL(TEBOWriteOneSectorToDev("sda", 8'400'000, written), 0);
  EQUAL(TEBOReadOneSectorFromDev("/dev/sda", 8'400'000, read), 0);
  CHECK(memcmp(written, read, sizeof read) == 0);
  CHECK(TEBOReadOneSectorFromDev("/dev/sda", 1ULL << 40, read) < 0);
  EQUAL(TEBOIsUSBDiskFATNoPartition("sda"), 0);
}

TEST("a model's layouts are found by version") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  EQUAL(TEBOPartitionLayoutIdxGet(8, 1), 11);
  EQUAL(TEBOPartitionLayoutIdxGet(0, 1), -1);
  Put("/etc.defaults/teboinfo.conf", "support_buildin_storage=\"yes\"\nsupport_boot_from_internal=\"yes\"\n");
  EQUAL(TEBOPartitionLayoutIdxGet(0, 0), 16);
}
