#include "common/common.h"

#include <sys/xattr.h>
#include <tebosdk/backup.h>
#include <tebosdk/ea.h>

#include "copy/copy_internal.h"

namespace {

int CopyFolder(const CopyJob &copy, const std::string &source, const std::string &target, bool nested);

constexpr size_t kWaitTogether = 128;  // new files that share one sync, each with an open descriptor

struct Entry {
  ino_t inode;
  unsigned char type;
  std::string name;
};

// In the order of the inodes, in which a disk reads files fastest. Nothing when the folder can't be read to its end.
std::optional<std::vector<Entry>> List(DIR *folder) {
  std::vector<Entry> entries;
  while (const dirent *entry = (errno = 0, readdir(folder)))
    if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0)
      entries.push_back({entry->d_ino, entry->d_type, entry->d_name});
  if (errno) return std::nullopt;
  std::sort(entries.begin(), entries.end(), [](const Entry &a, const Entry &b) { return a.inode < b.inode; });
  return entries;
}

// The system's own folders and files of metadata, which go with what they belong to.
bool IsLeftOut(const CopyJob &copy, const std::string &name) {
  const bool appleDouble = name.starts_with("._");
  if (!appleDouble && TEBOEAIsHiddenDir(name.c_str()) != 1) return false;
  const bool carried = appleDouble ? copy.sourceType == FS_VFAT || copy.sourceType == FS_NTFS : name == "@eaDir";
  if (!carried) copy.Left();
  return true;
}

// Names that differ only in case are one on some file systems: the first one gets it.
bool IsTaken(const CopyJob &copy, const char *name, StringHash *taken) {
  if (copy.targetType != FS_VFAT && copy.targetType != FS_CIFS && copy.targetType != FS_HFSPLUS) return false;
  char upper[1024];
  if (TLIBCUnicodeUTF8StrUpper(name, upper, sizeof upper) < 0) CopyText(upper, sizeof upper, name);
  const std::string key(upper, std::string_view(upper).find_last_not_of('.') + 1);  // FAT drops dots at the end
  return (*taken)[key.c_str()] || !taken->Set(key.c_str(), "");
}

int CopyEntry(const CopyJob &copy, unsigned char type, const std::string &source, const std::string &target,
              StringHash *taken) {
  if (IsTaken(copy, BaseName(target), taken)) {
    FAIL(kErrExists, "[%s] stays: another one has taken its name", source.c_str());
    return copy.Failed(source);
  }
  if (type == DT_UNKNOWN) {
    TLIBCSTAT record;
    if (TLIBCFileLStat(source.c_str(), 1, &record) != 0)
      return FAIL(SourceErrorCode(errno, kErrVanished), "failed to stat source path = %s, reason=[(%d)%m]",
                  source.c_str(), errno);
    type = IFTODT(record.mode);
  }
  if (type == DT_DIR) return CopyFolder(copy, source, target, true);
  if (type != DT_REG) return CopyNode(copy, source, target) < 0 ? copy.Failed(source) : 0;
  if (!copy.steps || !copy.steps->CopyFile) return CopyFile(copy, source, target);
  return copy.steps->CopyFile(source.c_str(), target.c_str(), copy.options, -1, copy.targetType, copy.belowShare,
                              copy.steps);
}

// 0, also when it was cancelled; -1 with the first failure recorded.
int CopyEntries(CopyJob copy, bool fresh, const std::vector<Entry> &entries, const std::string &source,
                const std::string &target) {
  copy.fresh = fresh;
  copy.inherits = getxattr(target.c_str(), "system.posix_acl_default", nullptr, 0) > 0;
  StringHash taken;
  std::optional<KeepRecord> failure;
  for (const Entry &entry : entries) {
    if (IsLeftOut(copy, entry.name)) continue;
    if (copy.Cancelled()) break;
    const std::string from = source + '/' + entry.name;
    const std::string to = target + '/' + (copy.targetType == FS_VFAT ? FatPath(entry.name) : entry.name);
    if (CopyEntry(copy, entry.type, from, to, &taken) < 0 && !failure) failure.emplace();
    if (copy.tree->written.size() >= kWaitTogether && PublishWritten(copy) < 0 && !failure) failure.emplace();
    if (failure && copy.options->stopOnError) break;
  }
  if (PublishWritten(copy) < 0 && !failure) failure.emplace();
  return failure ? -1 : 0;
}

// 0 done, 1 when it must be copied, -1.
int RenameFolder(const CopyJob &copy, const std::string &source, const std::string &target) {
  const char *from = source.c_str(), *to = target.c_str();
  if (rename(from, to) != 0) {
    if (errno == EBUSY || errno == EEXIST || errno == EXDEV || errno == ENOTEMPTY) return 1;
    const int code = errno == EROFS ? kErrPermission : SourceErrorCode(errno, kErrVanished);
    return FAIL(code, "rename fail from(%s) to(%s) reason[(%d)%m]", from, to, errno);
  }
  if (copy.options->progress) {
    const TEBO_COPY_DIR_SIZE size = copy.steps ? copy.steps->GetDirSize : nullptr;
    copy.Progress(size ? size(from, to) : TLIBGetFullDirSize(to), 0);
  }
  CopyListsAndMetadata(copy, source, target, true);
  return 0;
}

