#include <tebosdk/space.h>

#include "tests/space/system_arrays.h"

namespace {

std::string CreateSpace(SPACE_CREATE_INPUT &request, PTLIBSZLIST disks) {
  char path[128];
  request.disks = disks;
  if (TEBOSpaceCreate(&request, path, sizeof path) < 0)
    TestFailed(__FILE__, __LINE__, Format("0x%X at %s:%d", TLIBCErrGet(), TLIBCErrorGetFile(), TLIBCErrorGetLine()));
  return path;
}

// What a restart leaves: nothing in memory, the disks as they were.
void Restart(const std::string &raids) {
  Shell("vgchange -qan > /dev/null 2>&1; rm -rf /tmp/space");
  for (std::string_view raid : Split(raids)) {
    const std::string name(raid);
    const std::string members =
        Shell(Format("ls -d /sys/block/%s/md/dev-* | sed 's|.*dev-|/dev/|' | tr '\\n' ' '", name.c_str()));
    Shell(Format("mdadm -qS /dev/%s && mdadm -q -A --run /dev/%s %s", name.c_str(), name.c_str(), members.c_str()));
  }
  Shell("vgchange -qay > /dev/null 2>&1; udevadm settle");
  CHECK(TEBOSpaceMapFileDump() > 0);
}

SPACE_INFO *ReadSpace(const std::string &path) {
  SPACE_INFO *space = nullptr;
  if (TEBOSpaceInfoGet(path.c_str(), &space) != 1) TestFailed(__FILE__, __LINE__, path + " is not listed");
  return space;
}

std::string RaidNames(const SPACE_INFO &space) {
  std::string names;
  for (const RAID_LIST *node = space.raids; node; node = node->next) names += Format("md%d ", node->info->number);
  return names;
}

}  // namespace

KERNEL_TEST("spaces of every kind are created, keep their files over a restart and free their disks") {
  const struct {
    int deviceType, level, protection;
    const char *disks, *path, *raids;
  } cases[] = {
      {SPACE_DEV_VXR, 0, 1, "/dev/sdb /dev/sdc /dev/sde /dev/sdg", "/dev/vg1000/lv", "md2 md3 "},
      {SPACE_DEV_RAID, RAID_5, 0, "/dev/sdb /dev/sdc /dev/sdd", "/dev/md2", "md2 "},
      {SPACE_DEV_RAID, RAID_0, 0, "/dev/sdb /dev/sdc", "/dev/md2", "md2 "},
      {SPACE_DEV_RAID, RAID_1, 0, "/dev/sdd", "/dev/md2", "md2 "},
  };
  PrepareDisks();
  MakeSystemArrays();
  Shell("mkdir -p /tmp/data");
  for (const auto &each : cases) {
    const Words disks(each.disks);
    SPACE_CREATE_INPUT request = {SPACE_REF_VOLUME, each.deviceType, each.level, each.protection};
    CopyText(request.reference, sizeof request.reference, "/volume1");
    const std::string path = CreateSpace(request, disks);
    EQUAL(path, each.path);
    char other[128];
    EQUAL(TEBOSpaceCreate(&request, other, sizeof other), -1);  // its disks are taken now
    EQUAL(TLIBCErrGet(), 0xDA00);
    Shell(Format("mkfs.ext4 -q -F -E nodiscard %s && mount %s /tmp/data", path.c_str(), path.c_str()));
    FillFolder("/tmp/data");
    SPACE_INFO *space = ReadSpace(path);
    EQUAL(space->reference, "/volume1");
    EQUAL(space->deviceType, each.deviceType);
    EQUAL(space->status, 0);
    EQUAL(RaidNames(*space), each.raids);
    EQUAL(TEBOSpaceDelete(path.c_str()), -1);  // it is mounted
    TEBOSpaceInfoFree(space);
    CheckFolder("/tmp/data");
    Shell("umount /tmp/data");

    Restart(each.raids);
    Shell(Format("mount %s /tmp/data", path.c_str()));
    CheckFolder("/tmp/data");
    Shell("umount /tmp/data");
    EQUAL(TEBOSpaceDelete(path.c_str()), 0);
    space = nullptr;
    EQUAL(TEBOSpaceInfoEnum(SPACE_REF_ALL, &space), 0);
    EQUAL(Shell("ls /sys/block | grep -c ^md"), "2\n");
  }
}
