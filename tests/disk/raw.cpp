#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "tests/ebox/expansion_units.h"
#include "tests/machine/disks.h"

KERNEL_TEST("a disk is read and written below its file systems") {
  PrepareDisks();
  char written[512], read[512];
  memset(written, 'x', sizeof written);
  EQUAL(TEBOWriteOneSectorToDev("sda", 8'400'000, written), 0);  // beyond 4 GiB
  EQUAL(TEBOReadOneSectorFromDev("/dev/sda", 8'400'000, read), 0);
  CHECK(memcmp(written, read, sizeof read) == 0);
  CHECK(TEBOReadOneSectorFromDev("/dev/sda", 1ULL << 40, read) < 0);
  EQUAL(TLIBCErrGet(), kErrDevice);
  uint64_t end;
  EQUAL(DiskSizeGet("/dev/sda", &end), 1);
  EQUAL(TEBOWriteOneSectorToDev("sda", end - 1, written), 0);
  EQUAL(TEBOReadOneSectorFromDev("sda", end - 1, read), 0);
  CHECK(memcmp(written, read, sizeof read) == 0);
  for (const uint64_t beyond : {end, uint64_t{1} << 55})  // in bytes the second is a multiple of 2^64
    CHECK(TEBOWriteOneSectorToDev("sda", beyond, written) < 0);
  EQUAL(TEBOReadOneSectorFromDev("sda", 0, read), 0);
  CHECK(memcmp(written, read, sizeof read) != 0);
  Shell("dmsetup create dead --table '0 65536 error'");
  CHECK(TEBOWriteOneSectorToDev("/dev/mapper/dead", 8, written) < 0);
  Shell("dmsetup remove dead");

  const Fd disk(TEBOIDiskRawOpen("/dev/sdf")), file = Open("/etc/passwd", O_RDONLY);
  char path[16];
  EQUAL(TEBODiskGetDevnameFromFd(disk.Get(), path, sizeof path), 0);
  EQUAL(path, "/dev/sdf");
  EQUAL(TEBODiskGetDevnameFromFd(disk.Get(), path, 5), -1);
  EQUAL(TEBODiskGetDevnameFromFd(file.Get(), path, sizeof path), -1);
  EQUAL(TEBOIDiskRawOpen("/dev/null"), -1);
  EQUAL(TLIBCErrGet(), 0x16);
  EQUAL(TEBOIDiskRawOpen("/dev/sdy"), -1);
  EQUAL(TLIBCErrGet(), kErrSocket);

  EQUAL(TLIBDiskSecureEraseTimeGet("/dev/sda"), 0);  // an emulated disk doesn't say
  EQUAL(TLIBDiskSecureEraseTimeGet("/dev/sdy"), -1);
}

KERNEL_TEST("a file system in the place of a partition table is recognised, and how full it is") {
  PrepareDisks();
  EQUAL(TEBOIsUSBDiskFATNoPartition("sdh"), 0);
  const struct {
    const char *command;
    int answer;
  } cases[] = {{"mkfs.vfat -I -F16 --mbr=n /dev/sdh", 1},
               {"mkfs.vfat -I -F32 --mbr=n /dev/sdh", 1},
               {"printf ',,c' | sfdisk -q --wipe never /dev/sdh", 0}};  // keeps what else the boot sector holds
  for (const auto &each : cases) {
    Shell(each.command);
    EQUAL(TEBOIsUSBDiskFATNoPartition("/dev/sdh"), each.answer);
  }
  Shell("mkfs.vfat -I -F32 --mbr=n /dev/sdh");
  const PARTITION_SPEC whole = {1, 0x0c, 2048, 0};
  uint64_t start;
  uint32_t type;
  Shell("mkdir /tmp/usb && mount /dev/sdh /tmp/usb");
  EQUAL(PartitionExec(1, "/dev/sdh", &whole), -1);  // in use
  Shell("umount /tmp/usb");
  EQUAL(TEBOIsUSBDiskFATNoPartition("/dev/sdh"), 1);
  EQUAL(PartitionExec(1, "/dev/sdh", &whole), 0);
  CHECK(RCPartitionConfigs(1, "/dev/sdh", &start, &type) > 0);
  EQUAL(TEBOIsUSBDiskFATNoPartition("/dev/sdh"), 0);
  Shell(
      "udevadm settle; mkfs.vfat -F32 /dev/sdh1 && mount /dev/sdh1 /tmp/usb && "
      "truncate -s 256M /tmp/usb/file");
  LNX_DISK_INFO disk = {"/dev/sdh"};
  EQUAL(TEBOLnxDiskGetInfo(&disk), 0);
  EQUAL(Trim(disk.model), "QEMU HARDDISK");
  CHECK(disk.used > 0.25 && disk.used < 0.26 && disk.total > 0.49 && disk.total < 0.5);
  disk = {"/dev/sda"};
  EQUAL(TEBOLnxDiskGetInfo(&disk), -1);  // not mounted: the size of all disks
  CHECK(disk.total > 3000);
  Shell("umount /tmp/usb");

  uint32_t *devices = nullptr;
  const int count = TEBODiskEnum(1, &devices);
  EQUAL(count, 8);
  DISK_DEV_INFO *info = nullptr;
  int usb = 0;  // a disk that was pulled and came back is listed last
  for (; usb < count; usb++, free(info)) {
    EQUAL(TEBODiskGetInfo(1, devices[usb], &info), 0);
    if (strcmp(info->name, "sdh") == 0) break;
  }
  CHECK(usb < count);
  EQUAL(info->mebibytes, 512);
  free(info);
  EQUAL(TEBODiskGetInfo(1, devices[usb] + 1, &info), -1);  // a partition
  EQUAL(TLIBCErrGet(), kErrNoDisk);
  free(devices);
}

KERNEL_TEST("the disk behind an ATA port is found") {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x3\"\nusbportcfg=\"0x4\"\nesataportcfg=\"0x40\"\n");
  PutExpansionPorts();
  PutChip(6, "/dev/sdga,/dev/sdgc", "deviceid=\"3726\"\nEMID=\"0\"\nUnique=\"EU5\"\n");
  Put("/sys/class/scsi_host/host0/tebo_diskname_trans", "sda\n");
  Put("/sys/class/scsi_host/host2/tebo_diskname_trans", "sdg\n");
  const struct {
    const char *port, *disk;
  } cases[] = {{"ata3.02", "sdgc"}, {"3.00", "sdga"}, {"ata3", "sdg"}, {"ata1.00", "sda"},
               {"ata3.15", ""},     {"ata2", ""},     {"ata", ""}};
  for (const auto &each : cases) {
    char name[16] = "";
    EQUAL(TEBODiskGetDevnamebyAtaPort(name, sizeof name, each.port), *each.disk ? 0 : -1);
    EQUAL(name, each.disk);
  }
}
