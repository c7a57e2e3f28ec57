/*
 * Reports changes of paths to the indexes of files and of media, directly or through copies and
 * moves, and compares the lines that end up in their queues. Each share has its own queue of files
 * under @eaDir, with paths relative to the share, while media has one queue in /var/spool with
 * full paths. Further tests play the daemon or keep a lock, to see that a caller gets its answer
 * and isn't held up for long. MakeModel has to run before the first report, since the flags of a
 * share decide what is queued.
 */
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <tebosdk/index.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"
#include "tests/share/shares.h"

namespace {

constexpr char kMediaQueue[] = "/var/spool/tebo_indexing_queue";

// docs is in both indexes and plain in neither, so a test can tell a path that must be queued from
// one that must not.
void MakeModel() {
  Put("/etc.defaults/teboinfo.conf", "supportfileindex=\"yes\"\nsupportreelport=\"yes\"\n");
  StoreShare("docs", "/volume1/docs", SHARE_FILE_INDEX | SHARE_MEDIA_INDEX);
  StoreShare("plain", "/volume1/plain");
  Shell("mkdir -p /volume1/docs /volume1/plain");
}

}  // namespace

TEST("the index of files hears of what happens in its shares") {
  MakeModel();
  // Opening a pipe that has no reader blocks, so the calls below would hang if they opened this
  // name as it stands.
  Shell("mkdir -p /volume1/@eaDir/docs && mkfifo /volume1/@eaDir/docs/TEBO@file_index_queue.tmp");  // a user's
  Shell("mkdir -p '/volume1/docs/#recycle' /volume1/docs/sub '/volume1/docs/a\nD:b' && cd /volume1/docs && touch x");
  // An empty line means that the call may add nothing. A rename puts the new path before the old
  // one: N:x:sub/x is x that was sub/x. Going into #recycle counts as a deletion and coming out of
  // it as an addition. A newline in a path would split its line in two, the second reading as an
  // order of its own, so the queue gets R: for the whole share instead.
  const struct {
    int what;
    const char *path, *oldPath, *line;
  } cases[] = {{INDEX_ADDED, "/volume1/docs/x", nullptr, "a:x\n"},
               {INDEX_FOLDER_DELETED, "/volume1/docs/sub/gone", nullptr, "D:sub/gone\n"},
               {INDEX_RENAMED, "/volume1/docs/x", "/volume1/docs/sub/x", "N:x:sub/x\n"},
               {INDEX_ADDED, "/volume1/docs/sub/../../x", nullptr, ""},
               {INDEX_RENAMED, "/volume1/docs/y", "/volume1/docs/x", "N:y:x\n"},
               {INDEX_RENAMED, "/volume1/docs/#recycle/x", "/volume1/docs/x", "D:x\n"},
               {INDEX_RENAMED, "/volume1/docs/x", "/volume1/docs/#recycle/x", "A:x\n"},
               {INDEX_ADDED, "/volume1/docs/#recycle/x", nullptr, ""},
               {INDEX_ADDED, "/volume1/docs/#recycle0", nullptr, "a:#recycle0\n"},
               {INDEX_ADDED, "/volume1/docs/.DS_Store", nullptr, ""},
               {INDEX_ADDED, "/volume1/plain/x", nullptr, ""},
               {INDEX_DELETED, "/volume1/docs/a\nD:b/c", nullptr, "R:\n"},
               {INDEX_REBUILD, "/volume1/docs", nullptr, ""},  // it is waiting already
               {INDEX_UPDATED, "x", nullptr, "U:x\n"},
               {INDEX_FOLDER_ADDED, "/volume1/docs/#recycle/../sub//", nullptr, "A:sub\n"},
               {INDEX_FOLDER_ADDED, "/volume1/docs/sub/.", nullptr, "A:sub\n"}};
  std::string queue;
  // The case with the bare path x is resolved against this folder and so becomes U:x.
  CHECK(chdir("/volume1/docs") == 0);
  for (const auto &each : cases) {
    TLIBTeboFileIndexAdd(each.path, each.oldPath, each.what);
    queue += each.line;
    EQUAL(Text("/volume1/@eaDir/docs/TEBO@file_index_queue"), queue);
  }
  // The temporary name now belongs to a file of a terabyte, and a call that read or copied it
  // would take very long. R: is still in the queue, so the rebuild must add nothing.
  Shell("cd /volume1/@eaDir/docs && rm *.tmp && truncate -s 1T TEBO@file_index_queue.tmp");
  TLIBTeboFileIndexAdd("/volume1/docs", nullptr, INDEX_REBUILD);
  EQUAL(Text("/volume1/@eaDir/docs/TEBO@file_index_queue"), queue);
  EQUAL(Shell("stat -c %a /volume1/@eaDir/docs/TEBO@file_index_queue"), "644\n");
  EQUAL(TEBOFileIndexIsEnabled("/volume1/docs/x"), 1);
  EQUAL(TEBOFileIndexIsEnabled("/volume1/plain/x"), 0);
}

