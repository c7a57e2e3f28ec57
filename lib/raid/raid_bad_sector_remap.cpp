/*
 * Writes 1 or 0 into the auto_remap attribute of an array; any value of the switch other than 0
 * counts as on.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDBadSectorRemap(const char *mdPath, int on) {
  const AsRoot root;
  const int number = RaidNumber(mdPath);
  if (number < 0) return FAILED("invalide path %s, errno=%m", mdPath ? mdPath : "NULL");
  const std::string path = RaidAttribute(number, "auto_remap");
  if (WriteInto(path, on ? "1\n" : "0\n")) return 0;
  return FAIL(kErrWrite, "failed to %s, errno=0x%X", path.c_str(), static_cast<unsigned int>(errno));
}
