#include "base/replace.h"
#include "core_internal.h"

int TLIBCFileExist(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  struct stat status;
  return stat(path, &status) == 0;
}

int TLIBCFileTouch(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::string target = FollowLinks(path);  // which leaves those in /tmp alone
  return Open(target.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK) ? 0 : RECORD(TLIBC_ERR_OPEN);
}

int TLIBCSysRename(const char *from, const char *to) {
  if (!from || !*from || !to || !*to) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return rename(from, to) == 0 ? 0 : RECORD(TLIBC_ERR_RENAME);
}

int TLIBCSysRemove(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return remove(path) == 0 ? 0 : RECORD(TLIBC_ERR_UNLINK);
}

int TLIBCSysUnlink(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return unlink(path) == 0 ? 0 : RECORD(TLIBC_ERR_UNLINK);
}

int TLIBCFileITmpName(const char *path, char *name, int size) {
  if (!path || !*path || !name || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  if (!CopyText(name, static_cast<size_t>(size), NameBeside(path))) return RECORD(TLIBC_ERR_FAILURE);
  // A file that was just made and removed proves both that the name is unused and that the folder takes new files.
  const Fd fd(mkostemp(name, O_CLOEXEC));
  return fd && unlink(name) == 0 ? 0 : RECORD(TLIBC_ERR_OPEN);
}

FILE *TLIBCFileTempFileOpen(char *pattern) {
  if (!pattern || !*pattern) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  Fd fd(mkostemp(pattern, O_CLOEXEC));
  FILE *file = fd ? fdopen(fd.Get(), "w+") : nullptr;
  if (!file) return RECORD(TLIBC_ERR_OPEN);
  fd.Release();
  return file;
}

int TLIBCFileEnumDir(const char *path, const char *pattern, int, PTLIBSZLIST *names) {
  if (!path || !*path || !names || !*names) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const Dir dir(opendir(path));
  if (!dir) return RECORD(TLIBC_ERR_OPEN);
  std::vector<std::string> found;
  errno = 0;
  while (const dirent *entry = readdir(dir.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != ".." && name.starts_with(pattern ? pattern : "")) found.emplace_back(name);
  }
  if (errno) return RECORD(TLIBC_ERR_READ);
  std::sort(found.begin(), found.end());
  for (const std::string &name : found)
    if (TLIBCSzListPush(names, name.c_str()) < 0) return -1;
  return static_cast<int>(found.size());
}

// The attributes belong to the appliance's own kernel: others have none.
static int FillRecord(int result, const struct stat &from, TLIBCSTAT *record) {
  if (result != 0) return RECORD(TLIBC_ERR_OPEN);
  *record = {from.st_mode, from.st_uid, from.st_gid, from.st_size, from.st_atim, from.st_mtim, from.st_ctim, 0};
  return 0;
}

int TLIBCFileStat(const char *path, int, TLIBCSTAT *record) {
  if (!path || !*path || !record) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  struct stat status;
  return FillRecord(stat(path, &status), status, record);
}

int TLIBCFileFStat(int fd, int, TLIBCSTAT *record) {
  if (!record) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  struct stat status;
  return FillRecord(fstat(fd, &status), status, record);
}

int TLIBCFileLStat(const char *path, int, TLIBCSTAT *record) {
  if (!path || !*path || !record) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  struct stat status;
  return FillRecord(lstat(path, &status), status, record);
}

int TLIBCFileUTime(const char *path, int, const TLIBCSTAT *record) {
  if (!path || !*path || !record) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const timespec times[] = {record->accessTime, record->modifyTime};
  return utimensat(AT_FDCWD, path, times, 0) == 0 ? 0 : RECORD(TLIBC_ERR_WRITE);
}
