// The machine's own name among Windows machines.
#include "common/common.h"

#include <tebosdk/net.h>

#include "domainjoin/domainjoin_internal.h"

int WinsNetbiosNameGet(char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  constexpr size_t kSize = 64;
  *name = '\0';
  if (const auto own = SambaGlobal("netbios name")) return CopyText(name, kSize, *own) ? 0 : RECORD(kErrNoSpace);
  return TEBOLnxGetHostname(name) == 1 ? 0 : FAILED("can't get HostName");
}

int WinsHostNameDCCheck(const char *workgroup) {
  if (INVALID(!workgroup)) return 0;
  char own[64];
  if (WinsNetbiosNameGet(own) < 0 || !*own || strcasecmp(own, workgroup) != 0) return 0;
  LOG(LOG_ERR, "SB HostName [%s] is the same as DC netbios name [%s]", own, workgroup);
  return 1;
}
