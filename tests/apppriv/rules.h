// Accounts, and rules written as texts: "0 1026 FTP +10.0.0.0/8 -10.1.0.0/16" is a user's.
#pragma once

#include <tebosdk/apppriv.h>

#include "tests/test.h"

// admin, ann and bob; ann is one of the staff.
inline void PutStaff() {
  // The ids are what the rules refer to: 1026 is ann, 1027 bob and 65540 the group staff. Her own
  // group is 100, so she belongs to staff only by the member list in the group file.
  Put("/etc/passwd",
      "root:x:0:0::/root:/bin/sh\nadmin:x:1024:100::/:/bin/sh\nann:x:1026:100::/:/bin/sh\nbob:x:1027:100::/:/bin/sh\n");
  Put("/etc/shadow", "root:*:1::::::\nadmin:*:1::::::\nann:*:1::::::\nbob:*:1::::::\n");
  Put("/etc/tebouser.conf", "");
  Put("/etc/group", "root:x:0:\nusers:x:100:\nstaff:x:65540:ann\n");
  Put("/etc/group_desc", "");
  Put("/usr/tebo/etc/private/smbpasswd", "");
}

// The fields are type, id, application and then addresses, so a text needs at least three. "1
// 65540 FTP" leaves both address lists as they were allocated. The caller frees the result with
// TLIBCDListFree.
inline PTLIBCDLIST MakeRules(const std::vector<std::string> &texts) {
  PTLIBCDLIST rules = TLIBAppPrivDListAlloc();
  for (const std::string &text : texts) {
    const auto fields = Split(std::string_view(text));
    APPPRIV_RULE *rule = TLIBAppPrivRuleAlloc();
    rule->type = ParseNumber(fields[0]).value();
    rule->id = ParseNumber<uint32_t>(fields[1]).value();
    // A string_view has no terminating zero, hence the way through std::string.
    rule->app = strdup(std::string(fields[2]).c_str());
    for (size_t i = 3; i < fields.size(); i++)
      TLIBCSzListPush(fields[i][0] == '+' ? &rule->allow : &rule->deny, std::string(fields[i].substr(1)).c_str());
    EQUAL(TLIBCDListAppend(rules, rule), 0);
    TLIBAppPrivRuleFree(rule);
  }
  return rules;
}

inline int SetRules(const std::vector<std::string> &texts) {
  PTLIBCDLIST rules = MakeRules(texts);
  const int result = TLIBAppPrivRuleSet(rules);
  TLIBCDListFree(rules);
  return result;
}

// What the database holds, each rule with "; " behind it.
inline std::string StoredRules() {
  PTLIBCDLIST rules = TLIBAppPrivDListAlloc();
  EQUAL(TLIBAppPrivRuleList(rules), 0);
  std::string text;
  // It captures nothing, so that it can be passed as a plain function pointer; the text travels
  // through the second argument. Allowed addresses come before denied ones, whatever their order
  // was when the rule was made.
  const auto add = [](void *record, void *to) {
    const auto *rule = static_cast<const APPPRIV_RULE *>(record);
    std::string &all = *static_cast<std::string *>(to);
    all += Format("%d %u %s", rule->type, rule->id, rule->app);
    for (int i = 0; i < rule->allow->count; i++) all += std::string(" +") + rule->allow->items[i];
    for (int i = 0; i < rule->deny->count; i++) all += std::string(" -") + rule->deny->items[i];
    all += "; ";
    return 0;
  };
  TLIBCDListForEach(rules, add, &text);
  TLIBCDListFree(rules);
  return text;
}
