/*
 * Keeps one marker file per array as the permission to read, modify and write, and passes the
 * choice on to the driver through an attribute of the array. Permission and switch are apart:
 * making or removing a marker writes nothing to the driver. Switching on asks for the marker
 * first, while switching off does without it.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

// A marker for each array on which the driver may read, modify and write instead of working out whole stripes.
static std::string Marker(const char *mdPath) {
  const int number = RaidNumber(mdPath);
  if (number >= 0) return Format("/usr/tebo/etc/.rmw.md%d", number);
  RECORD(kErrBadParameter);
  return {};
}

int RAIDAllowRMWSet(const char *mdPath) {
  const AsRoot root;
  const std::string marker = Marker(mdPath);
  return !marker.empty() && TLIBCFileTouch(marker.c_str()) >= 0 ? 0 : -1;
}

int RAIDAllowRMWRemove(const char *mdPath) {
  const AsRoot root;
  const std::string marker = Marker(mdPath);
  // A marker that is already gone counts as removed, so a repeated call succeeds too.
  return !marker.empty() && (unlink(marker.c_str()) == 0 || errno == ENOENT) ? 0 : -1;
}

int RAIDAllowRMWCheck(const char *mdPath) {
  const AsRoot root;
  const std::string marker = Marker(mdPath);
  return !marker.empty() && TLIBCFileExist(marker.c_str());
}

int RAIDEnableRMW(const char *mdPath, int enable) {
  const AsRoot root;
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return FAILED("Failed to get RAID '%s' info.", mdPath ? mdPath : "NULL");
  // 0 means that nothing was written: the level isn't RAID 5, or the array has no marker and was
  // to be switched on. A value that reached the driver gives 1.
  if (info->level != RAID_5 || (enable && !RAIDAllowRMWCheck(mdPath))) return 0;
  // Drivers have the switch under one of two names.
  const char *value = enable ? "1\n" : "0\n";
  for (const char *attribute : {"disable_force_rcw", "rmw_level"})
    if (WriteInto(RaidAttribute(info->number, attribute), value)) return 1;
  return FAIL(kErrWrite, "Failed to switch read-modify-write of %s, errno=%m", mdPath);
}

int RAIDEnableRMWMultiple(const RAID_LIST *list, int enable) {
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  for (; list; list = list->next)
    if (list->info && RAIDEnableRMW(list->info->path, enable) < 0)
      LOG(LOG_ERR, "Failed to enable RMW on %s", list->info->path);
  return 0;
}
