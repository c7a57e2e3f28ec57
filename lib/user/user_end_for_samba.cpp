#include "common/common.h"

#include "common/samba/samba_global.h"
#include "user/user_internal.h"

// An account's line ends in "...:last day:", and in "::" when it has none.
static bool AnyHasLastDay(std::string_view shadow) {
  for (size_t at = 0; (at = shadow.find(":\n", at)) != std::string_view::npos; at++)
    if (at > 0 && shadow[at - 1] != ':') return true;
  return false;
}

int EndAccountsForSamba(std::string_view shadow, Place caller) {
  constexpr char kKey[] = "obey pam restrictions";
  // Without a service of its own Samba asks the one for all others, which may refuse everybody.
  if (!AnyHasLastDay(shadow) || !TLIBCFileExist("/etc/pam.d/samba") || !TLIBCFileExist(kSambaConf)) return 0;
  {
    const KeepRecord keep;
    char value[8];
    if (TLIBCFileGetSectionValue(kSambaConf, "global", kKey, value, sizeof value) >= 0 ||
        TLIBCErrGet() == kErrSectionAbsent)
      return 0;
  }
  if (TLIBCFileSetSectionValue(kSambaConf, "global", kKey, "yes", nullptr) >= 0) return 0;
  return FAIL_AT(caller, kErrWrite, "Failed to set '%s' in %s", kKey, kSambaConf);
}