TEST("what moves to another share leaves the index of the old one and gets into that of the new one") {
  MakeModel();
  StoreShare("other", "/volume1/other", SHARE_FILE_INDEX);
  Shell(
      "mkdir -p '/volume1/other/#recycle' /volume1/outside; cd /volume1; touch other/x plain/x other/#recycle/x "
      "outside/x");
  // The targets are a share with the index, one without, a recycle bin and a folder outside the
  // shares. docs loses old each time, which makes four D: lines, but other gains x from the first
  // alone.
  for (const char *path : {"other/x", "plain/x", "other/#recycle/x", "outside/x"})
    TLIBTeboFileIndexAdd(("/volume1/" + std::string(path)).c_str(), "/volume1/docs/old", INDEX_RENAMED);
  // plain has no index that would have to forget old, so this only adds the second A:x to other.
  TLIBTeboFileIndexAdd("/volume1/other/x", "/volume1/plain/old", INDEX_RENAMED);
  EQUAL(Text("/volume1/@eaDir/docs/TEBO@file_index_queue"), "D:old\nD:old\nD:old\nD:old\n");
  EQUAL(Text("/volume1/@eaDir/other/TEBO@file_index_queue"), "A:x\nA:x\n");
  EQUAL(access("/volume1/@eaDir/plain", F_OK), -1);
}

TEST("a line that a full disk has cut doesn't swallow the next one") {
  MakeModel();
  // Of the 64k, fill takes 60k, which leaves 4096 bytes for the queue until it is removed.
  Shell("mount -t tmpfs -o size=64k disk /var/spool; head -c 60k /dev/zero > /var/spool/fill");
  const std::string line = "a:/volume1/docs/a photo of our holidays\n";
  // 150 lines of 40 bytes are 6000 bytes. 102 of them fit whole in 4080, and the next one has room
  // for just 16 bytes.
  for (int i = 0; i < 150; i++) TEBOIndex("/volume1/docs/a photo of our holidays", nullptr, INDEX_ADDED);
  Shell("rm /var/spool/fill");
  TEBOIndex("/volume1/docs/last", nullptr, INDEX_ADDED);
  std::string expected;
  while (expected.size() + line.size() <= 4096) expected += line;
  // The beginning of the cut line must be gone as well: after 102 whole lines comes the last one,
  // at the start of its own line.
  EQUAL(Text(kMediaQueue), expected + "a:/volume1/docs/last\n");
}

