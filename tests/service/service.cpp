#include <tebosdk/service.h>

#include "tests/test.h"

namespace {

// An init daemon that refuses to start what runs and to stop what doesn't. Its running jobs are files in /tmp/running.
void PutInit() {
  Put("/sbin/initctl",
      "#!/bin/sh\njob=/tmp/running/$2\n"
      "case $1 in\n"
      "  status) [ -e $job ] && echo \"$2 start/running, process 9\" || echo \"$2 stop/waiting\" ;;\n"
      "  start) [ ! -e $job ] && touch $job && echo \"+$2\" >> /tmp/done ;;\n"
      "  stop) rm $job && echo \"-$2\" >> /tmp/done ;;\n"
      "esac\n");
  Shell("mkdir /tmp/running");
}

void PutService(const char *name, const char *required) {
  Put(Format("/usr/tebo/etc/teboservice.d/%s.cfg", name),
      Format("{\"auto_start\": \"no\", \"required_teboservice\": [%s], \"init_job_map\": {\"upstart\": [\"%s\"]}}",
             required, name));
}

std::string Done() {
  std::string done = Shell("cat /tmp/done 2> /dev/null | tr '\\n' ' '; rm -f /tmp/done");
  return done;
}

}  // namespace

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
