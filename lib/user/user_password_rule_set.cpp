#include "common/common.h"

#include "user/user_internal.h"

int TLIBUserPasswordRuleSet(int enable, int excludeUserName, int minLengthEnable, int numeric, int mixedCase,
                            int specialChar, int minLength) {
  constexpr char kRules[] = "/usr/tebo/etc/strongpassword.conf";
  const auto yesNo = [](int flag) { return flag ? "yes" : "no"; };
  StringHash rules;
  if (!rules || !rules.Set("min_length", std::to_string(minLength)) ||
      !rules.Set("min_length_enable", yesNo(minLengthEnable)) || !rules.Set("included_numeric_char", yesNo(numeric)) ||
      !rules.Set("mixed_case", yesNo(mixedCase)) || !rules.Set("included_special_char", yesNo(specialChar)) ||
      !rules.Set("exclude_username", yesNo(excludeUserName)))
    return FAILED_BY("TLIBCSzHashSetValue failed");
  const AsRoot root;
  // The rules first: they are not in force before they are there.
  if (TLIBCFileSetKeys(kRules, rules.get, nullptr, "%s = \"%s\"\n") < 0)
    return FAILED_BY("TLIBCFileSetKeys(%s) failed", kRules);
  return SetSetting("strong_password_enable", yesNo(enable));
}
