#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

int TEBOWinICreateKrb5Conf(const WIN_JOIN_INFO *info, int useControllers, int useDNS) {
  if (INVALID(!IsSound(info) || !*info->realm)) return -1;
  std::string servers;
  if (useControllers)
    for (const std::string &controller : ControllersIn(info->controllers)) servers += "\t\tkdc = " + controller + "\n";
  const char *dns = useDNS || !useControllers || !*info->controllers ? "true" : "false";
  const std::string text = Format(
      "[libdefaults]\n\tdefault_realm = %s\n\tdns_lookup_realm = true\n\tdns_lookup_kdc = %s\n\n"
      "[realms]\n\t%s = {\n%s\t}\n",
      info->realm, dns, info->realm, servers.c_str());
  const AsRoot root;
  const int code = ReplaceFile(kKerberosConf, text);
  return code ? FAIL(code, "Failed to write %s, errno=%m", kKerberosConf) : 1;
}
