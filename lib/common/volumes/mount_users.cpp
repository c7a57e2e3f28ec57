#include "common/common.h"

#include "common/volumes/mount_users.h"

#include <linux/loop.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/sysmacros.h>

#include "base/deadline.h"
#include "common/folders.h"
#include "common/kernel/mounts.h"
#include "common/kernel/nfs_server.h"
#include "common/kernel/same_device.h"
#include "common/volumes/btrfs.h"
#include "common/volumes/folder_views.h"

namespace {

using Views = std::vector<FolderView>;
using Sockets = std::vector<std::string>;  // that have their name in a folder, as the links of descriptors tell them

// A socket holds what its name is on. The kernel's table of them as text can't be believed: names may have line ends.
Sockets FindSockets(const Views &views) {
  const struct {
    nlmsghdr head;
    unix_diag_req request;
  } question = {{sizeof question, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST | NLM_F_DUMP, 0, 0},
                {.sdiag_family = AF_UNIX, .udiag_states = UINT32_MAX, .udiag_show = UDIAG_SHOW_NAME}};
  const Fd kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  Sockets sockets;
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
      if (HasFile(views, {text, strnlen(text, RTA_PAYLOAD(name))}))
        sockets.push_back(Format("socket:[%u]", found->udiag_ino));
    }
  }
  return sockets;
}

// What is mounted exactly there.
std::optional<FolderViews> FindMounted(const std::string &mountPoint, Place caller) {
  FolderViews views(mountPoint, caller);
  if (!views) return std::nullopt;
  if (!views.isMountPoint || mountPoint == "/")
    return FAIL_AT(caller, kErrNotFound, "Nothing is mounted on %s", mountPoint.c_str());
  return views;
}

// Who sees a file system at another place doesn't keep it mounted at this one, but may keep it writable.
Views ViewsAt(const std::string &mountPoint, Views views) {
  std::erase_if(views, [&](const FolderView &view) { return view.path != mountPoint; });
  return views;
}

std::string Link(const std::string &process, const char *fd) { return process + "/fd/" + fd; }

bool IsOpenToWrite(const std::string &process, const char *fd) {
  const std::string info = ReadFile(process + "/fdinfo/" + fd).value_or("");
  const size_t flags = info.find("flags:");
  return flags == std::string::npos || (strtol(info.c_str() + flags + strlen("flags:"), nullptr, 8) & O_ACCMODE);
}

// Whether one of a process' descriptors is wanted, by its number and by what it leads to.
template <class Condition>
bool HasOpen(const std::string &process, const Condition &isWanted) {
  const Dir fds(opendir((process + "/fd").c_str()));
  while (const dirent *fd = fds ? readdir(fds.get()) : nullptr)
    if (isWanted(fd->d_name, LinkTarget(Link(process, fd->d_name)))) return true;
  return false;
}

bool HasFilesMapped(const std::string &process, const Views &views, MountUsers which) {
  const std::string maps = ReadFile(process + "/maps").value_or("");
  for (const std::string_view line : Split(std::string_view(maps), "\n")) {  // 7f00-7f01 rw-s 00000000 08:02 135 /a/b
    const size_t path = line.find('/'), rights = line.find(' ');
    if (path == std::string_view::npos || !HasFile(views, line.substr(path))) continue;
    if (which == MountUsers::kAll || (line[rights + 2] == 'w' && line[rights + 4] == 's')) return true;
  }
  return false;
}

bool Uses(const std::string &process, const Views &views, MountUsers which, const Sockets &sockets = {}) {
  if (views.empty()) return false;
  const bool isAny = which == MountUsers::kAll;
  if (isAny && (HasFile(views, LinkTarget(process + "/cwd")) || HasFile(views, LinkTarget(process + "/root"))))
    return true;
  const auto isWanted = [&](const char *fd, const std::string &target) {
    if (HasFile(views, target)) return isAny || IsOpenToWrite(process, fd);
    return std::find(sockets.begin(), sockets.end(), target) != sockets.end();
  };
  return HasOpen(process, isWanted) || HasFilesMapped(process, views, which);
}

// Other processes of which something is true.
template <class Condition>
std::vector<pid_t> FindProcesses(const Condition &isWanted) {
  std::vector<pid_t> found;
  const Dir processes(opendir("/proc"));
  while (const dirent *entry = processes ? readdir(processes.get()) : nullptr) {
    const auto pid = ParseNumber<pid_t>(entry->d_name);
    if (pid && *pid > 1 && *pid != getpid() && isWanted(Format("/proc/%d", *pid))) found.push_back(*pid);
  }
  return found;
}

// Where only the folder or a part of it is mounted.
std::string PlaceAlone(const Views &views) {
  const auto alone = std::find_if(views.begin(), views.end(), [](const FolderView &view) { return view.isAlone; });
  return alone == views.end() ? "" : alone->path;
}

