/*
 * Checks the attribute streams that TEBOEASOpen gives for an open file: the bytes they leave in
 * it, and what is left of them when a change goes wrong. Small helpers read, list and write
 * attributes, and PutWithFork makes a file that already has a resource fork. The harder tests hand
 * a change and a check to SpoilEachWrite; the check opens the file anew, looks for a state that is
 * allowed, and puts the start back for the next run. Others use up the disk's room, hold locks or
 * spoil bytes.
 */
#include <sys/mman.h>
#include <sys/wait.h>
#include <tebosdk/ea.h>

#include "common/owned.h"
#include "tests/copy/copy_test.h"
#include "tests/faults.h"

namespace {

using Stream = Owned<TEBOEAS, TEBOEASClose>;

// Without a buffer TEBOEASRead tells the size, which the second call then has to fill. A missing
// attribute becomes "-", so that it differs from an empty one.
std::string Value(TEBOEAS *stream, const char *name) {
  const int size = TEBOEASRead(stream, name, nullptr, 0, 0);
  if (size < 0) return "-";
  std::string value(static_cast<size_t>(size), '\0');
  EQUAL(TEBOEASRead(stream, name, value.data(), value.size(), 0), size);
  return value;
}

// Three letters of each name are enough to tell them apart, in the order in which the stream lists
// them.
std::string Names(TEBOEAS *stream) {
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  CHECK(TEBOEASEnum(stream, &names) >= 0);
  std::string text;
  for (int i = 0; i < names->count; i++) text += std::string(names->items[i]).substr(0, 3) + ' ';
  TLIBCSzListFree(names);
  return text;
}

int Write(TEBOEAS *stream, const char *name, std::string_view value, size_t offset = 0, int flags = EAS_REPLACE) {
  return TEBOEASWrite(stream, name, value.data(), value.size(), offset, flags);
}

// 50000 bytes, each place told from the others.
std::string Fork() {
  std::string fork;
  for (int i = 0; fork.size() < 50000; i++) fork += std::to_string(i);
  return fork.substr(0, 50000);
}

// A file as Macs write it, with Finder info and a fork.
void PutWithFork(const std::string &fork) {
  // The length is given because the text has zero bytes in it. Two entries follow the 26 bytes of
  // head: Finder info at 50 with 32 bytes, and the fork at 82, whose length still lacks its two
  // lower bytes.
  constexpr std::string_view kHead(
      "\0\5\26\7\0\2\0\0Mac OS X        \0\2\0\0\0\11\0\0\0\62\0\0\0\40\0\0\0\2\0\0\0\122\0\0", 48);
  // The higher byte comes first: 50000 is C3 50. Two bytes allow a fork of up to 65535.
  const char length[] = {static_cast<char>(fork.size() >> 8), static_cast<char>(fork.size())};
  Put("/tmp/s", std::string(kHead).append(length, 2) + std::string(32, 'F') + fork);
}

}  // namespace

