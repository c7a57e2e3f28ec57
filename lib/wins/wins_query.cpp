#include <tebosdk/service.h>

#include "wins/wins_internal.h"

std::optional<std::string> SambaGlobal(const char *key) {
  const KeepRecord keep;
  char value[1024];
  if (TLIBCFileGetSectionValue(kSambaConf, "global", key, value, sizeof value) < 0 || !*value) return std::nullopt;
  return value;
}

int TEBOWinsIsJoined() {
  const auto security = SambaGlobal("security");
  return security == "domain" || security == "ads";
}

int WINIQuery1(char *domain, int size, int *joined, int *winbind) {
  if (INVALID(!domain || size <= 0 || !joined)) return -1;
  const auto security = SambaGlobal("security");
  if (!security) return FAIL(kErrKeyAbsent, "Failed to read [global] of %s", kSambaConf);
  const char *key = security == "ads" ? "realm" : "workgroup";
  const auto name = SambaGlobal(key);
  if (!name) return FAIL(kErrKeyAbsent, "%s has no %s", kSambaConf, key);
  CopyText(domain, static_cast<size_t>(size), *name);
  *joined = TEBOWinsIsJoined();
  if (winbind) *winbind = TLIBServiceIsEnabled("winbindd");
  return 0;
}

int TEBOWinIsEnableTrustDomain() {
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported), 1;
  return KeyValue(kSettings, "enabletrustdomain") == "yes";
}