// A container's files may be layers in a folder, which their mount knows by the name that it had then.
std::string PlaceOfLayers(const std::string &folder) {
  for (const Mount &mount : ReadMounts().value_or(std::vector<Mount>())) {
    constexpr std::string_view kUpper = "upperdir=";
    const size_t upper = mount.type == "overlay" ? mount.fileSystemOptions.find(kUpper) : std::string::npos;
    if (upper == std::string::npos) continue;
    const std::string path = mount.fileSystemOptions.substr(upper + kUpper.size());
    if (IsAtOrBelow(DecodeField(path.substr(0, path.find(','))), folder)) return mount.path;
  }
  return "";
}

// Its path is told as the one who set it up saw it: another file may have the same.
bool IsOnOtherDisk(std::string_view loop, dev_t device) {
  loop_info64 info;
  const Fd disk = Open(("/dev/" + std::string(loop)).c_str(), O_RDONLY | O_NONBLOCK);
  return disk && ioctl(disk.Get(), LOOP_GET_STATUS64, &info) == 0 && info.lo_device != device &&
         major(static_cast<dev_t>(info.lo_device));  // 0: a part of a file system has a number of its own
}

// Files that are swap space, loop devices or served as disks, and may lie on a file system.
std::vector<std::string> KernelFiles(dev_t device) {
  std::vector<std::string> files;
  const std::string swaps = ReadFile("/proc/swaps").value_or("");
  for (const std::string_view line : Split(std::string_view(swaps), "\n"))
    files.push_back(DecodeField(line.substr(0, line.find(' '))));
  for (const std::string &loop : Glob("/sys/block/loop*/loop").value_or(std::vector<std::string>()))
    if (!IsOnOtherDisk(Split(std::string_view(loop), "/")[2], device))
      files.push_back(ReadFirstLine(loop + "/backing_file").value_or(""));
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
  const auto found = FindMounted(mountPoint, caller);
  if (!found) return true;
  const Views views = ViewsAt(mountPoint, found->here);
  std::vector<std::string> holders = views.front().inner, files = KernelFiles(found->device);
  for (const NfsExport &used : ReadUsedExports()) files.push_back(used.path);
  for (const std::string &file : files)
    if (HasFile(views, file)) holders.push_back(file);
  if (Uses("/proc/self", views, MountUsers::kAll, FindSockets(views))) holders.emplace_back("the caller");
  if (holders.empty()) return false;
  return FAIL_AT(caller, kErrUnmount, "%s is in use: %s", mountPoint.c_str(), holders.front().c_str()), true;
}

std::string FindFolderUser(const std::string &folder, const std::string &now, bool isLasting) {
  FolderViews views(now);
  if (!views) return "somebody unknown";
  for (const std::string &place : {PlaceAlone(views.here), PlaceOfLayers(folder)})
    if (!place.empty()) return "what is mounted on " + place;
  std::string user;
  FindProcesses([&](const std::string &process) {
    const Views &seen = views.Of(process);
    const std::string place = PlaceAlone(seen);
    if (!user.empty() || (place.empty() && isLasting)) return false;
    const std::string name = ReadFirstLine(process + "/comm").value_or("");
    // Samba's clients change files that it has open for reading, too: their owners, times and attributes.
    const MountUsers which = name.starts_with("smbd") ? MountUsers::kAll : MountUsers::kWriters;
    if (place.empty() && !Uses(process, seen, which)) return false;
    user = Format("%s (%s)", name.c_str(), BaseName(process)) + (place.empty() ? "" : ", for whom it is on " + place);
    return true;
  });
  for (const std::string &file : KernelFiles(views.device))
    if (user.empty() && (IsAtOrBelow(file, folder) || views.Has(file))) user = "a disk whose blocks are in " + file;
  return user;
}

bool HasWriters(const std::string &device) {
  const Views itself = {{device, {}, false}};
  const auto hasOpen = [&](const std::string &process) {
    return HasOpen(process, [&](const char *fd, const std::string &target) {
      // Containers have nodes of their own, perhaps with other names.
      const bool isNode = target.find("/dev/") != std::string::npos && IsSameDevice(Link(process, fd), device);
      return (isNode || HasFile(itself, target)) && IsOpenToWrite(process, fd);
    });
  };
  return !FindProcesses([&](const std::string &process) {
            return hasOpen(process) || HasFilesMapped(process, itself, MountUsers::kWriters);
          }).empty();
}

int EndMountUsers(const std::string &mountPoint, MountUsers which, Place caller) {
  auto views = FindMounted(mountPoint, caller);
  if (!views) return -1;
  const bool isAll = which == MountUsers::kAll;
  const Sockets sockets = isAll ? FindSockets(ViewsAt(mountPoint, views->here)) : Sockets();
  const auto find = [&] {
    return FindProcesses([&](const std::string &process) {
      const Views &seen = views->Of(process);
      return Uses(process, isAll ? ViewsAt(mountPoint, seen) : seen, which, sockets);
    });
  };
  std::vector<pid_t> users;
  for (const int signal : {SIGTERM, SIGKILL}) {
    ReleaseFromTools(mountPoint);
    users = find();
    for (const pid_t pid : users) kill(pid, signal);
    for (const Deadline end(5); !users.empty() && !end.IsOver();) {
      Pause(100'000);
      users = find();
    }
    if (users.empty()) return 0;
  }
  return static_cast<int>(users.size());
}
