/*
 * Checks how schedules are written to /etc/crontab, found there again and removed, while lines of
 * others stay as they are. A test builds a TEBOSCHEDULE with Job, passes it to the setters and
 * compares the whole file, so that a stray change to another line shows too. Commands serve as
 * keys: a whole command is preferred to a part of one, and blanks and percent signs are brought to
 * one form before they are compared. The last test lets a real cron daemon read what was written.
 */
#include <tebosdk/schedule.h>

#include "tests/test.h"

#include <sys/wait.h>

namespace {

// Both traps for a search for "job 1" are here: a comment that contains it and a command, "job 10
// -x", that begins with it.
constexpr char kOthers[] = "SHELL=/bin/sh\n# run job 1 by hand\n5 5 * * * root job 10 -x\n";

// days is a set of bits with Sunday as bit 0, so 127 is each day. runsADay stays 0 here, as it is
// worked out when a line is read.
TEBOSCHEDULE Job(int days, int start, int step, int end, int minute, const char *command) {
  TEBOSCHEDULE job = {days, start, step, end, minute, 0, {}};
  CopyText(job.command, sizeof job.command, command);
  return job;
}

}  // namespace

TEST("a schedule becomes a line of the crontab and comes back") {
  // 0x2A has bits 1, 3 and 5 set, hence the days 1,3,5. From 0 to 22 in steps of 2 makes 12 runs a
  // day. In the last case start and end are the same hour, so the step of 3 is left out of the
  // line and one run remains.
  const struct {
    TEBOSCHEDULE job;
    const char *line;
    int runs;
  } cases[] = {{Job(0x2A, 2, 0, 2, 30, "job 1"), "30\t2\t*\t*\t1,3,5\troot\tjob 1\n", 1},
               {Job(127, 0, 2, 22, 0, "job 1"), "0\t0-22/2\t*\t*\t*\troot\tjob 1\n", 12},
               {Job(1, 4, 3, 4, 59, "job 1"), "59\t4\t*\t*\t0\troot\tjob 1\n", 1}};
  for (const auto &each : cases) {
    Put("/etc/crontab", kOthers);
    EQUAL(TEBOScheduleSet(&each.job, 0), 0);
    EQUAL(Text("/etc/crontab"), kOthers + std::string(each.line));
    TEBOSCHEDULE read;
    EQUAL(TEBOScheduleGet("job 1", &read), 1);
    EQUAL(read.days, each.job.days);
    EQUAL(read.minute, each.job.minute);
    EQUAL(read.startHour, each.job.startHour);
    EQUAL(read.runsADay, each.runs);
    EQUAL(read.command, "job 1");
  }
}

TEST("a job's line is replaced and removed, others stay") {
  Put("/etc/crontab", kOthers);
  const TEBOSCHEDULE first = Job(127, 1, 0, 1, 0, "job 1"), second = Job(127, 2, 0, 2, 0, "job 1");
  EQUAL(TEBOScheduleSetNoHup(&first, 1), 0);
  EQUAL(TEBOScheduleSetNoHup(&first, 1), 0);  // appended twice
  Shell("chmod 666 /etc/crontab");            // the daemon would pass over it
  // A second argument of 0 replaces: both copies of "job 1" give way to one line. With 1, as
  // above, the line is appended whatever is there.
  EQUAL(TEBOScheduleSetNoHup(&second, 0), 0);
  EQUAL(Text("/etc/crontab"), kOthers + std::string("0\t2\t*\t*\t*\troot\tjob 1\n"));
  EQUAL(Shell("stat -c %a /etc/crontab"), "644\n");
  EQUAL(TEBOScheduleRemove("job 1"), 0);
  EQUAL(Text("/etc/crontab"), kOthers);
  // Removing what is already gone counts as success.
  EQUAL(TEBOScheduleRemoveNoHup("job 1"), 0);
  TEBOSCHEDULE read;
  // A result of 0 means that no line has the command; a line that is found but can't be expressed
  // as a schedule gives a negative one.
  EQUAL(TEBOScheduleGet("job 1", &read), 0);
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);
}

