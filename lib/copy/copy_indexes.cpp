#include "common/common.h"

#include "common/tell_indexes.h"
#include "copy/copy_internal.h"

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

void TellOfCopy(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  const Indexes indexes = IndexesOf(copy);
  const std::string from = source.Reach(), to = target.Reach();
  // That of a copied source goes with it, when all is on the disk. Then the index still hears of a move.
  const bool moved = copy.options->move && !renamed && !copy.tree;
  TellIndexes(from.c_str(), to.c_str(), renamed, {indexes.files, indexes.media && !moved});
  if (moved) TellIndexes(from.c_str(), to.c_str(), true, {false, indexes.media});
}
