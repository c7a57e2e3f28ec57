/*
 * Finds free names for volumes, RAIDs, volume groups, reuse IDs and SSD caches. KindOf picks a
 * name format, a first number and a function that gathers the names in use; TEBOSpacePathUnusedGet
 * then counts upwards and keeps each number whose name is neither in use nor has a device. The
 * names are only looked up, not reserved, so a second call may give the same ones until they are
 * taken.
 */
#include "common/common.h"

#include <teboflashcache.h>
#include <tebosdk/ebox.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include "space/space_internal.h"

namespace {

using Names = std::vector<std::string>;

std::optional<Names> Volumes() {
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) return FAILED("Failed to enum volume info");
  Names names;
  for (const SPACE_INFO &space : Each(spaces)) names.emplace_back(space.reference);
  return names;
}

// Also those that are registered but don't run, and those that other processes are about to make.
std::optional<Names> Raids() {
  StringList running;
  if (RAIDPathEnum(&running.get) < 0) return FAILED("Failed to enum RAID path");
  Names names(running.begin(), running.end());
  SpaceInfo registered;
  if (TEBOSpaceMapFileParse(kMappingFile, Out(registered)) < 0) return std::nullopt;
  for (const SPACE_INFO &space : Each(registered))
    for (const RAID_LIST &node : Each(space.raids)) names.emplace_back(node.info->path);
  BuildTasks tasks;
  if (TEBOSpaceBuildFileGet(Out(tasks)) < 0) return FAILED("failed to parse building space file");
  // Tasks of this very process don't block a name.
  for (const SPACE_BUILD_FILE_OBJ &task : Each(tasks))
    if (task.pid != getpid()) names.emplace_back(task.path);
  return names;
}

std::optional<Names> Groups() {
  // Groups are gathered twice, from the mapping file and from LVM, so one known to either counts
  // as used. Duplicates do no harm in the search.
  SpaceInfo registered;
  if (TEBOSpaceMapFileParse(kMappingFile, Out(registered)) < 0) return FAILED("Failed to enum pool info");
  Names names;
  for (const SPACE_INFO &space : Each(registered))
    if (space.vg) names.emplace_back(space.vg->path);
  // One that isn't active has no device.
  Owned<LVM_VG_SB_LIST, LVMVgSBListFree> groups;
  if (LVMVgSBEnum(Out(groups)) < 0) return FAILED("Failed to enum LVM VG list");
  for (const LVM_VG_SB_LIST &node : Each(groups)) names.emplace_back(node.vg->path);
  return names;
}

std::optional<Names> ReuseIds() {
  Metas metas;
  if (TEBOSpaceMetaEnum(nullptr, Out(metas)) < 0) return FAILED("Failed to enum space meta");
  Names names;
  // Spaces without a reuse ID add empty strings, which can't equal a name such as "reuse_1".
  for (const SPACE_META &meta : Each(metas)) names.emplace_back(meta.reuseId);
  return names;
}

std::optional<Names> Caches() {
  Names names;
  void *configs = GetConfig(VSPACE_FCACHE);
  for (const auto *config = static_cast<const FLASHCACHE_CONFIG *>(configs); config; config = config->next)
    if (config->id) names.emplace_back(config->id);
  FreeConfig(VSPACE_FCACHE, configs);
  return names;
}

// The format takes exactly one int. An empty optional from used means the names couldn't be
// gathered, which is different from no names in use.
struct Kind {
  const char *format;
  int first;
  std::optional<Names> (*used)();
};

std::optional<Kind> KindOf(int kind) {
  switch (kind) {
    case SPACE_UNUSED_VOLUME:
      return Kind{"/volume%d", !TLIBCSupportRAID() && SupportEBox() ? 2 : 1, Volumes};
    case SPACE_UNUSED_RAID:
      return Kind{"/dev/md%d", 2, Raids};
    case SPACE_UNUSED_POOL:
      return Kind{"/dev/vg%d", 1, Groups};
    case SPACE_UNUSED_VG:
      // Shares its format and used names with pools; only the first number differs.
      return Kind{"/dev/vg%d", kFirstSingleVolume, Groups};
    case SPACE_UNUSED_REUSE_ID:
      return Kind{"reuse_%d", 1, ReuseIds};
    case SPACE_UNUSED_SSD_CACHE:
      return Kind{"ssd_%d", 1, Caches};
    default:
      return std::nullopt;
  }
}

bool HasDevice(const std::string &name) {
  if (!name.starts_with("/dev/vg")) return false;
  // The dash after the name keeps vg1 from matching the volumes of vg10. If the search itself
  // fails, the name counts as taken.
  const auto volumes = Glob(Format("/dev/mapper/%s-*", BaseName(name)));
  return TLIBCFileExist(name.c_str()) || !volumes || !volumes->empty();
}

}  // namespace

// Returns 0 even if the used names can't be gathered or a push fails, so callers must look at how
// many names the list received.
int TEBOSpacePathUnusedGet(int kind, int count, PTLIBSZLIST *list) {
  const AsRoot root;
  if (!list || !*list) return FAIL(kErrBadParameter, "Bad parameters");
  const auto wanted = KindOf(kind);
  if (!wanted) return FAIL(kErrBadParameter, "Bad parameters: type=%d", kind);
  if (count < 1) return LOG(LOG_ERR, "Bad parameters, pathCount: %d", count), 0;
  const auto used = wanted->used();
  if (!used) return 0;
  // With reuse_1 and reuse_3 in use and a count of 2, this yields reuse_2 and reuse_4: count drops
  // only when a name is pushed.
  for (int number = wanted->first; count > 0; number++) {
    const std::string name = Format(wanted->format, number);
    if (std::find(used->begin(), used->end(), name) != used->end() || HasDevice(name)) continue;
    if (TLIBCSzListPush(list, name.c_str()) < 0) return 0;
    count--;
  }
  return 0;
}

int GetUnusedReuseSpaceID(char *id, int size) {
  if (!id || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  StringList ids;
  TEBOSpacePathUnusedGet(SPACE_UNUSED_REUSE_ID, 1, &ids.get);
  // The size is checked because the call above can return 0 without having found a name.
  if (ids.size() == 0) return FAILED("failed to get unused ID from list");
  // An ID that doesn't fit into size is reported as failure.
  return CopyText(id, static_cast<size_t>(size), ids[0]) ? 0 : RECORD(kErrFailure);
}
