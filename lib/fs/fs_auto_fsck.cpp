// Marks in the root folder: "/.remap.md2" has the volume on /dev/md2 checked at the next start, if it is still the same.
#include "common/common.h"

#include <glob.h>
#include <tebosdk/ha.h>
#include <tebosdk/time.h>

#include "common/local_time.h"
#include "fs/fs_internal.h"

namespace {

constexpr char kMark[] = "/.remap", kRetired[] = "/.oldremap";

// "/dev/md2" gives "/.remap.md2": only a leading "dev" is dropped, and the other parts are joined
// with dots. A path with no other part gives an empty text, which the callers refuse as a bad
// parameter.
std::string MarkPath(const char *device) {
  std::string path = kMark;
  const auto components = Split(std::string_view(device), "/");
  for (size_t i = 0; i < components.size(); i++)
    if (i > 0 || components[i] != "dev") path.append(".").append(components[i]);
  return path == kMark ? "" : path;
}

// The stamp is a dot and 14 digits, so it is added to paths of up to 48 characters;
// "/.oldremap.md2" has 14. Without it, a rename replaces an earlier retired mark of the same name.
std::string RetiredPath(const std::string &mark) {
  constexpr size_t kLongest = 63;
  std::string path = kRetired + mark.substr(strlen(kMark));
  const tm local = LocalTime(time(nullptr));
  char text[32];
  strftime(text, sizeof text, ".%Y%m%d%H%M%S", &local);
  return path.size() + strlen(text) <= kLongest ? path + text : path;
}

}  // namespace

int TEBOFsGetRemapFilePath(const char *device, char *markPath, size_t size) {
  const std::string path = device && markPath ? MarkPath(device) : "";
  if (path.empty()) return RECORD(kErrBadParameter);
  return CopyText(markPath, size, path) ? 0 : -1;
}

int FSSetAutoFsck(const char *device, char **markPath, int size) {
  const AsRoot root;
  const std::string mark = device ? MarkPath(device) : "";
  if (mark.empty()) return RECORD(kErrBadParameter);
  char uuid[40];
  // Read before the mark is made, so a device without a readable UUID leaves no mark behind.
  if (TEBOFSGetExt4Uuid(device, uuid, sizeof uuid) < 0) return RECORD(kErrRead);
  if (TLIBCFileTouch(mark.c_str()) < 0) return -1;
  if (TLIBCFileSetKeyValue(mark.c_str(), "UUID", uuid, nullptr) != 1) return RECORD(kErrWrite);
  // The caller provides the buffer. Without one the mark is still set, and it also stays when the
  // copy below fails.
  if (!markPath || !*markPath) return 0;
  return size > 0 && CopyText(*markPath, static_cast<size_t>(size), mark) ? 0 : RECORD(kErrFailure);
}

// Another file system made on the same device has another UUID, so an old mark doesn't count for
// it. Failures answer 0, too, as does a running HA.
int TEBOFsIsVolumeNeedFsck(const char *device) {
  const AsRoot root;
  const std::string mark = device ? MarkPath(device) : "";
  if (mark.empty()) return RECORD(kErrBadParameter), 0;
  char uuid[40];
  return !TEBOHAIsRunning() && access(mark.c_str(), F_OK) == 0 && TEBOFSGetExt4Uuid(device, uuid, sizeof uuid) == 0 &&
         KeyValue(mark.c_str(), "UUID") == uuid;
}

int FSClearNoUsedAutoCheck() {
  const AsRoot root;
  // One of these files is enough to keep all marks in place.
  for (const char *flag : {"/.vscan_confirmed", "/.trigger_vscan_dialog", "/.trigger_force_dialog"})
    if (access(flag, F_OK) == 0) return 0;
  // The pattern doesn't match "/.oldremap", so retired marks are not renamed again.
  const auto marks = Glob(std::string(kMark) + ".*");
  if (!marks) return -1;
  for (const std::string &mark : *marks) {
    const std::string retired = RetiredPath(mark);
    if (rename(mark.c_str(), retired.c_str()) != 0)
      LOG(LOG_ERR, "rename %s to %s fail (%m)", mark.c_str(), retired.c_str());
  }
  return marks->empty() ? GLOB_NOMATCH : 0;
}