TEST("a command is not taken for a longer one that begins with it") {
  const TEBOSCHEDULE backup = Job(127, 1, 0, 1, 0, "backup"), task = Job(127, 2, 0, 2, 0, "backup --task 2");
  const std::string backupLine = "0\t1\t*\t*\t*\troot\tbackup\n", taskLine = "0\t2\t*\t*\t*\troot\tbackup --task 2\n";
  Put("/etc/crontab", kOthers);
  EQUAL(TEBOScheduleSet(&task, 0), 0);
  EQUAL(TEBOScheduleSet(&backup, 0), 0);
  EQUAL(TEBOScheduleSet(&backup, 0), 0);
  // Setting "backup" left the longer command alone, and setting it again replaced its own line
  // instead of adding another.
  EQUAL(Text("/etc/crontab"), kOthers + taskLine + backupLine);
  TEBOSCHEDULE read;
  EQUAL(TEBOScheduleGet("backup", &read), 1);
  EQUAL(read.startHour, 1);
  EQUAL(TEBOScheduleRemove("backup"), 0);
  EQUAL(Text("/etc/crontab"), kOthers + taskLine);
  // The two differ in the blanks within the quotes, which the shell would keep, so they are
  // different commands.
  const TEBOSCHEDULE one = Job(127, 3, 0, 3, 0, "log 'a b'  x"), two = Job(127, 3, 0, 3, 0, "log 'a  b' x");
  // The second time, one replaces its line in place; if it were removed and appended, it would
  // stand after two.
  for (const TEBOSCHEDULE &each : {one, two, one}) EQUAL(TEBOScheduleSet(&each, 0), 0);
  const std::string start = "0\t3\t*\t*\t*\troot\t";
  EQUAL(Text("/etc/crontab"), kOthers + taskLine + start + one.command + "\n" + start + two.command + "\n");
  EQUAL(TEBOScheduleGet(two.command, &read), 1);
  EQUAL(read.command, two.command);
  EQUAL(TEBOUpdateCrontab("log", "0 4 * * * root x", 0), 0);  // the other one stays
  EQUAL(Text("/etc/crontab"), kOthers + taskLine + "0 4 * * * root x\n" + start + two.command + "\n");
  for (const char *rest : {"x", two.command}) EQUAL(TEBOScheduleRemove(rest), 0);
  // "--task" is now the whole command of one line and a part of another. The whole one is
  // preferred, so the removal below leaves taskLine.
  EQUAL(TEBOUpdateCrontab("--task", "@daily root --task", 0), 0);
  EQUAL(TEBOScheduleRemove("--task"), 0);
  EQUAL(Text("/etc/crontab"), kOthers + taskLine);
  EQUAL(TEBOScheduleRemove("--task 2"), 0);  // a part is enough where it is no other's whole command
  EQUAL(Text("/etc/crontab"), kOthers);
}

TEST("a percent sign, at which the daemon would end the command, is escaped") {
  const std::string start = "0\t1\t*\t*\t*\troot\t";
  // With or without its backslash the sign gives the same line: a bare one is escaped, and an
  // escaped one isn't escaped twice.
  for (const char *command : {"save '100% wool'", "save '100\\% wool'"}) {
    const TEBOSCHEDULE job = Job(127, 1, 0, 1, 0, command);
    Put("/etc/crontab", start + "save '100% wool'\n");  // as older versions wrote it
    EQUAL(TEBOScheduleSet(&job, 0), 0);
    EQUAL(Text("/etc/crontab"), start + "save '100\\% wool'\n");
    TEBOSCHEDULE read;
    // The search and the text that comes back use the command without the escape, so callers never
    // see the backslash that the crontab needs.
    for (const char *text : {command, "wool'", "'100% wool'"}) EQUAL(TEBOScheduleGet(text, &read), 1);
    EQUAL(read.command, "save '100% wool'");
    EQUAL(TEBOScheduleRemove(command), 0);
    EQUAL(Text("/etc/crontab"), "");
  }
  // The command is echo a, two backslashes, a percent sign and b. The pair stays and a third
  // backslash is put before the sign.
  const TEBOSCHEDULE pair = Job(127, 1, 0, 1, 0, "echo a\\\\%b");  // two backslashes are one, and escape nothing
  EQUAL(TEBOScheduleSet(&pair, 0), 0);
  EQUAL(Text("/etc/crontab"), start + "echo a\\\\\\%b\n");
  EQUAL(TEBOScheduleRemove(pair.command), 0);
  // Escaping doubles the 496 signs to 992 characters, so the length has to be checked after it,
  // not before.
  const TEBOSCHEDULE tooLong = Job(127, 1, 0, 1, 0, std::string(496, '%').c_str());
  CHECK(TEBOScheduleSet(&tooLong, 1) < 0);
  EQUAL(TEBOUpdateCrontab("mail", "0 1 * * * root mail%hello", 0), 0);  // such a line is the caller's
  EQUAL(Text("/etc/crontab"), "0 1 * * * root mail%hello\n");
}

TEST("processes that change schedules at the same time lose none") {
  Put("/etc/crontab", kOthers);
  for (int process = 0; process < 4; process++) {
    if (fork() != 0) continue;
    for (int i = 0; i < 10; i++) {
      // All names are equally long, so none is a part of another and no process replaces a foreign
      // line. Replacing and appending take turns; 4 processes with 10 jobs each must leave 40
      // lines.
      const TEBOSCHEDULE job = Job(127, 1, 0, 1, 0, Format("job-%d-%d", process, i).c_str());
      if (TEBOScheduleSet(&job, i % 2) != 0) _exit(1);
    }
    _exit(0);
  }
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
  EQUAL(Shell("grep -c job- /etc/crontab"), "40\n");
}

