#include "common/common.h"

#include "common/directory/sids.h"
#include "domainlist/domainlist_internal.h"

int TEBOWinsDomSIDGet(char *sid, int size) {
  const AsRoot root;
  if (INVALID(!sid || size <= 0)) return -1;
  char domain[256];
  int joined, winbind;
  if (WINIQuery1(domain, sizeof domain, &joined, &winbind) < 0) return -1;
  if (!joined || !winbind) return 0;
  // An Active Directory is known by its realm or by its short name.
  for (const std::string &name : {std::string(domain), SambaGlobal("workgroup").value_or(domain)}) {
    const auto facts = AskWinbind("-D", name);
    if (!facts) return -1;
    for (const std::string_view line : Split(std::string_view(*facts), "\n")) {
      const size_t colon = line.find(':');
      if (!line.starts_with("SID") || colon == std::string_view::npos) continue;
      return CopyText(sid, static_cast<size_t>(size), Trim(line.substr(colon + 1))) ? 1 : RECORD(kErrNoSpace);
    }
  }
  return RECORD(kErrNoSid);
}