// 1 when it is new, 0 when there was one, -1.
int MakeFolder(const CopyJob &copy, const std::string &target, mode_t mode, bool nested) {
  if (mkdir(target.c_str(), (mode & 0777) | S_IRWXU) == 0) return 1;
  if (errno != EEXIST) {
    FAIL(TargetErrorCode(errno, kErrNotFound), "failed to mkdir path = %s, reason=[(%d)/%m]", target.c_str(), errno);
    return copy.Failed(target);
  }
  // A link to a folder is followed when the caller names it, not when it lies in a folder that is filled up.
  struct stat status;
  if ((nested ? lstat : stat)(target.c_str(), &status) != 0)
    return FAIL(SourceErrorCode(errno, kErrNotFound, kErrStat), "failed to stat destination path = %s, reason=[(%d)%m]",
                target.c_str(), errno);
  return S_ISDIR(status.st_mode) ? 0 : FAIL(kErrNoFolder, "[%s] is no folder", target.c_str());
}

int CopyFolder(const CopyJob &copy, const std::string &source, const std::string &target, bool nested) {
  const TEBOCopyArgs &options = *copy.options;
  if (options.move) {
    const int moved = RenameFolder(copy, source, target);
    if (moved <= 0) return moved;
  }
  const Dir folder(opendir(source.c_str()));
  const auto entries = folder ? List(folder.get()) : std::nullopt;
  if (!entries) {
    FAIL(SourceErrorCode(errno, kErrVanished), "failed to opendir: source dir name = %s, reason=[(%d)%m]",
         source.c_str(), errno);
    return copy.Failed(source);
  }
  const int from = dirfd(folder.get());
  struct stat status;
  TLIBCSTAT record;
  if (fstat(from, &status) != 0 || TLIBCFileFStat(from, 9, &record) != 0)
    return FAIL(SourceErrorCode(errno, kErrVanished, kErrStat), "TLIBCFileStat: (%s), %m", source.c_str());
  const int made = MakeFolder(copy, target, record.mode, nested);
  if (made < 0) return -1;

  std::optional<KeepRecord> failure;
  const int result = CopyEntries(copy, made == 1, *entries, source, target);
  if (result < 0) failure.emplace();
  const Fd to = Open(target.c_str(), O_RDONLY | O_DIRECTORY | (nested ? O_NOFOLLOW : 0));
  if (!to)
    return FAIL(SourceErrorCode(errno, kErrNotFound), "failed to open dest path = %s, reason=[(%d)%m]", target.c_str(),
                errno);
  const bool described = CopyListsAndMetadata(copy, source, target);
  const bool whole = CopyAttributes(copy, record, from, to.Get(), made == 1) && described;
  if (result < 0) return -1;
  if (options.clearArchiveBit && !copy.Cancelled() && TEBOBackupCleanDirArchiveBit(source.c_str()) < 0)
    LOG(LOG_ERR, "TEBOBackupCleanDirArchiveBit() failed!! szDir=[%s], teboerr=[0x%04X]", source.c_str(), TLIBCErrGet());
  if (!options.move) return 0;
  if (!whole) return FAIL(kErrCopy, "[%s] stays: its metadata did not arrive", source.c_str());
  // A folder that was there before belongs to its owner, and so does the one that was to fill it up.
  return made == 1 || options.overwrite == 1 ? RemoveMoved(copy, source, status, target) : copy.Left();
}

// Whether the target would lie in the source: a copy would never come to its end.
bool IsInside(const std::string &target, const std::string &source) {
  const Heap<char> outer(realpath(source.c_str(), nullptr)), inner(realpath(FolderOf(target).c_str(), nullptr));
  return outer && inner && (std::string(inner.get()) + '/').starts_with(std::string(outer.get()) + '/');
}

}  // namespace

int CopyDirectory(CopyJob copy, const std::string &source, const std::string &target) {
  if (!FindCopyType(source, &copy.sourceType) || !FindCopyType(FolderOf(target), &copy.targetType)) return -1;
  if (IsInside(target, source)) return FAIL(kErrStep, "[%s] lies in [%s]", target.c_str(), source.c_str());
  copy.tree->target = copy.targetType == FS_VFAT ? FatPath(target) : target;
  int result = CopyFolder(copy, source, copy.tree->target, false);
  std::optional<KeepRecord> failure;
  if (result < 0) failure.emplace();
  if (RemoveMovedTree(copy) < 0) result = -1;
  if (result == 0 && copy.tree->cancelled) RECORD(kErrCancelled);
  return result;
}

int TEBOCopyDirectoryExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                         int destinationType, int belowShare, TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  const TEBOCopyArgs none{};
  CopyTree tree;
  return CopyDirectory({options ? options : &none, steps, sourceType, destinationType, belowShare, &tree}, source,
                       destination);
}

int TEBOCopyDirectoryI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                       int destinationType, int belowShare) {
  return TEBOCopyDirectoryExI(source, destination, options, sourceType, destinationType, belowShare, nullptr);
}

int TEBOFileCopyDirectoryEx(const char *source, const char *destination, const TEBOCopyArgs *options,
                            TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  const NoUmask noUmask;
  return TEBOCopyDirectoryExI(source, destination, options, -1, -1, IsBelowShare(source), steps);
}

int TEBOFileCopyDirectory(const char *source, const char *destination, const TEBOCopyArgs *options) {
  return TEBOFileCopyDirectoryEx(source, destination, options, nullptr);
}
