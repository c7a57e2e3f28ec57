#include "common/common.h"

#include <sys/xattr.h>
#include <teboacl.h>
#include <tebosdk/fs.h>

#include "ea/ea_internal.h"

// Macs don't show a folder with this mark.
static bool HideFromMacs(int folder) {
  char finderInfo[32] = {};
  finderInfo[8] = 0x40;
  return TEBOEAXattrSet(Format("/proc/self/fd/%d", folder).c_str(), kFinderInfoAttribute, finderInfo, sizeof finderInfo,
                        0) == 0;
}

static int MakeOne(const std::string &path) {
  const EAFilePath file(path);
  // Anybody may have put a link in the place of the system's folder.
  const int flags = O_PATH | O_DIRECTORY | (EAFilePath(file.folder).name == kEAFolder ? O_NOFOLLOW : 0);
  const std::string parentPath = file.folder.empty()       ? "."
                                 : file.folder.size() == 1 ? "/"
                                                           : file.folder.substr(0, file.folder.size() - 1);
  const Fd parent = Open(parentPath.c_str(), flags);
  if (!parent || mkdirat(parent.Get(), file.name.c_str(), 0777) != 0)
    return parent && errno == EEXIST ? 0 : FAIL(kErrMakeFolder, "Failed to mkdir %s. %m", path.c_str());
  const Fd folder(openat(parent.Get(), file.name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder && errno == ENOENT) return MakeOne(path);  // it was empty, and has just been removed
  if (!folder || fchmod(folder.Get(), 0777) != 0 ||
      (TEBOGetFSTypeByFd(folder.Get()) == FS_HFSPLUS && !HideFromMacs(folder.Get())))
    return FAIL(kErrCommand, "Failed to chmod %s. %m", path.c_str());
  TEBOACLSetEADirACL(Format("/proc/self/fd/%d", folder.Get()).c_str());
  return 0;
}

int TEBOEAMKDir(int parent, const char *path) {
  if (INVALID(!path)) return -1;
  const EAFilePath file(path);
  if (INVALID(parent && file.folder.empty())) return -1;
  // Everybody may write into these: no other folder is made as root.
  const bool isInOne = EAFilePath(file.folder).name == kEAFolder;
  if (INVALID(!isInOne && file.name != kEAFolder)) return -1;
  const AsRoot root;
  if (!root) return RECORD(kErrMakeFolder);
  return parent && isInOne && MakeOne(file.folder) < 0 ? -1 : MakeOne(path);
}
