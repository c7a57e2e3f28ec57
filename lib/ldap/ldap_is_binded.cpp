#include "common/common.h"

#include <tebosdk/ldap.h>

int TEBOLDAPIsBinded(pid_t *pid) {
  const AsRoot root;
  if (KeyValue(kSettings, "ldapbinded") != "yes") return 0;
  const pid_t client = TLIBCReadPidFile("/var/run/nslcd.pid");
  if (client < 1) return 0;
  if (pid) *pid = client;
  return 1;
}
