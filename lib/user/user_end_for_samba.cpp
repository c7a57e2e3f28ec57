#include "common/common.h"

#include "common/samba/samba_global.h"
#include "user/user_internal.h"

// An account's line ends in "...:last day:", and in "::" when it has none.
static bool AnyHasLastDay(std::string_view shadow) {
  for (size_t at = 0; (at = shadow.find(":\n", at)) != std::string_view::npos; at++)
    if (at > 0 && shadow[at - 1] != ':') return true;
  return false;
}

// False where the administrator has decided, or there is no [global].
static bool SetForSamba(std::string &text, const char *key) {
  const KeepRecord keep;
  SambaSection global(text, "global");
  if (global[key] || !global.Set(key, "yes")) return false;
  text = global.text;
  return true;
}

int EndAccountsForSamba(std::string_view shadow, Place caller) {
  constexpr char kKey[] = "obey pam restrictions";
  // Without a service of its own Samba asks the one for all others, which may refuse everybody.
  if (!AnyHasLastDay(shadow) || !TLIBCFileExist("/etc/pam.d/samba") || !TLIBCFileExist(kSambaConf)) return 0;
  if (auto text = ReadFile(kSambaConf); text && !SetForSamba(*text, kKey)) return 0;
  const int code = ChangeFile(kSambaConf, [&](std::string &text) { return SetForSamba(text, kKey); });
  return code ? FAIL_AT(caller, code, "Failed to set '%s' in %s, errno=%m", kKey, kSambaConf) : 0;
}
