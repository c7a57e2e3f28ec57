#include "common/common.h"

#include "common/volumes/mount_users.h"

#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <signal.h>
#include <sys/socket.h>

#include "base/deadline.h"
#include "common/kernel/mounts.h"
#include "common/volumes/btrfs.h"

namespace {

struct MountedTree {
  std::string path;
  std::vector<std::string> inner;    // what is mounted below it
  std::vector<std::string> sockets;  // that have their name on it, as the links of descriptors tell them
  bool HasSocket(const std::string &link) const {
    return std::find(sockets.begin(), sockets.end(), link) != sockets.end();
  }
  bool Has(std::string_view file) const {
    const auto below = [file](std::string_view folder) {
      const std::string_view rest = file.starts_with(folder) ? file.substr(folder.size()) : "no";
      return rest.empty() || rest[0] == '/' || rest == " (deleted)";
    };
    return below(path) && std::none_of(inner.begin(), inner.end(), below);
  }
};

// A socket holds what its name is on. The kernel's table of them as text can't be believed: names may have line ends.
std::vector<std::string> FindSockets(const MountedTree &tree) {
  const struct {
    nlmsghdr head;
    unix_diag_req request;
  } question = {{sizeof question, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST | NLM_F_DUMP, 0, 0},
                {.sdiag_family = AF_UNIX, .udiag_states = UINT32_MAX, .udiag_show = UDIAG_SHOW_NAME}};
  const Fd kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  std::vector<std::string> sockets;
  if (!kernel || send(kernel.Get(), &question, sizeof question, 0) < 0) return sockets;
  alignas(nlmsghdr) char answer[32768];
  for (ssize_t size; (size = recv(kernel.Get(), answer, sizeof answer, 0)) > 0;) {
    auto rest = static_cast<uint32_t>(size);
    for (auto *head = reinterpret_cast<nlmsghdr *>(answer); NLMSG_OK(head, rest); head = NLMSG_NEXT(head, rest)) {
      if (head->nlmsg_type != SOCK_DIAG_BY_FAMILY) return sockets;  // the end
      auto *found = static_cast<unix_diag_msg *>(NLMSG_DATA(head));
      auto *name = reinterpret_cast<rtattr *>(found + 1);
      const int length = static_cast<int>(head->nlmsg_len - NLMSG_LENGTH(sizeof *found));
      if (!RTA_OK(name, length) || name->rta_type != UNIX_DIAG_NAME) continue;
      const auto *text = static_cast<const char *>(RTA_DATA(name));
      if (tree.Has({text, strnlen(text, RTA_PAYLOAD(name))}))
        sockets.push_back(Format("socket:[%u]", found->udiag_ino));
    }
  }
  return sockets;
}

std::optional<MountedTree> FindTree(const std::string &mountPoint, Place caller) {
  const auto mounts = ReadMounts(caller);
  if (!mounts) return std::nullopt;
  MountedTree tree{mountPoint, {}, {}};
  bool found = false;
  for (const Mount &mount : *mounts) {
    if (!mount.IsBelow(mountPoint)) continue;
    if (mount.path == mountPoint)
      found = true;
    else
      tree.inner.push_back(mount.path);
  }
  if (!found || mountPoint == "/") return FAIL_AT(caller, kErrNotFound, "Nothing is mounted on %s", mountPoint.c_str());
  tree.sockets = FindSockets(tree);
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
  while (const dirent *fd = fds ? readdir(fds.get()) : nullptr) {
    const std::string target = LinkTarget(process + "/fd/" + fd->d_name);
    const bool isFile = tree.Has(target);
    if (which == MountUsers::kAll ? isFile || tree.HasSocket(target) : isFile && IsOpenToWrite(process, fd->d_name))
      return true;
  }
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
  // The kernel's NFS server holds what it has looked up for half an hour: "/volume1/share *(rw)", behind "# " at the end.
  const std::string exports = ReadFile("/proc/net/rpc/nfsd.export/content").value_or("");
  for (const std::string_view line : Split(std::string_view(exports), "\n"))
    if (const size_t path = line.find('/'); path <= strlen("# "))
      files.push_back(DecodeField(Split(line.substr(path))[0]));
  // Those that the kernel serves as disks: "TCM FILEIO ID: 0        File: /volume1/file  Size: 4096  Mode: ..."
  constexpr char kServed[] = "/sys/kernel/config/target/core/fileio_*/*/info";
  for (const std::string &served : Glob(kServed).value_or(std::vector<std::string>())) {
    if (ReadFirstLine(served.substr(0, served.rfind('/')) + "/enable") == "0")
      continue;  // half made: it has no file open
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

pid_t FindClient(const std::string &folder) {
  const MountedTree tree{folder, {}, {}};
  for (const pid_t pid : FindUsers(tree, MountUsers::kAll)) {
    const std::string process = Format("/proc/%d", pid);
    // Samba's clients change files that it has open for reading, too: their owners, times and attributes.
    if (ReadFirstLine(process + "/comm").value_or("").starts_with("smbd") || Uses(process, tree, MountUsers::kWriters))
      return pid;
  }
  return 0;
}

bool HasWriters(const std::string &path) { return !FindUsers({path, {}, {}}, MountUsers::kWriters).empty(); }

int EndMountUsers(const std::string &mountPoint, MountUsers which, Place caller) {
  const auto tree = FindTree(mountPoint, caller);
  if (!tree) return -1;
  std::vector<pid_t> users;
  for (const int signal : {SIGTERM, SIGKILL}) {
    ReleaseFromTools(mountPoint);
    users = FindUsers(*tree, which);
    for (const pid_t pid : users) kill(pid, signal);
    for (const Deadline end(5); !users.empty() && !end.IsOver();) {
      Pause(100'000);
      users = FindUsers(*tree, which);
    }
    if (users.empty()) return 0;
  }
  return static_cast<int>(users.size());
}
