#include <tebosdk/sysnotify.h>

#include "tests/servers.h"

static const char kOwnTexts[] = "/usr/tebo/etc/notification/mails";
static const char kFilterPath[] = "/usr/tebo/etc/notification/notification_filter.settings";

TEST("administrators are told of an event in their language, or in their own words") {
  Put("/usr/tebo/teboman/webman/texts/enu/mails",
      "[Other]\nSubject: no\n\n[Ejected]\nCategory: x\nSubject: %DEVICE% left 100% of %HOST%  \r\n\nDear user,\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Ejected]\nSubject: %DEVICE% ist weg\n");
  Put("/usr/tebo/bin/tebopxmnotify", "#!/bin/sh\nprintf '%s|' \"$@\" >> /tmp/told\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%DEVICE%", "$(id) %HOST%");
  EQUAL(TEBOSysNotifySendNotifictionEx("Ejected", &values, 1), 0);
  Put("/etc/teboinfo.conf", "maillang=\"ger\"\n");
  Put(kOwnTexts, "[Ejected]\nno subject\n");  // this is no text
  EQUAL(TEBOSysNotifySendNotifictionEx("Ejected", &values, 1), 0);
  Put(kOwnTexts, "[Ejected]\nSubject: gone");  // edited by hand
  EQUAL(TEBOSysNotifySendNotifictionEx("Ejected", nullptr, 1), 0);
  EQUAL(TEBOSysNotifySendNotifiction("Unheard", &values), -1);
  EQUAL(Text("/tmp/told"),
        "@administrators|pxmnotify:system_event|$(id) %HOST% left 100% of %HOST%|"
        "@administrators|pxmnotify:system_event|$(id) %HOST% ist weg|@administrators|pxmnotify:system_event|gone|");
  TLIBCSzHashFree(values);
}

TEST("an event's title on the desktop is that of its group") {
  EQUAL(TEBOSysNotifyGetTitleKeyByGroup("Backup/Restore"), "notification:category_backup_restore");
  EQUAL(TEBOSysNotifyGetTitleKeyByGroup("Unknown"), nullptr);
  EQUAL(TEBOSysNotifyGetTitleKeyByTag("Disk"), "pxmnotify:system_event");
  constexpr char kFile[] = "/usr/tebo/teboman/webman/texts/enu/notification_category";
  Put("/usr/tebo/bin/notification_utils",
      "#!/bin/sh\n[ \"$*\" = '--gen_category_file enu' ] && echo '{\"All\":[{\"name\":\"Disk\"},{\"name\":\"Disk\","
      "\"group\":\"Storage\"},{\"name\":\"New\",\"group\":\"Unknown\"}]}' > " +
          std::string(kFile) + "\n");
  Shell("mkdir -p /usr/tebo/teboman/webman/texts/enu");
  EQUAL(TEBOSysNotifyGetTitleKeyByTag("Disk"), "notification:category_storage");
  EQUAL(TEBOSysNotifyGetTitleKeyByTag("Other"), "pxmnotify:system_event");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[New]\nSubject: new\n");
  Put("/usr/tebo/bin/tebopxmnotify", "#!/bin/sh\nprintf '%s|' \"$@\" >> /tmp/told\n");
  EQUAL(TEBOSysNotifySendNotifictionEx("New", nullptr, 1), 0);
  EQUAL(Text("/tmp/told"), "@administrators|pxmnotify:system_event|new|");
}

