/*
 * Sends events through the library to a real syslog-ng and reads them back as entries, and tests
 * the pieces alone: the wire format, the event texts, the acting user and the parsing of log
 * files. Tests with a daemon call StartDaemon first and then poll with Entries, because an entry
 * reaches its file some time after the send has returned. Where the daemon has to be missing,
 * stopped or gone, the tests use bare sockets instead.
 */
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <tebosdk/log.h>

#include "tests/caller.h"
#include "tests/test.h"

namespace {

constexpr char kEvents[] = "/usr/tebo/tebosdk/texts/enu/events";

// The appliance's log daemon, and some events.
void StartDaemon() {
  Put(kEvents,
      "[11000000]\n\t11000001=Info\n\t11000002=Warning\n\t11000003=Error\n"
      "[12600000]\n\t12600001=Copied \"@1\" to [@2], @3 @4\n");
  // Passes "reload syslog-ng" on to the running daemon and fails for other arguments.
  Put("/sbin/initctl", "#!/bin/sh\n[ \"$*\" = 'reload syslog-ng' ] && syslog-ng-ctl reload\n");
  Shell("cp platform/etc/syslog-ng.conf /etc/syslog-ng/syslog-ng.conf && syslog-ng");
}

// The entries of a class's log without their times. Waits until the daemon has written as many as are expected.
std::string Entries(int logClass, int expected) {
  // Waits up to 500 times 10 ms, about 5 seconds, then returns what is there, so the caller's
  // comparison shows what is missing.
  for (int i = 0; i < 500; i++) {
    // TEBOLogGet1 appends to a file that exists, so each round needs a new one.
    unlink("/tmp/log");
    EQUAL(TEBOLogGet1(logClass, "/tmp/log"), 0);
    const std::string log = Text("/tmp/log");
    if (std::count(log.begin(), log.end(), '\n') >= expected) break;
    usleep(10000);
  }
  return Shell("cut -f1,2,4- /tmp/log");
}

}  // namespace

TEST("an event reaches its class's log in either wire form") {
  CallAsItself();
  StartDaemon();
  for (const char *form : {"bsd", "ietf"}) {
    Put("/etc/tebosyslog/client.conf", Format("server_format=%s\n", form));
    const std::string before = TEBOLogConvertTime1(time(nullptr));
    // The empty second text becomes a space in "[ ]", while the null fourth one leaves "@4"
    // standing.
    EQUAL(TEBOLogSet1(6, 2, 0x12600001, "a \\ ü", "", "b", nullptr), 0);
    EQUAL(Entries(6, 1), "2\tWarning\tTEBOLOG\tSYSTEM\tCopied \"a \\ ü\" to [ ], b @4\n");
    const std::string written = Shell("cut -f3 /tmp/log | tr -d '\\n'");
    // The times run from the year down to the second at a fixed width, so they can be compared as
    // text.
    CHECK(before <= written && written <= TEBOLogConvertTime1(time(nullptr)));
    TEBOLogClean(6);
  }
}

TEST("each class has a log of its own") {
  CallAsItself();
  StartDaemon();
  const int classes[] = {1, 3, 5, 6, 7, 10, 11, 12};
  // All classes are sent before the first is read, so an entry in a wrong log would show up there.
  for (int logClass : classes) EQUAL(TEBOSyslogSend(logClass, 3, Format("class %d", logClass).c_str()), 0);
  for (int logClass : classes) EQUAL(Entries(logClass, 1), Format("3\tError\tTEBOLOG\tSYSTEM\tclass %d\n", logClass));
}

TEST("a line feed in an event or a login name forges no entry") {
  StartDaemon();
  // "<11>" is how a syslog message begins, so after a line feed the rest could pass for a message
  // of its own.
  setenv("USERNAME", "eve\n<11>2024-01-01T00:00:00 System admin", 1);
  for (const char *form : {"bsd", "ietf"}) {
    Put("/etc/tebosyslog/client.conf", Format("server_format=%s\n", form));
    // Line feeds and the tab become spaces. The two empty texts become a space each, which with
    // the spaces of the event's text makes the four after the comma.
    EQUAL(TEBOLogSet1(1, 1, 0x12600001, "x\n<11>2024-01-01T00:00:00 System admin:\tforged", "y", "", ""), 0);
    EQUAL(TEBOSyslogSend(1, 1, "the next one"), 0);
  }
  const std::string user = "1\tInfo\tTEBOLOG\teve <11>2024-01-01T00:00:00 System admin\t";
  const std::string entries =
      user + "Copied \"x <11>2024-01-01T00:00:00 System admin: forged\" to [y],    \n" + user + "the next one\n";
  EQUAL(Entries(1, 4), entries + entries);
}

