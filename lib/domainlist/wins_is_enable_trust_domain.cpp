#include "common/common.h"

#include "domainlist/domainlist_internal.h"

int TEBOWinIsEnableTrustDomain() {
  const AsRoot root;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported), 1;
  return KeyValue(kSettings, "enabletrustdomain") == "yes";
}

int TEBOWinSetTrustDomain(int on) {
  const AsRoot root;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  return SetSetting("enabletrustdomain", on ? "yes" : "no");
}