TEST("administrators' own texts come back as they wrote them, and touch no other event") {
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: d\n[Fan]\nSubject: f\n");
  const auto read = [](const char *tag) {
    char subject[40] = "", body[80] = "";
    const int result = TEBOSysNotifyGetNotificationContent(kOwnTexts, tag, subject, sizeof subject, body, sizeof body);
    return result == 0 ? std::string(subject) + "|" + body : "none";
  };
  EQUAL(TEBOSysNotifyDeleteNotificationContent("Disk"), 0);
  EQUAL(TEBOSysNotifySetNotificationContent("Disk", "Disk\n[Fan]", "Look:\n[Fan]\n[Fan] runs\n\nSubject: x"), 0);
  EQUAL(TEBOSysNotifySetNotificationContent("Fan", "Fan", ""), 0);
  EQUAL(read("Disk"), "Disk [Fan]|Look:\n [Fan]\n [Fan] runs\n\nSubject: x\n");
  EQUAL(read("Fan"), "Fan|\n");
  EQUAL(TEBOSysNotifySetNotificationContent("Disk", "new", "text"), 0);
  EQUAL(Text(kOwnTexts), "[Fan]\nSubject: Fan\n\n[Disk]\nSubject: new\ntext\n");
  EQUAL(TEBOSysNotifySetNotificationContent("a]\n[Fan", "x", "y"), -1);
  // As it was once written: a line of the body that looks like a section.
  Put(kOwnTexts, "[Disk]\nSubject: s\nbody\n[sic]\nmore\n[Fan]\nno subject\n");
  EQUAL(read("Fan"), "none");
  EQUAL(TEBOSysNotifyDeleteNotificationContent("Disk"), 0);
  EQUAL(Text(kOwnTexts), "[Fan]\nno subject\n");
  // The event of a package, which the system's own texts don't name.
  Put(kOwnTexts, "[Disk]\nSubject: s\n[sic]\n[Backup]\nCategory: c\nSubject: b\n");
  EQUAL(TEBOSysNotifyDeleteNotificationContent("Disk"), 0);
  EQUAL(Text(kOwnTexts), "[Backup]\nCategory: c\nSubject: b\n");
}

TEST("the settings say who is told of what") {
  EQUAL(TEBOSysNotifyCheckNotificatonTarget("Disk", "mail"), 0);
  Put("/usr/tebo/bin/notification_utils",
      "#!/bin/sh\n[ \"$*\" = --sync_setting ] && echo 'Disk=\"sms mail\"' > " + std::string(kFilterPath) + "\n");
  Shell("mkdir -p /usr/tebo/etc/notification");
  EQUAL(TEBOSysNotifyCheckNotificatonTarget("Disk", "mail"), 1);
  EQUAL(TEBOSysNotifyCheckNotificatonTarget("Disk", "mobile"), 0);
  EQUAL(TEBOSysNotifyCheckNotificatonTarget("Fan", "mail"), 0);
  Put("/tmp/filter", "Disk=\"mobile\"\n");
  EQUAL(TEBOSysNotifyCheckNotificationTargetCustomized("Disk", "mobile", "/tmp/filter"), 1);
  EQUAL(TEBOSysNotifyCheckNotificationTargetCustomized("Disk", nullptr, "/tmp/filter"), 0);
}

TEST("the central management gets an event, which only comes back to the desktop unless it is here") {
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: d\n[krl_relaying_tag]\nSubject: k\n");
  Put(kFilterPath, "Disk=\"mail,krl\"\nFan=\"mail,krl\"\nkrl_relaying_tag=\"krl\"\n");
  const std::string joined = "notification_krl_enable=\"yes\"\njoin_pxm_krl=\"yes\"\n";
  Put("/etc/teboinfo.conf", joined);
  Put("/usr/tebo/bin/tebopxmnotify", "#!/bin/sh\necho desktop \"$3\" >> /tmp/told\n");
  Put("/usr/tebo/bin/tebonclient_send",
      "#!/bin/sh\necho \"$1 $3\" >> /tmp/told\ncat \"${2#hashfile=}\" >> /tmp/told\necho \"${2#hashfile=}\" > "
      "/tmp/file\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%N%", "1\n2");
  Shell(Format("ln -s /etc/victim /tmp/tempparams.%d", getpid()));
  EQUAL(TEBOSysNotifySendNotifictionEx("Disk", &values, 1), 0);
  EQUAL(Text("/tmp/told"), "tag=Disk textdir=\n%N%=\"1 2\"\ndesktop d\n");
  EQUAL(access("/etc/victim", F_OK), -1);
  EQUAL(access(Text("/tmp/file").c_str(), F_OK), -1);
  Shell("rm /tmp/told");
  EQUAL(TEBOSysNotifySendNotifictionEx("Fan", nullptr, 1), -1);  // a text that only the central management has
  CHECK(Text("/tmp/told").starts_with("tag=Fan textdir=\n"));
  Shell("rm /tmp/told");
  EQUAL(TEBOSysNotifySendNotifictionEx("krl_relaying_tag", &values, 1), 0);
  EQUAL(access("/tmp/told", F_OK), -1);
  TLIBCSzHashFree(values);
}
