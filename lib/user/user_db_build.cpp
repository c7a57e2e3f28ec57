#include "common/common.h"

#include "user/user_internal.h"

namespace {

int LoadPasswdLine(PTLIBCBDB names, const char *key, int, const char *line, int, void *ids) {
  const auto fields = ColonFields(line);
  const auto uid = AccountId(fields[2]);
  if (!uid) return LOG(LOG_ERR, "%s format error, skip this line", kPasswd), 0;
  return CacheSet(static_cast<PTLIBCBDB>(ids), IdKey(*uid), key) == 0 && CacheSet(names, key, line) == 0 ? 1 : -1;
}

// "name@suffix:" and nothing more.
int LoadDirectoryLine(PTLIBCBDB names, const char *key, int, const char *line, int, void *) {
  const std::string_view text = line;
  if (text.size() < 2 || text.find(':') != text.size() - 1) return RECORD(kErrMalformed), 0;
  return CacheSet(names, key, line + std::string("x:-1:-1:::")) == 0 ? 1 : -1;
}

int Load(PTLIBCBDB cache, const char *path, int fields, TEBODB_LOAD load = nullptr, void *argument = nullptr) {
  return TEBODbBuildFromConf(cache, path, fields, load, argument) == 0
             ? 0
             : FAILED_BY("TEBODbBuildFromConf(%s) failed", path);
}

// The last uid handed out, or else the highest one.
int LoadCurrentUid(PTLIBCBDB ids) {
  const auto text = ReadFile(kUserConf);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kUserConf);
  auto uid = IndexIn(*text, kUidIndex);
  if (!uid || *uid < kFirstUid || *uid > kLastUid) uid = LastIdGet(ids, kCurrentUid);
  return uid ? LastIdSet(ids, kCurrentUid, *uid) : -1;
}

}  // namespace

int TEBOUserDbInsertShadow(PTLIBCBDB shadow, const char *key, int, const char *line, int, void *) {
  const Heap<spwd> entry(TEBOUserUnpackShadow(line));
  if (!entry) return FAILED_BY("TEBOUserUnpackShadow for %s failed", key), 0;
  spwd kept = *entry;
  char none[] = "";
  kept.sp_pwdp = none;
  kept.sp_max = 99999;
  kept.sp_warn = 7;
  kept.sp_inact = -1;
  return CacheSet(shadow, key, ShadowLine(entry->sp_namp, kept)) == 0 ? 1 : -1;
}

// The times come first: a file that changes while it is read makes the caches stale again.
int TEBOUserDbBuild(USER_DB *db) {
  const AsRoot root;
  if (INVALID(!db) || TEBOUserDbSyncTimeSet(db) < 0 || Load(db->name, kPasswd, 7, LoadPasswdLine, db->uid) < 0)
    return -1;
  if (KeyValue(kSettings, "ldapbinded") == "yes" && TLIBCFileExist(kDirectoryUsers) &&
      Load(db->name, kDirectoryUsers, 2, LoadDirectoryLine) < 0)
    return -1;
  if (NameListSet(db->name, db->uid) < 0 || Load(db->misc, kUserConf, 3) < 0 ||
      Load(db->shadow, kShadow, 9, TEBOUserDbInsertShadow) < 0)
    return -1;
  return LoadCurrentUid(db->uid);
}

int TEBOUserSecretDbBuild(USER_SECRET_DB *db) {
  if (INVALID(!db) || TEBOUserSecretDbSyncTimeSet(db) < 0) return -1;
  return Load(db->smb, kSmbPasswd, 7) == 0 ? Load(db->shadow, kShadow, 9) : -1;
}
