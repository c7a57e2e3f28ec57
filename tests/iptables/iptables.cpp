/*
 * Inserts and removes modules for named services and looks at what is left: first the status under
 * /proc, with tools that do nothing, then the loaded module and the map of the services that use
 * it.
 */
#include <tebosdk/iptables.h>

#include "tests/test.h"

TEST("packets pass by the filter only when none of its services needs it") {
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_netfilter_status", "");
  Put("/etc.defaults/teboinfo.conf", "support_netfliter_shortcut=\"yes\"\n");
  for (const char *tool : {"/sbin/modprobe", "/sbin/rmmod"}) {
    // Such tools are often links to one shared program, and writing through a link would overwrite
    // that.
    Shell(Format("rm %s", tool));
    Put(tool, "#!/bin/sh\n");
  }
  const auto status = [] { return Text("/proc/sys/kernel/tebo_netfilter_status"); };
  PTLIBSZLIST one = TLIBCSzListAlloc(1), other = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&one, "xt_one.ko");
  TLIBCSzListPush(&other, "xt_other.ko");
  EQUAL(TLIBIptablesModInsert("ftp", one), 1);
  EQUAL(status(), "");
  EQUAL(TLIBIptablesModInsert("tc", one), 1);
  EQUAL(TLIBIptablesModInsert("firewall", other), 1);
  // The firewall still needs the filter after this, so the status is 1, and it turns to 0 when the
  // firewall goes too.
  EQUAL(TLIBIptablesModRemove("tc", one), 1);
  EQUAL(status(), "1\n");
  EQUAL(TLIBIptablesModRemove("firewall", other), 1);
  EQUAL(status(), "0\n");
  TLIBCSzListFree(one);
  TLIBCSzListFree(other);
}

KERNEL_TEST("a module of the filter stays as long as a service needs it") {
  PTLIBSZLIST modules = TLIBCSzListAlloc(1);
  // The spaces and the .ko must be dropped, as the map and /sys/module have plain xt_comment.
  TLIBCSzListPush(&modules, " xt_comment.ko ");
  const auto users = [] {
    return Shell("cat /tmp/iptables_serv_mod_map; ls -d /sys/module/xt_comment 2> /dev/null || :");
  };
  EQUAL(TLIBIptablesModRemove("tc", modules), 0);
  EQUAL(TLIBIptablesModInsert("tc", modules), 1);
  EQUAL(TLIBIptablesModInsert("firewall", modules), 1);
  // A second insertion for tc isn't counted: the map names it once, and one removal is enough.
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
