#include <tebosdk/iptables.h>

#include "tests/test.h"

KERNEL_TEST("a module of the filter stays as long as a service needs it") {
  PTLIBSZLIST modules = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&modules, " xt_comment.ko ");
  const auto users = [] {
    return Shell("cat /tmp/iptables_serv_mod_map; ls -d /sys/module/xt_comment 2> /dev/null || :");
  };
  EQUAL(TLIBIptablesModRemove("tc", modules), 0);
  EQUAL(TLIBIptablesModInsert("tc", modules), 1);
  EQUAL(TLIBIptablesModInsert("firewall", modules), 1);
  EQUAL(TLIBIptablesModInsert("tc", modules), 1);
  EQUAL(users(), "xt_comment=\"tc,firewall\"\n/sys/module/xt_comment\n");
  EQUAL(TLIBIptablesModRemove("tc", modules), 1);
  EQUAL(users(), "xt_comment=\"firewall\"\n/sys/module/xt_comment\n");
  EQUAL(TLIBIptablesModRemove("firewall", modules), 1);
  EQUAL(users(), "");

  TLIBCSzListPush(&modules, "xt_nothing.ko");
  EQUAL(TLIBIptablesModInsert("tc", modules), -1);  // the first one goes again, too
  EQUAL(users(), "");
  TLIBCSzListFree(modules);
}
