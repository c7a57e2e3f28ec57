#include "common/common.h"

#include <teboacl.h>
#include <tebosdk/copy.h>
#include <tebosdk/ea.h>

#include "common/draft.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

namespace {

// Everybody may write where metadata lies: no link there is followed, and nothing but files and folders is copied.
struct Folder {
  std::string path;
  Fd folder;
  std::string Reach(const std::string &name) const { return Format("/proc/self/fd/%d/%s", folder.Get(), name.c_str()); }
  bool Has(const std::string &name, mode_t type) const {
    struct stat status;
    return folder && fstatat(folder.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
           (status.st_mode & S_IFMT) == type;
  }
};

Fd OpenOrMake(const std::string &path) {
  const AsRoot root;
  const bool made = mkdir(path.c_str(), 0777) == 0;
  Fd folder = EAOpenFolder(path);
  if (!folder) return FAIL(kErrMakeFolder, "Failed to mkdir %s. %m", path.c_str()), Fd();
  if (made && fchmod(folder.Get(), 0777) != 0) return FAIL(kErrCommand, "Failed to chmod %s. %m", path.c_str()), Fd();
  if (made) TEBOACLSetEADirACL(Format("/proc/self/fd/%d", folder.Get()).c_str());
  return folder;
}

int CopyFile(const Folder &from, const std::string &source, const Folder &to, const std::string &target, bool sync) {
  struct stat status;
  const Fd in(TEBOCopyOpenAndCheckIsRegular(from.Reach(source).c_str(), O_RDONLY | O_NOFOLLOW, 0, &status, nullptr));
  if (!in) return -1;
  Draft draft(to.folder.Get(), target);
  const int out = draft.file.Get();
  if (!draft) return RECORD(kErrOpen);
  if (TEBOCopyFileFd(in.Get(), out, static_cast<uint64_t>(status.st_size), nullptr, nullptr) < 0) return -1;
  if (fchown(out, status.st_uid, status.st_gid) != 0) LOG(LOG_DEBUG, "fchown: (errno:%d %m)", errno);
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (fchmod(out, status.st_mode & 0777) != 0 || futimens(out, times) != 0) LOG(LOG_DEBUG, "(errno:%d %m)", errno);
  return (!sync || fsync(out) == 0) && draft.Publish(true) ? 0 : RECORD(errno == ENOSPC ? kErrNoSpace : kErrWrite);
}

int CopyFolder(const Folder &from, const std::string &source, const Folder &to, const std::string &target, bool move) {
  if (move && RenameToNew(from.folder.Get(), source, to.folder.Get(), target) == 0) return 0;
  if (mkdirat(to.folder.Get(), target.c_str(), 0777) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir %s/%s. %m", to.path.c_str(), target.c_str());
  const Fd old = EAOpenFolder(from.Reach(source)), copy = EAOpenFolder(to.Reach(target));
  if (!old || !copy) return FAIL(kErrOpen, "Failed to open %s/%s. %m", (old ? to : from).path.c_str(), target.c_str());
  const TEBOCopyArgs options = {.overwrite = 1, .keepOwner = 1};
  if (TEBOCopyDirectoryI(Format("/proc/self/fd/%d/.", old.Get()).c_str(),
                         Format("/proc/self/fd/%d/.", copy.Get()).c_str(), &options, -1, -1, 0) < 0)
    return -1;
  if (!move) return 0;
  if (syncfs(copy.Get()) != 0) return FAIL(kErrWrite, "Failed to sync %s/%s. %m", to.path.c_str(), target.c_str());
  return RemoveTree(from.folder.Get(), source);
}

}  // namespace

int TEBOEACopyEx(const char *source, const char *destination, int move, int streamFolder, int sourceType,
                 int destinationType, int, int, TEBO_EA_COPIER copier) {
  if (INVALID(!source || !*source || !destination || !*destination)) return -1;
  const bool appleDouble = EAIsAppleDouble(sourceType);
  const std::string path = appleDouble ? EAAppleDoublePath(source) : EAFolder(source);
  Folder from{appleDouble ? path.substr(0, path.rfind('/') + 1) + "." : path, Fd()};
  from.folder = EAOpenFolder(from.path);
  if (!from.folder && errno != ENOENT && errno != ENOTDIR && errno != ELOOP)
    return FAIL(kErrOpen, "Failed to open %s. %m", from.path.c_str());
  std::vector<std::pair<std::string, std::string>> files;
  if (appleDouble)
    files = {{BaseName(path), BaseName(EAAppleDoublePath(destination))}};
  else
    for (const char *stream : kEAStreams)
      files.emplace_back(BaseName(EAStreamPath(source, stream)), BaseName(EAStreamPath(destination, stream)));
  std::erase_if(files, [&](const auto &file) { return !from.Has(file.first, S_IFREG); });
  const std::string older = BaseName(EAStreamFolder(source));
  const bool hasOlder = !appleDouble && (move || streamFolder) && from.Has(older, S_IFDIR);
  if (files.empty() && !hasOlder) return 0;

  if (appleDouble != EAIsAppleDouble(destinationType))
    return FAILED("EACopy fail: from [%s] to [%s]", source, destination), -4;
  Folder to{EAFolder(destination), Fd()};
  if (appleDouble) to.path.resize(to.path.rfind('/') + 1), to.path += '.';
  to.folder = appleDouble ? EAOpenFolder(to.path) : OpenOrMake(to.path);
  if (!to.folder) return -1;
  for (const auto &[name, newName] : files) {
    if (move && !copier && renameat(from.folder.Get(), name.c_str(), to.folder.Get(), newName.c_str()) == 0) continue;
    const std::string old = from.path + '/' + name, copy = to.path + '/' + newName;
    if ((copier ? copier(old.c_str(), copy.c_str()) : CopyFile(from, name, to, newName, move)) < 0)
      return FAILED_BY("Failed to cp -f %s %s. %m", old.c_str(), copy.c_str());
    if (move) unlinkat(from.folder.Get(), name.c_str(), 0);
  }
  if (hasOlder && CopyFolder(from, older, to, BaseName(EAStreamFolder(destination)), move) < 0) return -1;
  if (move && !appleDouble) rmdir(from.path.c_str());  // only when it was the last one's
  return 0;
}
