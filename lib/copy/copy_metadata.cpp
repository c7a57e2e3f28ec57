#include "common/common.h"

#include <tebosdk/ea.h>

#include "common/tell_indexes.h"
#include "copy/copy_internal.h"

// On ext4 the Apple file server keeps Finder info in an attribute of the file itself; elsewhere it looks beside the file.
static bool HasFinderInfo(const CopyJob &copy, const Spot &source) {
  TEBOEA_ADOUBLE adouble = {};
  return copy.sourceType == FS_EXT4 && copy.targetType != FS_EXT4 &&
         TEBOEAFileEAAdoubleRead(source.Reach().c_str(), &adouble) == 0;
}

bool MayHaveMetadata(const CopyJob &copy, const Spot &source) {
  struct stat status;
  const auto exists = [&](const std::string &name) {
    return fstatat(source.folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
  };
  return (copy.hasMetadata && (copy.sourceType == FS_HFSPLUS || exists("@eaDir") || exists("._" + source.name))) ||
         HasFinderInfo(copy, source);
}

// What TEBOEACopyEx() and TEBOEACopyLock() answer.
enum { kIsSpoiled = -2, kNameTooLong = -3, kNowhereToKeep = -4, kKnowsNone = -2 };

Indexes IndexesOf(const CopyJob &copy) {
  const Indexes wanted{copy.belowShare != 0, copy.options->eaMode != 1};
  if (!copy.tree) return wanted;
  // To ask for each file would take longer than its copy: the top folders tell, but that of homes, some of which are indexed.
  std::optional<Indexes> &known = copy.tree->indexes;
  if (!known) {
    const KeepRecord record;
    known = {false, false};
    for (const std::string &top : {copy.tree->source, copy.tree->target}) {
      const Heap<char> path(realpath(top.c_str(), nullptr)), folder(realpath(FolderOf(top).c_str(), nullptr));
      if (!path && !folder) continue;
      // A source that was renamed is no longer there.
      const std::string real = path ? path.get() : folder.get() + ('/' + std::string(BaseName(top)));
      if (TEBOFileIndexIsEnabled(real.c_str())) known->files = true;
      if (strcasestr(real.c_str(), "/homes") || TEBOIndexIsEnabled(real.c_str(), nullptr)) known->media = true;
    }
  }
  return {wanted.files && known->files, wanted.media && known->media};
}

Carried CopyMetadata(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  const TEBOCopyArgs &options = *copy.options;
  const Indexes indexes = IndexesOf(copy);
  if (!copy.hasMetadata && !HasFinderInfo(copy, source)) {
    TellIndexes(source.Reach().c_str(), target.Reach().c_str(), renamed, indexes);
    return Carried::kAll;
  }
  // That of a copied source goes with it, when all is on the disk. Then the index still hears of a move.
  const bool moved = options.move && !renamed && !copy.tree;
  const int fromType = copy.sourceType < 0 ? FS_OTHER : copy.sourceType;  // that of a file system without metadata
  const int toType = copy.targetType < 0 ? FS_OTHER : copy.targetType;
  const std::string from = source.Reach(), to = target.Reach();
  const int result =
      TEBOEACopyEx(from.c_str(), to.c_str(), renamed, copy.SourceGoes() || options.eaOption, fromType, toType,
                   indexes.files, indexes.media && !moved, copy.steps ? copy.steps->CopyEA : nullptr);
  const int error = errno;
  if (moved && indexes.media) {
    const KeepRecord record;
    TEBOIndex(to.c_str(), from.c_str(), INDEX_RENAMED);
  }
  if (result >= 0) return Carried::kAll;
  if (result == kNowhereToKeep) {  // or none that could be lost
    const bool isNone =
        renamed || !copy.SourceGoes() || TEBOEACopyLock(from.c_str(), to.c_str(), fromType, toType) == kKnowsNone;
    return isNone ? Carried::kAll : Carried::kNot;
  }
  if (geteuid() != 0 && !copy.leaves && (error == EACCES || error == EPERM)) {
    LOG(LOG_WARNING, "The metadata of [%s] stays: the caller may not touch it", source.path.c_str());
    return Carried::kStays;
  }
  // A remote place may take no such files.
  const bool isRefused = copy.targetType == FS_GVFS && MetadataErrorCode() == kErrCopy;
  return !copy.SourceGoes() && (result == kNameTooLong || result == kIsSpoiled || isRefused) ? Carried::kAll
                                                                                             : Carried::kNot;
}