TEST("texts that would match every job or add one are refused") {
  Put("/etc/crontab", kOthers);
  for (const char *blank : {"", " "}) {
    const TEBOSCHEDULE empty = Job(127, 1, 0, 1, 0, blank);
    CHECK(TEBOScheduleSet(&empty, 0) < 0);
    CHECK(TEBOScheduleRemove(blank) < 0);
  }
  TEBOSCHEDULE brimful = Job(127, 1, 0, 1, 0, "");
  // Fills the last byte too, so the command has no terminating zero and must be refused without
  // reading on behind it.
  memset(brimful.command, 'x', sizeof brimful.command);
  CHECK(TEBOScheduleSet(&brimful, 1) < 0);
  // With such a one the daemon would run nobody's jobs.
  const TEBOSCHEDULE tooLong = Job(127, 1, 0, 1, 0, std::string(991, 'x').c_str());
  CHECK(TEBOScheduleSet(&tooLong, 1) < 0);
  const std::string blanks(990, ' ');
  // Blanks count towards the length as well, between words or at the end, and also after a word
  // such as @daily.
  for (const std::string &line : {std::string("0 1 * * * root ") + tooLong.command, "0 1 * * * root x" + blanks + "y",
                                  "0 1 * * * root x" + blanks, "@daily root x" + blanks + "y"})
    CHECK(TEBOUpdateCrontab("x", line.c_str(), 0) < 0);
  const TEBOSCHEDULE longest = Job(127, 1, 0, 1, 0, std::string(990, 'x').c_str());
  EQUAL(TEBOScheduleSet(&longest, 0), 0);
  EQUAL(TEBOScheduleRemove(longest.command), 0);
  // The line break would smuggle in a second entry that runs b each minute.
  const TEBOSCHEDULE two = Job(127, 1, 0, 1, 0, "a\n* * * * * root b");
  CHECK(TEBOScheduleSet(&two, 1) < 0);
  CHECK(TEBOUpdateCrontab("job 10", "x\ny", 0) < 0);
  // In turn: no day at all, an hour of 24, an end before the start, a step of 24 and a minute of
  // 60.
  const TEBOSCHEDULE badTimes[] = {Job(0, 1, 0, 1, 0, "j"), Job(1, 24, 0, 24, 0, "j"), Job(1, 5, 0, 4, 0, "j"),
                                   Job(1, 1, 24, 1, 0, "j"), Job(1, 1, 0, 1, 60, "j")};
  for (const auto &job : badTimes) CHECK(TEBOScheduleSet(&job, 0) < 0);
  EQUAL(Text("/etc/crontab"), kOthers);
}

TEST("hand-written lines are read as far as they are schedules") {
  Put("/etc/crontab",
      "0 1-5 * * * root range\n0 3 * * 0,7 root  two   words\n0 3 * * 1-5 root workdays\n*/5 3 * * * root often\n");
  TEBOSCHEDULE read;
  // A range of hours without a step, a range of days and a step of minutes are not taken for
  // schedules, which must be an error and not a wrong guess.
  for (const char *job : {"range", "workdays", "often"}) CHECK(TEBOScheduleGet(job, &read) < 0);
  EQUAL(TEBOScheduleGet("words", &read), 1);
  // Both 0 and 7 mean Sunday in a crontab, so they set the same bit.
  EQUAL(read.days, 1);
  EQUAL(read.command, "two words");
}

KERNEL_TEST("the cron daemon runs a job on time") {
  Put("/etc/crontab", "");
  Shell("date -s '2030-01-06 10:29:50'");  // a Sunday
  // The pause lets the daemon begin with an empty crontab, so it has to notice the jobs below as a
  // change.
  Shell("setsid cron -f > /dev/null 2>&1 & sleep 1");
  // The clock stands ten seconds before the minute of both jobs. Bit 0 is Sunday and bit 1 Monday,
  // so one of them is due.
  const TEBOSCHEDULE sunday = Job(1, 10, 0, 10, 30, "touch '/tmp/100% sunday'"),
                     monday = Job(2, 10, 0, 10, 30, "touch /tmp/monday");
  EQUAL(TEBOScheduleSet(&sunday, 0), 0);
  EQUAL(TEBOScheduleSet(&monday, 0), 0);
  for (int i = 0; i < 300 && access("/tmp/100% sunday", F_OK) != 0; i++) usleep(100'000);
  EQUAL(access("/tmp/100% sunday", F_OK), 0);
  EQUAL(access("/tmp/monday", F_OK), -1);
}
