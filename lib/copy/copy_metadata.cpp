/*
 * Brings what is kept beside a file, in "@eaDir" or in a "._" file, along with its copy or move,
 * and judges what a failure means. Probes tell first whether there may be any, so that callers can
 * skip the work for a plain file. CopyMetadata() then reduces the answers of the library to one of
 * the Carried values, more strictly when the source goes, since a loss would be final. For a copy
 * that is kept, BringLostMetadata() runs it again when a stream has become empty.
 */
#include "common/common.h"

#include <tebosdk/steps/ea.h>

#include <array>

#include "common/copied_time.h"
#include "copy/copy_internal.h"

// On ext4 the Apple file server keeps Finder info in an attribute of the file itself; elsewhere it looks beside the file.
static bool HasFinderInfo(const CopyJob &copy, const Spot &source) {
  TEBOEA_ADOUBLE adouble = {};
  return copy.sourceType == FS_EXT4 && copy.targetType != FS_EXT4 &&
         TEBOEAFileEAAdoubleRead(source.Reach().c_str(), &adouble) == 0;
}

bool HasMetadataBeside(const CopyJob &copy, const Spot &file) {
  struct stat status;
  return copy.hasMetadata && (fstatat(file.folder, "@eaDir", &status, AT_SYMLINK_NOFOLLOW) == 0 ||
                              fstatat(file.folder, ("._" + file.name).c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0);
}

bool MayHaveMetadata(const CopyJob &copy, const Spot &source) {
  // A source on HFS+ counts without a look at the disk; the others are probed beside the file,
  // then in its attributes.
  return (copy.hasMetadata && copy.sourceType == FS_HFSPLUS) || HasMetadataBeside(copy, source) ||
         HasFinderInfo(copy, source);
}

// What TEBOEACopyEx() and TEBOEACopyLock() answer.
enum { kIsSpoiled = -2, kNameTooLong = -3, kNowhereToKeep = -4, kKnowsNone = -2 };

// A file system of another type has no metadata.
static int KnownType(int type) { return type < 0 ? FS_OTHER : type; }

bool MayNotTouch(const CopyJob &copy, int error) {
  // A refusal to root is a real failure, and so is one where the caller removes the source
  // afterwards: the metadata would be lost with it.
  return geteuid() != 0 && !copy.leaves && (error == EACCES || error == EPERM);
}

Carried CopyMetadata(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  // Finder info lies in the file itself, so it has to be carried even when the folder is known to
  // hold no metadata.
  if (!copy.hasMetadata && !HasFinderInfo(copy, source)) return Carried::kAll;
  const int fromType = KnownType(copy.sourceType), toType = KnownType(copy.targetType);
  const std::string from = source.Reach(), to = target.Reach();
  const TEBO_EA_COPIER copier = copy.steps ? copy.steps->CopyEA : nullptr;
  const int result = copy.links
                         ? TEBOEALink(from.c_str(), to.c_str(), fromType, copier)
                         : TEBOEACopyEx(from.c_str(), to.c_str(), renamed, copy.SourceGoes() || copy.options->eaOption,
                                        fromType, toType, 0, 0, copier);
  const int error = errno;
  if (result >= 0) return Carried::kAll;
  if (result == kNowhereToKeep) {  // or none that could be lost
    // Only a move that isn't a rename can lose something here, so only then is the source asked
    // whether it has any.
    const bool isNone =
        renamed || !copy.SourceGoes() || TEBOEACopyLock(from.c_str(), to.c_str(), fromType, toType) == kKnowsNone;
    return isNone ? Carried::kAll : Carried::kNot;
  }
  if (MayNotTouch(copy, error)) {
    LOG(LOG_WARNING, "The metadata of [%s] stays: the caller may not touch it", source.path.c_str());
    return Carried::kStays;
  }
  // A remote place may take no such files.
  const bool isRefused = copy.targetType == FS_GVFS && MetadataErrorCode() == kErrCopy;
  // A mere copy succeeds without metadata that can't be held: a name that is too long (-3) gives
  // kAll there, but kNot for a move, whose source then stays.
  return !copy.SourceGoes() && (result == kNameTooLong || result == kIsSpoiled || isRefused) ? Carried::kAll
                                                                                             : Carried::kNot;
}

std::array<std::string, 3> NamesBeside(const std::string &file) {
  const auto stream = [&](const char *which) -> std::string {
    char path[PATH_MAX];
    return TEBOEAPathNoADFS(EA_LAYOUT_FILE, file.c_str(), which, path, sizeof path) == 0 ? BaseName(path) : "";
  };
  // The order matters: IsEmptied() looks at the first two, and names of a draft and its target are
  // paired by their position.
  return {stream(EA_RESOURCE), stream(EA_STREAM), file};
}

static bool IsEmptied(const CopyJob &copy, const Spot &file) {
  struct stat status;
  const auto isEmpty = [&](int folder, const std::string &name) {
    return fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(status.st_mode) &&
           !status.st_size;
  };
  if (IsAppleDouble(copy)) return isEmpty(file.folder, "._" + file.name);
  const Fd folder = OpenBelow(file.folder, "@eaDir");
  const auto names = NamesBeside(file.name);
  // A stream that doesn't exist is no sign of a loss, only one that is there with no bytes.
  return folder && (isEmpty(folder.Get(), names[0]) || isEmpty(folder.Get(), names[1]));
}

bool BringLostMetadata(const CopyJob &copy, const Spot &source, const Spot &target) {
  struct stat from, kept;
  // Same size and time show that the kept file is a copy of this source; metadata of a different
  // file must not be put beside it. Having nothing to bring also counts as success.
  if (copy.options->overwrite != 0 || !HasMetadataBeside(copy, source) || !IsEmptied(copy, target) ||
      !source.Stat(&from) || !target.Stat(&kept) || !S_ISREG(from.st_mode) || !S_ISREG(kept.st_mode) ||
      from.st_size != kept.st_size || !HasSameTime(from.st_mtim, kept.st_mtim))
    return true;
  if (CopyMetadata(copy, source, target) != Carried::kNot) return true;
  return FAIL(MetadataErrorCode(), "The metadata of [%s] did not arrive", source.path.c_str()), false;
}
