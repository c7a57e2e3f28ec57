#include "common/common.h"

#include "common/directory/sids.h"
#include "domainlist/domainlist_internal.h"

int TEBODomainSidGet(const char *account, char *sid, int size) {
  const AsRoot root;
  if (INVALID(!account || !strchr(account, '\\') || !sid || size <= 0)) return -1;
  const auto answer = AskWinbind("-n", account);  // S-1-5-21-7-8-9-1103 SID_USER (1)
  if (!answer) return -1;
  const auto words = Split(std::string_view(*answer));
  if (words.empty()) return FAIL(kErrNoSid, "Get sid fail.");
  return CopyText(sid, static_cast<size_t>(size), words[0]) ? 0 : RECORD(kErrNoSpace);
}
