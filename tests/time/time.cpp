#include <tebosdk/time.h>

#include "tests/test.h"

namespace {

// Two zones as the system image brings them, and a link that leads out of their folder.
void PutZones() {
  Shell(
      "mkdir -p /usr/share/zoneinfo/Timezone /etc/sysconfig && cd /usr/share/zoneinfo/Timezone && "
      "cp ../Pacific/Fiji Fiji && cp ../Europe/Berlin Berlin && ln -s /etc/shadow Link");
  Put("/usr/share/zoneinfo/Timezone/tztable",
      "Fiji = (GMT+12:00) Fiji\nBerlin=(GMT+01:00) Berlin\nLink=x\n../Berlin=x\n");
  Put("/usr/share/zoneinfo/Timezone/tzlist", "Fiji=<+12>-12\nBerlin=CET-1CEST\n");
}

}  // namespace

TEST("days are counted from 1970") {
  setenv("TZ", "Europe/Berlin", 1);
  tzset();
  TEBODATE date = {};
  int days = 0;
  for (const int day : {1, 59, 11016, 20454, 24800}) {
    EQUAL(TEBOIDateFromDaysToDate(day, &date), 0);
    EQUAL(TEBOIDateFromDateToDays(&days, &date), 0);
    EQUAL(days, day);
  }
  EQUAL(TEBOIDateFromDaysToDate(1, &date), 0);
  EQUAL(Format("%d-%d-%d", date.year, date.month, date.day), "1970-1-2");
  CHECK(TEBOIDateFromDaysToDate(0, &date) < 0);
}

TEST("a date that does not exist is refused") {
  for (const TEBODATE &date : {TEBODATE{2100, 2, 29, 0, 0, 0},
                               {2024, 4, 31, 0, 0, 0},
                               {2024, 13, 1, 0, 0, 0},
                               {1999, 1, 1, 0, 0, 0},
                               {2024, 1, 1, 24, 0, 0},
                               {2024, 1, 0, 0, 0, 0}}) {
    CHECK(TEBODateSet(&date) < 0);
    EQUAL(TLIBCErrGet(), 0x0D00);
  }
}

KERNEL_TEST("the clock is set from a local date") {
  setenv("TZ", "Europe/Berlin", 1);
  const TEBODATE date = {2024, 2, 29, 12, 30, 15};
  EQUAL(TEBODateSet(&date), 0);
  EQUAL(Shell("date -u '+%F %H:%M'"), "2024-02-29 11:30\n");
  TEBODATE read;
  EQUAL(TEBODateGet(&read), 0);
  EQUAL(Format("%d %d", read.day, read.hour), "29 12");
  EQUAL(TEBOSchedGetNowIndex(), 4 * 24 + 12);
}

TEST("the zones offered to users are listed with their descriptions") {
  PutZones();
  int needed = 0;
  EQUAL(TEBOZoneEnum(nullptr, 0, &needed), 0);
  std::vector<char *> zones(static_cast<size_t>(needed) / sizeof(char *) + 1);
  EQUAL(TEBOZoneEnum(zones.data(), needed - 1, &needed), -1);
  EQUAL(TEBOZoneEnum(zones.data(), needed, &needed), 4);
  EQUAL(zones[0], "Fiji");
  EQUAL(zones[1], "Berlin");
  EQUAL(zones[4], nullptr);
  char text[32];
  int length;
  EQUAL(TEBOZoneDesc("Fiji", nullptr, 0, &length), 0);
  EQUAL(length, 16);
  EQUAL(TEBOZoneDesc("Fiji", text, length, &length), -1);
  EQUAL(TEBOZoneDesc("Fiji", text, sizeof text, &length), 1);
  EQUAL(text, "(GMT+12:00) Fiji");
}

