#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <tebosdk/log.h>
#include <tebosdk/time.h>

#include "base/deadline.h"
#include "tests/machine/bios_device.h"
#include "tests/service/services.h"

namespace {

// Two zones as the system image brings them, and a link that leads out of their folder.
void PutZones() {
  Shell(
      "mkdir -p /usr/share/zoneinfo/Timezone /etc/sysconfig && cd /usr/share/zoneinfo/Timezone && "
      "cp ../Pacific/Fiji Fiji && cp ../Europe/Berlin Berlin && ln -s /etc/shadow Link");
  // The table has entries with and without spaces around the equals sign, and two whose names must
  // not be installed although they are listed.
  Put("/usr/share/zoneinfo/Timezone/tztable",
      "Fiji = (GMT+12:00) Fiji\nBerlin=(GMT+01:00) Berlin\nLink=x\n../Berlin=x\n");
  // These are POSIX TZ strings, where the sign counts westward: twelve hours ahead of UTC is
  // written -12.
  Put("/usr/share/zoneinfo/Timezone/tzlist", "Fiji=<+12>-12\nBerlin=CET-1CEST\n");
}

// An init daemon that tells what it was asked to start and to stop, and the time services.
void PutTimeServices() {
  PutInit();
  for (const char *service : {"ntpd-client", "ntpd-server"}) PutService(service);
}

}  // namespace

TEST("days are counted from 1970") {
  setenv("TZ", "Europe/Berlin", 1);
  tzset();
  TEBODATE date = {};
  int days = 0;
  // The days include 1970-03-01 (59), the leap day 2000-02-29 (11016), a first of January and a
  // first of July in 2026 (20454, 20635) and a day in 2037. Summer and winter both occur, so an
  // offset of Berlin that slipped into the conversion could shift a day.
  for (const int day : {1, 59, 11016, 20454, 20635, 24800}) {
    EQUAL(TEBOIDateFromDaysToDate(day, &date), 0);
    EQUAL(TEBOIDateFromDateToDays(&days, &date), 0);
    EQUAL(days, day);
  }
  EQUAL(TEBOIDateFromDaysToDate(1, &date), 0);
  EQUAL(Format("%d-%d-%d", date.year, date.month, date.day), "1970-1-2");
  CHECK(TEBOIDateFromDaysToDate(0, &date) < 0);
}