TEST("attributes lie in one file with Finder info and fork, as Macs know it") {
  Fd file = Open("/tmp/s", O_RDWR | O_CREAT);
  Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  CHECK(stream);
  // Opening alone writes nothing, even with the write lock.
  EQUAL(Shell("stat -c %s /tmp/s"), "0\n");
  EQUAL(Write(stream.get(), "a", "123"), 3);
  // After the head's 26 bytes come the two entries: Finder info at 0x32 with 0x59 bytes, and an
  // empty fork at 0x8b, since 50 + 89 = 139. The attributes' own head ends at 120. The entry for
  // "a" takes 13 bytes, its name's zero byte included, and is filled up to 136 = 0x88, where the
  // three bytes of the value lie.
  EQUAL(Shell("tail -c +27 /tmp/s | od -An -tx1 -v | tr -d ' \\n'"),
        "000000090000003200000059"
        "000000020000008b00000000" +
            std::string(68, '0') + "41545452000000000000008b" + "0000008800000003" + std::string(28, '0') + "0001" +
            "00000088000000030000026100000000313233");
  // A longer value, one with a hole, the longest name; what is changed moves to the end.
  const std::string longest(254, 'n');
  // Nothing was there before, so the ten bytes ahead of the offset become zeros.
  EQUAL(Write(stream.get(), "b", "data", 10), 4);
  EQUAL(Value(stream.get(), "b"), std::string(10, '\0') + "data");
  EQUAL(Write(stream.get(), longest.c_str(), "long"), 4);
  // The entry has one byte for the name's length, which counts the zero at the end: 254 + 1 = 255
  // is the most it can say.
  EQUAL(Write(stream.get(), (longest + 'n').c_str(), "long"), -1);
  // One byte at offset 1 turns 123 into 193; the rest of the value stays.
  EQUAL(Write(stream.get(), "a", "9", 1), 1);
  // Without flags a write may only create, and with EAS_ONLY_EXISTING it may only change.
  EQUAL(Write(stream.get(), "a", "x", 0, 0), -1);
  EQUAL(errno, EEXIST);
  EQUAL(Write(stream.get(), "c", "x", 0, EAS_ONLY_EXISTING), -1);
  EQUAL(errno, ENOENT);
  EQUAL(TEBOEASTruncate(stream.get(), "b", 3), 0);
  // All of it is in the file.
  stream.reset();
  stream.reset(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  // The order was a, b, n; the write to a made it b, n, a, and cutting b made it n, a, b.
  EQUAL(Names(stream.get()), "nnn a b ");
  EQUAL(Value(stream.get(), "a"), "193");
  EQUAL(Value(stream.get(), "b"), std::string(3, '\0'));
  EQUAL(Value(stream.get(), longest.c_str()), "long");
  // The second removal of b finds nothing, and that is no error.
  for (const char *name : {longest.c_str(), "a", "b", "b"}) EQUAL(TEBOEASRemove(stream.get(), name), 0);
  // The empty head stays: 84 bytes up to the attributes' part and 36 of that part's own head.
  EQUAL(Shell("stat -c %s /tmp/s"), "120\n");
}

TEST("who is killed or refused while changing an attribute leaves all of them whole, and the resource fork") {
  const std::string fork = Fork();
  PutWithFork(fork);
  const auto work = [] {
    const Fd file = Open("/tmp/s", O_RDWR);
    const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
    return Write(stream.get(), "a", "one") == 3 && Write(stream.get(), "b", "two") == 3 &&
           Write(stream.get(), "a", "longer") == 6 && TEBOEASRemove(stream.get(), "b") == 0;
  };
  // The allowed states are those between two steps of the work. In the fourth, b comes before a,
  // because a was changed last. Work that got done must have reached the fifth.
  const auto check = [&](bool, bool done) {
    const Fd file = Open("/tmp/s", O_RDWR);
    const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_READ));
    CHECK(stream);
    const std::string state = Names(stream.get()) + Value(stream.get(), "a") + ' ' + Value(stream.get(), "b");
    const std::string_view states[] = {"- -", "a one -", "a b one two", "b a longer two", "a longer -"};
    if (std::find(std::begin(states), std::end(states), state) == std::end(states))
      TestFailed(__FILE__, __LINE__, state);
    CHECK(!done || state == states[4]);
    // The fork moves when attributes need room, so its place is taken from the head as it is now.
    const TEBOEAS_PART &place = stream->header.fork;
    CHECK(Text("/tmp/s").substr(place.offset, place.length) == fork);
    PutWithFork(fork);
  };
  const auto begin = [] {
    const Fd file = Open("/tmp/new", O_RDWR | O_CREAT);
    const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
    return stream && Write(stream.get(), "a", std::string(5000, 'a')) == 5000;
  };
  // Whatever a spoiled first write left in the new file, the same work has to succeed on it.
  const auto goOn = [&](bool, bool) {
    CHECK(begin());
    CHECK(unlink("/tmp/new") == 0);
  };
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(fault, work, check, 1);
    SpoilEachWrite(fault, begin, goOn, 1);
  }
}

