#include "common/common.h"

#include "group/group_internal.h"

#include <unordered_set>

std::string KnownMembers(const std::vector<std::string_view> &members, USER_DB *users) {
  std::unordered_set<std::string> seen;
  std::string known;
  for (const std::string_view member : members) {
    if (member.starts_with('@') || member.find_first_of("\\@") != std::string_view::npos) continue;
    const auto key = AccountKey(std::string(member));
    char name[493];
    if (!key || *key == "NOBODY" || !seen.insert(*key).second ||
        !TEBOUserDbCheckExist(users, key->c_str(), name, sizeof name))
      continue;
    known.append(known.empty() ? "" : ",").append(name);
  }
  return known;
}

namespace {

struct Target {
  PTLIBCBDB gids;
  USER_DB *users;
};

int LoadGroupLine(PTLIBCBDB names, const char *key, int, const char *line, int, void *argument) {
  const auto &target = *static_cast<Target *>(argument);
  const auto fields = ColonFields(line);
  const auto gid = AccountId(fields[2].substr(0, fields[2].find_first_not_of("0123456789")));
  if (!gid || fields.size() != 4) return LOG(LOG_ERR, "%s format error, skip this line", kGroup), 0;
  const std::string value = Format("%s:x:%u:", std::string(fields[0]).c_str(), *gid);
  if (CacheSet(target.gids, IdKey(*gid), key) < 0) return -1;
  return CacheSet(names, key, value + KnownMembers(Split(fields[3], ","), target.users)) == 0 ? 1 : -1;
}

// "name@suffix:" and nothing more.
int LoadDirectoryGroup(PTLIBCBDB names, const char *key, int, const char *line, int, void *) {
  const std::string_view text = line;
  if (text.size() < 2 || text.find(':') != text.size() - 1) return RECORD(kErrMalformed), 0;
  return CacheSet(names, key, line + std::string("x:-1:")) == 0 ? 1 : -1;
}

int LoadFile(PTLIBCBDB cache, const char *path, int fields, TEBODB_LOAD load = nullptr, void *argument = nullptr) {
  if (TEBODbBuildFromConf(cache, path, fields, load, argument) == 0) return 0;
  return FAILED_BY("TEBODbBuildFromConf(%s) failed", path);
}

// The last gid handed out, or else the highest one.
int LoadCurrentGid(PTLIBCBDB gids) {
  const auto text = ReadFile(kGroup);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kGroup);
  auto gid = IndexIn(*text, kGidIndex);
  if (!gid || *gid < kFirstGid || *gid > kLastGid) gid = LastIdGet(gids, kCurrentGid);
  return gid ? LastIdSet(gids, kCurrentGid, *gid) : -1;
}

}  // namespace

// The times come first: a file that changes while it is read makes the caches stale again.
int TEBOGroupDbBuild(GROUP_DB *db) {
  const AsRoot root;
  if (INVALID(!db) || TEBOGroupDbSyncTimeSet(db) < 0) return -1;
  const Owned<USER_DB, TEBOUserDbClose> users(TEBOUserDbOpen());
  if (!users) return FAILED_BY("Failed to open the users");
  Target target = {db->gid, users.get()};
  if (LoadFile(db->name, kGroup, 4, LoadGroupLine, &target) < 0) return -1;
  if (KeyValue(kSettings, "ldapbinded") == "yes" && TLIBCFileExist(kDirectoryGroups) &&
      LoadFile(db->name, kDirectoryGroups, 2, LoadDirectoryGroup) < 0)
    return -1;
  if (NameListSet(db->name, db->gid) < 0 || LoadFile(db->description, kGroupDesc, 2) < 0) return -1;
  return LoadCurrentGid(db->gid);
}
