#include "common/common.h"

#include "user/user_internal.h"

const char *const rgszUserDbPrefix[] = {"/tmp/.db.user.name.9366", "/tmp/.db.user.misc.9366", "/tmp/.db.user.uid.9366",
                                        "/tmp/.db.user.shadow.9366", nullptr};
const char *const rgszUserSecretDbPrefix[] = {"/tmp/.db.user.smb.9366", "/tmp/.db.user.hash.9366", nullptr};

const AccountCaches<USER_DB> kUserCaches = {rgszUserDbPrefix,
                                            {{&USER_DB::name, kPasswd, kDirectoryUsers},
                                             {&USER_DB::misc, kUserConf, nullptr},
                                             {&USER_DB::uid, kPasswd, nullptr},
                                             {&USER_DB::shadow, kShadow, nullptr}},
                                            0644,
                                            kUserJournal,
                                            TEBOUserDbBuild};
const AccountCaches<USER_SECRET_DB> kUserSecretCaches = {
    rgszUserSecretDbPrefix,
    {{&USER_SECRET_DB::smb, kSmbPasswd, nullptr}, {&USER_SECRET_DB::shadow, kShadow, nullptr}},
    0600,
    kUserJournal,
    TEBOUserSecretDbBuild};

USER_DB *TEBOUserDbOpen() { return kUserCaches.Open(); }

USER_SECRET_DB *TEBOUserSecretDbOpen() {
  const AsRoot root;
  if (!root) return FAIL(kErrPermission, "seteuid(0) failed (%m)");
  return kUserSecretCaches.Open();
}

void TEBOUserDbClose(USER_DB *db) { kUserCaches.Close(db); }
void TEBOUserSecretDbClose(USER_SECRET_DB *db) { kUserSecretCaches.Close(db); }

int TEBOUserDbOpenFromFiles(USER_DB **db, int flags, const char *suffix) {
  const AsRoot root;
  return kUserCaches.OpenFromFiles(db, flags, suffix);
}
int TEBOUserSecretDbOpenFromFiles(USER_SECRET_DB **db, int flags, const char *suffix) {
  const AsRoot root;
  return kUserSecretCaches.OpenFromFiles(db, flags, suffix);
}

// The caches are gone when the machine has started: so what its end has cut off is done here, too.
int TEBOUserDbRebuild() {
  const int result = kUserCaches.Rebuild();
  const KeepRecord keep;
  FinishAccounts();
  return result;
}
int TEBOUserSecretDbRebuild() { return kUserSecretCaches.Rebuild(); }
int TEBOUserDbCheckAndRebuild(USER_DB **db) {
  const AsRoot root;
  return kUserCaches.CheckAndRebuild(db);
}
int TEBOUserSecretDbCheckAndRebuild(USER_SECRET_DB **db) {
  const AsRoot root;
  return kUserSecretCaches.CheckAndRebuild(db);
}
int TEBOUserDbSyncTimeSet(USER_DB *db) {
  const AsRoot root;
  return kUserCaches.SyncTimeSet(db);
}
int TEBOUserSecretDbSyncTimeSet(USER_SECRET_DB *db) {
  const AsRoot root;
  return kUserSecretCaches.SyncTimeSet(db);
}