TEST("an event that is too long for a message is cut between characters") {
  StartDaemon();
  // A "€" has three bytes. Starting with zero, one or two other bytes moves the limit to each
  // place within a character.
  std::string text;
  while (text.size() < 2000) text += "€";
  for (const char *form : {"bsd", "ietf"}) {
    Put("/etc/tebosyslog/client.conf", Format("server_format=%s\n", form));
    for (const char *start : {"", "1", "12"}) {
      EQUAL(TEBOSyslogSend(1, 1, (start + text).c_str()), 0);
      const std::string entry = Entries(1, 1);
      // More than 950 bytes must be left of the 1024 of a message, so the cut may not come much
      // too early.
      CHECK(entry.size() > 950 && entry.ends_with("€\n"));
      TEBOLogClean(1);
    }
  }
}

TEST("a cleaned log begins anew, the others stay") {
  CallAsItself();
  StartDaemon();
  Put("/var/log/tebolog/tebosys.log.0", "info\t2024/01/01 00:00:00\tann:\tlong ago\n");
  Put("/var/log/tebolog/tebosys.log.1.gz", "");
  EQUAL(TEBOSyslogSend(1, 1, "old"), 0);
  EQUAL(TEBOSyslogSend(3, 1, "other"), 0);
  // The rotated copy comes before the current log.
  EQUAL(Entries(1, 2), "1\tInfo\tTEBOLOG\tann\tlong ago\n1\tInfo\tTEBOLOG\tSYSTEM\told\n");
  TEBOLogClean(1);
  EQUAL(Entries(1, 0), "");
  EQUAL(access("/var/log/tebolog/tebosys.log.1.gz", F_OK), -1);
  EQUAL(Entries(3, 1), "1\tInfo\tTEBOLOG\tSYSTEM\tother\n");
  // If the daemon went on writing to the old file after the cleaning, this entry would not appear.
  EQUAL(TEBOSyslogSend(1, 1, "new"), 0);
  EQUAL(Entries(1, 1), "1\tInfo\tTEBOLOG\tSYSTEM\tnew\n");
}

TEST("the events of a mesh extender carry its serial number") {
  CallAsItself();
  StartDaemon();
  Put("/usr/tebo/etc/mesh/mesh_mode.conf", "role=re\n");
  EQUAL(TEBOSyslogSend(12, 1, "joined"), -1);  // it can't be read
  // Files can't be made in the real /proc/sys/kernel, so a tmpfs covers it.
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_serial", "1234ABC\n");
  // A blank custom serial number counts as none, and the other one is used; once it is set, it
  // wins.
  Put("/proc/sys/kernel/tebo_custom_serial", "\n");
  EQUAL(TEBOSyslogSend(12, 1, "joined"), 0);
  Put("/proc/sys/kernel/tebo_custom_serial", "CUSTOM\n");
  EQUAL(TEBOSyslogSend(12, 1, "left"), 0);
  EQUAL(Entries(12, 2),
        "1\tInfo\tTEBOLOG\t1234ABC,SYSTEM\tjoined\n"
        "1\tInfo\tTEBOLOG\tCUSTOM,SYSTEM\tleft\n");
}

TEST("without the log daemon an event fails and the caller lives on") {
  // Writing to a socket whose other end is closed raises SIGPIPE unless the writer prevents it.
  // The handler turns the signal into a failed test.
  signal(SIGPIPE, [](int) { TestFailed(__FILE__, __LINE__, "SIGPIPE, which kills other programs"); });
  EQUAL(TEBOSyslogSend(1, 1, "lost"), -1);
  int ends[2];
  CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
  close(ends[1]);  // as a daemon does that ends between the connection and the message
  const SYSLOG_MSG message = {1, 1, 6, "2024-01-01T00:00:00", "box", "System", "lost", nullptr};
  EQUAL(TEBOSyslogSocketWrite(ends[0], &message), -1);
}

