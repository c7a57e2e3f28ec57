/*
 * Works out the size of a LUN from its files: from the extent count in the map file for a LUN with
 * vaai, otherwise from the lengths of its pieces. The extent size is read from the volume's own
 * table and must be a power of two, so that a shift can do the multiplication.
 */
#include "common/common.h"

#include "common/iscsi/iscsi_lun_files.h"
#include "iscsi/iscsi_internal.h"

int TEBOiSCSIVAAIExtentSizeAndShiftGet(const char *volume, uint32_t *size, uint32_t *shift) {
  constexpr off_t kSizeAt = 68;
  constexpr uint32_t kMin = 4096, kMax = 1 << 24;
  if (!volume || !size || !shift) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string table = std::string(volume) + "/@EP/EP_TBL";
  const AsRoot root;
  const uint64_t stored = ReadPoolNumber(table, kSizeAt, sizeof *size).value_or(0);
  *size = *shift = UINT32_MAX;
  // A table that can't be read counts as 0 and fails here too. A stored 65536 passes, since 65536
  // & 65535 is 0, and gives shift 16: 3 extents are then 196608 bytes.
  if (stored < kMin || stored > kMax || (stored & (stored - 1)) != 0)
    return FAIL(kErrRead, "Failed to get the extent size of %s", table.c_str());
  *size = static_cast<uint32_t>(stored);
  *shift = static_cast<uint32_t>(__builtin_ctz(*size));
  return 0;
}

int TEBOiSCSILunSizeGet(const ISCSI_LUN_STRUCT *lun, uint64_t *bytes) {
  if (!lun || !bytes) return FAIL(kErrBadParameter, "Bad parameters");
  *bytes = 0;
  const AsRoot root;
  if (lun->vaai) {
    uint32_t size, shift;
    const auto extents = ReadPoolNumber(IscsiLunFile(*lun), kMapExtentsAt, sizeof(uint64_t));
    if (!extents) return FAIL(kErrNotFound, "VAAI file does not exist");
    if (TEBOiSCSIVAAIExtentSizeAndShiftGet(lun->rootpath, &size, &shift) < 0) return -1;
    *bytes = *extents << shift;
    return 0;
  }
  // A first piece that is too long once took all the data. The others still tell how large the LUN is.
  const uint64_t piece = 1ULL << IscsiPieceShift(*lun);
  uint64_t first = 0;
  struct stat status;
  // Stops at the first missing piece. Without any file the size is 0 and the call still succeeds.
  for (int i = 0; lstat(IscsiLunFile(*lun, i).c_str(), &status) == 0 && S_ISREG(status.st_mode); i++) {
    const auto length = static_cast<uint64_t>(status.st_size);
    // If a piece may hold 4 units and the files have 10 and 3, the sum is 4 + 3 = 7, and the first
    // piece's 10 wins.
    if (i == 0) first = length;
    *bytes += std::min(length, piece);
  }
  *bytes = std::max(*bytes, first);
  return 0;
}