TEST("after a power cut a stream has its attributes as they were or as they became, and its resource fork") {
  // What the kernel holds of a file gets to the disk in any order: its first page alone, or all but that.
  MountNew("ext4", "/srv", "16M");
  Shell("mkdir /tmp/cut");
  // The sizes are in bytes, and a new size of 0 stands for removing the attribute. With a fork of
  // 9000 bytes the stream covers several pages, so that head and values can get to the disk apart.
  const struct {
    size_t fork, old, now;
    bool isHeadFirst;
  } cases[] = {{0, 100, 700, true}, {0, 700, 0, false}, {9000, 6000, 7000, true}, {9000, 6000, 7000, false}};
  for (const auto &each : cases) {
    const std::string fork = Fork().substr(0, each.fork), old(each.old, 'o'), now(each.now, 'n');
    const auto change = [](const char *path, const std::string &value) {
      const Fd file = Open(path, O_RDWR);
      const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
      return value.empty() ? TEBOEASRemove(stream.get(), "a") == 0 : Write(stream.get(), "a", value) > 0;
    };
    // Written page by page, it also gets to the disk so.
    const auto begin = [] { Shell("dd if=/tmp/s of=/srv/s bs=4k status=none && sync -f /srv"); };
    const auto check = [&](bool ended, bool) {
      constexpr unsigned kWait = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
      const Fd changed = Open("/srv/s", O_RDWR);
      // This call writes the given pages and none of the file system's own records. A length of 0
      // means up to the end of the file.
      CHECK(sync_file_range(changed.Get(), each.isHeadFirst ? 0 : 4096, each.isHeadFirst ? 4096 : 0, kWait) == 0);
      if (!each.isHeadFirst) Shell("date > /srv/other && sync /srv/other");  // which takes along what the journal has
      // The image is copied while it is still mounted, as a power cut would leave it. Mounting the
      // copy lets ext4 replay its journal, and the mounted original is not touched.
      Shell("cp /srv.img /tmp/img && mount -o loop /tmp/img /tmp/cut && cp /tmp/cut/s /tmp/left && umount /tmp/cut");
      const Fd file = Open("/tmp/left", O_RDWR);
      const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_READ));
      CHECK(stream);
      const std::string value = Value(stream.get(), "a");
      // The old value will do only as long as the change had not ended: once it has reported
      // success, a power cut must not take it back.
      CHECK(value == (now.empty() ? "-" : now) || (!ended && value == old));
      CHECK(Text("/tmp/left").substr(stream->header.fork.offset, stream->header.fork.length) == fork);
      begin();
    };
    PutWithFork(fork);
    CHECK(change("/tmp/s", old));
    begin();
    SpoilEachWrite(
        kKilled, [&] { return change("/srv/s", now); }, check, 1);
  }
}

TEST("an attribute that finds no room leaves the others, and the next one fits") {
  Shell("mkdir /tmp/disk; mount -t tmpfs -o size=64k disk /tmp/disk");
  const Fd file = Open("/tmp/disk/s", O_RDWR | O_CREAT);
  Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  EQUAL(Write(stream.get(), "comment", "precious"), 8);
  EQUAL(Write(stream.get(), "color", "red"), 3);
  // Of 64k, 52k go to this file and one page of 4k to the stream. The 8k left are too few for
  // 20000 bytes, but enough for a small value.
  Shell("head -c 52k /dev/zero > /tmp/disk/other");
  const std::string sound = Text("/tmp/disk/s");
  for (const char *name : {"large", "comment"}) {
    EQUAL(Write(stream.get(), name, std::string(20000, 'x')), -1);
    EQUAL(errno, ENOSPC);
    // The refused write has left the file the same, byte for byte, also where it was to replace a
    // value.
    CHECK(Text("/tmp/disk/s") == sound);
  }
  EQUAL(Write(stream.get(), "size", "small"), 5);
  stream.reset(TEBOEASOpen(file.Get(), EAS_LOCK_READ));
  EQUAL(Names(stream.get()) + Value(stream.get(), "comment") + Value(stream.get(), "color"), "com col siz preciousred");
}

