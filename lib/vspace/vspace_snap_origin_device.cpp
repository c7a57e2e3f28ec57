#include "common/common.h"

#include <sys/sysmacros.h>

#include "common/tmp_files.h"
#include "vspace/vspace_internal.h"

// The mapped device through which a volume with snapshots is used.

namespace {

constexpr char kTool[] = "/sbin/dmsetup", kFolder[] = "/dev/mapper/";

// "vol1-origin" for "/volume1"; nothing for what is no volume.
std::optional<std::string> TargetName(const char *reference) {
  constexpr std::string_view kVolume = "/volume";
  const std::string_view path = reference ? reference : "";
  const int number = path.starts_with(kVolume) ? ParseNumber(path.substr(kVolume.size())).value_or(0) : 0;
  return number > 0 ? std::optional(Format("vol%d-origin", number)) : std::nullopt;
}

// Whether the kernel has the mapping, also when it can't be asked. A node may be missing, or lead nowhere.
bool IsMapped(const std::string &name) {
  const auto files = Glob("/sys/block/dm-*/dm/name");
  return !files || std::any_of(files->begin(), files->end(),
                               [&](const std::string &file) { return ReadFirstLine(file) == name; });
}

std::optional<std::string> Table(const char *device) {
  uint64_t bytes = 0;
  struct stat file;
  if (TEBOSpaceDevSizeGet(device, &bytes) < 0 || stat(device, &file) != 0) return std::nullopt;
  return Format("0 %llu snapshot-origin %u:%u", static_cast<unsigned long long>(bytes / 512), major(file.st_rdev),
                minor(file.st_rdev));
}

int Remove(const std::string &name) {
  // Programs that look at new devices hold one for a moment.
  return !IsMapped(name) || Run({kTool, "remove", "--retry", name}) == 0 ? 0 : -1;
}

}  // namespace

char *TEBOSnapOriginMapDevPathGet(const char *reference) {
  const auto name = TargetName(reference);
  return name ? TLIBCStrGet("%s%s", kFolder, name->c_str()) : nullptr;
}

void TEBOSnapOriginMapDevPathPut(char *path) { TLIBCStrPut(path); }

int TEBOSnapOriginCreateInternal(const char *device, const char *reference, char *path, int size) {
  const AsRoot root;
  const auto name = TargetName(reference);
  if (!device || !path || size < 1 || !name) return -1;
  const auto table = Table(device);
  if (!table) return FAILED("Creating snapshot-origin of [%s] is failed\n", device);
  // A device that is there already was made by a process that was killed before it could report it, or is of a volume
  // that is gone.
  const bool isReady = IsMapped(*name) && Trim(RunForOutput({kTool, "table", *name}).text) == *table;
  const Arguments create = {kTool, "create", *name, "--table", *table};
  if (!isReady && (Remove(*name) < 0 || Run(create) != 0))
    return FAIL(kErrCommand, "Creating snapshot-origin of [%s] is failed\n", CommandLine(create).c_str());
  return HandOut((kFolder + *name).c_str(), path, size);
}

int TEBOSnapOriginCreateForVSpace(SPACE_INFO *space, const char *device) {
  const AsRoot root;
  if (!space) return -1;
  if (*space->originPath && Open(space->originPath, O_RDONLY)) return 0;
  char path[sizeof space->originPath];
  if (TEBOSnapOriginCreateInternal(device, space->reference, path, sizeof path) < 0) return -1;
  return CopyText(space->originPath, sizeof space->originPath, path) ? 0 : -1;
}

int TEBOSnapOriginRemoveInternal(const char *reference, const char *origin) {
  const AsRoot root;
  const auto name = TargetName(reference);
  if (!origin || !name || kFolder + *name != origin) return -1;  // another volume's stays
  return Remove(*name);
}

int TEBOSnapOriginRemoveForVSpace(SPACE_INFO *space) {
  if (!space || !*space->originPath) return 0;
  if (TEBOSnapOriginRemoveInternal(space->reference, space->originPath) < 0)
    return FAILED("Deleting snapshot-origin of %s fail\n", space->path);
  memset(space->originPath, 0, sizeof space->originPath);
  return 0;
}

int TEBOSnapOriginUpdateSizeForVSpace(SPACE_INFO *space, const char *device) {
  const AsRoot root;
  if (!space || !device || !*space->originPath) return 0;
  const auto name = TargetName(space->reference);
  if (!name) return FAILED("Can't parse Volume %s\n", space->reference);
  const auto table = Table(device);
  // Resuming with a new table suspends the device itself: no process can be killed in between and leave it suspended.
  const Arguments steps[] = {{kTool, "reload", *name, "--table", table.value_or("")}, {kTool, "resume", *name}};
  for (const Arguments &step : steps) {
    if (table && Run(step) == 0) continue;
    const KeepRecord keep;
    Run({kTool, "clear", *name});
    Run({kTool, "resume", *name});
    LOG(LOG_ERR, "Update size of snapshot-origin of %s fail\n", device);
    return FAILED(" in executing: %s\n", CommandLine(step).c_str());
  }
  return 0;
}

int TEBOSnapOriginUpdateSize(const void *, ...) { return -1; }

int RenameOrigin(SPACE_INFO *space, const char *reference) {
  const auto name = TargetName(space->reference), newName = TargetName(reference);
  if (!*space->originPath || !name || !newName || *name == *newName) return 0;
  if (Run({kTool, "rename", *name, *newName}) != 0)
    return FAIL(kErrCommand, "Failed to rename snapshot-origin of %s", space->path);
  return CopyText(space->originPath, sizeof space->originPath, kFolder + *newName) ? 0 : -1;
}

int TEBOSnapOriginInit() {
  const AsRoot root;
  constexpr char kDone[] = "/tmp/snap-origin-module-init";
  if (IsOwnFile(kDone)) return 0;
  for (const std::string &node : Glob("/dev/mapper/vol[0-9]*-origin").value_or(std::vector<std::string>())) {
    const char *name = BaseName(node);
    if (IsMapped(name) ? Run({kTool, "remove", name}) != 0 : unlink(node.c_str()) != 0) return 0;
  }
  MakeOwnFile(kDone);
  return 0;
}
