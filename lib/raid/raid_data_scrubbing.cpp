/*
 * Marks an array for data scrubbing with a file in the root directory that holds the array's UUID,
 * and removes that mark. Setting and removing both get the file's name from the same function, so
 * they must be given the same path.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

// "/dev/vg1/volume_1" has the marker "/.scrubbing.vg1.volume_1".
int RAIDGenDataScrubbingFilePath(const char *path, char *marker, size_t size) {
  if (INVALID(!path || !marker || size == 0)) return -1;
  auto parts = Split(path, "/");
  if (parts.empty()) return RECORD(kErrBadParameter);
  if (parts.front().starts_with("dev")) parts.erase(parts.begin());
  std::string text = "/.scrubbing";
  for (std::string_view part : parts) text.append(".").append(part);
  return CopyText(marker, size, text) ? 0 : RECORD(kErrFailure);
}

int RAIDSetDataScrubbing(const char *mdPath) {
  const AsRoot root;
  char marker[256], uuid[64];
  // The marker is made before the UUID is read, so it stays behind, without a UUID, when that
  // fails.
  if (RAIDGenDataScrubbingFilePath(mdPath, marker, sizeof marker) < 0 || TLIBCFileTouch(marker) < 0) return -1;
  if (RAIDUUIDGet(mdPath, uuid, sizeof uuid) != 1) return RECORD(kErrRead);
  return TLIBCFileSetKeyValue(marker, "UUID", uuid, nullptr) == 1 ? 0 : -1;
}

int RAIDRemoveDataScrubbing(const char *path) {
  const AsRoot root;
  char marker[256];
  if (RAIDGenDataScrubbingFilePath(path, marker, sizeof marker) < 0) return -1;
  // A marker that isn't there is no failure.
  unlink(marker);
  return 0;
}
