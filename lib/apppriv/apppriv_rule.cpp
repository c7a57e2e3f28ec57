/*
 * Makes, copies, checks and frees privilege rules in memory. A list from TLIBAppPrivDListAlloc is
 * set up with CopyRule and TLIBAppPrivRuleFree, so it holds deep copies of its own and the caller
 * still has to free the rule it appended.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"

namespace {

// Unlike TEBOAppPrivRuleCheck, this takes a rule whose lists are both empty, which is enough for a
// deletion by type, ID and app.
void *CopyRule(const void *record) {
  const auto *rule = static_cast<const APPPRIV_RULE *>(record);
  if (!rule || rule->type < 0 || rule->type > APPPRIV_DEFAULT || !rule->app || !rule->allow || !rule->deny)
    return FAIL(kErrBadParameter, "Bad parameter.");
  PrivilegeRule copy(TLIBAppPrivRuleAlloc());
  if (!copy) return nullptr;
  copy->type = rule->type;
  copy->id = rule->id;
  copy->app = strdup(rule->app);
  // A rule that lost an address would let others in.
  for (int i = 0; i < rule->allow->count; i++)
    if (TLIBCSzListPush(&copy->allow, rule->allow->items[i]) < 0) return nullptr;
  for (int i = 0; i < rule->deny->count; i++)
    if (TLIBCSzListPush(&copy->deny, rule->deny->items[i]) < 0) return nullptr;
  return copy->app ? copy.release() : nullptr;
}

}  // namespace

APPPRIV_RULE *TLIBAppPrivRuleAlloc() {
  PrivilegeRule rule(static_cast<APPPRIV_RULE *>(calloc(1, sizeof(APPPRIV_RULE))));
  if (!rule) return RECORD(kErrNoMemory);
  rule->allow = TLIBCSzListAlloc(0);
  rule->deny = TLIBCSzListAlloc(0);
  if (!rule->allow || !rule->deny) return RECORD(kErrNoMemory);
  return rule.release();
}

void TLIBAppPrivRuleFree(APPPRIV_RULE *rule) {
  if (!rule) return;
  free(rule->app);
  TLIBCSzListFree(rule->allow);
  TLIBCSzListFree(rule->deny);
  free(rule);
}

// A rule without a single address, allowed or denied, is refused with -1.
int TEBOAppPrivRuleCheck(const APPPRIV_RULE *rule) {
  const bool whole = rule && rule->type >= 0 && rule->type <= APPPRIV_DEFAULT && rule->app && rule->allow && rule->deny;
  return whole && rule->allow->count + rule->deny->count > 0 ? 0 : -1;
}

PTLIBCDLIST TLIBAppPrivDListAlloc() {
  return TLIBCDListAlloc(CopyRule, [](void *rule) { TLIBAppPrivRuleFree(static_cast<APPPRIV_RULE *>(rule)); });
}

// Gives 2 when the rule denies everywhere, even if it also allows something, 1 when it allows any
// address, and 0 otherwise or for an incomplete rule.
int TEBOAppPrivLooseGetByRule(const APPPRIV_RULE *rule) {
  if (TEBOAppPrivRuleCheck(rule) < 0) return 0;
  if (TLIBCSzListFind(rule->deny, kEverywhere) >= 0) return 2;
  return rule->allow->count > 0;
}