KERNEL_TEST("a zone is installed by its name alone") {
  PutZones();
  const std::string shadow = Text("/etc/shadow");
  Shell("ln -sf /usr/share/zoneinfo/UTC /etc/localtime");
  const std::string utc = Text("/usr/share/zoneinfo/UTC");
  for (const char *zone : {"Link", "../Berlin", "Nowhere", "", "/etc/passwd"}) CHECK(TEBOZoneSet(zone) < 0);
  EQUAL(Text("/etc/localtime"), utc);
  EQUAL(TEBOZoneSet("Berlin"), 1);
  CHECK(Text("/etc/localtime") == Text("/usr/share/zoneinfo/Europe/Berlin"));
  CHECK(Text("/usr/share/zoneinfo/UTC") == utc);
  EQUAL(Text("/etc/TZ"), "CET-1CEST\n");
  EQUAL(TEBOZoneSet("Kwajalein"), 1);
  char zone[16];
  int length;
  EQUAL(TEBOZoneGet(zone, sizeof zone, &length), 0);
  EQUAL(zone, "Fiji");
  CHECK(Text("/etc/sysconfig/clock").starts_with("ZONE=Timezone/Fiji\nUTC="));
  CHECK(Text("/etc/shadow") == shadow);
}

TEST("a time server is a host name or an address and nothing else") {
  TEBONTP ntp = {1, "", "", "", 0};
  for (const char *server : {"", "a b", "x\nrestrict default", "-c", "a;b", "\"x\""}) {
    CopyText(ntp.server, sizeof ntp.server, server);
    CHECK(TEBONtpSetConfig(&ntp) < 0);
  }
  for (const char *server : {"time.example.org", "10.0.0.1", "fe80::1"}) {
    CopyText(ntp.server, sizeof ntp.server, server);
    EQUAL(TEBONtpSetConfig(&ntp), 0);
    CHECK(Text("/etc/ntp.conf").starts_with(Format("server %s minpoll 6 maxpoll 10 iburst prefer\n", server)));
  }
}

KERNEL_TEST("ntpd takes the configuration and answers") {
  for (const char *file : {"ntp-restrict-serveron.conf", "ntp-restrict-serveroff.conf"})
    Put(Format("/usr/share/ntp/%s", file), "restrict default nomodify\nrestrict 127.0.0.1\nrestrict ::1\n");
  Put("/usr/share/ntp/ntp-common.conf", "driftfile /tmp/drift\n");
  Put("/etc/ntp.conf.user", "");
  EQUAL(TEBONtpSetConfig(nullptr), 0);
  Shell("[ -e /usr/sbin/ntpq ] || ln -s \"$(command -v ntpq)\" /usr/sbin/ntpq");
  TEBONTPDSTATUS status = {};
  CHECK(TEBONtpdStatusGet(&status) < 0);  // nobody there
  Shell("setsid ntpd -n -c /etc/ntp.conf > /tmp/ntpd.log 2>&1 & sleep 2");
  int answer = -1;
  for (int i = 0; i < 30 && answer < 0; i++, sleep(1)) answer = TEBONtpdStatusGet(&status);
  if (answer < 0) puts(Text("/tmp/ntpd.log").c_str());
  EQUAL(answer, 0);
  CHECK(TEBOIsNtpdStatusSync(status.leap) >= 0);
}

TEST("the time services are started and stopped as wanted") {
  Put("/sbin/initctl", "#!/bin/sh\necho \"$@\" >> /tmp/jobs\n");
  for (const char *service : {"ntpd-client", "ntpd-server"}) {
    Put(Format("/usr/tebo/etc/teboservice.d/%s.cfg", service),
        Format("{\"auto_start\": \"no\", \"init_job_map\": {\"upstart\": [\"%s\"]}}", service));
  }
  TEBONTP ntp = {1, "", "time.example.org", "", 0}, read;
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(TEBONtpGet(&read), 1);
  EQUAL(read.clientEnabled, 1);
  EQUAL(read.serverEnabled, 0);
  EQUAL(read.server, "time.example.org");
  ntp.clientEnabled = 0;
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(Text("/tmp/jobs"), "start ntpd-client\nrestart ntpd-client\nstop ntpd-client\n");
}
