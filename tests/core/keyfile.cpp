/*
 * Reads, sets and removes keys in settings files, mostly at one path, and compares results, error
 * record and bytes of the file. The first cases fix how a line is read and which keys and values
 * are refused. The later ones look at how a file is replaced: its mode, owner, links and access
 * list, writers that run at once, and writers that are killed or whose system calls fail. The case
 * for failing calls starts itself again under strace and knows the inner run by a variable in its
 * environment.
 */
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include "tests/emulated.h"
#include "tests/test.h"

namespace {

constexpr char kPath[] = "/etc/some/keys.conf";

// What a read of the key gives: its result, then the buffer.
std::string Read(const char *key, int size = 32) {
  // The old text shows whether the buffer is cleared: an absent key has to give "0 " and not "0
  // old".
  char value[32] = "old";
  const int length = TLIBCFileGetKeyValue(kPath, key, value, size, 0);
  return Format("%d %s", length, value);
}

}  // namespace

TEST("a key's value is what follows the first =, without blanks and one pair of quotes") {
  Put(kPath,
      "# a=comment\n; a=comment\n\n[a=b]\n[global]\nno value\n\t a key/of:some %s \t=\t some \"inner\" = # text \r\n"
      "quoted=\"two words \"\nlist=\"a\" \"b\"\nsingle='a'\nquote=\"\nempty=\"\"\nprefix.a=1\na=2\na=3\nlast=end");
  // One outer pair of quotes goes, so "a" "b" keeps its inner ones, and a single quote is no pair.
  // Of two lines for a the first counts, prefix.a is another key, and a section line holds none
  // although it has a =.
  const struct {
    const char *key, *result;
  } cases[] = {{"a key/of:some %s", "21 some \"inner\" = # text"},
               {"quoted", "10 two words "},
               {"list", "5 a\" \"b"},
               {"single", "3 'a'"},
               {"quote", "1 \""},
               {"empty", "0 "},
               {"a", "1 2"},
               {"A", "0 "},
               {"[a", "0 "},
               {"no value", "0 "},
               {"last", "3 end"}};
  // The key stands on both sides, so that a failed comparison names it.
  for (const auto &each : cases)
    EQUAL(Format("%s: %s", each.key, Read(each.key).c_str()), Format("%s: %s", each.key, each.result));
  // Four bytes hold three characters and the closing null, and the result is the shortened length.
  // Without a buffer it is the full length.
  EQUAL(Read("quoted", 4), "3 two");
  EQUAL(TLIBCFileGetKeyValue(kPath, "quoted", nullptr, 0, 0), 10);
  // END matches end, so case does not count with 0 as the last argument. The value is compared
  // whole, so its beginning en is not enough.
  EQUAL(TLIBCFileCheckKeyValue(kPath, "last", "END", 0), 1);
  EQUAL(TLIBCFileCheckKeyValue(kPath, "last", "en", 1), 0);
}

TEST("the error record tells an absent key from an empty one and from a missing file") {
  Put(kPath, "empty=\n");
  EQUAL(Read("empty"), "0 ");
  EQUAL(TLIBCErrGet(), 0);
  EQUAL(Read("absent"), "0 ");
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);
  Shell("rm -r /etc/some");
  EQUAL(Read("empty"), "-1 ");
  EQUAL(TLIBCErrGet(), kErrOpen);
  // A missing file is no match, not even for an empty value.
  EQUAL(TLIBCFileCheckKeyValue(kPath, "empty", "", 0), 0);
  CHECK(TLIBCFileRemoveKey(kPath, "empty") < 0);
}

