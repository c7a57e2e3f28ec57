/*
 * Adds the /dev paths of the kernel's partitions that pass an optional filter to the caller's
 * list, sorts it and returns the length of the whole list.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/kernel/partitions.h"
#include "partition/partition_internal.h"

static bool Passes(const std::string &name, const PARTITION_FILTER *filter) {
  if (!filter) return true;
  if (filter->prefix && !name.starts_with(filter->prefix)) return false;
  int container;
  if (!filter->containers) return true;
  // One shared bit is enough. Without a container mask, the container isn't even looked up.
  if (DiskContainerGet(name.c_str(), &container) == 0) return container & filter->containers;
  LOG(LOG_DEBUG, "Failed to parsing device: %s", name.c_str());
  return false;
}

int PartitionPathEnum(const PARTITION_FILTER *filter, PTLIBSZLIST *paths) {
  const AsRoot root;
  if (INVALID(!paths || !*paths)) return -1;
  const auto partitions = ReadPartitions();
  if (!partitions) return -1;
  for (const KernelPartition &each : *partitions)
    if (Passes(each.name, filter) && TLIBCSzListPush(paths, ("/dev/" + each.name).c_str()) < 0) return -1;
  TLIBCSzListSortItems(*paths, 1);
  return (*paths)->count;
}
