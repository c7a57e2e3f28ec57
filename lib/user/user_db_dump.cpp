#include "common/common.h"

#include "user/user_internal.h"

namespace {

// A user's memberships and rights go with his name: without them a renamed administrator is none, and a later user of a
// deleted one's name is one. Groups may also list names that are no accounts: a new user who gets such a name is not
// meant.
int AddFollowing(std::vector<NewText> &texts, const ACCOUNT_CHANGES &changes) {
  StringHash replacements;
  Chores chores = changes.chores;
  const LineChanges &lines = changes.lines[kPasswdLines];
  for (const bool isOld : {false, true})
    for (const auto &[name, line] : lines.All()) {
      const std::string now(line ? AccountName(*line) : "");
      const auto key = AccountKey(isOld ? name : now);
      if (!key) return -1;
      if (name != now && !key->empty() && !replacements.Set(*key, isOld ? now : "")) return -1;
    }
  if (FollowInLists(lines, "", chores) < 0 || NoteChores(texts, kAccountChores, chores) < 0) return -1;
  return TLIBCSzHashPairNum(replacements.get) == 0 ? 0 : AddGroupFiles(texts, replacements.get);
}

}  // namespace

int TEBOUserDbDump(USER_DB *db, USER_SECRET_DB *secrets) {
  if (INVALID(!db || !secrets)) return -1;
  const AsRoot root;
  if (!root) return FAIL(kErrPermission, "seteuid(0) failed (%m)");
  const AccountFilesLock lock;
  if (!lock) return -1;
  if (!FinishAccountFiles()) return RECORD(kErrOpen);  // somebody may have been killed since the caches were opened
  const auto uid = LastIdGet(db->uid, kCurrentUid);
  if (!uid) return FAILED_BY("Failed to dump user DB");

  // A shadow line without an account harms nobody, an account without one can't log in: so passwd comes last.
  const LineChanges(&changes)[4] = db->changes->lines;
  std::vector<NewText> texts;
  const struct {
    const char *path;
    int lines;
    mode_t mode;
  } files[] = {{kUserConf, kUserConfLines, 0600}, {kShadow, kShadowLines, 0600}, {kPasswd, kPasswdLines, 0644}};
  std::string oldShadow;
  for (const auto &[path, lines, mode] : files) {
    const auto text = ReadFile(path);
    if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", path);
    texts.push_back({path, changes[lines].Apply(*text), mode});
    if (lines == kShadowLines) oldShadow = *text;
  }
  texts[0].text = WithIndex(texts[0].text, kUidIndex, *uid);

  if (AddFollowing(texts, *db->changes) < 0 || EndAccountsForSamba(texts[1].text) < 0)
    return FAILED_BY("Failed to dump user DB");

  const SmbPasswdChange smb(secrets->changes->lines[0], oldShadow, secrets->smb);
  if (!smb || ReplaceTogether(kUserCaches.journal, texts, smb.patches) < 0) return FAILED_BY("Failed to dump user DB");
  *db->changes = {};
  *secrets->changes = {};
  // Passwords that were set meanwhile are read by the next one to open the caches.
  if (TEBOUserDbSyncTimeSet(db) < 0 || (smb.IsCacheCurrent() && TEBOUserSecretDbSyncTimeSet(secrets) < 0))
    LOG(LOG_ERR, "Failed to set DB sync time");  // the next one to open the caches builds them anew
  return 0;
}