TEST("a key is set in its place, and every other byte stays") {
  Put(kPath, "# a=0\n a = 1\n\n[x]\nab=2\na=3\nlast");
  // The first line of a is rewritten without its blanks, and the later a=3 stays. The percent sign
  // belongs to the value and must not act as a format.
  EQUAL(TLIBCFileSetKeyValue(kPath, "a", "say \"100%s\"", nullptr), 1);
  // The last line has no line end, so it gets one before the new key is appended.
  EQUAL(TLIBCFileSetKeyValue(kPath, "new", "", "%s = \"%s\"\n"), 1);
  EQUAL(TLIBCFileSetKeyValue(kPath, "ab", "", "%s=%s\n"), 1);
  EQUAL(Text(kPath), "# a=0\na=\"say \"100%s\"\"\n\n[x]\nab=\na=3\nlast\nnew = \"\"\n");
  EQUAL(Read("a"), "11 say \"100%s\"");
  // Both lines of a go at once and the result is still 1, so it tells that something was removed
  // and not how many lines.
  EQUAL(TLIBCFileRemoveKey(kPath, "a"), 1);
  EQUAL(TLIBCFileRemoveKey(kPath, "a"), 0);
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);
  EQUAL(Text(kPath), "# a=0\n\n[x]\nab=\nlast\nnew = \"\"\n");
}

TEST("a key that holds a blank is found again in a file that separates by blanks") {
  Put(kPath, "map passwd uid\nmap passwd uidNumber x=1\n");
  // The line for uid begins like the wanted key but is not it, so the second line is changed. In
  // the next call the key ends after passwd, and the first line fits.
  EQUAL(TLIBCFileSetKeyValue(kPath, "map passwd uidNumber", "y", "%s %s\n"), 1);
  EQUAL(TLIBCFileSetKeyValue(kPath, "map passwd", "(a=b)", "%s %s\n"), 1);
  EQUAL(Text(kPath), "map passwd (a=b)\nmap passwd uidNumber y\n");
}

