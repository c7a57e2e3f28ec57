#include "common/common.h"

#include <tebosdk/steps/copy.h>

#include "common/folders.h"
#include "copy/copy_internal.h"

namespace {

CopyJob Leaving(const char *source, const TEBOCopyArgs *options, CopyTree *tree) {
  CopyJob copy{options, nullptr, -1, -1, IsBelowShare(source), tree};
  copy.leaves = true;
  return copy;
}

}  // namespace

int TEBOCopyDirectoryInUse(const char *source, const char *destination, const TEBOCopyArgs *options,
                           void (*before)(void *argument), void *argument) {
  if (INVALID(!source || !destination || !options)) return -1;
  const NoUmask noUmask;
  CopyTree tree;
  tree.isInUse = true;
  tree.before = before, tree.argument = argument;
  return CopyDirectory(Leaving(source, options, &tree), source, destination);
}

int TEBOCopyWhole(const char *source, const char *destination, const TEBOCopyArgs *options) {
  if (INVALID(!source || !destination || !options)) return -1;
  const NoUmask noUmask;
  CopyTree tree;
  return IsFolder(source) ? CopyDirectory(Leaving(source, options, &tree), source, destination)
                          : CopyFile(Leaving(source, options, nullptr), Named(source), Named(destination));
}

int TEBOCopyWholeMetadata(const char *source, const char *destination) {
  if (INVALID(!source || !destination)) return -1;
  constexpr TEBOCopyArgs kUnindexed = {.eaMode = 1};
  CopyJob copy = Leaving(source, &kUnindexed, nullptr);
  copy.belowShare = 0;
  if (!FindCopyType(FolderOf(source), &copy.sourceType) || !FindCopyType(FolderOf(destination), &copy.targetType))
    return -1;  // a link may lead to nothing, or elsewhere
  return CopyMetadata(copy, Named(source), Named(destination)) == Carried::kNot ? -1 : 0;
}

int TEBOCopyStreamFolder(const char *source, const char *destination) {
  if (INVALID(!source || !destination)) return -1;
  constexpr TEBOCopyArgs kAsItIs = {.overwrite = 1, .keepOwner = 1, .eaMode = 1};
  CopyTree tree;
  CopyJob copy{&kAsItIs, nullptr, -1, -1, 0, &tree};
  copy.isMetadata = true;
  return CopyDirectory(copy, source, destination);
}