TEST("a log daemon that is stopped holds nobody up for long") {
  const struct {
    const char *path;
    int type;
  } ways[] = {{"/var/run/syslog", SOCK_STREAM}, {"/dev/log", SOCK_DGRAM}};  // events; the library's own lines
  // The sockets are bound but nobody accepts or reads, as with a stopped daemon. They stay open to
  // the end of the test, or the sends would fail at once.
  for (const auto &way : ways) {
    const int daemon = socket(AF_UNIX, way.type, 0);
    sockaddr_un address = {AF_UNIX, ""};
    CopyText(address.sun_path, sizeof address.sun_path, way.path);
    unlink(way.path);
    EQUAL(bind(daemon, reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    if (way.type == SOCK_STREAM) EQUAL(listen(daemon, 1), 0);
  }
  // The first sends may succeed while the connection queue has room, but the fifth must fail at
  // the latest.
  int sent = 0;
  while (TEBOSyslogSend(1, 1, "lost") == 0) CHECK(++sent < 5);
  int ends[2];
  CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
  const SYSLOG_MSG message = {1, 1, 6, "2024-01-01T00:00:00", "box", "System", "lost", nullptr};
  // Nobody reads the other end, so its buffer fills up and a write must then give up.
  for (sent = 0; TEBOSyslogSocketWrite(ends[0], &message) == 0;) CHECK(++sent < 10000);
  signal(SIGALRM, [](int) {});  // nor one whose timer interrupts all that waits
  // A signal comes every 20 ms. A wait that started anew after each one would not reach its end.
  const itimerval often = {{0, 20'000}, {0, 20'000}};
  setitimer(ITIMER_REAL, &often, nullptr);
  // The queue of /dev/log takes about this many messages. Ten more make sure that it is full. Both
  // calls get a null argument and return -1, together -2.
  const int queue = std::stoi(Text("/proc/sys/net/unix/max_dgram_qlen"));
  for (int i = 0; i < queue + 10; i++) EQUAL(TEBOLogFilePathGet(1, nullptr, 0) + TEBOSyslogSend(1, 1, nullptr), -2);
}

TEST("a message is one block of 1024 bytes") {
  // The number in front is 8 plus the level: 8 + 6 gives <14>, 8 + 3 gives <11> and 8 - 1 gives
  // <7>. The first form leaves out the host and the data, the second writes "-" for data that is
  // null.
  const struct {
    SYSLOG_MSG message;
    // The literals are split before "ann" because its "a" would be read as another digit of \xBF.
    const char *text;
  } cases[] = {
      {{1, 1, 6, "2024-01-01T00:00:00", "box", "System", "ann:\thi", "[data]"},
       "<14>2024-01-01T00:00:00 System ann:\thi"},
      {{2, 1, 3, "2024-01-01T00:00:00", "box", "Backup", "ann:\thi", "[data]"},
       "<11>1 2024-01-01T00:00:00 box Backup - - [data] \xEF\xBB\xBF"
       "ann:\thi"},
      {{2, 1, -1, "2024-01-01T00:00:00", "box", "Backup", "ann:\thi", nullptr},
       "<7>1 2024-01-01T00:00:00 box Backup - - - \xEF\xBB\xBF"
       "ann:\thi"},
  };
  int ends[2];
  CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
  for (const auto &each : cases) {
    EQUAL(TEBOSyslogSocketWrite(ends[0], &each.message), 0);
    // Larger than a block, so that a longer message would be noticed.
    char block[2048];
    EQUAL(read(ends[1], block, sizeof block), 1024);
    EQUAL(block, each.text);
    CHECK(std::all_of(block + strlen(block), block + 1024, [](char c) { return c == '\0'; }));
  }
}

TEST("an event's text takes the caller's texts") {
  Put(kEvents, "[12600000]\n\t12600001=@1, @1 and @2; @3@4 @5 @\n[12700000]\n\t12700001=other\n");
  // A text that is put in is not searched again: "@2" stays "@2". An empty or null text leaves its
  // mark standing here, unlike the space that TEBOLogSet1 writes for an empty one.
  const struct {
    const char *texts[4], *expected;
  } cases[] = {
      {{"a", "b", "c", "d"}, "a, a and b; cd @5 @"},
      {{"@2", "@1", "", nullptr}, "@2, @2 and @1; @3@4 @5 @"},
      {{"a name much longer than the text", " ", "", ""},
       "a name much longer than the text, a name much longer than the text and  ; @3@4 @5 @"},
  };
  for (const auto &each : cases) {
    const auto &texts = each.texts;
    const Heap<char> text(TEBOLogConvertEventKey(0x12600001, "enu", texts[0], texts[1], texts[2], texts[3]));
    EQUAL(text.get(), each.expected);
  }
  Put("/usr/tebo/tebosdk/texts/ger/events", "[12600000]\n\t12600001=deutsch\n");
  const Heap<char> german(TEBOLogConvertEventKey(0x12600001, "ger", "", "", "", ""));
  EQUAL(german.get(), "deutsch");
  // The first is asked for twice, since a repeated failure must still be one; the last has no
  // section either.
  for (unsigned int missing : {0x12600002U, 0x12600002U, 0x12800001U})
    EQUAL(TEBOLogSet1(1, 1, missing, "", "", "", ""), -1);
}

TEST("the acting user is the login's, else the process's") {
  CallAsItself();
  unsetenv("USERNAME");
  EQUAL(TEBOLogObtainUser(), "SYSTEM");
  setenv("USERNAME", "ann", 1);
  EQUAL(TEBOLogObtainUser(), "ann");
  // An empty name counts as none, so the name of the effective user is taken.
  setenv("USERNAME", "", 1);
  CHECK(seteuid(1) == 0);
  EQUAL(TEBOLogObtainUser(), "daemon");
  // User 1 may not become 54321, so the way leads over root. No account has that number, which
  // gives an empty name.
  CHECK(seteuid(0) == 0 && seteuid(54321) == 0);
  EQUAL(TEBOLogObtainUser(), "");
  CHECK(seteuid(0) == 0);  // the sanitizers' last look needs it
}

TEST("a log is read from the rotated copy on, without broken lines") {
  CallAsItself();
  // The copy ends in the middle of a line, which must be dropped and not joined to the current
  // log. There, the line without a level and the one without a text are dropped too, while an
  // empty user is kept.
  Put("/var/log/tebolog/tebosys.log.0", "err\t2024/01/01 00:00:00\tann:\tfirst\twith a tab\ninfo\t2024/01/01 00:0");
  Put("/var/log/tebolog/tebosys.log",
      "\n\twithout\tlevel:\tx\nwarning\t2024/01/01 00:00:01\t:\tsecond\ninfo\t2024/01/01 00:00:02\tann:\n");
  Put("/tmp/all", "begun\n");
  EQUAL(TEBOLogGet1(1, "/tmp/all"), 0);
  EQUAL(Text("/tmp/all"),
        "begun\n3\tUnknown\t2024/01/01 00:00:00\tTEBOLOG\tann\tfirst\twith a tab\n"
        "2\tUnknown\t2024/01/01 00:00:01\tTEBOLOG\t\tsecond\n");
  EQUAL(TEBOLogGet1(5, "/tmp/empty"), 0);
  EQUAL(Text("/tmp/empty"), "");
  // Class 4 has no log, unlike class 5, whose log is merely empty.
  EQUAL(TEBOLogGet1(4, "/tmp/none"), -1);
  EQUAL(TEBOLogGet1(1, "/dev/full"), -1);
  Shell("cd /var/log/tebolog && rm tebosys.log.0 && mkdir tebosys.log.0");
  EQUAL(TEBOLogGet1(1, "/tmp/all"), -1);  // half a log is none
}

TEST("a level's name is cut to its buffer") {
  Put(kEvents, "[11000000]\n\t11000000=Other\n\t11000001=Informational\n");
  // Cut to 11 characters, so the buffer has 12 with the end. Level 7 has no name and takes that of
  // 11000000; level 2 finds none because this file leaves it out.
  EQUAL(TEBOLogConvertType(1, "enu"), "Information");
  EQUAL(TEBOLogConvertType(7, "enu"), "Other");
  EQUAL(TEBOLogConvertType(2, "enu"), "Unknown");
}
