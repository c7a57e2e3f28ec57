// How much lies in a folder.
#include "common/common.h"

#include <fts.h>

#include <set>

#include "fs/fs_internal.h"

namespace {

struct CallFtsClose {
  void operator()(FTS *walk) const { fts_close(walk); }
};
using Walk = std::unique_ptr<FTS, CallFtsClose>;

Walk StartWalk(std::string folder, int links) {
  char *const roots[] = {folder.data(), nullptr};
  return Walk(fts_open(roots, links | FTS_NOCHDIR, nullptr));
}

// Remembers what has been met: a file can have several names, and links can lead to a folder more than once.
struct Met : std::set<std::pair<dev_t, ino_t>> {
  bool IsNew(const struct stat &file) { return insert({file.st_dev, file.st_ino}).second; }
};

// The sum of what a function tells of each entry, links not followed; nothing when some can't be read. What has gone since
// its folder was read counts nothing.
template <class SizeOf>
std::optional<uint64_t> Sum(const std::string &folder, int links, SizeOf sizeOf) {
  const Walk walk = StartWalk(folder, FTS_PHYSICAL | links);
  if (!walk) return std::nullopt;
  uint64_t size = 0;
  errno = 0;
  while (const FTSENT *entry = fts_read(walk.get())) {
    if (entry->fts_info != FTS_ERR && entry->fts_info != FTS_DNR && entry->fts_info != FTS_NS)
      size += sizeOf(*entry);
    else if (errno = entry->fts_errno; entry->fts_level == FTS_ROOTLEVEL || errno != ENOENT)
      return std::nullopt;
    errno = 0;
  }
  return errno == 0 ? std::optional(size) : std::nullopt;
}

}  // namespace

uint64_t TLIBGetFullDirSize(const char *folder) {
  if (INVALID(!folder || !*folder)) return 0;
  struct stat status;
  if (stat(folder, &status) != 0 || !S_ISDIR(status.st_mode)) return RECORD(kErrTooSmall), 0;
  const Walk walk = StartWalk(folder, FTS_LOGICAL);
  if (!walk) return RECORD(kErrNoMemory), 0;
  Met met;
  uint64_t size = 0;
  while (FTSENT *entry = fts_read(walk.get())) {
    if ((entry->fts_level > 0 && entry->fts_name[0] == '.') ||
        (entry->fts_info == FTS_D && !met.IsNew(*entry->fts_statp)))
      fts_set(walk.get(), entry, FTS_SKIP);
    else if (entry->fts_info == FTS_F)
      size += static_cast<uint64_t>(entry->fts_statp->st_size);
  }
  return size;
}

int TLIBGetDirSize(const char *folder, uint64_t *bytes) {
  if (!folder || !bytes) return RECORD(kErrBadParameter);
  const auto blocks = Sum(folder, 0, [](const FTSENT &entry) {
    return entry.fts_info == FTS_DP ? 0 : static_cast<uint64_t>(entry.fts_statp->st_blocks);  // a folder comes twice
  });
  if (!blocks) return FAIL(kErrCommand, "failed to get size of %s, errno=%m", folder);
  *bytes = (*blocks + 1) / 2 << 10;
  return 0;
}

int CheckTargetFolderSize(const char *name, const char *sub, const char *base, const char *target) {
  if (!name || !*name || !base || !*base || !target || !*target) return FAIL(kErrBadParameter, "Bad parameters.");
  const std::string folder = std::string(base) + '/' + (sub ? std::string(sub) + '/' : "") + name;
  Met met;  // a copy brings a file with several names once
  const auto size = Sum(folder, FTS_COMFOLLOW, [&met](const FTSENT &entry) {
    const struct stat &file = *entry.fts_statp;
    return entry.fts_info == FTS_F && (file.st_nlink == 1 || met.IsNew(file)) ? static_cast<uint64_t>(file.st_size) : 0;
  });
  if (!size) return FAIL(kErrRead, "Failed to get the size of %s, errno=%m", folder.c_str());
  struct stat status;
  if (stat(target, &status) != 0) return FAIL(kErrStat, "Failed to find %s, errno=%m", target);
  return *size > TLIBGetFsAvailSize(target);
}
