#include <tebosdk/disk.h>

#include "tests/raid/arrays.h"

namespace {

std::string Found(const RAID_LIST *list, const RAID_SEARCH_COND &condition) {
  RAID_INFO *info = nullptr;
  const int result = RAIDListSearch(list, &condition, &info);
  return result == 1 ? info->path : std::to_string(result);
}

// The members of a record: "sdb1 1 0" is in sync and holds slot 0.
std::string Members(const RAID_DISK *disk) {
  std::string text;
  for (; disk; disk = disk->next)
    text += Format("%s%s %d %d", text.empty() ? "" : ", ", disk->path + strlen("/dev/"), disk->status, disk->slot);
  return text;
}

}  // namespace

KERNEL_TEST("a running recovery is told, counted and waited for") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb sdc sdd", 64);
  Shell("modprobe md_mod && cd /proc/sys/dev/raid && echo 100 > speed_limit_min && echo 1000 > speed_limit_max");
  EQUAL(Create("/dev/md5", RAID_5, devices, 3, 1, 1), 0);
  const Words disks("/dev/sdf /dev/sdh");
  const RAID_CREATE_INFO mirror = {"/dev/md6", nullptr, RAID_1, 0, 2, 32 << 20, disks, 0};
  EQUAL(RAIDCreate(&mirror), 0);

  int action;
  EQUAL(RAIDSyncStatusGet(5, &action), 0);
  EQUAL(action, 6);
  RAID_LIST *list;
  EQUAL(RAIDInfoEnum(&list), 2);
  EQUAL(RAIDListCount(list), 2);
  const RAID_INFO *info = list->info;
  EQUAL(info->path, "/dev/md5");
  EQUAL(info->status, RAID_DEGRADED);
  EQUAL(Members(info->disks), "sdd1 16 -1, sdc1 8 2, sdb1 1 1, sda1 1 0");
  RAID_INFO *copy = RAIDInfoDup(info);
  EQUAL(Members(copy->disks), "sda1 1 0, sdb1 1 1, sdc1 8 2, sdd1 16 -1");
  EQUAL(copy->size, info->size);

  const int no = 0, yes = 1, three = 3;
  const struct {
    RAID_SEARCH_COND condition;
    const char *found;
  } cases[] = {
      {{"/dev/md6", nullptr, nullptr, 1}, "/dev/md6"},
      {{"/dev/md7", &yes, &yes, 1}, "0"},  // never another path
      {{"/dev/md6", &yes, nullptr, 1}, "/dev/md6"},
      {{"/dev/sdh", nullptr, nullptr, 2}, "/dev/md6"},
      {{"/dev/sdb3", nullptr, nullptr, 2}, "/dev/md5"},
      {{"/dev/sdg", nullptr, nullptr, 2}, "0"},
      {{"/dev/sdg", nullptr, &yes, 2}, "/dev/md5"},
      {{nullptr, &no, nullptr, 0}, "/dev/md6"},
      {{nullptr, &yes, nullptr, 0}, "/dev/md5"},
      {{nullptr, nullptr, &no, 0}, "/dev/md6"},
      {{nullptr, nullptr, &three, 0}, "0"},
      {{nullptr, nullptr, nullptr, 0}, "0"},
  };
  for (const auto &each : cases) EQUAL(Found(list, each.condition), each.found);
  EQUAL(RAIDListSearch(list, nullptr, nullptr), -1);

  const Fd array = Open("/dev/md5", O_RDONLY);
  mdu_array_info_t driver;
  EQUAL(RAIDIoctlInfo(array.Get(), &driver), 0);
  EQUAL(driver.raid_disks, 3);
  uint64_t size;
  EQUAL(RAIDIoctlSize(array.Get(), &size), 0);
  EQUAL(size, 2 * info->componentSize);
  EQUAL(get_component_size(array.Get()), info->componentSize / 512);
  int status;
  EQUAL(RAIDIoctlStatus(array.Get(), &status), 0);
  EQUAL(status, RAID_DEGRADED);
  RAID_REBUILD rebuild;
  EQUAL(RAIDRebuildStatusGet(array.Get(), &rebuild), 0);
  EQUAL(rebuild.state, rebuild.done ? 1 : 2);
  EQUAL(RAIDRebuildStatusGet(-1, &rebuild), -1);

  const Words both("/dev/md5 /dev/md6");
  uint64_t done, total;
  EQUAL(RAIDRebuildProgressCalculate(both, &done, &total), 0);
  EQUAL(total, info->componentSize / 1024);
  CHECK(done < total);
  Shell("echo 200000 > /proc/sys/dev/raid/speed_limit_max; echo frozen > /sys/block/md5/md/sync_action");
  EQUAL(RAIDSyncStatusGet(5, &action), 0);
  EQUAL(action, 1);
  Shell("echo idle > /sys/block/md5/md/sync_action");
  EQUAL(RAIDRebuildingMultiWait(both), 0);
  EQUAL(StatusOf("/dev/md5"), RAID_NORMAL);
  EQUAL(RAIDRebuildProgressCalculate(both, &done, &total), 0);
  EQUAL(total, 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_DEGRADED), -1);  // it is normal
  RAIDInfoFree(copy);
  RAIDListFree(list);
  TLIBCSzListFree(devices);
}

