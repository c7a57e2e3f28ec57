/*
 * Allows, denies and deletes the rules that say which applications a user or group may use. The
 * functions for one application go through ChangeRule, which looks up the account's number and
 * passes on a rule with one list filled, or with none to delete it. Those for a whole account go
 * through DeleteRules, which reads its rules and deletes them together.
 */
#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "apppriv/apppriv_internal.h"

namespace {

// Puts "0.0.0.0" into one list of an account's rule for an application; without a list the rule is deleted.
int ChangeRule(int type, const char *name, const char *app, PTLIBSZLIST APPPRIV_RULE::*list, Place caller = Here()) {
  const PrivilegeRule rule(TLIBAppPrivRuleAlloc());
  if (!rule) return -1;
  rule->type = type;
  if (type == APPPRIV_USER) {
    // A rule holds the account's number, not its name, so an unknown name ends here before any
    // rule is changed.
    Owned<TEBOUSER, TEBOUserFree> user;
    if (TEBOUserGet(name, Out(user)) == 0)
      rule->id = user->uid;
    else
      return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TEBOUserGet(%s) failed.", name), -1;
  } else {
    Owned<TEBOGROUP, TEBOGroupFree> group;
    if (TEBOGroupGet(name, Out(group)) == 0)
      rule->id = group->gid;
    else
      return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TEBOGroupGet(%s) failed.", name), -1;
  }
  // A rule can't tell two accounts of one number apart, so a right for an account from elsewhere
  // would also go to the local one. Only allowing is refused: a denial or a deletion goes on.
  if (list == &APPPRIV_RULE::allow && TEBOGetAuthType(name) != AUTH_LOCAL && IsLocalNumber(type, rule->id))
    return FAIL_AT(caller, kErrExists, "%s would give its right to the local account of its number", name);
  rule->app = strdup(app);
  if (!rule->app) return FAIL_AT(caller, kErrNoMemory, "Copy (%s) failed.", app);
  // Type, number and application are enough to name the rule to delete.
  if (!list) return TLIBAppPrivRuleDelOne(rule.get());
  // Only the chosen list gets an entry; the other one stays as the allocation left it.
  return TLIBCSzListPush(&(rule.get()->*list), kEverywhere) < 0 ? -1 : TLIBAppPrivRuleSetOne(rule.get());
}

// Deletes all rules that a function reads.
int DeleteRules(int (*read)(const char *, PTLIBCDLIST), const char *name) {
  // If the rules can't be read, nothing is deleted and the result is -1.
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  return rules && read(name, rules.get()) == 0 ? TLIBAppPrivRuleDel(rules.get()) : -1;
}

}  // namespace

int TLIBAppPrivUserAddOne(const char *user, const char *app) {
  if (INVALID(!user || !app)) return -1;
  return ChangeRule(APPPRIV_USER, user, app, &APPPRIV_RULE::allow);
}

int TLIBAppPrivUserDenyOne(const char *user, const char *app) {
  if (INVALID(!user || !app)) return -1;
  return ChangeRule(APPPRIV_USER, user, app, &APPPRIV_RULE::deny);
}

// Deletes the rule for this one application, while TLIBAppPrivUserDel deletes the user's rules for
// all of them.
int TLIBAppPrivUserDelOne(const char *user, const char *app) {
  if (INVALID(!user || !app)) return -1;
  return ChangeRule(APPPRIV_USER, user, app, nullptr);
}

int TLIBAppPrivUserDel(const char *user) { return INVALID(!user) ? -1 : DeleteRules(TLIBAppPrivRuleUserGet, user); }

// Goes the same way as for a user, but the name is looked up among the groups and the rule gets a
// gid.
int TLIBAppPrivGroupAddOne(const char *group, const char *app) {
  if (INVALID(!group || !app)) return -1;
  return ChangeRule(APPPRIV_GROUP, group, app, &APPPRIV_RULE::allow);
}

int TLIBAppPrivGroupDenyOne(const char *group, const char *app) {
  if (INVALID(!group || !app)) return -1;
  return ChangeRule(APPPRIV_GROUP, group, app, &APPPRIV_RULE::deny);
}

int TLIBAppPrivGroupDelOne(const char *group, const char *app) {
  if (INVALID(!group || !app)) return -1;
  return ChangeRule(APPPRIV_GROUP, group, app, nullptr);
}

int TLIBAppPrivGroupDel(const char *group) {
  return INVALID(!group) ? -1 : DeleteRules(TLIBAppPrivRuleGroupGet, group);
}
