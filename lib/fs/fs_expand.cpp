#include "common/common.h"

#include <sys/statfs.h>
#include <sys/wait.h>
#include <tebosdk/swap.h>

#include "base/change.h"
#include "base/deadline.h"
#include "fs/fs_internal.h"

namespace {

constexpr char kTool[] = "resize2fs";

// Swap space on the system volume while a file system grows. One that an interrupted growth has left serves again, and that
// of another one that runs serves both.
class TemporarySwap {
 public:
  TemporarySwap() {
    if (turn_.Code()) return;
    if (!TEBOIsSwapEnable(kPath)) unlink(kPath);  // left by a growth that a restart has cut off, it takes the room
    struct statfs space;
    const uint64_t available =
        statfs("/", &space) == 0 ? space.f_bavail * static_cast<uint64_t>(space.f_bsize) >> 20 : 0;
    int size = 500;
    while (size >= 300 && available <= static_cast<uint64_t>(size)) size -= 50;
    if (size < 300)
      LOG(LOG_ERR, "system volume have not enough space to make a swap file, try to use rest space to expand");
    else if (!TEBOIsSwapEnable(kPath) && (TEBOSwapFileCreate(kPath, size) < 0 || TEBOSwapOn(kPath, 1) < 0))
      LOG(LOG_ERR, "Failed to swap on: %s", kPath);
  }
  ~TemporarySwap() {
    if (turn_.Code()) return;
    if (TEBOSwapOn(kPath, 0) < 0)
      LOG(LOG_ERR, "Failed to swap off: %s", kPath);
    else
      unlink(kPath);
  }
  TemporarySwap(const TemporarySwap &) = delete;
  TemporarySwap &operator=(const TemporarySwap &) = delete;

 private:
  static constexpr char kPath[] = "/swap";
  const ChangeLock turn_{kPath, 0};
};

// Runs the tool, which tells nothing while the kernel works, and keeps the file that FSExpandProgress reads.
int RunWithProgress(const char *device, const std::string &folder, uint64_t size) {
  const std::string path = ProgressPath(kTool, device);
  const auto total = [&folder] {
    struct statfs space;
    return statfs(folder.c_str(), &space) == 0
               ? static_cast<double>(space.f_blocks) * static_cast<double>(space.f_bsize)
               : 0.0;
  };
  const double start = total(), wanted = std::max(static_cast<double>(size) - start, 1.0);
  WriteProgress(path, "0");
  const char *const arguments[] = {"/sbin/resize2fs", "-fpF", device, nullptr};
  FILE *tool = TLIBCPopenv(arguments[0], arguments, "r");
  if (!tool) return -1;
  char block[4096];
  for (const int output = fileno(tool);;) {
    if (!Deadline(1).WaitFor(output))
      WriteProgress(path, Format("%.0f", std::clamp(100 * (total() - start) / wanted, 0.0, 99.0)));
    else if (read(output, block, sizeof block) <= 0)
      break;
  }
  const int status = TLIBCPclose(tool);
  unlink(path.c_str());
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int ExpandExt(const char *device) {
  const auto super = ReadExtSuper(device);
  uint64_t sectors;
  if (!super || TEBOVolDevSize(device, &sectors) < 0) return -1;
  const uint64_t size = sectors << 9;
  if (size < super->Size())  // the tool would cut off what doesn't fit
    return FAIL(kErrTooSmall, "%s is smaller than its file system", device);
  // Only the kernel grows a file system so that it outlives a power cut.
  return OnMounted(device, [&](const std::string &folder) -> int {
    const TemporarySwap swap;
    const int status = RunWithProgress(device, folder, size);
    return status == 0 ? 0 : FAIL(kErrCommand, "Failed to grow the file system of %s, status %d", device, status);
  });
}

}  // namespace

int TEBOFSExpand(const char *device) {
  const AsRoot root;
  if (!device) return RECORD(kErrBadParameter);
  const int type = TEBOFSTypeGetFromDisk(device);
  if (type == FS_BTRFS) return TEBOBtrfsResize(device);
  if (type == FS_ZFS) return TEBOZFSExpandVolume(device);
  if (type == FS_EXT3 || type == FS_EXT4) return ExpandExt(device);
  return FAILED_BY("Failed to get device %s file system type.", device);
}

int FSExpandProgress(const char *device, float *percent) {
  const AsRoot root;
  if (!device || !percent) return RECORD(kErrBadParameter);
  *percent = 0;
  const std::string path = ProgressPath(kTool, device);
  for (int seconds = 0; seconds < 5; seconds++) {
    if (seconds > 0) Pause(1'000'000);
    const auto text = TLIBCBlProcessIsAlive(kTool) ? ReadProgress(path) : std::nullopt;
    const auto number = text ? ParseNumber(*text) : std::nullopt;
    if (!number || *number < 0) continue;
    *percent = static_cast<float>(*number);
    return 0;
  }
  return -1;
}
