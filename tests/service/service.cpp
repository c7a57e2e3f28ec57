#include "tests/service/services.h"

TEST("a service starts after those it requires and stops alone") {
  PutInit();
  PutService("web", "\"net\", \"db\"");
  PutService("db", "\"net\"");
  PutService("net", "");
  EQUAL(TLIBServiceIsEnabled("web"), 0);
  EQUAL(TLIBServiceRestart("web"), 0);
  EQUAL(Done(), "");
  EQUAL(TLIBServiceStart("web", 0), 0);
  EQUAL(Done(), "+net +db +web ");
  EQUAL(TLIBServiceIsEnabled("db"), 1);
  EQUAL(TLIBServiceStart("web", 0), 0);  // all of them run
  EQUAL(TLIBServiceRestart("web"), 0);
  EQUAL(TLIBServiceStop("web", 0), 0);
  EQUAL(TLIBServiceStop("web", 0), 0);
  EQUAL(Done(), "-web +web -web ");
  EQUAL(TLIBServiceIsEnabled("web"), 0);
  EQUAL(TLIBServiceStart("nothing", 0), -1);
}

TEST("a damaged decision of the user is not overwritten, and a name leads nowhere else") {
  PutInit();
  PutService("web", "");
  Put("/usr/tebo/etc/teboservice.override/web.cfg", "{\"auto_start\"");
  EQUAL(TLIBServiceStart("web", 0), -1);
  EQUAL(Text("/usr/tebo/etc/teboservice.override/web.cfg"), "{\"auto_start\"");
  Put("/usr/tebo/etc/other.cfg", "{}");
  EQUAL(TLIBServiceStart("../other", 0), -1);
}

TEST("services that require each other are not started") {
  PutInit();
  PutService("hen", "\"egg\"");
  PutService("egg", "\"hen\"");
  EQUAL(TLIBServiceStart("hen", 0), -1);
  EQUAL(TLIBCErrGet(), 0xE900);
  EQUAL(Done(), "");
}

TEST("a paused service goes on when its last reason is gone, with those that need it and nothing else") {
  PutInit();
  PutService("db", "");
  PutService("web", "\"db\"");
  PutService("mail", "\"db\"");
  for (const char *service : {"web", "mail"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(TLIBServiceStop("mail", 0), 0);
  Done();
  EQUAL(TLIBServicePauseByReason("db", "no-volume"), 0);
  EQUAL(TLIBServicePauseByReason("db", "repair"), 0);
  EQUAL(Done(), "-web -db ");
  EQUAL(TLIBServiceStart("web", 0), -2);
  EQUAL(TLIBCErrGet(), kErrNotReady);
  EQUAL(TLIBServiceRestart("db"), 0);
  EQUAL(TLIBServiceResumeByReason("db", "no-volume"), 0);
  EQUAL(Done(), "");
  EQUAL(TLIBServiceIsEnabled("web"), 1);
  EQUAL(TLIBServiceResumeByReason("db", "repair"), 0);
  EQUAL(Done(), "+db +web ");
  EQUAL(TLIBServiceResumeByReason("db", "repair"), 0);
  EQUAL(Done(), "");
  EQUAL(TLIBServicePauseByReason("nothing", "repair"), -1);

  // After a restart of the system nothing has a reason any more.
  EQUAL(TLIBServicePauseByReason("db", "repair"), 0);
  Shell("rm -r /run/teboservice");
  int runKey;
  EQUAL(TLIBServicecfgRunKeyGet("web", &runKey), 0);
  EQUAL(runKey, SERVICE_ON);
}

TEST("a job that two services share runs as long as one of them is on") {
  PutInit();
  PutService("web", "", "httpd");
  PutService("photo", "", "httpd");
  for (const char *service : {"web", "photo"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(TLIBServiceStop("web", 0), 0);
  EQUAL(Done(), "+httpd ");
  EQUAL(TLIBServicePause("photo"), 0);
  EQUAL(Done(), "-httpd ");
}

TEST("packages and applications are stopped together, and only what ran comes back") {
  PutInit();
  for (const char *service : {"samba", "ftp", "net"}) PutService(service, "");
  Put("/usr/tebo/etc/teboservice.override/net.cfg", "{\"is_application\": \"no\"}");
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $2-packages >> /tmp/done\n");
  for (const char *service : {"samba", "net"}) EQUAL(TLIBServiceStart(service, 0), 0);
  Done();
  EQUAL(TEBOServiceOnOffALL(1), 0);
  EQUAL(Done(), "stop-packages -samba ");
  EQUAL(TEBOServiceOnOffALL(2), 0);
  EQUAL(Done(), "+samba start-packages ");
}
