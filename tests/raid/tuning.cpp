/*
 * Checks the tuning of stripe caches, the switch for read-modify-write, the scrubbing marker and
 * the removal of several arrays. Three RAID 5 arrays share three disks and a RAID 1 array stands
 * beside them. The test's own sysinfo decides how much free memory the library sees, which makes
 * the cache sizes predictable.
 */
#include <sys/syscall.h>
#include <sys/sysinfo.h>

#include "tests/raid/arrays.h"

// Memory for the library to share out; 0: the machine's own figures.
static unsigned long freePages = 0;
// Exported from the test program, so the library's calls resolve to it instead of libc's. It asks
// the kernel directly, as a call by name would come back here. freeram counts units of mem_unit
// bytes, hence the conversion from pages.
extern "C" __attribute__((visibility("default"))) int sysinfo(struct sysinfo *info) {
  const long result = syscall(SYS_sysinfo, info);
  if (freePages) info->freeram = freePages * static_cast<unsigned long>(getpagesize()) / info->mem_unit;
  return static_cast<int>(result);
}

namespace {

std::string Attribute(const char *array, const char *name) {
  return std::string(Trim(Text(Format("/sys/block/%s/md/%s", array, name))));
}

std::string StripeCaches() {
  std::string sizes;
  RAID_LIST *list = nullptr;
  RAIDInfoEnum(&list);
  // RAID 1 has no stripe cache, so md8 is left out.
  for (const RAID_LIST *node = list; node; node = node->next)
    if (node->info->level != RAID_1)
      sizes += Format("%s%d", sizes.empty() ? "" : " ", TEBORAIDMdStripeCacheSizeGet(node->info->path));
  RAIDListFree(list);
  return sizes;
}

}  // namespace

KERNEL_TEST("arrays are tuned, marked and measured") {
  PrepareDisks();
  MakeThreePartitions("sda sdb sdc");
  EQUAL(TEBORAIDStripeCacheTune(), -1);  // no arrays
  for (int i = 1; i <= 3; i++) {
    const std::string path = Format("/dev/md%d", i + 4);
    const std::string members = Format("/dev/sda%d /dev/sdb%d /dev/sdc%d", i, i, i);
    EQUAL(Create(path.c_str(), RAID_5, Words(members), 3), 0);
    EQUAL(TLIBRaidCheckActive(path.c_str()), 1);  // else its creator would remove it again
  }
  EQUAL(Create("/dev/md8", RAID_1, Words("/dev/sdf"), 1), 0);

  // Nine disks share the free pages and what the caches hold.
  EQUAL(TEBORAIDMdStripeCacheSizeSet("/dev/md6", 512), 0);
  const struct {
    unsigned long pages;
    const char *sizes;
  } cases[] = {
      {200, "1024 1024 256"}, {500 * 18 - (1024 + 1024 + 256) * 3, "1024 1024 500"}, {90000, "1024 1024 1024"}};
  for (const auto &each : cases) {
    freePages = each.pages;
    EQUAL(TEBORAIDStripeCacheTune(), 0);
    EQUAL(StripeCaches(), each.sizes);
  }
  EQUAL(TEBORAIDMdStripeCacheSizeSet("/dev/sda", 512), -1);
  EQUAL(TEBORAIDMdStripeCacheSizeGet("/dev/md8"), -1);

  // Read-modify-write needs the array's marker, and to be switched off it needs nothing.
  Shell("mkdir -p /usr/tebo/etc && echo 0 > /sys/block/md5/md/rmw_level");
  // Without the marker the call changes nothing and returns 0; with it, 1 tells that the level was
  // set.
  EQUAL(RAIDEnableRMW("/dev/md5", 1), 0);
  EQUAL(Attribute("md5", "rmw_level"), "0");
  EQUAL(RAIDAllowRMWSet("/dev/md5"), 0);
  EQUAL(RAIDAllowRMWCheck("/dev/md5"), 1);
  EQUAL(RAIDAllowRMWCheck("/dev/md6"), 0);
  EQUAL(access("/usr/tebo/etc/.rmw.md5", F_OK), 0);
  EQUAL(RAIDEnableRMW("/dev/md5", 1), 1);
  EQUAL(Attribute("md5", "rmw_level"), "1");
  EQUAL(RAIDAllowRMWRemove("/dev/md5"), 0);
  EQUAL(RAIDAllowRMWCheck("/dev/md5"), 0);
  EQUAL(RAIDEnableRMW("/dev/md8", 0), 0);
  EQUAL(RAIDAllowRMWSet("/dev/sda"), -1);
  RAID_LIST *list;
  EQUAL(RAIDInfoEnum(&list), 4);
  EQUAL(RAIDEnableRMWMultiple(list, 0), 0);
  for (const char *array : {"md5", "md6", "md7"}) EQUAL(Attribute(array, "rmw_level"), "0");
  RAIDListFree(list);

  // Two of the three members hold data in a stripe, each with 512.
  EQUAL(RAIDMdStripeSizeGet("/dev/md5"), 2 * 512);
  EQUAL(RAIDMdStripeSizeGet("/dev/md8"), 0);
  EQUAL(RAIDMdStripeSizeGet("/dev/md77"), -1);

  char uuid[64];
  EQUAL(RAIDUUIDGet("/dev/md5", uuid, sizeof uuid), 1);
  EQUAL(RAIDSetDataScrubbing("/dev/md5"), 0);
  EQUAL(Text("/.scrubbing.md5"), Format("UUID=\"%s\"\n", uuid));
  EQUAL(RAIDRemoveDataScrubbing("/dev/md5"), 0);
  EQUAL(access("/.scrubbing.md5", F_OK), -1);
  EQUAL(RAIDSetDataScrubbing("/dev/md77"), -1);

  // md77 doesn't exist, and that must not keep the arrays after it from being removed.
  EQUAL(RAIDRemoveMultiple(Words("/dev/md5 /dev/md6 /dev/md77 /dev/md8")), 0);
  PTLIBSZLIST left = TLIBCSzListAlloc(4);
  EQUAL(RAIDPathEnum(&left), 0);
  EQUAL(left->count, 1);
  EQUAL(left->items[0], "/dev/md7");
  TLIBCSzListFree(left);
}
