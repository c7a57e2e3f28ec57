#include "common/common.h"

#include "common/accounts/privileges.h"
#include "user/user_internal.h"

namespace {

// What a user may use from now on, as changes of his rules.
class NewPrivileges {
 public:
  NewPrivileges(PTLIBSZLIST apps, PTLIBCDLIST changes) : apps_(apps), changes_(changes) {}

  int AddFor(const char *name) {
    User user;
    const PrivilegeRules present(TLIBAppPrivDListAlloc());
    if (!present || TLIBAppPrivRuleUserGet(name, present.get()) < 0 || TEBOUserGet(name, Out(user)) < 0)
      return FAILED_BY("Failed to read the rules of %s", name);
    uid_ = user->uid;
    for (int i = 0; i < apps_->count; i++)
      if (Add(apps_->items[i], &APPPRIV_RULE::allow) < 0) return -1;
    const auto denyUnlisted = [](void *rule, void *self) {
      const char *app = static_cast<const APPPRIV_RULE *>(rule)->app;
      auto *privileges = static_cast<NewPrivileges *>(self);
      return TLIBCSzListFind(privileges->apps_, app) >= 0 ? 0 : privileges->Add(app, &APPPRIV_RULE::deny);
    };
    return TLIBCDListForEach(present.get(), denyUnlisted, this);
  }

 private:
  int Add(const char *app, PTLIBSZLIST APPPRIV_RULE::*list) {
    const PrivilegeRule rule(TLIBAppPrivRuleAlloc());
    if (!rule || !(rule->app = strdup(app)) || TLIBCSzListPush(&(rule.get()->*list), kEverywhere) < 0) return -1;
    rule->type = APPPRIV_USER;
    rule->id = uid_;
    return TLIBCDListAppend(changes_, rule.get());
  }

  PTLIBSZLIST apps_;
  PTLIBCDLIST changes_;
  uint32_t uid_ = 0;
};

}  // namespace

int TLIBUserPrivilegeSet(char *const *names, const PTLIBSZLIST *apps, int count) {
  if (INVALID(!names || !apps || count < 1 || std::find(names, names + count, nullptr) != names + count)) return -1;
  const PrivilegeRules changes(TLIBAppPrivDListAlloc());
  if (!changes) return -1;
  std::vector<const char *> withoutRules;
  for (int i = 0; i < count; i++) {
    if (IsAdmin(names[i]) || IsGuest(names[i])) continue;
    if (!apps[i])
      withoutRules.push_back(names[i]);
    else if (NewPrivileges(apps[i], changes.get()).AddFor(names[i]) < 0)
      return -1;
  }
  for (const char *name : withoutRules)
    if (TLIBAppPrivUserDel(name) < 0) return FAILED_BY("TLIBAppPrivUserDel(%s) failed.", name);
  return TLIBAppPrivRuleSet(changes.get()) < 0 ? FAILED_BY("TLIBAppPrivRuleSet failed.") : 0;
}

int TLIBUserPrivilegeSetOne(const char *name, PTLIBSZLIST apps) {
  char *const names[] = {const_cast<char *>(name)};
  return TLIBUserPrivilegeSet(names, &apps, 1);
}