TEST("the daemon of the index of files is told of a share, and answers") {
  MakeModel();
  // Nothing listens on the socket yet, so the daemon can't be told.
  EQUAL(TLIBTeboFileIndexNotify("docs", 0), -1);
  const Fd listening(socket(AF_UNIX, SOCK_STREAM, 0));
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  CopyText(address.sun_path, sizeof address.sun_path, "/tmp/fileindexd.sck");
  CHECK(bind(listening.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0);
  CHECK(listen(listening.Get(), 1) == 0);
  // The socket listens before the fork, so the parent can connect even if the child hasn't come to
  // accept yet.
  const pid_t daemon = fork();
  if (daemon == 0) {
    // The child serves two callers, the first with 0 and the second with -1, which is the order
    // that the parent's checks expect.
    for (const int answer : {0, -1}) {
      const Fd caller(accept(listening.Get(), nullptr, nullptr));
      char request[500];
      const bool whole = recv(caller.Get(), request, sizeof request, MSG_WAITALL) == sizeof request;
      // The child wants all 500 bytes, a 1 in the first and the name from the fifth on, ended by a
      // zero. It answers -1 to anything else, and then the parent's first check fails.
      const int32_t reply = whole && request[0] == 1 && std::string_view(request + 4) == "docs" ? answer : -1;
      usleep(200'000);
      CHECK(write(caller.Get(), &reply, sizeof reply) == sizeof reply);
    }
    _exit(0);
  }
  signal(SIGALRM, [](int) {});  // a caller whose timer interrupts what waits
  // The timer fires every 50 ms and the child takes 200 ms to reply, so the wait for the answer is
  // interrupted several times. Both calls must still return what the child sent.
  const itimerval often = {{0, 50'000}, {0, 50'000}};
  setitimer(ITIMER_REAL, &often, nullptr);
  EQUAL(TLIBTeboFileIndexNotify("docs", 1), 0);
  EQUAL(TLIBTeboFileIndexNotify("docs", 1), -1);
  waitpid(daemon, nullptr, 0);
}

TEST("the index of media hears of what happens in its shares and in users' photos") {
  MakeModel();
  Shell(
      "mkdir -p /volume1/docs/folder '/volume1/docs/#recycle' /run && touch /volume1/docs/#recycle/x /volume1/docs/x");
  // Here a move into #recycle is a d: line for the old path, and one out of it an a: line for the
  // new one. A path with a newline becomes A: with the folder of the share. The second
  // INDEX_MEDIA_AGAIN adds nothing, as its R: line is already waiting.
  const struct {
    int what;
    const char *path, *oldPath, *line;
  } cases[] = {
      {INDEX_ADDED, "/volume1/docs/x", nullptr, "a:/volume1/docs/x\n"},
      {INDEX_RENAMED, "/volume1/docs/#recycle/x", "/volume1/docs/x", "d:/volume1/docs/x\n"},
      {INDEX_RENAMED, "/volume1/docs/folder", "/volume1/docs/old", "N:/volume1/docs/folder:/volume1/docs/old\n"},
      {INDEX_RENAMED, "/volume1/docs/x", "/volume1/docs/#recycle/x", "a:/volume1/docs/x\n"},
      {INDEX_ADDED, "/volume1/plain/x", nullptr, ""},
      {INDEX_ADDED, "/volume1/docs/#recycle/x", nullptr, ""},
      {INDEX_DELETED, "/volume1/docs/a\nD:/volume1/docs", nullptr, "A:/volume1/docs/\n"},
      {INDEX_MEDIA_AGAIN, "/volume1/docs", nullptr, "R:/volume1/docs\n"},
      {INDEX_MEDIA_AGAIN, "/volume1/docs", nullptr, ""}};
  std::string queue;
  for (const auto &each : cases) {
    TEBOIndex(each.path, each.oldPath, each.what);
    queue += each.line;
    EQUAL(Text(kMediaQueue), queue);
  }
  // The daemon takes the queue away while we wait for it.
  Shell(
      "flock /var/spool/tebo_indexing_queue sh -c 'touch /tmp/held; sleep 0.5; mv /var/spool/tebo_indexing_queue "
      "/tmp/taken' "
      "> /dev/null 2>&1 & while [ ! -e /tmp/held ]; do sleep 0.05; done");
  TEBOIndex("/volume1/docs/x", nullptr, INDEX_ADDED);
  // The line must be in a new file under the old name. Had it gone into the one that was moved
  // away, the daemon might have read that already and would miss it.
  EQUAL(Text(kMediaQueue), "a:/volume1/docs/x\n");
  EQUAL(Text("/tmp/taken"), queue);
  // With a user and a number, both stand before the usual letter and path.
  TLIBTeboIndexAddEx("/volume1/docs/x", nullptr, INDEX_ADDED, "alice", 1);
  CHECK(Text(kMediaQueue).ends_with("\nalice:1:a:/volume1/docs/x\n"));
  // The daemon is woken, or finds a mark when it starts, also when another process has the number of one that crashed.
  unlink("/tmp/teboindex.timestamp");
  Shell("sleep 1000 > /dev/null 2>&1 & echo $! > /run/teboindexd.pid");
  TLIBTeboIndexAdd("/volume1/docs/x", INDEX_DELETED);
  EQUAL(access("/tmp/teboindex.timestamp", F_OK), 0);
  // The trap is set before the number is written, and /tmp/up comes last. A USR1 sent after the
  // loop thus finds the trap in place instead of ending the shell.
  Shell(
      "sh -c 'trap \"touch /tmp/woken; exit\" USR1; echo $$ > /run/teboindexd.pid; touch /tmp/up; while :; do sleep "
      "0.05; "
      "done' > /dev/null 2>&1 & while [ ! -e /tmp/up ]; do sleep 0.05; done");
  TLIBTeboIndexAdd("/volume1/docs/x", INDEX_DELETED);
  CHECK(Text(kMediaQueue).ends_with("\nD:/volume1/docs/x\n"));
  // The shell runs its trap only when its current sleep is over, so this looks for up to 5
  // seconds, 100 times 0.05.
  Shell("for i in $(seq 100); do [ -e /tmp/woken ] && exit; sleep 0.05; done; exit 1");
  // The mark of the call before is gone too, since a daemon that was signalled doesn't need it.
  EQUAL(access("/tmp/teboindex.timestamp", F_OK), -1);
}

TEST("an index daemon that hangs holds nobody up for long") {
  MakeModel();
  const Fd listening(socket(AF_UNIX, SOCK_STREAM, 0));
  const sockaddr_un address = {AF_UNIX, "/tmp/fileindexd.sck"};
  CHECK(bind(listening.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0);
  // With a backlog of 0 Linux still queues one connection. The one below takes that place and is
  // never accepted, so a further connect without a time limit would block for good.
  CHECK(listen(listening.Get(), 0) == 0);
  const Fd waiting(socket(AF_UNIX, SOCK_STREAM, 0));  // has asked before
  CHECK(connect(waiting.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0);
  EQUAL(TLIBTeboFileIndexNotify("docs", 0), -1);
}

TEST("both indexes hear of each file and folder that is copied or moved into a share, or out of it") {
  // Between two file systems a move has to copy and delete, while within one it can be a rename,
  // and the queues show the difference.
  for (const char *volume : {"/volume1", "/volume2"}) MountNew("ext4", volume, "20M");
  MakeModel();
  // Gives the queue of files and then that of media, and removes both, so that each check sees
  // just what came since the last one. A missing queue counts as empty.
  const auto heard = [] {
    const std::string queues = "/volume1/@eaDir/docs/TEBO@file_index_queue " + std::string(kMediaQueue);
    return Shell("cat " + queues + " 2> /dev/null; rm -f " + queues);
  };
  // What a folder holds comes before the folder itself. For folders the media queue has A:, where
  // the queue of files has a: as for a file.
  const std::string files = "a:photos/a.jpg\na:photos/sub/b.jpg\na:photos/sub\na:photos\n",
                    media =
                        "a:/volume1/docs/photos/a.jpg\na:/volume1/docs/photos/sub/b.jpg\n"
                        "A:/volume1/docs/photos/sub\nA:/volume1/docs/photos\n";
  TEBOCopyArgs move = kKeepAll, silent = kKeepAll;
  // With eaMode 1 only the index of files hears of the copy, which is why the checks after silent
  // expect no media lines.
  move.move = silent.eaMode = 1;
  Shell("mkdir -p /volume2/web/photos/sub && cd /volume2/web/photos && touch a.jpg sub/b.jpg; chmod -R 777 /volume?");
  EQUAL(TEBOFileCopy("/volume2/web/photos/a.jpg", "/volume1/docs/a.jpg", &kKeepAll), 0);
  EQUAL(heard(), "a:a.jpg\na:/volume1/docs/a.jpg\n");
  EQUAL(TEBOFileCopyDirectory("/volume2/web/photos", "/volume1/docs/photos", &silent), 0);
  EQUAL(heard(), files);
  Shell("rm -r /volume1/docs/photos");
  EQUAL(TEBOFileCopyDirectory("/volume2/web/photos", "/volume1/docs/photos", &move), 0);
  EQUAL(heard(), files + media);
  // The tree stays on its volume, so a single report covers all that is in it: D: and A: for
  // files, N: for media.
  EQUAL(TEBOFileCopyDirectory("/volume1/docs/photos", "/volume1/docs/new", &move), 0);
  EQUAL(heard(), "D:photos\nA:new\nN:/volume1/docs/new:/volume1/docs/photos\n");
  // The tree goes to plain and back, so that it is in docs again for the move below. Media gets an
  // N: line both ways, although plain isn't in its index.
  for (const auto &[from, to] : {std::pair("docs", "plain"), std::pair("plain", "docs")})
    EQUAL(TEBOFileCopyDirectory(Format("/volume1/%s/new", from).c_str(), Format("/volume1/%s/new", to).c_str(), &move),
          0);
  EQUAL(heard(), "D:new\nA:new\nN:/volume1/plain/new:/volume1/docs/new\nN:/volume1/docs/new:/volume1/plain/new\n");
  // On the way to another volume each file and folder is reported as deleted by itself, the
  // contents first.
  EQUAL(TEBOFileCopyDirectory("/volume1/docs/new", "/volume2/web/new", &move), 0);
  EQUAL(heard(),
        "D:new/a.jpg\nD:new/sub/b.jpg\nD:new/sub\nD:new\nD:/volume1/docs/new/a.jpg\n"
        "D:/volume1/docs/new/sub/b.jpg\nD:/volume1/docs/new/sub\nD:/volume1/docs/new\n");
  silent.move = 1;
  EQUAL(TEBOFileCopyDirectory("/volume2/web/new", "/volume1/docs/new", &silent), 0);
  EQUAL(TEBOFileCopyDirectory("/volume1/docs/new/sub", "/volume2/web/sub", &silent), 0);
  EQUAL(heard(), "a:new/a.jpg\na:new/sub/b.jpg\na:new/sub\na:new\nD:new/sub/b.jpg\nD:new/sub\n");
}

TEST("a copy of many files writes to the queues that are there, and waits once for whoever keeps a lock") {
  CallAsItself();
  MakeModel();
  const std::string queues = "/volume1/@eaDir/docs/TEBO@file_index_queue " + std::string(kMediaQueue);
  // The callback can't capture anything if it is to be a plain function pointer, so what it uses
  // is static. The count runs on into the later copy with the same options, so the queues are
  // taken away once.
  static int copied;
  static std::string take = "for i in " + queues + "; do mv $i $i.taken; done";
  TEBOCopyArgs options = kKeepAll;
  options.progress = [](uint64_t, uint64_t) {
    if (++copied == 20) Shell(take);
  };
  Shell("mkdir -p /tmp/photos /tmp/bin/#recycle/x && for i in $(seq 50); do echo $i > /tmp/photos/$i; done");
  EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/volume1/docs/photos", &options), 0);
  // The new and the taken queue are counted together without duplicates: 50 means that no file was
  // lost at the change, and one reported twice does no harm. The folder itself doesn't match
  // photos/. The new queue mustn't be empty either.
  EQUAL(Shell("for i in " + queues + "; do [ -s $i ] && cat $i $i.taken | sort | uniq | grep -c photos/; done"),
        "50\n50\n");
  EQUAL(access("/tmp/teboindex.timestamp", F_OK), 0);  // for the daemon, which doesn't run
  // The source brings a #recycle of its own, which lands at the top of docs, so nothing in it may
  // be queued.
  EQUAL(TEBOFileCopyDirectory("/tmp/bin", "/volume1/docs", &kKeepAll), 0);
  Shell("! grep recycle " + queues);
  // The loop ends once flock -n fails, that is, when the sleeping process really has the lock.
  // Otherwise the copy could get ahead of it.
  Shell(
      "cd /volume1/@eaDir/docs; flock TEBO@file_index_queue sleep 1000 > /dev/null 2>&1 & "
      "while flock -n /volume1/@eaDir/docs/TEBO@file_index_queue true; do sleep 0.05; done");
  const time_t begun = time(nullptr);
  EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/volume1/docs/more", &options), 0);
  // Fifty files in less than 30 seconds leave no room for waiting even a second for each.
  CHECK(time(nullptr) - begun < 30);
  // The locked queue gets its 50 lines as well, though the lock wasn't given back.
  EQUAL(Shell("grep -hc more/ " + queues), "50\n50\n");
}