TEST("a date that does not exist is refused") {
  // 2100 is no leap year, because it divides by 100 but not by 400. 1999 is a real year, so its
  // refusal shows a lower limit and not a calendar error.
  for (const TEBODATE &date : {TEBODATE{2100, 2, 29, 0, 0, 0},
                               {2024, 4, 31, 0, 0, 0},
                               {2024, 13, 1, 0, 0, 0},
                               {1999, 1, 1, 0, 0, 0},
                               {2024, 1, 1, 24, 0, 0},
                               {2024, 1, 0, 0, 0, 0}}) {
    CHECK(TEBODateSet(&date) < 0);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
}

TEST("local time is that of the zone in force") {
  unsetenv("TZ");
  TEBODATE utc, fiji;
  Shell("ln -sf /usr/share/zoneinfo/UTC /etc/localtime");
  EQUAL(TEBODateGet(&utc), 0);
  // The link changes while the process runs, so the second reading is right only if the zone is
  // looked up anew.
  Shell("ln -sf /usr/share/zoneinfo/Pacific/Fiji /etc/localtime");
  EQUAL(TEBODateGet(&fiji), 0);
  // Compares minutes of the day, with the hour wrapped at midnight: 15:20 in UTC must be 3:20 in
  // Fiji, which is 200 on both sides.
  EQUAL((utc.hour + 12) % 24 * 60 + utc.minute, fiji.hour * 60 + fiji.minute);

  // Also in the lines of the system log.
  const Fd log(socket(AF_UNIX, SOCK_DGRAM, 0));
  const sockaddr_un daemon = {AF_UNIX, "/dev/log"};
  unlink(daemon.sun_path);
  EQUAL(bind(log.Get(), reinterpret_cast<const sockaddr *>(&daemon), sizeof daemon), 0);
  // A call that is bound to fail makes the library log a line. The first colon in it follows the
  // hour, so two characters before it the number begins, and atoi stops at the colon.
  const auto hour = [&log] {
    char line[1024] = {};
    EQUAL(TEBOZoneSet(nullptr), -1);
    CHECK(recv(log.Get(), line, sizeof line - 1, 0) > 0);
    return atoi(strchr(line, ':') - 2);  // "<11>Feb 29 12:30:15 "
  };
  const int before = hour();
  Shell("ln -sf /usr/share/zoneinfo/Etc/GMT-5 /etc/localtime");
  const int after = hour();
  // Etc/GMT-5 is five hours ahead of UTC and Fiji twelve, so the hour falls by 7: 20 becomes 13.
  // If a new hour began in between it is 14, and 14 + 6 gives 20 again.
  CHECK((after + 7) % 24 == before || (after + 6) % 24 == before);  // it may have struck
  setenv("TZ", "STD-2DST,0/0,J365/25", 1);                          // summer all year
  time_t standard;
  EQUAL(TEBORTCGet(&standard), 0);
  // The hardware clock's time is read as standard time, so it is 2 hours ahead although summer
  // time would make it 3. The 60 seconds absorb a clock that moves on between the calls: 7199
  // alone would divide to 1.
  EQUAL((standard - time(nullptr) + 60) / 3600, 2);
}

KERNEL_TEST("the clock is set from a local date") {
  StartBiosDevice();
  PutBiosAnswer(6, '\0');
  setenv("TZ", "Europe/Berlin", 1);
  const TEBODATE date = {2024, 2, 29, 12, 30, 15};
  EQUAL(TEBODateSet(&date), 0);
  // Berlin is one hour ahead in February. Seconds are left out because the clock runs on.
  EQUAL(Shell("date -u '+%F %H:%M'"), "2024-02-29 11:30\n");
  // The bytes are minute 30, hour 11 in UTC, weekday 4 (Thursday, from Sunday as 0), day 29, month
  // 1 counted from 0, and year 124 counted from 1900.
  EQUAL(Text("/tmp/bios/6.sent").substr(1), "\x1E\x0B\x04\x1D\x01\x7C");  // after the seconds, which may have gone on
  EQUAL(TEBORTCSet(1), 0);
  // One second after the start of 1970, a Thursday: second 1, weekday 4, day 1, month 0, year 70.
  // The length is given because the text holds zero bytes, which would otherwise end it.
  EQUAL(Text("/tmp/bios/6.sent"), std::string("\1\0\0\4\1\0\x46", 7));
  TEBODATE read;
  EQUAL(TEBODateGet(&read), 0);
  EQUAL(Format("%d %d", read.day, read.hour), "29 12");
  // Hours of the week are counted from Sunday in local time, so Thursday at 12 is 108.
  EQUAL(TEBOSchedGetNowIndex(), 4 * 24 + 12);
}

KERNEL_TEST("the machine switches itself on at the hour that was set, also in another zone and in summer") {
  StartBiosDevice();
  PutBiosAnswer(1, 0);
  PutBiosAnswer(6, std::array<char, 7>{});
  PutBiosAnswer(19, AUTO_POWERON_RECORD{});
  Put("/tmp/bios/218.result", "2");
  PutZones();
  Put("/sbin/initctl", "#!/bin/sh\n");
  Shell("cp /usr/share/zoneinfo/Europe/Berlin /etc/localtime");
  unsetenv("TZ");
  TEBODATE date = {2027, 1, 10, 12, 0, 0};
  EQUAL(TEBODateSet(&date), 0);
  CHECK(access("/tmp/bios/19.sent", F_OK) != 0);  // no schedule is stored: one that the BIOS has stays

  const SCHEDULE_ENTRY entry = {1, 127, 7, 0};
  EQUAL(TEBOAutoPowerConfSet(0, 1, &entry), 1);
  // The schedule reaches the BIOS in UTC, with its hour in byte 9.
  const auto hour = [] { return Text("/tmp/bios/19.sent")[9]; };
  setenv("TZ", "IST-5:30", 1);  // the caller's own zone doesn't matter
  EQUAL(TEBODateSet(&date), 0);
  // 7:00 in Berlin's winter is 6:00 in UTC. The caller's zone would have led to 1:30, and so to 1.
  EQUAL(hour(), 6);
  date.month = 7;
  EQUAL(TEBODateSet(&date), 0);
  // Setting a date in July sends the schedule again with the summer offset of two hours.
  EQUAL(hour(), 5);
  EQUAL(TEBOZoneSet("Fiji"), 1);
  // 7:00 in Fiji is 19:00 in UTC on the day before, so the hour has to wrap instead of going
  // negative.
  EQUAL(hour(), 19);
}

TEST("the zones offered to users are listed with their descriptions") {
  PutZones();
  int needed = 0;
  EQUAL(TEBOZoneEnum(nullptr, 0, &needed), 0);
  // The size is in bytes and covers the pointers and the texts behind them. An area of pointers
  // keeps the front aligned, and the extra element makes up for the rounding down.
  std::vector<char *> zones(static_cast<size_t>(needed) / sizeof(char *) + 1);
  EQUAL(TEBOZoneEnum(zones.data(), needed - 1, &needed), -1);
  // Each line of the table counts, even Link and ../Berlin: listing does not check whether a zone
  // can be installed. A null pointer follows the four names.
  EQUAL(TEBOZoneEnum(zones.data(), needed, &needed), 4);
  EQUAL(zones[0], "Fiji");
  EQUAL(zones[1], "Berlin");
  EQUAL(zones[4], nullptr);
  char text[32];
  int length;
  EQUAL(TEBOZoneDesc("Fiji", nullptr, 0, &length), 0);
  EQUAL(length, 16);
  // The length leaves out the final zero, so a buffer of exactly 16 bytes is one too small and is
  // refused rather than filled with a cut text.
  EQUAL(TEBOZoneDesc("Fiji", text, length, &length), -1);
  EQUAL(TEBOZoneDesc("Fiji", text, sizeof text, &length), 1);
  EQUAL(text, "(GMT+12:00) Fiji");
}

KERNEL_TEST("a zone is installed by its name alone") {
  PutZones();
  const std::string shadow = Text("/etc/shadow");
  // /etc/localtime starts as a link. Installing has to replace the link itself, since writing
  // through it would overwrite the system's UTC zone, which is compared below.
  Shell("ln -sf /usr/share/zoneinfo/UTC /etc/localtime");
  const std::string utc = Text("/usr/share/zoneinfo/UTC");
  // Link lies in the right folder but leads out of it, and tztable lies there without being a
  // zone, so neither a clean name nor an existing file is enough.
  for (const char *zone : {"Link", "../Europe/Berlin", "Nowhere", "", "/etc/passwd", "tztable"})
    CHECK(TEBOZoneSet(zone) < 0);
  EQUAL(Text("/etc/localtime"), utc);
  EQUAL(TEBOZoneSet("Berlin"), 1);
  CHECK(Text("/etc/localtime") == Text("/usr/share/zoneinfo/Europe/Berlin"));
  CHECK(Text("/usr/share/zoneinfo/UTC") == utc);
  EQUAL(Shell("stat -c %a /etc/localtime"), "644\n");  // every program reads it
  EQUAL(Text("/etc/TZ"), "CET-1CEST\n");
  // 7 is no possible answer, so a 0 or 1 afterwards was written by the call.
  int hasSummerTime = 7;
  EQUAL(TEBOZoneIsDayLightSaving(&hasSummerTime), 0);
  EQUAL(hasSummerTime, 1);
  Shell("cp /usr/share/zoneinfo/Etc/GMT-5 /usr/share/zoneinfo/Timezone/Plain");  // nobody describes it
  // Passes on nothing but the reload of the logger; any other request fails.
  Put("/sbin/initctl", "#!/bin/sh\n[ \"$*\" = 'reload syslog-ng' ] && syslog-ng-ctl reload\n");
  Shell("cp platform/etc/syslog-ng.conf /etc/syslog-ng/syslog-ng.conf && syslog-ng");
  static constexpr char kLog[] = "/var/log/tebolog/tebosys.log";
  const auto log = [] {  // the last entry's time
    // The file is missing before the first entry, and Shell fails the case when its command does,
    // hence the fallback to a command that succeeds.
    const std::string old = Shell(Format("cat %s 2> /dev/null || :", kLog));
    EQUAL(TEBOSyslogSend(1, 1, "hello"), 0);
    for (Deadline end(60); Shell(Format("cat %s 2> /dev/null || :", kLog)) == old;) CHECK(end.Sleep());
    return Shell(Format("tail -n1 %s | cut -f2 | tr -d '\\n'", kLog));
  };
  // An entry made under the old zone shows that the logger is running before the change, so the
  // later one tells whether it took up the new zone.
  log();
  setenv("TZ", "Europe/Berlin", 1);  // the caller's own zone doesn't matter
  EQUAL(TEBOZoneSet("Plain"), 1);
  unsetenv("TZ");
  EQUAL(TEBOZoneIsDayLightSaving(&hasSummerTime), 0);
  EQUAL(hasSummerTime, 0);
  struct timezone kernel;
  // Asks the kernel directly, because the C library's gettimeofday need not pass on the kernel's
  // zone. The field counts minutes to the west, so five hours ahead is -300.
  EQUAL(syscall(SYS_gettimeofday, nullptr, &kernel), 0);
  EQUAL(kernel.tz_minuteswest, -5 * 60);
  const std::string before = TEBOLogConvertTime1(time(nullptr));
  const std::string written = log();
  // The entry must lie between two readings of the clock. They are compared as texts, which relies
  // on a format that runs from the largest unit to the smallest.
  CHECK(before <= written && written <= TEBOLogConvertTime1(time(nullptr)));
  // There is no zone file of this name among those put here; the name is accepted and stored as
  // Fiji.
  EQUAL(TEBOZoneSet("Kwajalein"), 1);
  char zone[16];
  int length;
  EQUAL(TEBOZoneGet(zone, sizeof zone, &length), 0);
  EQUAL(zone, "Fiji");
  CHECK(Text("/etc/sysconfig/clock").starts_with("ZONE=Timezone/Fiji\nUTC="));
  CHECK(Text("/etc/shadow") == shadow);
}

TEST("the clock's description tells of daylight saving") {
  int flag = 7;
  EQUAL(TEBOZoneIsDayLightSaving(&flag), -1);
  Put("/etc/sysconfig/clock", "ZONE=Timezone/Berlin\nUTC=True\nARC=false\n");
  EQUAL(TEBOZoneIsDayLightSaving(&flag), 0);
  EQUAL(flag, 1);
  // Without a ZONE line the description still gets an answer, and the 0 replaces the 1 from
  // before.
  Put("/etc/sysconfig/clock", "UTC=false\n");
  EQUAL(TEBOZoneIsDayLightSaving(&flag), 0);
  EQUAL(flag, 0);
}

TEST("a time server is a host name or an address and nothing else") {
  TEBONTP ntp = {1, "", "", "", 0};
  // The text goes into a line of ntp.conf: a blank or a line break would add words or a whole
  // directive to it, and a leading dash could pass for an option.
  for (const char *server : {"", "a b", "x\nrestrict default", "-c", "a;b", "\"x\""}) {
    CopyText(ntp.server, sizeof ntp.server, server);
    CHECK(TEBONtpSetConfig(&ntp) < 0);
  }
  memset(ntp.server, 'x', sizeof ntp.server);  // no end: the next field would follow
  CHECK(TEBONtpSetConfig(&ntp) < 0 && TEBONtpSet(&ntp) < 0);
  for (const char *server : {"time.example.org", "10.0.0.1", "fe80::1", "pool.ntp.org"}) {
    CopyText(ntp.server, sizeof ntp.server, server);
    for (const int isServer : {0, 1}) {
      ntp.serverEnabled = isServer;
      EQUAL(TEBONtpSetConfig(&ntp), 0);
      // The server flag changes nothing but which of the two restriction files is included.
      CHECK(Text("/etc/ntp.conf")
                .starts_with(Format("server %s minpoll 6 maxpoll 10 iburst prefer\n"
                                    "includefile /usr/share/ntp/ntp-restrict-server%s.conf\n",
                                    server, isServer ? "on" : "off")));
    }
  }
  Put("/usr/share/ntp/pool.ntp.org.conf", "pool 0.pool.ntp.org\n");  // some systems know more of a public service
  // The record still holds pool.ntp.org, the last name of the loop. A file named after the server
  // replaces the server line.
  EQUAL(TEBONtpSetConfig(&ntp), 0);
  CHECK(Text("/etc/ntp.conf").starts_with("includefile /usr/share/ntp/pool.ntp.org.conf\n"));
}

KERNEL_TEST("ntpd takes the configuration and answers") {
  for (const char *file : {"ntp-restrict-serveron.conf", "ntp-restrict-serveroff.conf"})
    Put(Format("/usr/share/ntp/%s", file), "restrict default nomodify\nrestrict 127.0.0.1\nrestrict ::1\n");
  Put("/usr/share/ntp/ntp-common.conf", "driftfile /tmp/drift\n");
  Put("/etc/ntp.conf.user", "");
  EQUAL(TEBONtpSetConfig(nullptr), 0);
  // The library runs ntpq by this full path, wherever the system keeps it.
  Shell("[ -e /usr/sbin/ntpq ] || ln -s \"$(command -v ntpq)\" /usr/sbin/ntpq");
  TEBONTPDSTATUS status = {};
  CHECK(TEBONtpdStatusGet(&status) < 0);  // nobody there
  // The daemon's output goes to a file, as Shell collects what its command prints and could wait
  // for a daemon that holds its output open.
  Shell("setsid ntpd -n -c /etc/ntp.conf > /tmp/ntpd.log 2>&1 & sleep 2");
  int answer = -1;
  for (int i = 0; i < 30 && answer < 0; i++, sleep(1)) answer = TEBONtpdStatusGet(&status);
  if (answer < 0) puts(Text("/tmp/ntpd.log").c_str());
  EQUAL(answer, 0);
  // Either state of synchronisation will do, since no time server need be within reach; only an
  // error fails.
  CHECK(TEBOIsNtpdStatusSync(status.leap) >= 0);
}

TEST("the time services are started and stopped as wanted") {
  PutTimeServices();
  TEBONTP ntp = {1, "", "time.example.org", "", 0}, read;
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(TEBONtpGet(&read), 1);
  EQUAL(read.clientEnabled, 1);
  EQUAL(read.serverEnabled, 0);
  EQUAL(read.server, "time.example.org");
  ntp.clientEnabled = 0;
  EQUAL(TEBONtpSet(&ntp), 1);
  // The first call starts the client, the second restarts it, which gives the next two entries,
  // and the last one stops it. The server was never wanted and is not touched.
  EQUAL(Done(), "+ntpd-client -ntpd-client +ntpd-client -ntpd-client ");
}

TEST("a time service that does not start and a setting that can't be stored are failures") {
  PutTimeServices();
  const TEBONTP ntp = {1, "", "time.example.org", "", 0};
  Put("/sbin/initctl", "#!/bin/sh\nexit 1\n");
  EQUAL(TEBONtpSet(&ntp), -1);
  // A folder in the file's place makes storing fail even for root, whom permissions would not
  // stop.
  Shell("rm /etc/teboinfo.conf && mkdir /etc/teboinfo.conf");
  EQUAL(TEBONtpSetConfig(&ntp), -1);
}

TEST("the clock's synchronisation is waited for") {
  PutTimeServices();
  unlink("/usr/sbin/ntpq");
  Put("/usr/sbin/ntpq", "#!/bin/sh\necho \"associd=0 status=$(cat /tmp/status) leap_none,\"\n");
  Put("/tmp/status", "c016");        // not synchronised
  EQUAL(TEBONtpdTriggerSync(5), 0);  // no client, nothing to wait for
  const TEBONTP ntp = {1, "", "time.example.org", "", 0};
  EQUAL(TEBONtpSet(&ntp), 1);
  EQUAL(TEBONtpdTriggerSync(0), 0);
  // 0 only triggers, a positive number is a limit in seconds after which 1 tells that time ran
  // out, and a negative one waits without a limit.
  EQUAL(TEBONtpdTriggerSync(1), 1);
  Put("/usr/sbin/ntpq", "#!/bin/sh\nsleep 1\necho \"associd=0 status=$(cat /tmp/status) leap_none,\"\n");
  const Deadline end(10);
  EQUAL(TEBONtpdTriggerSync(2), 1);  // the time counts, not how often it has asked
  CHECK(!end.IsOver());
  // The status changes in the background after half a second, and the redirection lets Shell
  // return at once, so the change falls into the unlimited wait below.
  Shell("(sleep 0.5; echo 0615 > /tmp/status) > /dev/null 2>&1 &");
  EQUAL(TEBONtpdTriggerSync(-1), 0);
  // A name too long for the record stays whole, and is not handed out cut.
  const std::string name = std::string(60, 'x') + ".example.org", setting = "ntpdate_server=\"" + name + "\"\n";
  Put("/etc/teboinfo.conf", setting);
  EQUAL(TEBONtpdTriggerSync(-1), 0);
  CHECK(Text("/etc/teboinfo.conf").starts_with(setting));
  CHECK(Text("/etc/ntp.conf").starts_with("server " + name + ' '));
  TEBONTP read;
  EQUAL(TEBONtpGet(&read), -1);
  TEBONTPDSTATUS status;
  EQUAL(TEBONtpdStatusGet(&status), 0);
  // The status word 0615 is hexadecimal: its top two bits are the leap indicator 0, the next six
  // the source 6, then four bits each for count 1 and code 5. In c016 the leap bits are 3, which
  // means not synchronised.
  EQUAL(Format("%d %d %d %d", status.leap, status.source, status.count, status.code), "0 6 1 5");
  Put("/usr/sbin/ntpq", "#!/bin/sh\necho timed out\necho a b=1\n");
  // An answer without a status ends even the unlimited wait with an error.
  EQUAL(TEBONtpdTriggerSync(-1), -1);
  EQUAL(TLIBCErrGet(), kErrCommand);
}

TEST("one line of ntp.conf is added, replaced and removed") {
  // All three lines contain the key, but none has it as its whole first word, so they must survive
  // each change.
  const std::string others = "# server\nincludefile /usr/share/ntp/ntp-restrict-serveron.conf\nserver6 x\n";
  Put("/etc/ntp.conf", others);
  EQUAL(TEBOUpdateNTPConf("server", "server one"), 0);
  EQUAL(Text("/etc/ntp.conf"), others + "server one\n");
  EQUAL(TEBOUpdateNTPConf("server", "server two"), 0);
  EQUAL(Text("/etc/ntp.conf"), others + "server two\n");
  CHECK(TEBOUpdateNTPConf("server", "a\nb") < 0);
  CHECK(TEBOUpdateNTPConf("", nullptr) < 0);
  Put("/etc/ntp.conf", others + "server two\nserver three\n");
  EQUAL(TEBOUpdateNTPConf("server", "server one"), 0);
  // With two matching lines the first is replaced and the second stays, whereas a null text
  // removes both.
  EQUAL(Text("/etc/ntp.conf"), others + "server one\nserver three\n");
  EQUAL(TEBOUpdateNTPConf("server", nullptr), 0);
  EQUAL(Text("/etc/ntp.conf"), others);
}

TEST("the port of the time service is described once") {
  constexpr char kFile[] = "/usr/tebo/etc/services.d/tebo_ntp.sc";
  EQUAL(TEBONTPConfCreate(), 0);
  char value[32];
  EQUAL(TLIBCFileGetSectionValue(kFile, "ntp", "dst.ports", value, sizeof value), 0);
  EQUAL(value, "123/udp");
  EQUAL(TLIBCFileGetSectionValue(kFile, "ntp", "desc_key", value, sizeof value), 0);
  EQUAL(value, "time:ntp_service");
  // A file that exists is left alone, even one without the port.
  Put(kFile, "[ntp]\n");
  EQUAL(TEBONTPConfCreate(), 0);
  EQUAL(Text(kFile), "[ntp]\n");
}

TEST("who asks for synchronisation takes back nothing that others have just set") {
  PutTimeServices();
  const TEBONTP ntp = {1, "", "old.example.org", "", 0};
  EQUAL(TEBONtpSet(&ntp), 1);
  // Holding the lock keeps the child from going on until both settings have changed. If it had
  // kept what it read earlier, it would start the client again or write back the old server.
  EQUAL(TLIBCFileLock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5), 0);
  const pid_t other = fork();
  // _exit keeps the child from running the rest of the case and its parent's exit handlers.
  if (other == 0) _exit(TEBONtpdTriggerSync(0) != 0);
  sleep(1);  // it waits for the lock
  EQUAL(TLIBServiceStop("ntpd-client", 0), 0);
  EQUAL(TLIBCFileSetKeyValue("/etc/teboinfo.conf", "ntpdate_server", "new.example.org", nullptr), 1);
  TLIBCFileUnlock(LOCK_TEBOINFO);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  EQUAL(TLIBServiceIsEnabled("ntpd-client"), 0);
  TEBONTP read;
  EQUAL(TEBONtpGet(&read), 1);
  EQUAL(read.server, "new.example.org");
}
