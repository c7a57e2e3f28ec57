/*
 * Checks how partitions are created, read, deleted and cleaned, with tools such as sfdisk, mdadm,
 * wipefs and lsblk as witnesses. The kernel cases begin with PrepareDisks and work on block
 * devices; the last two need only settings files and a made-up /sys/block. A layout is built in
 * order, PARTITION_SYSTEM before PARTITION_DATA, and PartitionClean takes away the data part or
 * all of it. Starts and sizes count in units of 512 bytes, also on the disk with 4096-byte
 * sectors. Refused calls matter as much as successful ones: several are followed by a look at what
 * must still be there.
 */
#include <sys/file.h>
#include <tebosdk/disk.h>
#include <tebosdk/partition.h>
#include <tebosdk/raid.h>

#include "base/system.h"
#include "tests/machine/disks.h"
#include "tests/served_disk.h"

namespace {

// The return value has to agree with the length of the list, so every use checks both.
std::string Paths(const PARTITION_FILTER *filter) {
  PTLIBSZLIST paths = TLIBCSzListAlloc(8);
  std::string text;
  EQUAL(PartitionPathEnum(filter, &paths), paths->count);
  for (int i = 0; i < paths->count; i++) text += Format("%s%s", i ? " " : "", paths->items[i]);
  TLIBCSzListFree(paths);
  return text;
}

// Gives the layout version that all the named disks share, or -1 if the library finds none.
int CommonLayout(std::initializer_list<const char *> names) {
  PTLIBSZLIST disks = TLIBCSzListAlloc(8);
  for (const char *name : names) TLIBCSzListPush(&disks, name);
  int version = 0;
  const int result = PartitionLayoutGetByDisk(disks, &version);
  TLIBCSzListFree(disks);
  return result < 0 ? -1 : version;
}

}  // namespace

KERNEL_TEST("a blank disk gets the system and the data partitions of its model") {
  PrepareDisks();
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
  EQUAL(PartitionCreate("/dev/sda", PARTITION_DATA, nullptr), 0);
  int version = 0;
  EQUAL(BlTEBOCheckPartitionLayout("sda", 1, &version), 1);
  EQUAL(version, 8);
  uint64_t start;
  uint32_t type;
  // The size is the return value, and start and type come back through the pointers. A failure is
  // negative, hence the signed type.
  const int64_t size = RCPartitionConfigs(3, "/dev/sda", &start, &type);
  // The first partition starts at 2048 and the second at 4982528, right after it. That one ends at
  // 9176832, and a gap of 260352 puts the third at 9437184.
  EQUAL(start, 2048 + 4980480 + 4194304 + 260352);
  EQUAL(type, 0xfd);
  uint64_t sectors;
  EQUAL(DiskSizeGet("/dev/sda", &sectors), 1);
  // The data partition has to end less than 4096 sectors, or 2 MiB, before the end of the disk.
  CHECK(start + static_cast<uint64_t>(size) > sectors - 4096);

  DISK_PARTITIONS_LAYOUT layout;
  EQUAL(DiskPartitionsLayoutGet("sda", &layout), 0);
  EQUAL(layout.count, 4);
  EQUAL(Format("%d %d %d %d", layout.partitions[0].kind, layout.partitions[1].kind, layout.partitions[2].kind,
               layout.partitions[3].kind),
        "1 2 2 3");
  // A filter goes by the disk's name or, with a null name, by the kind of container.
  const PARTITION_FILTER ofDisk = {"sda", 0}, onUsb = {nullptr, DISK_CONTAINER_USB};
  EQUAL(Paths(&ofDisk), "/dev/sda /dev/sda1 /dev/sda2 /dev/sda3");
  EQUAL(Paths(&onUsb), "/dev/sdh");

  // A new disk gets the layout of the installed system.
  const int older = 7;
  EQUAL(PartitionCreate("/dev/sdb", PARTITION_SYSTEM, &older), 0);
  EQUAL(CommonLayout({"/dev/sda"}), 8);
  // One disk has version 8 and the other 7, so there is no common one. In the next line /dev/sdc
  // has been given no partitions at all.
  EQUAL(CommonLayout({"/dev/sda", "/dev/sdb"}), -1);
  EQUAL(CommonLayout({"/dev/sda", "/dev/sdc"}), -1);
  EQUAL(PartitionLayoutGet(&version), 0);
  EQUAL(version, 10);  // none is installed
  // An array md0 is what makes a system count as installed. It lies on /dev/sdb1, so the version
  // is that of this disk, 7. The word "missing" lets the mirror run with one member.
  Shell("mdadm -C /dev/md0 -e 0.90 -amd -R -l1 -n2 --assume-clean /dev/sdb1 missing 2>&1");
  EQUAL(PartitionLayoutGet(&version), 0);
  EQUAL(version, 7);
  EQUAL(PartitionCleanRAID("/dev/sdb", 1), -1);  // in use
  Shell("mdadm -qS /dev/md0");
  // Once the array is stopped the same call succeeds and removes the member's superblock, which
  // the next line looks for.
  EQUAL(PartitionCleanRAID("/dev/sdb", 1), 0);
  EQUAL(Shell("mdadm -E /dev/sdb1 2>&1 | grep -c UUID || true"), "0\n");
}