KERNEL_TEST("members tell which array they belong to, as long as one of them answers") {
  PrepareDisks();
  MakeThreePartitions("sda sdb sdc");
  EQUAL(Create("/dev/md7", RAID_1, Words("/dev/sda3 /dev/sdb3"), 2), 0);
  const RAID_SB_VERSION old = {0, 90};
  const Words partitions("/dev/sda1 /dev/sdb1"), sdd("/dev/sdd"), sdf("/dev/sdf");
  const RAID_CREATE_INFO requests[] = {{"/dev/md8", &old, RAID_LINEAR, 0, 2, 0, partitions, 0},
                                       {"/dev/md102", nullptr, RAID_1, 0, 1, 32 << 20, sdd, 0},
                                       {"/dev/md9", nullptr, RAID_1, 0, 1, 32 << 20, sdf, 0}};
  for (const RAID_CREATE_INFO &request : requests) EQUAL(RAIDCreate(&request), 0);

  const struct {
    const char *disk;
    int used, number;
  } users[] = {{"/dev/sda", 1, 7}, {"/dev/sdd", 1, 102}, {"/dev/sdf", 0, -1}, {"/dev/sdc", 0, -1}, {nullptr, -1, -1}};
  for (const auto &each : users) {
    int number = -1;
    EQUAL(RAIDDiskIsUsedByRAID(each.disk, &number), each.used);
    EQUAL(number, each.number);
  }

  RAID_INFO *mirror = Read("/dev/md7"), *unit = Read("/dev/md102");
  EQUAL(RAIDIsDiskBelongTo(mirror, 0, "/dev/sda"), 1);
  EQUAL(RAIDIsDiskBelongTo(mirror, 1, "/dev/sda"), 0);
  EQUAL(RAIDIsDiskBelongTo(mirror, 3, "/dev/sdc"), 0);
  EQUAL(RAIDIsDiskBelongTo(unit, 0, "/dev/sdd"), 1);

  RAID_SB_LIST *list = nullptr;
  EQUAL(RAIDSBEnum(Words("/dev/sda3 /dev/sdb1 /dev/sdd"), &list), 3);
  const RAID_SB &first = *list->sb, &second = *list->next->next->sb;
  EQUAL(first.uuid, mirror->uuid);
  EQUAL(first.mdPath, "/dev/md7");
  EQUAL(first.majorVersion * 10 + first.minorVersion, 12);
  EQUAL(first.level, RAID_1);
  EQUAL(first.role, 0);
  EQUAL(first.raidDevices, 2);
  EQUAL(second.mdPath, "/dev/md8");
  EQUAL(second.minorVersion, 90);
  EQUAL(second.level, RAID_LINEAR);
  EQUAL(second.role, 1);
  char uuid[64];
  EQUAL(RAIDUUIDGet("/dev/md8", uuid, sizeof uuid), 1);
  EQUAL(second.uuid, uuid);
  RAIDSBEnumFree(list);
  list = nullptr;
  EQUAL(RAIDSBEnum(Words("/dev/sda3 /dev/sdc /dev/sdd"), &list), 1);  // a partition table is no superblock
  EQUAL(list, nullptr);

  // The first member in the list is faulty, then its superblock is gone, too; a sound one with a bad sector counts.
  const std::string wanted = mirror->uuid;
  EQUAL(mirror->disks->path, "/dev/sdb3");
  Shell("mdadm -q /dev/md7 -f /dev/sdb3 && dd if=/dev/zero of=/dev/sdb3 bs=4k seek=1 count=1 oflag=direct 2>&1");
  Shell("cd /sys/block/md7/md/dev-sda3 && echo write_error > state && grep -q in_sync,write_error state");
  EQUAL(RAIDUUIDGet("/dev/md7", uuid, sizeof uuid), 1);
  EQUAL(uuid, wanted);
  EQUAL(StatusOf("/dev/md7"), RAID_DEGRADED);
  Shell("dd if=/dev/zero of=/dev/sda3 bs=4k seek=1 count=1 oflag=direct 2>&1");
  EQUAL(RAIDUUIDGet("/dev/md7", uuid, sizeof uuid), -1);
  EQUAL(RAIDIsDiskBelongTo(mirror, 0, "/dev/sda"), 0);
  EQUAL(RAIDUUIDGet("/dev/md77", uuid, sizeof uuid), 0);
  RAID_SB sb;
  EQUAL(RAIDSBGet("/dev/sdc1", &sb), 0);
  Put("/sys/block/sdc/device/state", "offline\n");
  const int unreadable = RAIDSBGet("/dev/sdc1", &sb);
  Put("/sys/block/sdc/device/state", "running\n");
  EQUAL(unreadable, -1);  // nobody knows whether it has one
  RAIDInfoFree(mirror);
  RAIDInfoFree(unit);
}

