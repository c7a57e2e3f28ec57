#include "common/common.h"

#include "ea/ea_internal.h"

static bool May(const std::string &path, int rights) {
  return faccessat(AT_FDCWD, path.c_str(), rights | X_OK, AT_EACCESS) == 0;
}

// In a sticky folder only who owns it, or a file there, may do so; a file that was moved can't be asked any more.
static bool MayChange(const std::string &folder) {
  struct stat status;
  return May(folder, W_OK) && stat(folder.c_str(), &status) == 0 &&
         (!(status.st_mode & S_ISVTX) || status.st_uid == geteuid());
}

// Whether the caller lacks rights on a folder that the system keeps a file's metadata in.
static bool IsClosed(const EAFilePath &file, int rights) {
  const std::string top = file.folder + kEAFolder;
  struct stat status;
  for (const std::string &folder : {top, top + '/' + file.name})
    if (lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == 0 && !May(folder, rights))
      return true;
  return false;
}

EAKeeper::EAKeeper(std::initializer_list<const char *> changed, const char *read) {
  if (geteuid() == 0 || (read && IsClosed(EAFilePath(read), R_OK))) return;
  bool isClosed = false;
  for (const char *path : changed) {
    const EAFilePath file(path);
    if (!MayChange(file.folder.empty() ? "." : file.folder)) return;
    isClosed |= IsClosed(file, W_OK);
  }
  if (isClosed) root_.emplace();
}
