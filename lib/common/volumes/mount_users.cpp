#include "common/common.h"

#include "common/volumes/mount_users.h"

#include <signal.h>

#include "common/kernel/mounts.h"

namespace {

struct MountedTree {
  std::string path;
  std::vector<std::string> inner;  // what is mounted below it
  bool Has(std::string_view file) const {
    const auto below = [file](std::string_view folder) {
      const std::string_view rest = file.starts_with(folder) ? file.substr(folder.size()) : "no";
      return rest.empty() || rest[0] == '/' || rest == " (deleted)";
    };
    return below(path) && std::none_of(inner.begin(), inner.end(), below);
  }
};

std::optional<MountedTree> FindTree(const std::string &mountPoint, Place caller) {
  const auto mounts = ReadMounts(caller);
  if (!mounts) return std::nullopt;
  MountedTree tree{mountPoint, {}};
  bool found = false;
  for (const Mount &mount : *mounts) {
    if (!mount.IsBelow(mountPoint)) continue;
    if (mount.path == mountPoint)
      found = true;
    else
      tree.inner.push_back(mount.path);
  }
  if (!found || mountPoint == "/") return FAIL_AT(caller, kErrNotFound, "Nothing is mounted on %s", mountPoint.c_str());
  return tree;
}

std::string LinkTarget(const std::string &path) {
  char target[PATH_MAX];
  const ssize_t length = readlink(path.c_str(), target, sizeof target);
  return length > 0 ? std::string(target, static_cast<size_t>(length)) : "";
}

bool IsOpenToWrite(const std::string &process, const char *fd) {
  const std::string info = ReadFile(process + "/fdinfo/" + fd).value_or("");
  const size_t flags = info.find("flags:");
  return flags == std::string::npos || (strtol(info.c_str() + flags + strlen("flags:"), nullptr, 8) & O_ACCMODE);
}

bool HasFilesOpen(const std::string &process, const MountedTree &tree, MountUsers which) {
  const Dir fds(opendir((process + "/fd").c_str()));
  while (const dirent *fd = fds ? readdir(fds.get()) : nullptr)
    if (tree.Has(LinkTarget(process + "/fd/" + fd->d_name)) &&
        (which == MountUsers::kAll || IsOpenToWrite(process, fd->d_name)))
      return true;
  return false;
}

bool HasFilesMapped(const std::string &process, const MountedTree &tree, MountUsers which) {
  const std::string maps = ReadFile(process + "/maps").value_or("");
  for (const std::string_view line : Split(std::string_view(maps), "\n")) {  // 7f00-7f01 rw-s 00000000 08:02 135 /a/b
    const size_t path = line.find('/'), rights = line.find(' ');
    if (path == std::string_view::npos || !tree.Has(line.substr(path))) continue;
    if (which == MountUsers::kAll || (line[rights + 2] == 'w' && line[rights + 4] == 's')) return true;
  }
  return false;
}

bool Uses(const std::string &process, const MountedTree &tree, MountUsers which) {
  if (which == MountUsers::kAll)
    for (const char *link : {"/cwd", "/root"})
      if (tree.Has(LinkTarget(process + link))) return true;
  return HasFilesOpen(process, tree, which) || HasFilesMapped(process, tree, which);
}

std::vector<pid_t> FindUsers(const MountedTree &tree, MountUsers which) {
  std::vector<pid_t> users;
  const Dir processes(opendir("/proc"));
  while (const dirent *entry = processes ? readdir(processes.get()) : nullptr) {
    const auto pid = ParseNumber<pid_t>(entry->d_name);
    if (pid && *pid > 1 && *pid != getpid() && Uses(Format("/proc/%d", *pid), tree, which)) users.push_back(*pid);
  }
  return users;
}

std::vector<std::string> KernelFiles() {
  std::vector<std::string> files;
  const std::string swaps = ReadFile("/proc/swaps").value_or("");
  for (const std::string_view line : Split(std::string_view(swaps), "\n"))
    files.push_back(DecodeField(line.substr(0, line.find(' '))));
  for (const std::string &loop : Glob("/sys/block/loop*/loop/backing_file").value_or(std::vector<std::string>()))
    files.push_back(ReadFirstLine(loop).value_or(""));
  // Those that the kernel serves as disks: "TCM FILEIO ID: 0        File: /volume1/file  Size: 4096  Mode: ..."
  constexpr char kServed[] = "/sys/kernel/config/target/core/fileio_*/*/info";
  for (const std::string &served : Glob(kServed).value_or(std::vector<std::string>())) {
    const std::string info = ReadFile(served).value_or("");
    constexpr std::string_view kFile = "File: ";
    const size_t file = info.find(kFile), end = info.rfind("  Size: ");
    if (file < end && end != std::string::npos)
      files.push_back(info.substr(file + kFile.size(), end - file - kFile.size()));
  }
  return files;
}

}  // namespace

bool IsHeldForGood(const std::string &mountPoint, Place caller) {
  const auto tree = FindTree(mountPoint, caller);
  if (!tree) return true;
  std::vector<std::string> holders = tree->inner;
  for (const std::string &file : KernelFiles())
    if (tree->Has(file)) holders.push_back(file);
  if (Uses("/proc/self", *tree, MountUsers::kAll)) holders.emplace_back("the caller");
  if (holders.empty()) return false;
  return FAIL_AT(caller, kErrUnmount, "%s is in use: %s", mountPoint.c_str(), holders.front().c_str()), true;
}

bool HasWriters(const std::string &path) { return !FindUsers({path, {}}, MountUsers::kWriters).empty(); }

int EndMountUsers(const std::string &mountPoint, MountUsers which, Place caller) {
  const auto tree = FindTree(mountPoint, caller);
  if (!tree) return -1;
  std::vector<pid_t> users;
  for (const int signal : {SIGTERM, SIGKILL}) {
    users = FindUsers(*tree, which);
    for (const pid_t pid : users) kill(pid, signal);
    constexpr int kTries = 50;
    for (int i = 0; i < kTries && !users.empty(); i++) {
      Pause(100'000);
      users = FindUsers(*tree, which);
    }
    if (users.empty()) return 0;
  }
  return static_cast<int>(users.size());
}
