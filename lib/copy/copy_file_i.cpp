/*
 * Copies or moves one file, which gets its target name after its content and attributes are
 * written. CopyOrMove tries a rename first for a move, then opens the source, asks ChooseTarget
 * whether to go on, and has WriteOrLink fill a Draft that Publish names. Within a folder copy,
 * files that replace something can wait in copy.tree->written until PublishWritten syncs them
 * together and names them. A copied move removes its source last.
 */
#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/statfs.h>
#include <tebosdk/ea.h>

#include "copy/copy_internal.h"

namespace {

constexpr off_t kLargestOnFat = off_t{4} << 30;
// Compared with <, so a file of exactly 128 MiB, 134217728 bytes, goes unchecked and one byte more
// is checked.
constexpr uint64_t kNeedsRoomCheck = (128 << 20) + 1;

// Large files are not begun when they can't fit. Holes take no room, but on FAT.
int CheckRoom(const CopyJob &copy, const struct stat &from, int target) {
  uint64_t size = static_cast<uint64_t>(from.st_size);
  // A 1 GiB file with 2048 allocated blocks needs 2048 * 512 bytes, 1 MiB, and passes unchecked;
  // on FAT it counts as the full 1 GiB.
  if (copy.targetType != FS_VFAT) size = std::min(size, static_cast<uint64_t>(from.st_blocks) * 512);
  if (copy.targetType == FS_GVFS || size < kNeedsRoomCheck) return 0;
  struct statfs room;
  if (fstatfs(target, &room) != 0) return FAIL(kErrStat, "fstatfs failed. errno=%d/%m", errno);
  return static_cast<uint64_t>(room.f_bavail) * static_cast<uint64_t>(room.f_bsize) < size ? RECORD(kErrNoSpace) : 0;
}

int CopyContent(const CopyJob &copy, const std::string &source, const std::string &target, const struct stat &from,
                Fd *in, Fd *out) {
  const TEBOCopyArgs &options = *copy.options;
  const TEBO_COPY_DATA copyData = copy.steps ? copy.steps->ReadWriteData : nullptr;
  const auto size = static_cast<uint64_t>(from.st_size);
  // A clone would bypass the caller's ReadWriteData, so where that is set only a move may try one.
  // A refused clone is no error: the bytes are copied instead.
  const bool mayClone = copy.targetType != FS_EXT4 && (!copyData || options.move);
  if (mayClone && ioctl(out->Get(), FICLONE, in->Get()) == 0) return copy.Progress(size, size), 0;
  if (CheckRoom(copy, from, out->Get()) < 0) return -1;
  if (!copyData) return TEBOCopyFileFdEx(in->Get(), out->Get(), size, options.progress, options.cancelled, copy.steps);
  int ends[] = {in->Release(), out->Release()};  // which the caller's step may exchange
  const int result = copyData(source.c_str(), target.c_str(), &ends[0], &ends[1], size, options.progress,
                              options.cancelled, copy.steps);
  // Whatever the step left in `ends` is owned again here, after a failure too, so the descriptors
  // get closed and the caller goes on with the right ones.
  in->Reset(ends[0]);
  out->Reset(ends[1]);
  return result;
}

// A file with several names in the tree gives its copy the same names, or gets one more itself. None where it is to be copied.
std::unique_ptr<Draft> LinkToTwin(const CopyJob &copy, const Fd &in, const struct stat &from, const Spot &target) {
  // With copy.links the source itself is the twin. Its descriptor is duplicated because the Draft
  // takes over the one it gets, while `in` stays with the caller. Without a usable twin the answer
  // is null and the file is copied as usual.
  Fd twin = copy.links ? Fd(fcntl(in.Get(), F_DUPFD_CLOEXEC, 0)) : copy.tree->twins.Find(from, copy.tree->to);
  if (!twin) return nullptr;
  auto draft = std::make_unique<Draft>(target.folder, target.name, std::move(twin));
  return *draft ? std::move(draft) : nullptr;
}

int GiveName(const CopyJob &copy, const WrittenFile &file) {
  const Spot &source = file.source, &target = file.target;
  if (file.draft->Publish(copy.MayReplace() || IsCutOff(copy, source, target))) return 1;
  if (errno != EEXIST) return FAIL(TargetErrorCode(errno), "failed to name [%s] [(%d)%m]", target.path.c_str(), errno);
  return IsTaken(copy, target) ? NameIsTaken(source) : KeepTarget(copy, source, target);  // it has appeared meanwhile
}

int Publish(const CopyJob &copy, const WrittenFile &file) {
  const Spot &source = file.source, &target = file.target;
  Carried metadata;
  const int named = GiveNameWithMetadata(
      copy, source, target, *file.draft, [&] { return GiveName(copy, file); }, &metadata);
  // Without a new name there is nothing to report or link to, and the source of a move must stay.
  if (named < 1) return named;
  struct stat copied;
  // Noted after the naming, as later files are linked to this one. The fstat goes through the
  // descriptor, since the name could stand for another file by now.
  if (copy.tree && file.from.st_nlink > 1 && !target.IsNamed() && fstat(file.draft->file.Get(), &copied) == 0)
    copy.tree->twins.Note(file.from, copy.tree->to.WayTo(target.name), copied);
  TellOfCopy(copy, source, target);
  return copy.options->move ? RemoveMoved(copy, source, file.from, target, metadata) : 0;
}

// Writes the new file, which has no name yet. 1, 0 when the copy was cancelled, -1.
int Write(const CopyJob &copy, Fd &in, WrittenFile *file) {
  const Spot &source = file->source, &target = file->target;
  TLIBCSTAT record;
  if (TLIBCFileFStat(in.Get(), 0xB, &record) != 0)
    return FAIL(SourceErrorCode(errno), "failed to check [%s] [(%d)%m]", source.path.c_str(), errno);
  TLIBCErrSetEx(0, "", 0);  // a cancelled copy is known by the record
  file->draft = std::make_unique<Draft>(target.folder, target.name);
  Fd &out = file->draft->file;
  if (!out) return FAIL(TargetErrorCode(errno), "open dst: [%s] failed [(%d)%m]", target.path.c_str(), errno);
  // A cancel and a failure both come back negative; copy.Cancelled() tells them apart.
  if (CopyContent(copy, source.path, target.path, file->from, &in, &out) < 0) return copy.Cancelled() ? 0 : -1;
  if (!CopyAttributes(copy, record, in.Get(), out.Get()))
    return FAIL(kErrNoSpace, "[%s] stays: no room for its attributes", source.path.c_str());
  if (S_ISREG(file->old.st_mode)) KeepAccess(copy, target, file->old.st_mode, out.Get());
  if (copy.links && fsync(out.Get()) != 0)
    return FAIL(TargetErrorCode(errno), "failed to sync [%s] [(%d)%m]", target.path.c_str(), errno);
  return 1;
}

// The same, where a file with this one's other name hasn't been written. The files that wait to be replaced may have the room that
// is missing.
int WriteOrLink(const CopyJob &copy, Fd &in, WrittenFile *file) {
  if (copy.tree && (file->draft = LinkToTwin(copy, in, file->from, file->target))) return 1;
  const int written = Write(copy, in, file);
  const bool isFull = written < 0 && (TLIBCErrGet() == kErrNoSpace || TLIBCErrGet() == kErrQuota);
  if (!isFull || !copy.tree || copy.tree->written.empty()) return written;
  // Dropping the half-written draft gives back its blocks, and naming the waiting files can free
  // those of the files they replace. The second attempt, which is the last, must read from offset
  // 0 again, as the first has moved on in the source.
  file->draft.reset();
  return PublishWritten(copy) < 0 || lseek(in.Get(), 0, SEEK_SET) != 0 ? -1 : Write(copy, in, file);
}

// Taken by value: the types found and the names changed for FAT stay with this one file.
int CopyOrMove(CopyJob copy, Spot source, Spot target) {
  const TEBOCopyArgs &options = *copy.options;
  if (!FindCopyType(source.path, &copy.sourceType)) return -1;
  if (options.move) {
    const int moved = MoveByRename(copy, source, target);
    // Above 0 the rename has not settled it, and the move goes on as a copy.
    if (moved <= 0) return moved;
  }
  // The folder is asked, as the target itself may not exist yet.
  if (!FindCopyType(FolderOf(target.path), &copy.targetType)) return -1;
  if (copy.targetType == FS_VFAT) target.name = FatPath(target.name), target.path = FatPath(target.path);

  WrittenFile file{std::move(source), std::move(target), {}, {}, nullptr};
  Fd in = OpenWithoutWaiting(file.source.folder, file.source.name.c_str(), O_RDONLY | (copy.tree ? O_NOFOLLOW : 0));
  // For a source that isn't a regular file fstat succeeds, so errno is set by hand to give the
  // message and the code something to go by.
  if (!in || fstat(in.Get(), &file.from) != 0 || (!S_ISREG(file.from.st_mode) && (errno = EINVAL)))
    return FAIL(SourceErrorCode(errno), "failed to check [%s] [(%d)%m]", file.source.path.c_str(), errno);
  const int choice = ChooseTarget(copy, file.source, file.from, &file.target, &file.old);
  if (choice <= 0) return choice;
  if (copy.targetType == FS_VFAT && file.from.st_size > kLargestOnFat) return RECORD(kErrTooLarge);
  if (const int written = WriteOrLink(copy, in, &file); written < 1) return written;

  // What replaces something, or is to be the only copy, must be on the disk first. The files of a folder share the wait.
  const bool exists = file.old.st_mode != 0;
  // A file with several names doesn't wait: it has to be published before its other names can be
  // linked to it. A waiting one keeps its draft open.
  if (exists && copy.tree && file.from.st_nlink == 1) return copy.tree->written.push_back(std::move(file)), 0;
  if ((exists || (options.move && !copy.tree)) && fsync(file.draft->file.Get()) != 0)
    return FAIL(TargetErrorCode(errno), "failed to sync [%s] [(%d)%m]", file.target.path.c_str(), errno);
  return Publish(copy, file);
}

}  // namespace

