// The controller that the administrator has named.
#include "common/common.h"

#include "wins/wins_internal.h"

int TEBOWinConfKDCGet(char *address, int size) {
  const AsRoot root;
  if (INVALID(!address || size <= 0)) return -1;
  *address = '\0';
  return TLIBCFileGetKeyValue(kSettings, "kdc_ip", address, size, 0) < 0 ? -1 : 0;
}

int TEBOWinConfKDCSet(const char *address) {
  const AsRoot root;
  if (INVALID(!address)) return -1;
  return SetSetting("kdc_ip", address) < 0 ? FAILED("set kdc ip fail") : 0;
}
