#include "common/common.h"

#include "common/directory/list_refresh.h"
#include "domainlist/domainlist_internal.h"

namespace {

constexpr const char *kNameLists[] = {"/usr/tebo/etc/private/domain_user", "/usr/tebo/etc/private/domain_group"};
constexpr ListAge kNamesAge = {"#TEBO@EXPIRE@TIME", kNameLists};

}  // namespace

int TEBOWinsIsListNeedToUpdate(const char *list) {
  const AsRoot root;
  return IsListOld(list);
}
int TEBOWinsBdbExpireTimeSet(PTLIBCBDB db) {
  const AsRoot root;
  return INVALID(!db) ? -1 : kNamesAge.Set(db);
}
int TEBOWinsBdbExpireTimeGet(PTLIBCBDB db, void **value) {
  return INVALID(!db || !value) ? -1 : kNamesAge.Get(db, value);
}
int TEBOWinsBdbExpireTimeDelete(PTLIBCBDB db) { return INVALID(!db) ? -1 : kNamesAge.Delete(db); }
int TEBOWinsBdbIsNeedToRebuild(PTLIBCBDB db) { return INVALID(!db) ? 0 : kNamesAge.IsOld(db); }