TEST("what would not read back as one line of its key is refused") {
  Put(kPath, "a=1\n");
  // A line end in the key or value, or a = in the key, would read back as something else. [a and
  // b] would together make the section line [a=b], and the format with a single %s has no place
  // for the value.
  const struct {
    const char *key, *value, *format;
  } cases[] = {{"a", "1\nadmin=yes", nullptr}, {"a\nb", "1", nullptr}, {"a=b", "1", nullptr},  {"", "1", nullptr},
               {"a", nullptr, nullptr},        {"a", "1", "%s\n"},     {"[a", "b]", "%s=%s\n"}};
  for (const auto &each : cases) {
    // Cleared first, so that an error left by the previous round can't pass for this one.
    TLIBCErrSetEx(0, nullptr, 0);
    CHECK(TLIBCFileSetKeyValue(kPath, each.key, each.value, each.format) < 0);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
  EQUAL(Text(kPath), "a=1\n");
}

TEST("several keys are read, set and removed at once") {
  Put(kPath, "#c=0\nb=\"1\"\na=2\nb=3\nd=4\n");
  PTLIBSZHASH pairs = TLIBCSzHashAlloc(8), removed = TLIBCSzHashAlloc(8);
  PTLIBSZLIST wanted = TLIBCSzListAlloc(8);
  TLIBCSzListPush(&wanted, "b");
  TLIBCSzListPush(&wanted, "missing");
  // The result counts the keys that were found, and a missing one is no failure.
  EQUAL(TLIBCFileGetKeys(kPath, wanted, &pairs, "="), 1);
  EQUAL(TLIBCSzHashGetValue(pairs, "b"), "1");
  // Without a list all keys are read: b, a and d make 3, as the second b is no new key and #c is a
  // comment.
  EQUAL(TLIBCFileGetKeys(kPath, nullptr, &pairs, "="), 3);
  EQUAL(TLIBCSzHashPairNum(pairs), 3);

  TLIBCSzHashSetValue(&pairs, "b", "5");
  TLIBCSzHashRemoveKey(pairs, "d");
  TLIBCSzHashSetValue(&pairs, "e", "6");
  TLIBCSzHashSetValue(&removed, "d", "");
  // Just the first b is set, d goes because the second hash names it, and e is appended as it had
  // no line.
  EQUAL(TLIBCFileSetKeys(kPath, pairs, removed, "%s=%s\n"), 0);
  EQUAL(Text(kPath), "#c=0\nb=5\na=2\nb=3\ne=6\n");
  // This call writes the file from the hash alone, so the comment and the second b are gone, and
  // the values are quoted.
  EQUAL(TLIBCFileSetPair(kPath, pairs, 0), 0);
  EQUAL(Text(kPath), "b=\"5\"\na=\"2\"\ne=\"6\"\n");

  TLIBCHashRemoveAll(pairs);
  // Files in /proc report a size of 0, so this one has to be read up to its end and not by its
  // size.
  CHECK(TLIBCFileGetKeys("/proc/meminfo", nullptr, &pairs, ":") > 10);
  CHECK(TLIBCSzHashGetValue(pairs, "MemTotal"));
  TLIBCSzHashFree(pairs);
  TLIBCSzHashFree(removed);
  TLIBCSzListFree(wanted);
}

TEST("a settings file keeps its mode and owner, a link to it stays one, and files beside it are left alone") {
  Put("/etc/some/real.conf", "a=1\n");
  // A writer's temporary file must not take this name, as the leftover would then be lost.
  Put("/etc/some/keys.conf.tmp", "half-finished");
  Shell(
      "cd /etc/some && chmod 2640 real.conf && chown 12:34 real.conf && chmod 2640 real.conf && ln -s real.conf "
      "keys.conf");
  EQUAL(TLIBCFileSetKeyValue(kPath, "a", "2", nullptr), 1);
  EQUAL(Shell("cd /etc/some && stat -c '%n %a %u %g %F' *"),
        "keys.conf 777 0 0 symbolic link\nkeys.conf.tmp 644 0 0 regular file\nreal.conf 2640 12 34 regular file\n");
  EQUAL(Text("/etc/some/real.conf"), "a=\"2\"\n");
  // A file made with the usual 666 under this mask would be 600, yet new settings have to be
  // readable by others.
  umask(077);
  EQUAL(TLIBCFileSetKeyValue("/etc/some/new", "a", "2", nullptr), 1);
  EQUAL(Shell("stat -c %a /etc/some/new"), "644\n");
}

TEST("a settings link leads the way to a file that is still to be made, and never to a device") {
  // keys.conf leads to next and that to a file which does not exist yet. The second target is
  // relative to the link's folder, not to the folder in which the process runs.
  Shell("mkdir -p /etc/some /etc/real && cd /etc/some && ln -s ../real/keys.conf next && ln -s next keys.conf");
  EQUAL(TLIBCFileSetKeyValue(kPath, "a", "1", nullptr), 1);
  EQUAL(Text("/etc/real/keys.conf"), "a=\"1\"\n");
  EQUAL(Shell("cd /etc/some && readlink next keys.conf"), "../real/keys.conf\nnext\n");
  // A writer that renamed its new file over the device would leave a regular file here.
  Shell("cd /etc/some && mknod null c 1 3 && ln -sf null keys.conf");
  CHECK(TLIBCFileSetKeyValue(kPath, "a", "1", nullptr) < 0);
  EQUAL(Shell("stat -c %F /etc/some/null"), "character special file\n");
}

TEST("eight processes that write into one file lose no key, also when they are not root") {
  Shell("mkdir /etc/some && chown 65534 /etc/some");
  for (int writer = 0; writer < 8; writer++) {
    // The parent goes on to start the next writer, while a child leaves through _exit below and
    // never forks itself.
    if (fork() != 0) continue;
    CHECK(seteuid(65534) == 0);
    // No key is written twice, so 8 times 1000 must be there at the end. Two writers that read the
    // same old file would lose one key.
    for (int i = 0; i < 1000; i++)
      CHECK(TLIBCFileSetKeyValue(kPath, Format("%d-%d", writer, i).c_str(), "1", "%s=%s\n") == 1);
    _exit(0);
  }
  // wait() fails once there are no children left, which ends the loop.
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
  PTLIBSZHASH pairs = TLIBCSzHashAlloc(8192);
  EQUAL(TLIBCFileGetKeys(kPath, nullptr, &pairs, "="), 8000);
  EQUAL(Shell("ls /etc/some"), "keys.conf\n");
  TLIBCSzHashFree(pairs);
}

TEST("a writer killed at any system call leaves the old file or the new one, and no lock") {
  if (IsEmulated()) TestSkipped("the emulator traces no processes");
  // substr(4) cuts off a=1 and its line end, so the two texts differ in the first line alone. The
  // long second line makes a file that was cut short easy to tell from both.
  const std::string before = "a=1\nb=" + std::string(100000, 'b') + "\n", after = "a=\"2\"\n" + before.substr(4);
  Put(kPath, before);
  CHECK(chown(kPath, 12, 34) == 0 && chmod(kPath, 0640) == 0);
  int stops = 0;  // the writer stops where a call begins and where it ends
  // Each round starts a new writer, lets it come one stop further than the one before and kills it
  // there. The first writer that reaches its end closes the loop.
  for (bool ended = false; !ended; stops++) {
    const pid_t writer = fork();
    if (writer == 0) {
      ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
      // The writer stops itself, so that the parent has hold of it before it enters the library.
      raise(SIGSTOP);
      _exit(TLIBCFileSetKeyValue(kPath, "a", "2", nullptr) != 1);
    }
    int status;
    waitpid(writer, &status, 0);
    for (int i = 0; i <= stops && WIFSTOPPED(status); i++) {
      ptrace(PTRACE_SYSCALL, writer, nullptr, nullptr);
      waitpid(writer, &status, 0);
    }
    ended = WIFEXITED(status);
    if (ended) {
      EQUAL(status, 0);
    } else {
      kill(writer, SIGKILL);
      waitpid(writer, &status, 0);
    }
    const std::string text = Text(kPath);
    // A killed writer may already have put its file in place, so both texts are right for it. One
    // that has ended must have left the new text.
    CHECK(text == after || (text == before && !ended));
    struct stat info;
    CHECK(stat(kPath, &info) == 0 && info.st_mode == (S_IFREG | 0640) && info.st_uid == 12 && info.st_gid == 34);
    // The unquoted format turns the first line back into a=1, so the next round begins with the
    // same bytes. It also fails if the killed writer's lock is still held.
    if (text == after) EQUAL(TLIBCFileSetKeyValue(kPath, "a", "1", "%s=%s\n"), 1);
  }
  CHECK(stops > 20);
  EQUAL(Shell("ls /etc/some"), "keys.conf\n");  // what is left of a writer is hidden from those who read whole folders
}

TEST("a write that fails is reported and changes nothing") {
  // The inner run under strace makes this one call, prints what came of it for the outer run to
  // compare, and skips the rest.
  if (getenv("FAULT")) {
    const int result = TLIBCFileSetKeyValue(kPath, "a", "2", nullptr);
    printf("%d 0x%04X %m", result, TLIBCErrGet());
    return;
  }
  // The small file fits into 12 KiB, but the 16000 bytes of the new value do not.
  Shell("mkdir /etc/some && mount -t tmpfs -o size=12k small /etc/some");
  Put(kPath, "a=1\n");
  CHECK(TLIBCFileSetKeyValue(kPath, "b", std::string(16000, 'b').c_str(), nullptr) < 0);
  EQUAL(errno, ENOSPC);
  EQUAL(TLIBCErrGet(), kErrWrite);
  EQUAL(Text(kPath), "a=1\n");

  if (IsEmulated()) return;  // it traces no processes
  // Each result holds the returned value, the error record in hexadecimal and the text of errno,
  // so errno has to survive the clearing up after the failure.
  const struct {
    const char *fault, *result;
  } cases[] = {{"fsync:error=EIO", "-1 0x0B00 Input/output error"},
               {"fchown:error=EPERM", "-1 0x0B00 Operation not permitted"},
               {"/^rename:error=EIO", "-1 0x2800 Input/output error"},
               {"fcntl:error=ENOLCK", "-1 0x0400 No locks available"}};
  for (const auto &each : cases) {
    // The leak check of the address sanitizer does not work in a traced process, so it is off for
    // the inner run.
    const std::string traced =
        Format("FAULT=1 ASAN_OPTIONS=detect_leaks=0 strace -o /dev/null -e inject=%s ", each.fault);
    EQUAL(Shell(traced + CaseCommand() + " 'core/keyfile: a write that fails is reported and changes nothing'"),
          each.result);
    EQUAL(Shell("ls /etc/some"), "keys.conf\n");
    EQUAL(Text(kPath), "a=1\n");
  }
}

TEST("the run-time settings are written under their lock class, and single ones copied for all processes") {
  const char settings[] = "/etc/teboinfo.conf";
  Put(settings, "a=\"1\"\nb=\"2\"\n");
  // The caller holds the class itself, and the call below must not wait for that lock.
  EQUAL(TLIBCFileLock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 3), 0);
  EQUAL(TLIBCINFOSetKeyValue("a", "3"), 0);
  EQUAL(TLIBCFileUnlock(LOCK_TEBOINFO), 0);
  EQUAL(TLIBCINFORemoveKey("b"), 0);
  // An absent key is success here and leaves the error record at 0, unlike with
  // TLIBCFileRemoveKey().
  EQUAL(TLIBCINFORemoveKey("b"), 0);
  EQUAL(TLIBCErrGet(), 0);
  EQUAL(Text(settings), "a=\"3\"\n");

  char value[8];
  CHECK(TLIBCInfoGetKeyValFromTmp("a", value, sizeof value) != 0);
  EQUAL(TLIBCInfoCopyKeyValToTmp("a"), 0);
  // The copy outlives the key, so 3 can still be read from it.
  EQUAL(TLIBCINFORemoveKey("a"), 0);
  EQUAL(TLIBCInfoGetKeyValFromTmp("a", value, sizeof value), 0);
  EQUAL(value, "3");
  // Copying a key that is gone takes the old copy away, so that nobody goes on reading a stale
  // value.
  EQUAL(TLIBCInfoCopyKeyValToTmp("a"), 0);
  CHECK(TLIBCInfoGetKeyValFromTmp("a", value, sizeof value) != 0);
}

