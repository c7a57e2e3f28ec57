// The map of a LUN's extents: behind its head a sector for each 63 of them.
#include "common/common.h"

#include "iscsipool/iscsipool_internal.h"

// One that a LUN ends in counts: the end of the disk is there, too.
static uint64_t Extents(uint64_t bytes, uint32_t shift) { return ((bytes - 1) >> shift) + 1; }

int TEBOiSCSIVAAIMAPMetaSet(const char *map, const void * /*unused*/, uint64_t bytes, int refill) {
  constexpr size_t kExtentsAt = 12;
  uint32_t size, shift;
  if (!map || bytes == 0) return FAIL(kErrBadParameter, "Bad parameters");
  const int volume = IscsiPoolNumber(map);
  if (volume <= 0 || TEBOiSCSIVAAIExtentSizeAndShiftGet(Format("/volume%d", volume).c_str(), &size, &shift) < 0)
    return -1;
  const uint64_t extents = Extents(bytes, shift);
  const AsRoot root;
  PoolBlock head;
  if (!refill)
    return PoolFillFile(
        map, ISCSI_POOL_MAP, nullptr,
        {{kPoolBlockAt, head.Put(8, 512U).Put(kExtentsAt, extents)}, {kPoolCountersAt, {}}, {kPoolMoreCountersAt, {}}});
  // The kernel's counters in the block stay.
  const File file(fopen(map, "r+e"));
  if (!file) return FAIL(kErrOpen, "failed to fopen %s, errno=%m", map);
  if (head.Read(file.get(), kPoolBlockAt) < 0) return -1;
  if (extents < head.Get64(kExtentsAt)) return FAIL(kErrBufferTooSmall, "%s would lose data", map);
  if (head.Put(kExtentsAt, extents).Write(file.get(), kPoolBlockAt) < 0) return -1;
  return fsync(fileno(file.get())) == 0 ? 0 : FAIL(kErrWrite, "Failed to write %s, errno=%m", map);
}

int TEBOiSCSIVAAIMAPMetaDataFillUp(const char *map, const ISCSI_LUN_STRUCT *lun) {
  return lun ? TEBOiSCSIVAAIMAPMetaSet(map, nullptr, lun->bytes, 0) : FAIL(kErrBadParameter, "Bad parameters");
}

int TEBOiSCSIVAAIMAPMetaDataRefillUp(const char *map, const ISCSI_LUN_STRUCT *lun) {
  return lun ? TEBOiSCSIVAAIMAPMetaSet(map, nullptr, lun->bytes, 1) : FAIL(kErrBadParameter, "Bad parameters");
}

int TEBOiSCSIVAAIMAPFileTrunc(const char *map, const char *volume, uint64_t bytes, uint64_t *reached, int preAlloc) {
  constexpr uint64_t kExtentsInSector = 63, kSector = 512;
  uint32_t size, shift;
  int mode;
  if (!map || !volume || !reached || bytes == 0) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOiSCSIVAAIExtentSizeAndShiftGet(volume, &size, &shift) < 0) return -1;
  const PoolFs mounted = PoolFsGet(volume);
  if (!mounted) return -1;
  if (TEBOiSCSIFileTruncModeGet(preAlloc, mounted->type, &mode) < 0)
    return FAILED_BY("Failed to get iSCSI file trunc mode");
  const AsRoot root;
  // One without a head was never finished, unless it is no map at all.
  const bool isWhole = IsPoolFile(map, ISCSI_POOL_MAP);
  if (!isWhole && !IsPoolBodyEmpty(map)) return FAIL(kErrExists, "%s holds another disk", map);
  const uint64_t sectors = (Extents(bytes, shift) + kExtentsInSector - 1) / kExtentsInSector;
  if (TEBOiSCSIFileTrunc(map, kPoolHead + kSector * sectors, reached, mode) < 0) return -1;
  return TEBOiSCSIVAAIMAPMetaSet(map, nullptr, bytes, isWhole) < 0
             ? FAILED("Failed to Fill up %s(VAAI LUN)'s Mata Data", map)
             : 0;
}

int TEBOiSCSIVAAIFileTrunc(const char *map, uint64_t /*unused*/, uint64_t *reached, const ISCSI_LUN_STRUCT *lun) {
  return lun ? TEBOiSCSIVAAIMAPFileTrunc(map, lun->rootpath, lun->bytes, reached, 1)
             : FAIL(kErrBadParameter, "Bad parameters");
}
