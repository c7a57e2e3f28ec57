#include "common/common.h"

#include <tebosdk/disk.h>

#include "partition/partition_internal.h"

static bool Passes(const std::string &name, const PARTITION_FILTER *filter) {
  if (!filter) return true;
  if (filter->prefix && !name.starts_with(filter->prefix)) return false;
  int container;
  if (!filter->containers) return true;
  if (DiskContainerGet(name.c_str(), &container) == 0) return container & filter->containers;
  LOG(LOG_DEBUG, "Failed to parsing device: %s", name.c_str());
  return false;
}

int PartitionPathEnum(const PARTITION_FILTER *filter, PTLIBSZLIST *paths) {
  if (INVALID(!paths || !*paths)) return -1;
  const auto text = ReadFile("/proc/partitions");
  if (!text)
    return FAIL(kErrOpen, "Failed to read line of /proc/partitions, errno=0x%X", static_cast<unsigned int>(errno));
  for (std::string_view line : Split(*text, "\n")) {
    const auto fields = Split(line);
    if (fields.size() != 4 || !ParseNumber(fields[0])) continue;  // the heading has four fields, too
    const std::string name(fields[3]);
    if (Passes(name, filter) && TLIBCSzListPush(paths, ("/dev/" + name).c_str()) < 0) return -1;
  }
  TLIBCSzListSortItems(*paths, 1);
  return (*paths)->count;
}