TEST("a file that is written anew lets in whom its access list lets in, and nobody else") {
  constexpr char kList[] = "system.posix_acl_access";
  // Version 2; then tag, rights and id: owner rw, user 1000 rw, group r, mask rw, others nothing.
  const uint8_t list[] = {2, 0,    0,    0,    1,    0,    6,    0, 0xFF, 0xFF, 0xFF, 0xFF, 2,    0,    6,
                          0, 0xE8, 3,    0,    0,    4,    0,    4, 0,    0xFF, 0xFF, 0xFF, 0xFF, 0x10, 0,
                          6, 0,    0xFF, 0xFF, 0xFF, 0xFF, 0x20, 0, 0,    0,    0xFF, 0xFF, 0xFF, 0xFF};
  Put(kPath, "key=old\n");
  CHECK(setxattr(kPath, kList, list, sizeof list, 0) == 0);
  // Mode bits alone can't hold the entry for user 1000, so the list itself has to be carried over
  // to the new file.
  EQUAL(TLIBCFileSetKeyValue(kPath, "key", "new", nullptr), 1);
  // The list has 4 bytes and five entries of 8, so 44. The buffer is larger, so an added entry
  // would show in the size.
  uint8_t now[64] = {};
  EQUAL(getxattr(kPath, kList, now, sizeof now), ssize_t{sizeof list});
  CHECK(memcmp(now, list, sizeof list) == 0);
}