KERNEL_TEST("data partitions are deleted while the system's are in use, and nothing that is in use itself") {
  PrepareDisks();
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
  Shell("mkfs.ext4 -q /dev/sda1 && mkdir /tmp/data && mount /dev/sda1 /tmp/data");
  FillFolder("/tmp/data");
  const int version = 8;
  // The first logical partition also brings the extended one, /dev/sda3, which nothing here
  // creates by itself. 1 << 18 sectors are 128 MiB.
  EQUAL(PartitionLogicalCreate("/dev/sda", &version, 5, 1 << 18, 0xfd), 0);
  // A size of 0 doesn't ask for an empty partition: the check below finds sectors in it.
  EQUAL(PartitionLogicalCreate("/dev/sda", &version, 6, 0, 0xfd), 0);
  uint64_t start5, start6;
  uint32_t type;
  const int64_t size5 = RCPartitionConfigs(5, "/dev/sda", &start5, &type);
  EQUAL(size5, 1 << 18);
  CHECK(RCPartitionConfigs(6, "/dev/sda", &start6, &type) > 0);
  // The logical partitions don't touch: 262144 sectors of the first and 16096 between them put the
  // second 278240 after the first.
  EQUAL(start6, start5 + (1 << 18) + 16096);
  EQUAL(PartitionIsExtended("/dev/sda3"), 1);
  EQUAL(PartitionIsExtended("/dev/sda1"), 0);
  EQUAL(PartitionLogicalCreate("/dev/sda", &version, 5, uint64_t{1} << 33, 0xfd), -1);  // the disk has no room for it
  Shell("mkfs.ext4 -q /dev/sda5 && mkdir /tmp/logical && mount /dev/sda5 /tmp/logical");
  FillFolder("/tmp/logical");
  // Only the number is set. Deleting the extended partition would take 5 and 6 with it, and 5 is
  // mounted.
  const PARTITION_SPEC extended = {3};
  EQUAL(PartitionExec(2, "/dev/sda", &extended), -1);
  EQUAL(PartitionClean("/dev/sda", PARTITION_DATA), -1);
  // Mounting anew makes the check read from the disk instead of the file system's cached pages.
  Shell("umount /tmp/logical && mount /dev/sda5 /tmp/logical");
  CheckFolder("/tmp/logical");
  Shell("umount /tmp/logical");
  // The system partition is still mounted here. Its use must not stand in the way of deleting the
  // others, whose table it shares.
  EQUAL(PartitionClean("/dev/sda", PARTITION_DATA), 0);
  EQUAL(Shell("ls /dev/sda?*"), "/dev/sda1\n/dev/sda2\n");
  CHECK(PartitionClean("/dev/sda", PARTITION_ALL) < 0);  // in use
  EQUAL(Shell("ls /dev/sda?*"), "/dev/sda1\n/dev/sda2\n");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(PartitionClean("/dev/sda", PARTITION_ALL), 0);
  EQUAL(Shell("ls /dev/sda*"), "/dev/sda\n");

  // A file system or a volume group over the whole disk.
  const PARTITION_SPEC first = {1, 0x83, 2048, 1 << 18};
  // Each of these calls would write to the disk as a whole, so each has to notice that the disk
  // itself is in use, not just one of its partitions.
  const auto refuseAll = [&first] {
    EQUAL(PartitionClean("/dev/sda", PARTITION_ALL), -1);
    EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), -1);
    EQUAL(PartitionCreate("/dev/sda", PARTITION_DATA, nullptr), -1);
    EQUAL(PartitionExec(1, "/dev/sda", &first), -1);
    EQUAL(RAIDDiskInit("/dev/sda", 2), -1);
  };
  // A partition table would go into the first 512 bytes. The ext4 superblock begins only at byte
  // 1024, so the mounted file system doesn't change this sum.
  const std::string begin = "head -c 512 /dev/sda | sha256sum";
  Shell("mkfs.ext4 -q -F /dev/sda && mount /dev/sda /tmp/data");
  std::string before = Shell(begin);
  refuseAll();
  EQUAL(Shell(begin), before);
  // Nothing is mounted in this round. The active logical volume alone keeps the disk in use.
  Shell("umount /tmp/data && wipefs -qa /dev/sda && vgcreate -qy vg5 /dev/sda && lvcreate -qy -n lv -L 64M vg5");
  before = Shell(begin);
  refuseAll();
  EQUAL(Shell(begin), before);
  // With the volume group inactive the disk is free, and the same call that was refused now
  // succeeds.
  Shell("vgchange -qan vg5");
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
}