int PublishWritten(const CopyJob &copy) {
  // The list is emptied first, so no file is taken up twice, even when it fails.
  const auto written = std::exchange(copy.tree->written, {});
  if (written.empty()) return 0;
  // For several files one syncfs takes the place of an fsync for each.
  const bool synced = (written.size() == 1 ? fsync : syncfs)(written[0].draft->file.Get()) == 0;
  const int error = errno;
  std::optional<KeepRecord> failure;
  for (const WrittenFile &file : written) {
    // When the sync failed, none of the files is named and the old targets stay as they are. When
    // one naming fails, the others still get their turn.
    if (!synced)
      FAIL(TargetErrorCode(error), "failed to sync [%s]: %s", file.target.path.c_str(), strerror(error));
    else if (Publish(copy, file) >= 0)
      continue;
    copy.Failed(file.source.path);
    if (!failure) failure.emplace();
  }
  return failure ? -1 : 0;
}

int CopyFile(const CopyJob &copy, Spot source, Spot target) {
  // Kept for the failure report, since `source` is moved from in the next call.
  const std::string path = source.path;
  const int result = CopyOrMove(copy, std::move(source), std::move(target));
  return result < 0 ? copy.Failed(path) : result;
}

int TEBOCopyFileExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                    int destinationType, int belowShare, TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  // Stands in for null options, so the code below can use copy.options unchecked.
  const TEBOCopyArgs none{};
  return CopyFile({options ? options : &none, steps, sourceType, destinationType, belowShare, nullptr}, Named(source),
                  Named(destination));
}
