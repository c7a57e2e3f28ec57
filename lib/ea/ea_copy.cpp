/*
 * Carries what belongs to a file besides its content along with a copy, a move or a second name of
 * it. The public calls fill a Carrier for Carry(), which finds the form in which each side keeps
 * metadata, returns early where there is nothing to do, and else has CarryStreams() copy like to
 * like or convert. For a move, RemoveSource() runs only when the copying has succeeded, and syncs
 * what was converted first. Carry() ends with the lock, the folder of older streams and the
 * archive command.
 */
#include "common/common.h"

#include <sys/xattr.h>
#include <tebosdk/copy.h>
#include <tebosdk/fs.h>
#include <tebosdk/steps/ea.h>

#include "common/draft.h"
#include "common/kernel/appliance_kernel.h"
#include "common/tell_indexes.h"
#include "ea/ea_internal.h"

namespace {

// The state of one call; the strings stay the caller's. Carry() fills in from and to, and
// CarryStreams() sets hasOlder before the first file is copied.
struct Carrier {
  const char *source, *destination;
  bool move;
  // When given, it makes the copies of files; then nothing is linked, and a rename is tried only
  // for a move onto the same file.
  TEBO_EA_COPIER copier;
  EAHome from, to;
  bool links = false;     // the caller removes the source's as soon as all has arrived
  bool hasOlder = false;  // the source's volume keeps streams of older releases, for nobody can write there
};

// Both have the same stream files, ext4 with the Apple file server's attribute besides, so between
// them nothing is converted.
bool IsFiles(EAHome home) { return home == EAHome::kStreams || home == EAHome::kExt4; }

// Whether a copy is on the disk, with its name.
bool Sync(const EAPlace &copy) {
  // The content and the folder's entry are synced separately, as one can reach the disk without
  // the other. The folder is reached through the one already held, not by its path.
  const Fd file = copy.Open(O_RDONLY);
  const Fd folder(file ? openat(copy.folder.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1);
  return folder && fsync(file.Get()) == 0 && (fsync(folder.Get()) == 0 || errno == EINVAL);  // some can't sync folders
}

// A file as it is, with its owner, mode and times. What a move has copied is still to be removed. A second name needs no room,
// and no power cut finds it empty.
int CopyFile(const EAPlace &from, const EAPlace &to, const Carrier &carrier) {
  if (!from.Is(S_IFREG)) return 0;
  if (!to.folder) return FAIL(kErrOpen, "Failed to open %s. %s", to.path.c_str(), strerror(to.error));
  // Names that differ only in case can be the same file. A copy is done then, but a move must
  // still rename to get the new spelling.
  const bool isSame = from.IsSame(to);
  if (isSame && !carrier.move) return 0;
  // A rename that fails, as between file systems, falls through to copying.
  if (carrier.move && (isSame || !carrier.copier) &&
      RenameOver(from.folder.Get(), from.name, to.folder.Get(), to.name) == 0)
    return 0;
  // linkat() replaces nothing, so a name that exists already leads to the copy below. With
  // hasOlder the source's name stays, and two lasting names of one file would show each other's
  // changes.
  if (carrier.links && !carrier.copier && !carrier.hasOlder /* which stays */ &&
      linkat(from.folder.Get(), from.name.c_str(), to.folder.Get(), to.name.c_str(), 0) == 0)
    return 0;
  // Here the source is going to disappear, so 0 may be returned only for a copy that is complete
  // and on the disk.
  const bool isLast = carrier.move || carrier.links;
  if (carrier.copier) {
    if (carrier.copier(from.path.c_str(), to.path.c_str()) < 0)
      return FAILED_BY("Failed to cp -f %s %s. %m", from.path.c_str(), to.path.c_str());
  } else {
    struct stat status;
    const Fd in(TEBOCopyOpenAndCheckIsRegular(from.Reach().c_str(), O_RDONLY | O_NOFOLLOW, 0, &status, nullptr));
    if (!in) return -1;
    // A plain copy goes on while somebody writes. A last one can't: what is written after the
    // reading would vanish with the source.
    if (!EAKeepStill(in) && isLast) return FAIL(kErrLock, "%s is being changed", from.path.c_str());
    if (fstat(in.Get(), &status) != 0) return RECORD(kErrStat);  // it may have another size now
    Draft draft(to.folder.Get(), to.name);
    const int out = draft.file.Get();
    if (!draft) return FAIL(EAWriteError(kErrOpen), "Failed to open %s. %m", to.path.c_str());
    if (TEBOCopyFileFd(in.Get(), out, static_cast<uint64_t>(status.st_size), nullptr, nullptr) < 0)
      return FAILED_BY("Failed to cp -f %s %s. %m", from.path.c_str(), to.path.c_str());
    if (fchown(out, status.st_uid, status.st_gid) != 0) LOG(LOG_DEBUG, "fchown: (errno:%d %m)", errno);
    // Times are set after the content, since writing changes them. Owner, mode and times that
    // can't be set are only logged.
    const timespec times[] = {status.st_atim, status.st_mtim};
    if (fchmod(out, status.st_mode & 0777) != 0 || futimens(out, times) != 0) LOG(LOG_DEBUG, "(errno:%d %m)", errno);
    // A last copy is synced before it gets its name, or a power cut could leave the name without
    // the content. Sync() below secures the name, and also what a copier has written.
    if ((isLast && fsync(out) != 0) || !draft.Publish(true))
      return FAIL(EAWriteError(), "Failed to cp -f %s %s. %m", from.path.c_str(), to.path.c_str());
  }
  return !isLast || Sync(to) ? 0 : FAIL(kErrWrite, "Failed to sync %s. %m", to.path.c_str());
}

int CopyStreams(const Carrier &carrier) {
  for (const char *stream : {EA_RESOURCE, EA_STREAM}) {
    const EAPlace from = EAPlace::Stream(carrier.source, stream);
    // The source is checked first because looking up the target with `make` may create folders,
    // which a file without streams doesn't need.
    if (from.Is(S_IFREG) && CopyFile(from, EAPlace::Stream(carrier.destination, stream, true), carrier) < 0) return -1;
  }
  return 0;
}

int CopyAttributes(const char *source, const char *destination) {
  StringList names;
  if (!names || TEBOEAXattrEnum(source, &names.get) < 0) return -1;
  int result = 0;
  for (const char *name : names) {
    // These are passed over without a failure, so 0 doesn't mean that every attribute was copied.
    if (EAIsForSystem(name)) continue;
    // The value must have the size that was asked for before: one that shrank from 10 to 8 bytes
    // in between is a failure. An empty value needs no second read but is still set.
    const int size = TEBOEAXattrGet(source, name, nullptr, 0);
    std::string value(size > 0 ? static_cast<size_t>(size) : 0, '\0');
    // A failure doesn't end the loop. The other attributes still arrive, and the result tells of
    // it.
    if (size < 0 || (size > 0 && TEBOEAXattrGet(source, name, value.data(), size) != size))
      result = FAIL(kErrRead, "Fail to get EA(%s, %s). %m", source, name);
    else if (TEBOEAXattrSet(destination, name, value.data(), size, 0) < 0)
      result = FAIL(kErrWrite, "Fail to set EA(%s, %s). %m", destination, name);
  }
  return result;
}

// What was carried in another form than a file's own; the source's goes when all has arrived.
int Convert(const Carrier &carrier, const FinderInfo *newer) {
  const char *source = carrier.source, *destination = carrier.destination;
  const bool appleSource = carrier.from == EAHome::kAppleDouble;
  // The two sides differ here, so once kItself is ruled out for both, only AppleDouble to streams
  // or the reverse is left. Newer Finder info exists only for an ext4 source, hence the calls
  // without that parameter.
  if (carrier.to == EAHome::kItself) return EAFilesToAttributes(source, destination, appleSource, newer);
  if (carrier.from == EAHome::kItself)
    return EAAttributesToFiles(source, destination, carrier.to == EAHome::kAppleDouble);
  return appleSource ? EAAppleDoubleToStreams(source, destination) : EAStreamsToAppleDouble(source, destination, newer);
}

// Only when all has arrived, and is on the disk: a move that was cut off is repeated with all of it.
int RemoveSource(const Carrier &carrier) {
  const char *source = carrier.source, *destination = carrier.destination;
  int result = 0;
  // Where CopyFile() did the work, it has synced its copies. After a conversion nothing is synced
  // yet, and remove() does it before the first regular file goes.
  bool synced = carrier.from == carrier.to || (IsFiles(carrier.from) && IsFiles(carrier.to));  // each file by itself
  const auto remove = [&](const EAPlace &from, const EAPlace &to) {
    // Under another spelling this is the moved file itself, and unlinking it would lose the
    // result.
    if (from.IsSame(to)) return;
    if (!synced && from.Is(S_IFREG)) {
      // The dot turns the empty folder of a name without a slash into ".". The whole file system
      // is synced, as the metadata may be in attributes and not in files. If that fails, the
      // source stays.
      const Fd folder = Open((EAFilePath(destination).folder + ".").c_str(), O_RDONLY | O_DIRECTORY);
      synced = folder && syncfs(folder.Get()) == 0;
      if (!synced) return (void)(result = FAIL(kErrWrite, "Failed to sync the metadata of %s. %m", destination));
    }
    if (!from.Unlink()) result = FAIL(kErrCommand, "Failed to remove [%s]. %m", from.path.c_str());
  };
  if (carrier.from == EAHome::kAppleDouble) {
    remove(EAPlace::AppleDouble(source), EAPlace::AppleDouble(destination));
  } else {
    for (const char *stream : {EA_RESOURCE, EA_STREAM})
      remove(EAPlace::Stream(source, stream), EAPlace::Stream(destination, stream));
  }
  return result;
}

// The copy gets what an upgrade would have made of a "._" file.
int CopyAppleStream(const Carrier &carrier) {
  const EAPlace apple = EAPlace::AppleDouble(carrier.source);
  // An existing EA_STREAM wins over the "._" file. One whose owner is gone gives kOwnerIsGone, not
  // 0, and is passed over too.
  if (!IsFiles(carrier.to) || EAPlace::Stream(carrier.source, EA_STREAM).Is(S_IFREG) || !apple.Is(S_IFREG) ||
      TEBOEACheckADFile(apple.path.c_str()) != 0)
    return 0;
  return CopyFile(apple, EAPlace::Stream(carrier.destination, EA_STREAM, true), carrier);
}

int CarryStreams(Carrier &carrier) {
  const char *source = carrier.source;
  // The copying below knows only today's stream names, so older ones are upgraded first. A failure
  // isn't the end: hasOlder makes Carry() take their folder along.
  if (IsFiles(carrier.from))
    for (const char *stream : {EA_RESOURCE, EA_STREAM})
      if (TEBOEAUpgrade(source, stream) < 0) {
        FAILED_BY("Fail to upgrde %s of %s.", stream, source);
        carrier.hasOlder = true;
      }
  if (carrier.hasOlder && !carrier.move && CopyAppleStream(carrier) < 0) return -1;
  // The Apple file server's newest Finder info is in the attribute.
  const bool isPrepared = carrier.from != EAHome::kExt4 || EAFinderInfoToEADir(source, source) == 0;
  if (!isPrepared) {  // of a copy the source may be full, or read-only: all the more it is to arrive
    FAILED_BY("Failed file sync [%s]->[%s]. %m", source, carrier.destination);
    // A move would lose the newest Finder info with the source. A copy gets it through Convert(),
    // or written straight to the destination's streams after the copying.
    if (carrier.move) return -1;
  }
  // Asked before the copying, since a move may rename the file away.
  const bool hadResource = EAPlace::Stream(source, EA_RESOURCE).Is(S_IFREG);
  int result;
  if (IsFiles(carrier.from) && IsFiles(carrier.to)) {
    result = CopyStreams(carrier);
  } else if (carrier.from == carrier.to && carrier.from == EAHome::kAppleDouble) {
    result = CopyFile(EAPlace::AppleDouble(source), EAPlace::AppleDouble(carrier.destination), carrier);
  } else if (carrier.from == carrier.to) {
    result = CopyAttributes(source, carrier.destination);
  } else {
    FinderInfo info;
    result = Convert(carrier, !isPrepared && EAServersFinderInfo(source, &info) ? &info : nullptr);
  }
  if (!isPrepared && result == 0 && IsFiles(carrier.to)) result = EAFinderInfoToEADir(source, carrier.destination);
  if (result == 0 && carrier.move) result = RemoveSource(carrier);
  if (result < 0) return result;
  // An attribute that is gone already, a source that is, or a file system without attributes is no
  // failure.
  if (carrier.from == EAHome::kExt4 && carrier.to != EAHome::kExt4 && carrier.move &&
      lremovexattr(source, kAppleMetadata) != 0 && errno != ENOENT && errno != ENODATA && errno != EOPNOTSUPP)
    return FAIL(kErrCommand, "remove xattr from [%s] %m", source);
  // A conversion may have made a resource file that the source didn't have, so either one counts.
  const bool hasResource = hadResource || EAPlace::Stream(carrier.destination, EA_RESOURCE).Is(S_IFREG);
  // The streams have arrived: the Apple file server finds there what its attribute lacks.
  if (carrier.to == EAHome::kExt4 && hasResource && TEBOEAFileEAFSFinfoEASync(carrier.destination, 0) < 0)
    FAILED_BY("Failed ea sync [%s]->[%s]. %m", source, carrier.destination);
  return 0;
}

// Asked for every file that is copied.
bool HasMetadata(const char *path, EAHome home) {
  const EAFilePath file(path);
  const EAPlace older = EAPlace::OlderFolder(path);
  struct stat status;
  // For D/x these are x and its two x@stream names, all in the one folder that is held open.
  if (older.folder)
    for (const std::string &name : {older.name, file.StreamName(EA_RESOURCE), file.StreamName(EA_STREAM)})
      if (fstatat(older.folder.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) return true;
  // errno is still that of the last fstatat(): the folder could be opened, but names in it can't
  // be looked up.
  if (older.folder && errno == EACCES)
    LOG(LOG_WARNING, "What belongs to [%s] stays: %s is closed", path, older.path.c_str());
  // A "._" file counts on every file system, the attribute only on ext4 and only when it isn't
  // empty.
  return lstat((file.folder + "._" + file.name).c_str(), &status) == 0 ||
         (home == EAHome::kExt4 && lgetxattr(path, kAppleMetadata, nullptr, 0) > 0);
}

// Whether what has to be read, to be kept in another form, can't be.
bool IsSpoiled(const Carrier &carrier) {
  if (carrier.from == carrier.to || (IsFiles(carrier.from) && IsFiles(carrier.to))) return false;
  if (carrier.from == EAHome::kAppleDouble) return EAIsSpoiled(EAPlace::AppleDouble(carrier.source), true);
  return IsFiles(carrier.from) && (EAIsSpoiled(EAPlace::Stream(carrier.source, EA_RESOURCE), true) ||
                                   EAIsSpoiled(EAPlace::Stream(carrier.source, EA_STREAM), false));
}

// Gives 0; -2 for a copy whose source is spoiled; -3 for a name too long for AppleDouble; -4 when
// metadata can't be carried between these file systems; -1 for other failures. A type below 0 is
// looked up, the destination's by its folder.
int Carry(Carrier *carrier, int sourceType, int destinationType, bool streamFolder) {
  const char *source = carrier->source, *destination = carrier->destination;
  if (sourceType < 0) sourceType = EATypeOf(source, false);
  if (sourceType >= 0 && destinationType < 0) destinationType = EATypeOf(destination, true);
  if (sourceType < 0 || destinationType < 0) return -1;
  carrier->from = EAHomeOf(sourceType);
  carrier->to = destinationType == FS_GVFS && IsFiles(carrier->from) ? EAHome::kStreams : EAHomeOf(destinationType);
  // This comes before the copying, or the replaced file's metadata would be mixed with what
  // arrives.
  if (IsFiles(carrier->to) || carrier->to == EAHome::kAppleDouble) EARemoveReplaced(source, destination, carrier->to);
  if (carrier->from == EAHome::kNowhere || carrier->to == EAHome::kNowhere) {
    // From a known file system to kNowhere the lock gives 0, so HasMetadata() decides: -4 if
    // something would be lost, otherwise 0.
    const bool stays =
        HasMetadata(source, carrier->from) || TEBOEACopyLock(source, destination, sourceType, destinationType) < 0;
    return stays ? (FAILED("EACopy fail: from [%s] to [%s]", source, destination), -4) : 0;
  }
  // HasMetadata() doesn't list a file's own attributes, so a kItself source is never taken for
  // empty.
  const bool hasNone = carrier->from != EAHome::kItself && !HasMetadata(source, carrier->from);
  for (const auto &[path, home] : {std::pair(source, carrier->from), std::pair(destination, carrier->to)})
    if (home == EAHome::kAppleDouble && EAFilePath(path).name.size() > kLongestWithAppleDouble) {
      if (hasNone) return TEBOEACopyLock(source, destination, sourceType, destinationType), 0;
      return FAIL(kErrNameTooLong, "filename too long: [%s].", path), -3;
    }
  const bool areFiles = IsFiles(carrier->from) && IsFiles(carrier->to);
  // The appliance's kernel keeps a lock and an archive mark outside the streams, so there even a
  // file without metadata goes on.
  if (areFiles && !IsApplianceKernel() && hasNone) return 0;
  const int result = CarryStreams(*carrier);
  if (result < 0) {
    FAILED_BY("EACopy fail: from [%s] to [%s] %m", source, destination);
    // Saved because IsSpoiled() reads files and may change errno.
    const int error = errno;
    const bool isSpoiled = !carrier->move && IsSpoiled(*carrier);
    return errno = error, isSpoiled ? -2 : result;
  }
  // Follows the streams because on these file systems the lock is also written into the image that
  // has just arrived. Its result doesn't change that of the copy.
  TEBOEACopyLock(source, destination, sourceType, destinationType);
  const bool apple = carrier->from == EAHome::kAppleDouble || carrier->to == EAHome::kAppleDouble;
  // A move takes the folder along even without streamFolder, unless one side is AppleDouble.
  if ((streamFolder || carrier->hasOlder || (carrier->move && !apple)) &&
      EACarryFolder(source, destination, carrier->move, carrier->links) < 0)
    return -1;
  if (carrier->move) EARemoveEmptyFolder(source);
  EASetSmbArchive(destination);
  return 0;
}

}  // namespace

int EAMoveFile(const EAPlace &from, const EAPlace &to) {
  // CopyFile() takes its places as arguments and reads only the flags and the copier, so the paths
  // can be null.
  const Carrier carrier = {nullptr, nullptr, true, nullptr, EAHome::kNowhere, EAHome::kNowhere};
  if (CopyFile(from, to, carrier) < 0) return -1;
  // After a rename nothing is left to unlink, which counts as success; after a copy this removes
  // the source.
  return from.IsSame(to) || from.Unlink() ? 0 : FAIL(kErrUnlink, "Failed to remove %s. %m", from.path.c_str());
}

int TEBOEACopyEx(const char *source, const char *destination, int move, int streamFolder, int sourceType,
                 int destinationType, int fileIndex, int mediaIndex, TEBO_EA_COPIER copier) {
  if (INVALID(!source || !*source || !destination || !*destination)) return -1;
  Carrier carrier = {source, destination, move != 0, copier, EAHome::kNowhere, EAHome::kNowhere};
  // The indexes are told whatever the result is, and errno is kept so that the caller sees the
  // reason from Carry().
  const int result = Carry(&carrier, sourceType, destinationType, streamFolder != 0), error = errno;
  TellIndexes(source, destination, move, {fileIndex != 0, mediaIndex != 0});
  return errno = error, result;
}

int TEBOEACopy(const char *source, const char *destination, int move, int streamFolder, int sourceType,
               int destinationType, int fileIndex, int mediaIndex) {
  return TEBOEACopyEx(source, destination, move, streamFolder, sourceType, destinationType, fileIndex, mediaIndex,
                      nullptr);
}

int TEBOEALink(const char *source, const char *destination, int type, TEBO_EA_COPIER copier) {
  if (INVALID(!source || !*source || !destination || !*destination)) return -1;
  // One type serves both sides, and below 0 each is looked up. The source's metadata stays for the
  // caller to remove, and no index is told.
  Carrier carrier = {source, destination, false, copier, EAHome::kNowhere, EAHome::kNowhere, true};
  return Carry(&carrier, type, type, true);
}
