#include "common/sids.h"
#include "wins/wins_internal.h"

int TEBODomainNameGetBySid(const char *sid, char *name, int size) {
  if (INVALID(!sid || !name || size <= 0)) return -1;
  const auto answer = AskWinbind("-s", sid);
  if (!answer) return -1;
  const std::string line = answer->substr(0, answer->find('\n'));  // LAB\ann 1
  const size_t end = line.rfind(' ');
  if (end == std::string::npos) return FAIL(kErrNoSid, "wbinfo Get name fail. sid=%s", sid);
  return CopyText(name, static_cast<size_t>(size), line.substr(0, end)) ? 0 : RECORD(kErrNoSpace);
}
