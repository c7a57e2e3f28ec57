#include <tebosdk/disk.h>

#include "tests/ebox/expansion_units.h"
#include "tests/test.h"

namespace {

// Bays sda and sdb, USB sdc, a cache port sdd, eSATA sdg.
void PutPorts(const char *more = "") {
  Put("/etc.defaults/teboinfo.conf",
      std::string("internalportcfg=\"0x3\"\nusbportcfg=\"0x4\"\ncacheportcfg=\"0x8\"\nesataportcfg=\"0x40\"\n") + more);
}

std::string Parsed(const char *name) {
  DISK_PATH path;
  if (DiskPathParse(name, &path) < 0) return "no disk";
  return Format("%d %d %d %d", path.disk, path.container, path.unit, path.partition);
}

}  // namespace

TEST("a disk's name is taken apart") {
  PutPorts();
  const struct {
    const char *name, *parsed;  // disk, container, unit, partition
  } cases[] = {
      {"sda", "1 1 0 0"},
      {"/dev/sdb3", "2 1 0 3"},
      {"sdb10", "2 1 0 10"},
      {"sdc", "3 4 0 0"},
      {"sdd1", "4 32 0 1"},
      {"sdg", "7 8 0 0"},
      {"sdz", "26 4 0 0"},
      {"isda", "9 1 0 0"},
      {"sd", "no disk"},
      {"md0", "no disk"},
      {"", "no disk"},
      {nullptr, "no disk"},
      {"/tmp/dev/sda", "no disk"},
      {"sdaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", "no disk"},
      {"sda99999999999", "no disk"},
  };
  for (const auto &each : cases) EQUAL(Parsed(each.name), each.parsed);
}

KERNEL_TEST("a disk in an expansion unit is counted by its place") {
  PutPorts();
  PutExpansionPorts();
  PutChip(6, "/dev/sdgb,/dev/sdgc,/dev/sdga", "deviceid=\"3726\"\nEMID=\"0\"\nUnique=\"EU5\"\n");
  PutChip(7, "/dev/sdgx", "deviceid=\"1\"\nEMID=\"0\"\nUnique=\"EU5\"\n");  // of no unit
  Put("/tmp/eunitseq", "eunitseq=\"sdh,sdg\"\n");
  EQUAL(Parsed("sdga"), "3 2 7 0");
  EQUAL(Parsed("/dev/sdga2"), "3 2 7 2");
  EQUAL(Parsed("sdgx"), "0 2 7 0");
  EQUAL(Parsed("sda"), "1 1 0 0");

  DISK_PATH path;
  int container, slot;
  EQUAL(DiskPathParse("sdga2", &path), 0);
  EQUAL(DiskGetLocation(&path, "sdga2", &container, &slot), 0);
  EQUAL(container, 2);
  EQUAL(slot, 3);
  char device[16];
  EQUAL(TEBODiskDevicePathGetByPosition(3, 2, device, sizeof device), 0);
  EQUAL(device, "/dev/sdga");
  EQUAL(TEBODiskDevicePathGetByPosition(4, 2, device, sizeof device), -1);
  EQUAL(TEBODiskDevicePathGetByPosition(1, 1, device, sizeof device), -1);

  Put("/sys/class/scsi_host/host6/tebo_pm_gpio", "          \ngpio=\"0x2\"\n");  // off
  EQUAL(DiskGetLocation(&path, "sdga2", &container, &slot), -1);
  EQUAL(TEBODiskDevicePathGetByPosition(3, 2, device, sizeof device), -1);
}

TEST("a disk in the machine is found by its slot") {
  PutPorts();
  DISK_PATH path;
  int container, slot;
  EQUAL(DiskPathParse("/dev/sdb3", &path), 0);
  EQUAL(DiskGetLocation(&path, "/dev/sdb3", &container, &slot), 0);
  EQUAL(container, 0);
  EQUAL(slot, 2);
  char device[16];
  EQUAL(TEBODiskDevicePathGetByPosition(slot, container, device, sizeof device), 0);
  EQUAL(device, "/dev/sdb");
  EQUAL(TEBODiskDevicePathGetByPosition(27, 0, device, sizeof device), -1);
}

TEST("the partition number is split from a name") {
  const struct {
    const char *name;
    int number;
    const char *disk;
  } cases[] = {{"sda", 0, "sda"}, {"sdb12", 12, "sdb"}, {"md0", 0, "md0"}, {"md10", 10, "md"}, {"", -1, ""}};
  for (const auto &each : cases) {
    char disk[32];
    EQUAL(TEBODiskPartitionNumGet(each.name, disk, sizeof disk), each.number);
    EQUAL(disk, each.disk);
  }
  char disk[9];
  EQUAL(DiskPartitionNumRemove("/dev/sda5", disk, sizeof disk), 0);
  EQUAL(disk, "/dev/sda");
  EQUAL(DiskPartitionNumRemove("/dev/sda5", disk, sizeof disk - 1), -1);
}

TEST("device paths are built from numbers") {
  const struct {
    int index;
    const char *path;
  } cases[] = {{0, nullptr},      {1, "/dev/sda"},    {26, "/dev/sdz"}, {27, "/dev/sdaa"},
               {52, "/dev/sdaz"}, {702, "/dev/sdzz"}, {703, nullptr}};
  char path[10];
  for (const auto &each : cases) {
    EQUAL(TEBODiskDevicePathGetByIndex(each.index, path, sizeof path), each.path ? 0 : -1);
    if (each.path) EQUAL(path, each.path);
  }
  EQUAL(TEBODiskDevicePathGetByIndex(27, path, 9), -1);
  EQUAL(TEBODiskDevicePartitionPathGet("/dev/sda", 3, path, sizeof path), 0);
  EQUAL(path, "/dev/sda3");
  EQUAL(TEBODiskDevicePartitionNameGet("sda", 12, path, sizeof path), 0);
  EQUAL(path, "sda12");
  EQUAL(TEBODiskDevicePartitionPathGet("sda", 0, path, sizeof path), -1);
  EQUAL(TEBODiskDevicePartitionNameGet("teboboot", 1, path, sizeof path), -1);
}

TEST("the model tells where the system and the data are") {
  const struct {
    const char *settings, *system, *data;
  } cases[] = {
      {"supportraid=\"yes\"\nsupport_buildin_storage=\"yes\"\n", "/dev/md0", "/dev/md2"},
      {"", "/dev/sda1", "/dev/sda3"},
      {"support_boot_from_internal=\"yes\"\n", "/dev/sda1", "/dev/sda3"},
      {"support_buildin_storage=\"yes\"\n", "/dev/sda1", "/dev/sda3"},
      {"support_buildin_storage=\"yes\"\nsupport_boot_from_internal=\"yes\"\n", "/dev/sda5", "/dev/sda6"},
      {"support_buildin_storage=\"yes\"\nsupport_vol_from_internal_usb=\"yes\"\n", "/dev/sda1", "/dev/sdb1"},
  };
  for (const auto &each : cases) {
    PutPorts(each.settings);
    char system[10], data[10];
    EQUAL(TEBODiskSysDevicePathGet(system, sizeof system), 0);
    EQUAL(system, each.system);
    EQUAL(TEBODiskFirstDataDevicePathGet(data, sizeof data), 0);
    EQUAL(data, each.data);
  }
}
