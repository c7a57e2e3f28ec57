/*
 * Shares out memory among the stripe caches of the RAID 5 and RAID 6 arrays. The tuning lists the
 * arrays, works out one share for them all and then writes a size to each through the setter. The
 * share is taken before the first write, because it adds the present cache sizes to the free
 * memory.
 */
#include "common/common.h"

#include <sys/sysinfo.h>

#include "raid/raid_internal.h"

namespace {

constexpr int kMostPages = 1024, kFewestPages = 256, kFullyCached = 2;  // arrays

// "/sys/block/md2/md/stripe_cache_size"; empty for a path that is no array's.
std::string Attribute(const char *mdPath) {
  if (mdPath && std::string_view(mdPath).starts_with("/dev/md"))
    return Format("/sys/block/%s/md/stripe_cache_size", BaseName(mdPath));
  FAIL(kErrBadParameter, "illegal device path: %s ", mdPath ? mdPath : "NULL");
  return {};
}

// Free memory, and what the caches hold already, shared out among the disks.
int Share(const RAID_LIST *list) {
  struct sysinfo system;
  if (sysinfo(&system) != 0) return FAIL(kErrFailure, "Failed to get system information, errno=%m");
  uint64_t disks = 0,
           pages = static_cast<uint64_t>(system.freeram) * system.mem_unit / static_cast<uint64_t>(getpagesize());
  for (; list; list = list->next) {
    // Other levels have no stripe cache, so they take no part in the share.
    if (!(list->info->level & (RAID_5 | RAID_6))) continue;
    const int cached = TEBORAIDMdStripeCacheSizeGet(list->info->path);
    // A size that can't be read counts as 0, but the array's disks still get their part.
    if (cached < 0) FAILED_BY("Failed to get RAID stripe cache size");
    disks += static_cast<uint64_t>(list->info->activeDisks);
    // The driver's value counts pages per disk, so an array's cache holds that many times its
    // disks.
    pages += static_cast<uint64_t>(list->info->activeDisks) * static_cast<uint64_t>(std::max(cached, 0));
  }
  // Half of the pages is left to the rest of the system. 4000 pages for 8 disks give 250, which
  // the tuning raises to 256; 1000000 pages give 62500, cut to 1024. Without such disks the result
  // is 0 and nothing is divided.
  return disks ? static_cast<int>(std::min<uint64_t>(pages / 2 / disks, kMostPages)) : 0;
}

}  // namespace

int TEBORAIDMdStripeCacheSizeSet(const char *mdPath, int pages) {
  const AsRoot root;
  const std::string path = Attribute(mdPath);
  if (path.empty() || !TLIBCFileExist(path.c_str())) return -1;
  if (WriteInto(path, Format("%d\n", pages))) return 0;
  return FAIL(kErrWrite, "Failed to change stripe cache size of '%s', WEXITSTATUS(err)=%d", mdPath, errno);
}

int TEBORAIDMdStripeCacheSizeGet(const char *mdPath) {
  const AsRoot root;
  const std::string path = Attribute(mdPath);
  if (path.empty()) return -1;
  const auto text = ReadFile(path);
  if (!text) return RECORD(kErrOpen);
  const auto pages = ParseNumber(*text);
  return pages ? *pages : FAIL(kErrRead, "failed to get value from '%s'", path.c_str());
}

int TEBORAIDStripeCacheTune() {
  RaidList list;
  const int count = RAIDInfoEnum(Out(list));
  if (count == 0) RECORD(kErrNotFound);
  if (count <= 0) return FAILED_BY("Failed to enumerate RAID info");
  const int share = Share(list.get());
  if (share < 0) return -1;
  int seen = 0;
  for (const RAID_LIST *node = list.get(); node; node = node->next) {
    if (!(node->info->level & (RAID_5 | RAID_6))) continue;
    // Just RAID 5 and RAID 6 arrays are counted here: the first two in the list get the maximum
    // whatever the share, later ones the share within its bounds.
    const int pages = ++seen <= kFullyCached ? kMostPages : std::clamp(share, kFewestPages, kMostPages);
    // One array's failure is recorded and the others still get their size.
    if (TEBORAIDMdStripeCacheSizeSet(node->info->path, pages) < 0)
      FAILED_BY("failed to set RAID %s stripe cache size to %d", node->info->path, pages);
  }
  return 0;
}
