#include <tebosdk/sysnotify.h>

#include "tests/test.h"

TEST("administrators are told of an event in their language, or in their own words") {
  Put("/usr/tebo/teboman/webman/texts/enu/mails",
      "[Other]\nSubject: no\n\n[Ejected]\nCategory: x\nSubject: %DEVICE% left 100% of %HOST%  \r\n\nDear user,\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Ejected]\nSubject: %DEVICE% ist weg\n");
  Put("/usr/tebo/bin/tebopxmnotify", "#!/bin/sh\nprintf '%s|' \"$@\" >> /tmp/told\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%DEVICE%", "$(id) %HOST%");
  EQUAL(TEBOSysNotifySendNotifiction("Ejected", &values), 0);
  Put("/etc/teboinfo.conf", "maillang=\"ger\"\n");
  EQUAL(TEBOSysNotifySendNotifiction("Ejected", &values), 0);
  Put("/usr/tebo/etc/notification/mails", "[Ejected]\nSubject: gone\n");
  EQUAL(TEBOSysNotifySendNotifiction("Ejected", nullptr), 0);
  EQUAL(TEBOSysNotifySendNotifiction("Unheard", &values), -1);
  EQUAL(Text("/tmp/told"),
        "@administrators|pxmnotify:system_event|$(id) %HOST% left 100% of %HOST%|"
        "@administrators|pxmnotify:system_event|$(id) %HOST% ist weg|@administrators|pxmnotify:system_event|gone|");
  TLIBCSzHashFree(values);
}