KERNEL_TEST("a disk above 2 TiB is used to its end") {
  PrepareDisks();
  // It comes with a table as "fdisk" makes it, with one that is a copy of a smaller disk's, and with our own copied that way.
  const struct {
    // The version is that of the layout to create, and the other fields say what to clean and what
    // sfdisk is fed. A last-lba of 1953525134 ends the usable space at about 1 TB, so keeping that
    // header would leave the rest of the disk unused.
    int version, cleaned;
    const char *header, *partitions;
  } used[] = {{7, PARTITION_ALL, "", ",100G\\n,,\\n"},
              {8, PARTITION_ALL, "last-lba: 1953525134\\n", ",100G\\n,,\\n"},
              {8, PARTITION_DATA, "last-lba: 1953525134\\n", "2048,4980480\\n4982528,4194304\\n,,\\n"}};
  for (const auto &each : used) {
    Shell(Format("printf 'label: gpt\\n%s%s' | sfdisk -q --wipe always /dev/sdg; udevadm settle", each.header,
                 each.partitions));
    EQUAL(PartitionClean("/dev/sdg", each.cleaned), 0);
    // Where only the data part was cleaned, the system partitions of the old table are still there
    // and must not be made again.
    if (each.cleaned == PARTITION_ALL) EQUAL(PartitionCreate("/dev/sdg", PARTITION_SYSTEM, &each.version), 0);
    EQUAL(PartitionCreate("/dev/sdg", PARTITION_DATA, &each.version), 0);
    uint64_t sectors;
    EQUAL(DiskSizeGet("/dev/sdg3", &sectors), 1);
    // 1 << 21 sectors of 512 bytes are 1 GiB, so the shift gives whole GiB.
    EQUAL(sectors >> 21, 3067);
  }
  Shell("wipefs -qa /dev/sdg; udevadm settle");

  int table;
  EQUAL(PartitionTableTypeGet("/dev/sdg", &table), 0);
  EQUAL(table, PARTITION_TABLE_NONE);
  EQUAL(PartitionCreate("/dev/sdg", PARTITION_SYSTEM, nullptr), 0);
  EQUAL(PartitionCreate("/dev/sdg", PARTITION_DATA, nullptr), 0);
  EQUAL(PartitionTableTypeGet("/dev/sdg", &table), 0);
  EQUAL(table, PARTITION_TABLE_GPT);
  uint64_t start;
  uint32_t type;
  // The size is beyond 4294967295, the most that 32 bits can hold, which is why such a disk needs
  // GPT.
  CHECK(RCPartitionConfigs(3, "/dev/sdg", &start, &type) > 6'400'000'000);
  EQUAL(BlTEBOCheckPartitionLayout("/dev/sdg", 1, nullptr), 1);
  const int version = 8;
  EQUAL(PartitionLogicalCreate("/dev/sdg", &version, 5, 6'440'000'000, 0xfd), -1);  // no room
  // The refused call must not have cost the existing data partition.
  CHECK(RCPartitionConfigs(3, "/dev/sdg", &start, &type) > 0);
  EQUAL(PartitionLogicalCreate("/dev/sdg", &version, 5, 5'000'000'000, 0xfd), 0);
  EQUAL(RCPartitionConfigs(5, "/dev/sdg", &start, &type), 5'000'000'000);

  const ServedDisk served(20ULL << 30, 4096);
  const std::string &disk = served.path;
  EQUAL(PartitionCreate(disk.c_str(), PARTITION_SYSTEM, nullptr), 0);
  EQUAL(PartitionCreate(disk.c_str(), PARTITION_DATA, nullptr), 0);
  EQUAL(BlTEBOCheckPartitionLayout(disk.c_str(), 1, nullptr), 1);
  {
    const Fd locked = Open(disk.c_str(), O_RDONLY);  // so the device manager doesn't tell the kernel of new partitions
    EQUAL(flock(locked.Get(), LOCK_SH), 0);
    // The device manager is kept out by the lock, so the new partition has to reach the kernel
    // through this call for lsblk to list it.
    EQUAL(PartitionLogicalCreate(disk.c_str(), &version, 5, 5'000'000, 0xfd), 0);
  }
  // lsblk prints bytes: the 5000000 sectors asked for are 2560000000, counted at 512 bytes each.
  // Partition 3 is there with a single sector of 4096 bytes, while the data is in 5.
  EQUAL(Shell("lsblk -nbo NAME,SIZE,LOG-SEC --list " + disk + " | xargs"),
        "sdi 21474836480 4096 sdi1 2550005760 4096 sdi2 2147483648 4096 sdi3 4096 4096 sdi5 2560000000 4096\n");
  EQUAL(PartitionClean(disk.c_str(), PARTITION_ALL), 0);
}

KERNEL_TEST("a new partition shows nothing that an older one has left at its ends, and all the rest stays") {
  PrepareDisks();
  // The mark fills a whole sector: "old" and then zeros, so that it can also be compared as a
  // string.
  static constexpr char kDisk[] = "/dev/sda", kMark[512] = "old";
  const struct {
    std::vector<int> made;
    void (*make)();
  } cases[] = {{{1, 2, 3},
                [] {
                  EQUAL(PartitionCreate(kDisk, PARTITION_SYSTEM, nullptr), 0);
                  EQUAL(PartitionCreate(kDisk, PARTITION_DATA, nullptr), 0);
                }},
               {{1, 5, 6}, [] {
                  const PARTITION_SPEC first = {1, 0xfd, 2048, 1 << 18};
                  const int version = 8;
                  EQUAL(PartitionExec(1, kDisk, &first), 0);
                  EQUAL(PartitionLogicalCreate(kDisk, &version, 5, 1 << 18, 0xfd), 0);
                  EQUAL(PartitionLogicalCreate(kDisk, &version, 6, 0, 0xfd), 0);
                }}};
  for (const auto &each : cases) {
    // The first pass only finds out where the partitions will be. The second one below makes the
    // same layout, so the places noted here still fit.
    each.make();
    std::vector<uint64_t> ends, others;
    for (const int number : each.made) {
      uint64_t start;
      uint32_t type;
      const int64_t size = RCPartitionConfigs(number, kDisk, &start, &type);
      CHECK(size > 0);
      const uint64_t end = start + static_cast<uint64_t>(size);
      // These are the first sector, the one 4 KiB in, the one 64 KiB before the end and the last
      // one. All four have to be blank in a new partition.
      ends.insert(ends.end(), {start, start + 8, end - 128, end - 1});
      // Places well inside a partition must keep their content: cleaning is for the ends alone.
      others.insert(others.end(), {start + 1000, end - 20000});
      // The sector before a partition belongs to a gap and must stay, too. Before partition 2
      // there is none: that sector is the last one of partition 1 and already among the ends.
      if (number > 2) others.push_back(start - 1);
    }
    EQUAL(PartitionClean(kDisk, PARTITION_ALL), 0);
    // No partition exists at this moment, so the marks are written through the whole disk by
    // absolute sector.
    for (const auto *places : {&ends, &others})
      for (const uint64_t place : *places) EQUAL(TEBOWriteOneSectorToDev(kDisk, place, kMark), 0);
    each.make();
    for (const auto *places : {&ends, &others})
      for (const uint64_t place : *places) {
        char sector[512];
        EQUAL(TEBOReadOneSectorFromDev(kDisk, place, sector), 0);
        // The place is part of both texts, so a failed comparison tells which sector was wrong.
        EQUAL(Format("%s at %llu", sector, static_cast<unsigned long long>(place)),
              Format("%s at %llu", places == &ends ? "" : kMark, static_cast<unsigned long long>(place)));
      }
    EQUAL(PartitionClean(kDisk, PARTITION_ALL), 0);
  }

  // What one has now isn't left over.
  cases[0].make();
  uint64_t start;
  uint32_t type;
  CHECK(RCPartitionConfigs(3, kDisk, &start, &type) > 0);
  EQUAL(TEBOWriteOneSectorToDev(kDisk, start, kMark), 0);
  // Partition 3 exists already. The call succeeds without clearing it, and the mark stays.
  EQUAL(PartitionCreate(kDisk, PARTITION_DATA, nullptr), 0);
  char sector[512];
  EQUAL(TEBOReadOneSectorFromDev(kDisk, start, sector), 0);
  EQUAL(sector, kMark);
}

KERNEL_TEST("a disk that was a whole member of an array gets a new table, which doesn't bring the array back") {
  PrepareDisks();
  // Settling first gives arrays that start by themselves the time to show up. With none, xargs
  // still prints an empty line, which is why the check below expects a line break.
  const auto arrays = [] { return Shell("udevadm settle; ls /sys/block | grep ^md | xargs"); };
  const auto make = [](const char *version) {
    Shell(Format("mdadm -q -C /dev/md5 -R -e %s -l1 -n2 -z 200M /dev/sdh missing", version));
  };
  // The superblock of 1.2 lies 4 KiB from the start, those of 0.90 and 1.0 near the end. Clearing
  // only one end of the disk would miss some of them.
  for (const char *version : {"0.90", "1.0", "1.2"}) {
    make(version);
    EQUAL(PartitionClean("/dev/sdh", PARTITION_ALL), -1);  // it may be somebody's
    // The refused call has left both the running array and its signature on the disk.
    EQUAL(arrays() + Shell("wipefs /dev/sdh | grep -c raid"), "md5\n1\n");
    Shell("mdadm -qS /dev/md5");
    AssembleArrays(true);
    EQUAL(PartitionClean("/dev/sdh", PARTITION_ALL), 0);
    EQUAL(arrays(), "\n");
    AssembleArrays(false);
  }

  // A file system without partitions doesn't pass for a part of the new table.
  make("1.0");
  // Version 1.0 keeps its superblock at the end, so the data of the array begins at the disk's
  // first sector. Once it's stopped, the vfat seems to lie on the disk itself.
  Shell("mkfs.vfat -I /dev/md5 > /dev/null; mdadm -qS /dev/md5");
  EQUAL(PartitionClean("/dev/sdh", PARTITION_ALL), 0);
  EQUAL(TEBOIsUSBDiskFATNoPartition("/dev/sdh"), 0);
  EQUAL(Shell("wipefs /dev/sdh | grep -c 'vfat\\|raid' || true"), "0\n");
}

KERNEL_TEST("a disk in use isn't cleaned, and what lies beside on it stays") {
  PrepareDisks();
  Shell(
      "printf '2048,64M,83\\n,64M,8e\\n' | sfdisk -q -X dos /dev/sdb; udevadm settle; mkfs.ext4 -q /dev/sdb1; "
      "pvcreate -qy /dev/sdb2; mkdir -p /mnt/beside; mount /dev/sdb1 /mnt/beside");
  EQUAL(PartitionClean("/dev/sdb", PARTITION_ALL), -1);
  // The second partition isn't in use itself. A call that cleaned one partition after another
  // before it noticed the mounted one could have lost the LVM2 signature.
  EQUAL(Shell("umount /mnt/beside; wipefs /dev/sdb2 | grep -c LVM2"), "1\n");
}

KERNEL_TEST("single partitions are made and deleted by a specification") {
  PrepareDisks();
  // The fields are number, type, start and size. The 100 of the second isn't a place on the disk
  // but the distance from the partition before it: 2048 + 262144 + 100 gives 264292.
  const PARTITION_SPEC first = {1, 0x83, 2048, 1 << 18}, second = {2, 0x82, 100, 0};
  EQUAL(PartitionExec(1, "/dev/sdb", &first), 0);
  EQUAL(PartitionExec(1, "/dev/sdb", &second), 0);
  uint64_t start;
  uint32_t type;
  CHECK(RCPartitionConfigs(2, "/dev/sdb", &start, &type) > 0);
  EQUAL(start, 2048 + (1 << 18) + 100);
  EQUAL(type, 0x82);
  // The 0 at the end chooses FAT, which is stored as type 0x0b.
  EQUAL(TEBOPartitionModifyPartitionFSType("/dev/sdb", 1, 0), 0);
  CHECK(RCPartitionConfigs(1, "/dev/sdb", &start, &type) > 0);
  EQUAL(type, 0x0b);
  // The first argument is 1 for making and 2 for deleting. The other partition keeps its number,
  // so /dev/sdb2 is left without a /dev/sdb1.
  EQUAL(PartitionExec(2, "/dev/sdb", &first), 0);
  EQUAL(PartitionAddTable("/dev/sdb"), 0);  // there is one: it stays
  EQUAL(Shell("ls /dev/sdb*; sfdisk -d /dev/sdb | grep -c start"), "/dev/sdb\n/dev/sdb2\n1\n");

  // A table that can't be read is not taken for none.
  Put("/usr/sbin/sfdisk", "#!/bin/sh\necho \"sfdisk: cannot open: Input/output error\" >&2; exit 1\n");
  // Taking the error for a blank disk would mean writing a new table over the one with partition 2
  // in it.
  EQUAL(PartitionAddTable("/dev/sdb"), -1);
  EQUAL(PartitionExec(1, "/dev/sdb", &first), -1);
  EQUAL(RCPartitionConfigs(2, "/dev/sdb", &start, &type), -1);

  EQUAL(TEBOCheckSpecialDevice("sdh"), -1);
  Shell("blockdev --setro /dev/sdh");
  const int answer = TEBOCheckSpecialDevice("sdh");
  // The disk is made writable again before the answer is checked, so a failed check doesn't leave
  // it read-only.
  Shell("blockdev --setrw /dev/sdh");
  EQUAL(answer, 0);
}

TEST("a model's layouts are found by version") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  // The answer is a position in the list of layouts and not the version: 8 is found at 11. Version
  // 0 is unknown to this model, but the settings below lead to it at 16.
  EQUAL(TEBOPartitionLayoutIdxGet(8, 1), 11);
  EQUAL(TEBOPartitionLayoutIdxGet(0, 1), -1);
  Put("/etc.defaults/teboinfo.conf", "support_buildin_storage=\"yes\"\nsupport_boot_from_internal=\"yes\"\n");
  EQUAL(TEBOPartitionLayoutIdxGet(0, 0), 16);
}

TEST("portable players with a layout of their own are known") {
  Shell("mount -t tmpfs block /sys/block && mkdir -p /sys/block/sdq /tmp/usb/devices/1-1/host/disk");
  // The ids lie two directories above the link's target, so they are found only by following the
  // link and going up from there.
  Shell("ln -s /tmp/usb/devices/1-1/host/disk /sys/block/sdq/device");
  // The disk is writable, because a read-only one also gets the answer 0 and would hide what the
  // ids decide.
  Put("/sys/block/sdq/ro", "0\n");
  const struct {
    const char *vendor, *product;
    int answer;
  } cases[] = {{"05ac", "1209", 2}, {"05ac", "1300", 0}, {"05ac", "1400", -1}, {"0781", "1209", -1}};
  // Vendor and product count together: 1209 gives 2 with the first vendor and -1 with the other.
  for (const auto &each : cases) {
    Put("/tmp/usb/devices/1-1/idVendor", Format("%s\n", each.vendor));
    Put("/tmp/usb/devices/1-1/idProduct", Format("%s\n", each.product));
    EQUAL(TEBOCheckSpecialDevice("sdq"), each.answer);
  }
}