TEST("a list keeps its first record in front, and a shared one outlives its first holder") {
  RAID_LIST *list = nullptr;
  for (int number : {1, 2, 3}) {
    RAID_INFO *info = RAIDInfoAlloc();
    info->number = number;
    EQUAL(RAIDListPush(&list, info), 0);
  }
  CHECK(list);
  list->references = 2;
  RAIDListFree(list);
  EQUAL(RAIDListCount(list), 3);
  EQUAL(list->info->number, 1);
  EQUAL(list->next->info->number, 3);
  EQUAL(list->next->next->info->number, 2);
  RAIDListFree(list);
  EQUAL(RAIDListPush(&list, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

TEST("what the driver's attributes say") {
  Shell("mount -t tmpfs block /sys/block");
  const std::string folder = "/sys/block/md5/md/";
  const struct {
    const char *text;
    int action;
  } actions[] = {{"idle", 0},   {"frozen", 1},  {"reshape", 2}, {"resync", 3}, {"check", 4},
                 {"repair", 5}, {"recover", 6}, {"", 0},        {"other", -1}};
  for (const auto &each : actions) {
    int action = -1;
    Put(folder + "sync_action", std::string(each.text) + "\n");
    EQUAL(RAIDSyncStatusGet(5, &action), each.action < 0 ? -1 : 0);
    EQUAL(action, each.action);
  }
  for (const auto &[state, isActive] : {std::pair("clean\n", 1), {"broken\n", 0}, {"inactive\n", 0}, {"", -1}}) {
    Put(folder + "array_state", state);
    EQUAL(TLIBRaidCheckActive("/dev/md5"), isActive);
  }
  EQUAL(TLIBRaidCheckActive("/dev/sda"), -1);
  EQUAL(TLIBCErrGet(), kErrTooSmall);

  EQUAL(RAIDBadSectorRemap("/dev/md5", 1), -1);
  Put(folder + "auto_remap", "");
  EQUAL(RAIDBadSectorRemap("/dev/md5", 1), 0);
  EQUAL(Text(folder + "auto_remap"), "1\n");

  RAID_DISK *disks;
  EQUAL(RAIDDiskListGet("/dev/md5", &disks), 0);
  EQUAL(disks, nullptr);
  const struct {
    const char *name, *state, *slot;
  } members[] = {{"sda3", "in_sync,write_error,want_replacement", "0"},
                 {"sdb3", "faulty", "none"},
                 {"sdc3", "spare", "none"},
                 {"sdd3", "spare", "3"},
                 {"sde3", "error", "4"}};
  for (const auto &each : members) {
    Put(Format("%sdev-%s/state", folder.c_str(), each.name), std::string(each.state) + "\n");
    Put(Format("%sdev-%s/slot", folder.c_str(), each.name), std::string(each.slot) + "\n");
  }
  EQUAL(RAIDDiskListGet("/dev/md5", &disks), 0);
  EQUAL(Members(disks), "sde3 4 4, sdd3 8 3, sdc3 16 -1, sdb3 2 -1, sda3 1 0");
  EQUAL(RAIDDiskCount(disks, RAID_DISK_SPARE | RAID_DISK_REBUILDING), 2);
  RAID_DISK *found;
  EQUAL(RAIDDiskListSearch(disks, "/dev/sdc1", &found), 1);
  EQUAL(found->path, "/dev/sdc3");
  EQUAL(RAIDDiskListSearch(disks, "/dev/sdca", nullptr), 0);
  RAIDDiskListFree(disks);
}

TEST("members decide whether an array is normal, degraded or crashed") {
  const struct {
    int level, slots, inSync, status;
    bool hasError;
  } cases[] = {{1, 2, 2, RAID_NORMAL},   {1, 2, 1, RAID_DEGRADED},     {1, 2, 0, RAID_CRASHED},
               {5, 4, 3, RAID_DEGRADED}, {5, 4, 2, RAID_CRASHED},      {6, 4, 2, RAID_DEGRADED},
               {6, 4, 1, RAID_CRASHED},  {0, 2, 1, RAID_CRASHED},      {-1, 3, 2, RAID_CRASHED},
               {-1, 3, 3, RAID_NORMAL},  {1, 2, 2, RAID_CRASHED, true}};
  for (const auto &each : cases) {
    RAID_DISK *disks = nullptr;
    for (int i = 0; i < each.inSync + each.hasError; i++) {
      RAID_DISK *disk = RAIDDiskListAlloc();
      disk->status = i < each.inSync ? RAID_DISK_IN_SYNC : RAID_DISK_ERROR;
      RAIDDiskListPush(&disks, disk);
    }
    RAID_DISK *journal = RAIDDiskListAlloc();
    journal->status = RAID_DISK_IN_SYNC;
    journal->slot = -1;
    RAIDDiskListPush(&disks, journal);
    mdu_array_info_t array = {};
    array.level = each.level;
    array.raid_disks = each.slots;
    int status;
    EQUAL(RAIDStatusDecide(&array, disks, &status), 0);
    EQUAL(status, each.status);
    RAIDDiskListFree(disks);
  }
  EQUAL(RAIDParityDiskCount(RAID_10, 4), 2);
  EQUAL(RAIDParityDiskCount(64, 4), -1);
}

TEST("a superblock is read as the tool tells it") {
  RAID_SB sb;
  Put("/sbin/mdadm",
      "#!/bin/sh\ncat << 'END'\n/dev/sdb3:\n          Magic : a92b4efc\n        Version : 0.90.00\n"
      "           UUID : f3d86744:bf7a5b41:e368bf24:bd0fce41 (local to host nas1)\n     Raid Level : raid4\n"
      "   Raid Devices : 4\nPreferred Minor : 12\n         Events : 77\n\n"
      "      Number   Major   Minor   RaidDevice State\nthis     3       8       19        3      active sync   "
      "/dev/sdb3\nEND\n");
  EQUAL(RAIDSBGet("/dev/sdb3", &sb), 1);
  EQUAL(sb.uuid, "f3d86744:bf7a5b41:e368bf24:bd0fce41");
  EQUAL(sb.level, RAID_5);
  EQUAL(sb.mdPath, "/dev/md12");
  EQUAL(sb.role, 3);
  EQUAL(sb.events, 77);
  const struct {
    const char *output;
    int result;
    const char *array = nullptr;
  } cases[] = {{"", 0},
               {"   MBR Magic : aa55", 0},
               {"Array UUID : 1:2:3:4\n Device Role : spare", 1},
               {"Array UUID : 1:2:3:4\n Device Role : Journal", -1},
               {"Version : new", -1},
               {"Array UUID : 1:2:3:4\nName : nas1:2  (local to host nas1)", 1, "/dev/md2"},
               {"Array UUID : 1:2:3:4\nName : nas1:data", 1, ""},  // not the system's
               {"Array UUID : 1:2:3:4\nName : nas1:02", 1, ""}};
  for (const auto &each : cases) {
    Put("/sbin/mdadm", Format("#!/bin/sh\necho '%s'\n", each.output));
    EQUAL(RAIDSBGet("/dev/sdb3", &sb), each.result);
    if (each.array) EQUAL(sb.mdPath, each.array);
  }
}

KERNEL_TEST("a disk that can't be read isn't one without a superblock") {
  RAID_SB sb;
  PrepareDisks();
  Shell("dmsetup create dead --table '0 65536 error'");
  EQUAL(RAIDSBGet("/dev/mapper/dead", &sb), -1);
  EQUAL(RAIDSBGet("/dev/sda", &sb), 0);
  EQUAL(RAIDDiskIsUsedByRAID("/dev/mapper/dead", nullptr), -1);
  EQUAL(RAIDDiskIsUsedByRAID("/dev/sda", nullptr), 0);
  Shell("dmsetup remove dead");
}