TEST("attributes stay whole where each change takes new room, and little is left") {
  MountNew("btrfs", "/srv", "120M");
  // Names of 200 digits make the table of 150 entries span several pages.
  const auto name = [](int i) { return Format("%0200d", i); };
  const Fd file = Open("/srv/s", O_RDWR | O_CREAT);
  Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  for (int i = 0; i < 150; i++)
    EQUAL(Write(stream.get(), name(i).c_str(), std::to_string(i)), std::to_string(i).size());
  // Forty files of 4k are laid aside first, to be removed one by one later. Then large files and
  // after them small ones take what room there is, until writing fails.
  Shell(
      "cd /srv && for i in $(seq 40); do head -c 4k /dev/urandom > $i; done; sync; for i in 1 2; do cat /dev/zero > "
      "full$i; sync; done 2> /dev/null; while head -c 4k /dev/zero > small$((i += 1)); do :; done 2> /dev/null; sync");
  for (int i = 0; i < 40; i++) {
    // This may fail for lack of room, so its result is not looked at. The value is the one already
    // there: whether the write succeeds or not, all 150 must read the same.
    Write(stream.get(), name(i).c_str(), std::to_string(i));
    stream.reset();
    stream.reset(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
    CHECK(stream);
    for (int each = 0; each < 150; each++) EQUAL(Value(stream.get(), name(each).c_str()), std::to_string(each));
    Shell(Format("rm /srv/%d", i + 1));
  }
}

TEST("a resource fork makes room for attributes, and keeps its content") {
  const std::string fork = Fork();
  PutWithFork(fork);
  const Fd file = Open("/tmp/s", O_RDWR);
  const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  CHECK(stream);
  EQUAL(stream->header.count, 0);
  for (const char *name : {"first", "second"}) EQUAL(Write(stream.get(), name, "value"), 5);
  // The attributes went in between the Finder info and the fork, which now follows the last value
  // directly.
  CHECK(Text("/tmp/s").ends_with("value" + fork));
  EQUAL(TEBOEASRemove(stream.get(), "first"), 0);
  EQUAL(Value(stream.get(), "second"), "value");
  CHECK(Text("/tmp/s").ends_with("value" + fork) && Text("/tmp/s").find(std::string(32, 'F')) == 50);
}

TEST("two processes don't change a stream at the same time") {
  const Fd file = Open("/tmp/s", O_RDWR | O_CREAT);
  const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_READ));
  // A stream opened for reading takes no writes.
  EQUAL(Write(stream.get(), "a", "1"), -1);
  const pid_t child = fork();
  if (child == 0) {
    // The child opens the file itself, so as to ask for the lock as a stranger. It is refused for
    // writing while the parent reads, but may read along with it.
    const Fd own = Open("/tmp/s", O_RDWR);
    const bool refused = !TEBOEASOpen(own.Get(), EAS_LOCK_WRITE) && TLIBCErrGet() == kErrLock;
    // _exit leaves out the clean-up at exit that belongs to the parent.
    _exit(refused && Stream(TEBOEASOpen(own.Get(), EAS_LOCK_READ)) ? 0 : 1);
  }
  int status;
  waitpid(child, &status, 0);
  EQUAL(status, 0);
}

TEST("a spoiled stream of a client's does no harm") {
  // Every byte of the head and the table in turn is spoiled: all that is done with it then ends, and in its own file.
  {
    const Fd file = Open("/tmp/sound", O_RDWR | O_CREAT);
    const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
    Write(stream.get(), "first", "value");
    Write(stream.get(), "second", "other");
  }
  const std::string sound = Text("/tmp/sound");
  // The head has 120 bytes and the two entries 20 each, with their names filled up to a multiple
  // of four: 160.
  for (int at = 0; at < 160; at++)
    for (const int byte : {0, 0x7F, 0xFF}) {
      const Fd file(memfd_create("stream", 0));
      CHECK(WriteAll(file.Get(), sound));
      const char spoiled = static_cast<char>(byte);
      CHECK(pwrite(file.Get(), &spoiled, 1, at) == 1);
      const Stream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
      // To refuse a spoiled stream is a good answer too.
      if (!stream) continue;
      Names(stream.get());
      Value(stream.get(), "second");
      Write(stream.get(), "second", "third");
      TEBOEASRemove(stream.get(), "first");
      struct stat status;
      CHECK(fstat(file.Get(), &status) == 0 && status.st_size < 10000);
    }
  // Values that share their place would take more memory than the file has bytes.
  Put("/tmp/shared", sound);
  const Fd file = Open("/tmp/shared", O_RDWR);
  // An entry starts with the value's place and its length, four bytes each. These say: from 0, as
  // long as the whole file, whose size has to fit into one byte here.
  const char all[] = {0, 0, 0, 0, 0, 0, 0, static_cast<char>(sound.size())};
  for (const int entry : {120, 140}) CHECK(pwrite(file.Get(), all, sizeof all, entry) == sizeof all);
  CHECK(!TEBOEASOpen(file.Get(), EAS_LOCK_READ));
}
