// All names of a domain at once, or those that have a text in them.
#include "common/common.h"

#include "domainlist/domainlist_internal.h"

namespace {

int ListDomain(PTLIBSZLIST *names, int type, const char *text, const char *domain) {
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  if (!TEBOWinIsEnableTrustDomain() && !(domain && *domain && TEBOWinsIsOwnDomain(domain)))
    return RECORD(kErrWrongDomain);
  if (!TEBOWinsIsJoined()) return RECORD(kErrWrongDomain);
  const int count = TEBOWinsDomainUGPagingEnum(names, type, 0, -1, text, domain, 0, 0);
  return count < 0 ? FAILED_BY("TEBOWinsDomainUGPagingEnum Fail") : count;
}

}  // namespace

int TEBOWinsDomainUserEnum(PTLIBSZLIST *names, const char *domain) {
  return INVALID(!names || !*names) ? -1 : ListDomain(names, 0, nullptr, domain);
}
int TEBOWinsDomainUserEnumBySubstr(PTLIBSZLIST *names, const char *text, const char *domain) {
  return INVALID(!names || !*names || !text) ? -1 : ListDomain(names, 0, text, domain);
}
int TEBOWinsDomainGroupEnum(PTLIBSZLIST *names, const char *domain) {
  return INVALID(!names || !*names) ? -1 : ListDomain(names, 1, nullptr, domain);
}
int TEBOWinsDomainGroupEnumBySubstr(PTLIBSZLIST *names, const char *text, const char *domain) {
  return INVALID(!names || !*names || !text) ? -1 : ListDomain(names, 1, text, domain);
}
