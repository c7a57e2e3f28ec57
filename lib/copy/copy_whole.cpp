#include "common/common.h"

#include <tebosdk/steps/copy.h>

#include "copy/copy_internal.h"

namespace {

int CopyWhole(const char *source, const char *destination, const TEBOCopyArgs *options, CopyTree *tree) {
  if (INVALID(!source || !destination || !options)) return -1;
  const NoUmask noUmask;
  CopyJob copy{options, nullptr, -1, -1, IsBelowShare(source), tree};
  copy.leaves = true;
  return CopyDirectory(copy, source, destination);
}

CopyJob LeavingEntry(const Spot &source, int sourceType, const Spot &target, int targetType,
                     const TEBOCopyArgs *options, CopyTree *tree) {
  CopyJob copy{options, nullptr, sourceType, targetType, 0, tree};
  copy.leaves = true;
  copy.hasMetadata = MayHaveMetadata(copy, source) || MayHaveMetadata(copy, target);
  return copy;
}

int CarryMetadata(const CopyJob &copy, const Spot &source, const Spot &target) {
  return CopyMetadata(copy, source, target) == Carried::kNot ? -1 : 0;
}

int MakeFolderLike(const CopyJob &copy, const Spot &source, const Spot &target) {
  constexpr int kFolder = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
  TLIBCSTAT record;
  const Fd from(openat(source.folder, source.name.c_str(), kFolder));
  if (!from || TLIBCFileFStat(from.Get(), 9, &record) != 0 || mkdirat(target.folder, target.name.c_str(), 0700) != 0)
    return FAIL(TargetErrorCode(errno), "failed to make [%s], errno=%m", target.path.c_str());
  const Fd to(openat(target.folder, target.name.c_str(), kFolder));
  if (!to || !CopyAttributes(copy, record, from.Get(), to.Get()))
    return FAIL(kErrNoSpace, "[%s] stays: no room for its attributes", source.path.c_str());
  return CarryMetadata(copy, source, target);
}

}  // namespace

int TEBOCopyWhole(const char *source, const char *destination, const TEBOCopyArgs *options) {
  CopyTree tree;
  return CopyWhole(source, destination, options, &tree);
}

int TEBOCopyDirectoryInUse(const char *source, const char *destination, const TEBOCopyArgs *options,
                           void (*before)(void *argument), void *argument) {
  CopyTree tree;
  tree.isInUse = true;
  tree.before = before, tree.argument = argument;
  return CopyWhole(source, destination, options, &tree);
}

int TEBOCopyWholeEntry(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                       int destinationType) {
  if (INVALID(!source || !destination || !options)) return -1;
  const NoUmask noUmask;
  CopyTree tree;  // with which no link is followed
  tree.indexes = {false, true};
  Spot from = Named(source), to = Named(destination);
  const CopyJob copy = LeavingEntry(from, sourceType, to, destinationType, options, &tree);
  struct stat status;
  if (!from.Stat(&status)) return FAIL(kErrStat, "failed to stat [%s], errno=%m", source);
  if (S_ISREG(status.st_mode)) return CopyFile(copy, std::move(from), std::move(to)) < 0 ? -1 : PublishWritten(copy);
  if (S_ISDIR(status.st_mode)) return MakeFolderLike(copy, from, to);
  return CopyNode(copy, from, Named(destination)) < 0 ? -1 : CarryMetadata(copy, from, to);
}

int TEBOCopyWholeMetadata(const char *source, const char *destination, int sourceType, int destinationType) {
  if (INVALID(!source || !destination)) return -1;
  constexpr TEBOCopyArgs kUnindexed = {.eaMode = 1};
  const Spot from = Named(source), to = Named(destination);
  return CarryMetadata(LeavingEntry(from, sourceType, to, destinationType, &kUnindexed, nullptr), from, to);
}

int TEBOCopyStreamFolder(const char *source, const char *destination, int links) {
  if (INVALID(!source || !destination)) return -1;
  constexpr TEBOCopyArgs kAsItIs = {.overwrite = 1, .keepOwner = 1, .eaMode = 1};
  CopyTree tree;
  CopyJob copy{&kAsItIs, nullptr, -1, -1, 0, &tree};
  copy.isMetadata = true;
  copy.links = links != 0;
  return CopyDirectory(copy, source, destination);
}
