/*
 * A script stands in for the blocking tool: it logs its arguments and answers by exit status, and
 * the library's answers are checked against that. Afterwards the settings are read from and
 * written to the configuration file.
 */
#include <tebosdk/autoblock.h>

#include "tests/test.h"

TEST("addresses are shut out by the tool's word") {
  Shell("mkdir -p /usr/tebo/bin");
  // The address is the second argument, behind the option. Exit status 1 means shut out, so the
  // two questions below have opposite answers for 10.0.0.1.
  Put("/usr/tebo/bin/teboautoblock",
      "#!/bin/sh\necho \"$@\" >> /tmp/asked\ncase $2 in 10.0.0.1) exit 1 ;; *) exit 0 ;; esac\n");
  Shell("chmod 755 /usr/tebo/bin/teboautoblock");
  EQUAL(TEBOAutoBlockIsDeniedIP("10.0.0.1"), 1);
  EQUAL(TEBOAutoBlockIsDeniedIP("fe80::1"), 0);
  EQUAL(TLIBAutoBlockInWhiteList("10.0.0.1"), 0);
  EQUAL(TLIBAutoBlockInWhiteList("10.0.0.2"), 1);
  EQUAL(TEBOAutoBlockFailLoginSet("10.0.0.1"), 0);
  for (const char *bad : {"--help", "10.0.0.1%eth0", "fe80::1%", "fe80::1%eth0 x"})
    EQUAL(TEBOAutoBlockFailLoginSet(bad), -1);
  // The last line is still the one from before the bad names, so the tool was not run for them.
  EQUAL(Shell("tail -n 1 /tmp/asked"), "--attempt 10.0.0.1\n");
  EQUAL(TEBOAutoBlockFailLoginSet("fe80::1%eth0"), 0);  // a neighbour, as login services name him
  EQUAL(Shell("tail -n 1 /tmp/asked"), "--attempt fe80::1%eth0\n");
  Shell("rm /usr/tebo/bin/teboautoblock");  // without it nobody is shut out
  EQUAL(TEBOAutoBlockIsDeniedIP("10.0.0.1"), 0);
  EQUAL(TLIBAutoBlockInWhiteList("10.0.0.1"), 0);

  TEBO_AUTOBLOCK_CONF conf;
  Put("/etc/teboinfo.conf", "autoblock_attempts=\"-5\"\nautoblock_size_notified=\"7\"\n");
  EQUAL(TEBOAutoBlockConfGet(&conf), 0);
  EQUAL(Format("%d %d %d %d %d", conf.attempts, conf.minutes, conf.days, conf.sizeNotified, conf.sizeLimit),
        "9999 0 0 1 10485760");
  conf.minutes = 5;
  // Only the changed field is written. The attempts, read as 9999, stay "-5" in the file.
  EQUAL(TEBOAutoBlockConfSet(&conf), 0);
  EQUAL(Text("/etc/teboinfo.conf"),
        "autoblock_attempts=\"-5\"\nautoblock_size_notified=\"7\"\nautoblock_attempt_min=\"5\"\n");
}
