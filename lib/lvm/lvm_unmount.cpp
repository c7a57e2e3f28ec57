#include "common/common.h"

#include <signal.h>
#include <sys/mount.h>

#include "common/kernel/mounts.h"
#include "common/volumes/btrfs.h"
#include "lvm/lvm_internal.h"

namespace {

// This process and those that it comes from: they wait for its result.
std::vector<pid_t> Callers() {
  std::vector<pid_t> callers;
  for (pid_t pid = getpid(); pid > 0;) {
    callers.push_back(pid);
    const Heap<TLIBCPROC> process(TLIBCProcGetByPid(pid));
    pid = process ? process->parent : 0;
  }
  return callers;
}

void EndUsers(const std::string &point, const std::vector<pid_t> &spared) {
  const ToolOutput users = RunForOutput({"/bin/fuser", "-mM", point});
  for (const std::string_view user : Split(users.text)) {
    const auto pid = ParseNumber<pid_t>(user);
    if (pid && std::find(spared.begin(), spared.end(), *pid) == spared.end()) kill(*pid, SIGKILL);
  }
}

void Unmount(const Mount &mount) {
  constexpr int kTries = 50;  // a process takes a moment to end
  const std::vector<pid_t> callers = Callers();
  const Heap<char> folder(getcwd(nullptr, 0));
  if (folder && (std::string(folder.get()) + '/').starts_with(mount.path + '/') && chdir("/") != 0)
    LOG(LOG_ERR, "Failed to leave %s, errno=%m", folder.get());
  for (int i = 0; i < kTries; i++, Pause(100'000)) {
    if (umount2(mount.path.c_str(), MNT_FORCE) == 0) return;
    ReleaseFromTools(mount.path);
    EndUsers(mount.path, callers);
  }
  LOG(LOG_ERR, "Failed to umount %s, errno=%m", mount.path.c_str());
  // A caller still stands there: then at least nothing more is written.
  ::mount(nullptr, mount.path.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr);
}

}  // namespace

std::optional<std::vector<std::string>> UnmountAll(std::string_view device, std::string_view mapped) {
  const AsRoot root;
  const auto mounts = ReadMounts();
  if (!mounts) return std::nullopt;
  std::vector<std::string> points;
  for (auto mount = mounts->rbegin(); mount != mounts->rend(); ++mount) {  // the last one may lie inside another
    if (mount->type == "aufs" || !(mount->source.starts_with(device) || mount->source.starts_with(mapped))) continue;
    Unmount(*mount);
    points.push_back(mount->path);
  }
  return points;
}
