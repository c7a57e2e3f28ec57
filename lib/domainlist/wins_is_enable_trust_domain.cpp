#include "domainlist/domainlist_internal.h"

int TEBOWinIsEnableTrustDomain() {
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported), 1;
  return KeyValue(kSettings, "enabletrustdomain") == "yes";
}

int TEBOWinSetTrustDomain(int on) {
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  return SetSetting("enabletrustdomain", on ? "yes" : "no");
}
