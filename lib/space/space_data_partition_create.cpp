#include "common/common.h"

#include <inttypes.h>
#include <tebosdk/ha.h>
#include <tebosdk/partition.h>

#include "common/spaces/disk_users.h"
#include "common/spaces/partition_plan.h"
#include "space/space_internal.h"

namespace {

int PartitionType() { return TLIBCSupportRAID() ? 0xfd : 0x83; }

int LayoutOf(const char *disk, int installed) {
  int layout = 0;
  if (BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), &layout)) return layout;
  LOG(LOG_ERR, "Fail to get partition layout of [%s]", disk);
  return installed;
}

int CreatePrimary(const char *disk, const SPACE_PARTITION_LIST &node, int installed) {
  LOG(LOG_ERR, "[Info] Create primary data partition on %s", disk);
  if (PartitionClean(disk, PARTITION_DATA) < 0) return -1;
  const int layout = LayoutOf(disk, installed);
  int row = -1;  // the newest layouts are not for every model
  for (int version = layout; row < 0 && version > 0; version--)
    row = TEBOPartitionLayoutIdxGet(version, TLIBCSupportRAID());
  if (node.fill || TEBOHAIsRunning()) return PartitionCreate(disk, PARTITION_DATA, &layout);
  if (row < 0) return FAIL(kErrNotSupported, "Failed to get partition layout: version=%d", layout);
  const PARTITION_SPEC partition = {3, PartitionType(), grgAllTeboPartLayout[row].creationSizes[2], node.size};
  return PartitionExec(1, disk, &partition);
}

int CreateLogical(const char *disk, const SPACE_PARTITION_LIST &node, int installed) {
  LOG(LOG_ERR, "[Info] Create multiple logical partition on %s, partNo: %d", disk, node.number);
  const int layout = LayoutOf(disk, installed);
  if (PartitionLogicalCreate(disk, &layout, node.number, node.size, PartitionType()) == 0) return 0;
  return FAILED("Failed to create multiple logical partition of %s, partNo: %d, size: %" PRIu64, disk, node.number,
                node.size);
}

}  // namespace

// A space that grows on its own disks keeps what they hold.
int TEBOSpaceDiskDataPartitionClean(const SPACE_PARTITION_LIST *list) {
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  for (int i = 0; i < list->disks->count; i++) {
    const char *disk = list->disks->items[i];
    const auto isUsed = HasDataRaid(disk);
    if (!isUsed) return -1;
    if (*isUsed) continue;
    LOG(LOG_ERR, "[Info] Clean data partition on %s", disk);
    if (PartitionClean(disk, PARTITION_DATA) < 0) return FAILED("Failed to clean data partition of %s", disk);
  }
  return 0;
}

int TEBOSpaceDiskDataPartitionCreate(int type, const SPACE_PARTITION_LIST *list) {
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  if (type != DATA_PART_PRIMARY && type != DATA_PART_LOGICAL) return 0;
  int installed;
  if (PartitionLayoutGet(&installed) < 0) return FAILED("Failed to get partition layout");
  if (type == DATA_PART_PRIMARY)
    for (const SPACE_PARTITION_LIST &node : Each(list))
      if (RefuseDisksWithData(node.disks) < 0) return -1;
  if (type == DATA_PART_LOGICAL && TEBOSpaceDiskDataPartitionClean(list) < 0) return -1;
  for (const SPACE_PARTITION_LIST &node : Each(list)) {
    if (node.number > kLastLayer) return 0;
    for (int i = 0; i < node.disks->count; i++) {
      const char *disk = node.disks->items[i];
      if (type == DATA_PART_LOGICAL && CreateLogical(disk, node, installed) < 0) return -1;
      if (type == DATA_PART_PRIMARY && CreatePrimary(disk, node, installed) < 0)
        return FAILED("Failed to create single primary partition of %s", disk);
    }
  }
  return 0;
}
