#include "common/common.h"

#include "group/group_internal.h"

const char *const rgszGroupDbPrefix[] = {"/tmp/.db.group.name.9366", "/tmp/.db.group.desc.9366",
                                         "/tmp/.db.group.id.9366", nullptr};

const AccountCaches<GROUP_DB> kGroupCaches = {rgszGroupDbPrefix,
                                              {{&GROUP_DB::name, kGroup, kDirectoryGroups},
                                               {&GROUP_DB::description, kGroupDesc, nullptr},
                                               {&GROUP_DB::gid, kGroup, nullptr}},
                                              0644,
                                              kGroupJournal,
                                              TEBOGroupDbBuild};

GROUP_DB *TEBOGroupDbOpen() { return kGroupCaches.Open(); }
void TEBOGroupDbClose(GROUP_DB *db) { kGroupCaches.Close(db); }
int TEBOGroupDbOpenFromFiles(GROUP_DB **db, int flags, const char *suffix) {
  const AsRoot root;
  return kGroupCaches.OpenFromFiles(db, flags, suffix);
}
int TEBOGroupDbRebuild() { return kGroupCaches.Rebuild(); }
int TEBOGroupDbCheckAndRebuild(GROUP_DB **db) {
  const AsRoot root;
  return kGroupCaches.CheckAndRebuild(db);
}
int TEBOGroupDbSyncTimeSet(GROUP_DB *db) {
  const AsRoot root;
  return kGroupCaches.SyncTimeSet(db);
}
