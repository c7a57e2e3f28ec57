#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/statfs.h>

#include "copy/copy_internal.h"

namespace {

constexpr off_t kLargestOnFat = off_t{4} << 30;
constexpr uint64_t kNeedsRoomCheck = (128 << 20) + 1;

// Large files are not begun when they can't fit. Holes take no room, but on FAT.
int CheckRoom(const CopyJob &copy, const struct stat &from, int target) {
  uint64_t size = static_cast<uint64_t>(from.st_size);
  if (copy.targetType != FS_VFAT) size = std::min(size, static_cast<uint64_t>(from.st_blocks) * 512);
  if (copy.targetType == FS_GVFS || size < kNeedsRoomCheck) return 0;
  struct statfs room;
  if (fstatfs(target, &room) != 0) return FAILED("fstatfs failed. errno=%d/%m", errno);
  return static_cast<uint64_t>(room.f_bavail) * static_cast<uint64_t>(room.f_bsize) < size ? RECORD(kErrNoSpace) : 0;
}

int CopyContent(const CopyJob &copy, const std::string &source, const std::string &target, const struct stat &from,
                Fd *in, Fd *out) {
  const TEBOCopyArgs &options = *copy.options;
  const TEBO_COPY_DATA copyData = copy.steps ? copy.steps->ReadWriteData : nullptr;
  const auto size = static_cast<uint64_t>(from.st_size);
  const bool mayClone = copy.targetType != FS_EXT4 && (!copyData || options.move);
  if (mayClone && ioctl(out->Get(), FICLONE, in->Get()) == 0) return copy.Progress(size, size), 0;
  if (CheckRoom(copy, from, out->Get()) < 0) return -1;
  if (!copyData) return TEBOCopyFileFdEx(in->Get(), out->Get(), size, options.progress, options.cancelled, copy.steps);
  int ends[] = {in->Release(), out->Release()};  // which the caller's step may exchange
  const int result = copyData(source.c_str(), target.c_str(), &ends[0], &ends[1], size, options.progress,
                              options.cancelled, copy.steps);
  in->Reset(ends[0]);
  out->Reset(ends[1]);
  return result;
}

// A file with several names in the tree gives its copy the same names.
std::string TwinKey(const struct stat &from) {
  return Format("%jx:%jx", static_cast<uintmax_t>(from.st_dev), static_cast<uintmax_t>(from.st_ino));
}

bool LinkToTwin(const CopyJob &copy, const struct stat &from, const std::string &target, bool exists) {
  const char *path = copy.tree->twins[TwinKey(from).c_str()];
  if (!path) return false;
  const Fd twin = Open(path, O_RDONLY);
  struct stat status;
  if (!twin || fstat(twin.Get(), &status) != 0 || status.st_size != from.st_size ||
      status.st_mtim.tv_sec != from.st_mtim.tv_sec || (exists && fsync(twin.Get()) != 0))
    return false;
  return MakeInPlace(target, copy.options->overwrite == 1, [&](const char *name) { return link(path, name); });
}

// What can be done only under the name.
int Finish(const CopyJob &copy, const std::string &source, const std::string &target, const struct stat &from) {
  const bool move = copy.options->move;
  if (!CopyListsAndMetadata(copy, source, target) && move)
    return FAIL(kErrCopy, "[%s] stays: its metadata did not arrive", source.c_str());
  return move ? RemoveMoved(copy, source, from, target) : 0;
}

int Publish(const CopyJob &copy, const WrittenFile &file) {
  if (!file.draft->Publish(copy.options->overwrite == 1))
    return FAIL(TargetErrorCode(errno), "failed to name [%s] [(%d)%m]", file.target.c_str(), errno);
  if (copy.tree && file.from.st_nlink > 1) copy.tree->twins.Set(TwinKey(file.from), file.target);
  return Finish(copy, file.source, file.target, file.from);
}

int CopyOrMove(CopyJob copy, const std::string &source, std::string target) {
  const TEBOCopyArgs &options = *copy.options;
  if (!FindCopyType(source, &copy.sourceType)) return -1;
  if (options.move) {
    const int moved = MoveByRename(copy, source, target);
    if (moved <= 0) return moved;
  }
  if (!FindCopyType(FolderOf(target), &copy.targetType)) return -1;
  if (copy.targetType == FS_VFAT) target = FatPath(target);

  struct stat from;
  TLIBCSTAT record;
  const int flags = copy.tree ? O_RDONLY | O_NOFOLLOW : O_RDONLY;
  Fd in(TEBOCopyOpenAndCheckIsRegular(source.c_str(), flags, 0, nullptr, &record));
  if (!in || fstat(in.Get(), &from) != 0)
    return FAIL(SourceErrorCode(errno), "failed to check [%s] [(%d)%m]", source.c_str(), errno);
  bool exists;
  const int choice = ChooseTarget(copy, from, &target, &exists);
  if (choice <= 0) return choice;
  if (copy.targetType == FS_VFAT && from.st_size > kLargestOnFat) return RECORD(kErrTooLarge);

  const bool twins = copy.tree && (from.st_nlink > 1 || TLIBCSzHashPairNum(copy.tree->twins.get) > 0);
  if (twins && LinkToTwin(copy, from, target, exists)) return Finish(copy, source, target, from);

  TLIBCErrSetEx(0, "", 0);  // a cancelled copy is known by the record
  WrittenFile file{source, target, from, std::make_unique<Draft>(target, from.st_mode & 0777)};
  Fd *out = &file.draft->file;
  if (!*out) return FAIL(TargetErrorCode(errno), "open dst: [%s] failed [(%d)%m]", target.c_str(), errno);
  if (CopyContent(copy, source, target, from, &in, out) < 0) return copy.Cancelled() ? 0 : -1;
  if (!CopyAttributes(copy, record, in.Get(), out->Get()) && options.move)
    return FAIL(kErrNoSpace, "[%s] stays: no room for its attributes", source.c_str());
  // What replaces something, or is to be the only copy, must be on the disk first. The files of a tree share the wait.
  if (exists && copy.tree && from.st_nlink == 1) {
    copy.tree->written.push_back(std::move(file));
    return 0;
  }
  if ((exists || (options.move && !copy.tree)) && fsync(out->Get()) != 0)
    return FAIL(TargetErrorCode(errno), "failed to sync [%s] [(%d)%m]", target.c_str(), errno);
  return Publish(copy, file);
}

}  // namespace

int PublishWritten(const CopyJob &copy) {
  const auto written = std::exchange(copy.tree->written, {});
  if (written.empty()) return 0;
  const bool synced = (written.size() == 1 ? fsync : syncfs)(written[0].draft->file.Get()) == 0;
  const int error = errno;
  std::optional<KeepRecord> failure;
  for (const WrittenFile &file : written) {
    if (!synced)
      FAIL(TargetErrorCode(error), "failed to sync [%s]: %s", file.target.c_str(), strerror(error));
    else if (Publish(copy, file) >= 0)
      continue;
    copy.Failed(file.source);
    if (!failure) failure.emplace();
  }
  return failure ? -1 : 0;
}

int CopyFile(const CopyJob &copy, const std::string &source, const std::string &target) {
  const int result = CopyOrMove(copy, source, target);
  return result < 0 ? copy.Failed(source) : result;
}

int TEBOCopyFileExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                    int destinationType, int belowShare, TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  const TEBOCopyArgs none{};
  return CopyFile({options ? options : &none, steps, sourceType, destinationType, belowShare, nullptr}, source,
                  destination);
}
