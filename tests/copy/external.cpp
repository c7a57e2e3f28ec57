/*
 * Moves and copies whole shares between two mounted volumes with TEBOCopyDirToExternal and checks
 * what is left at the old place, the new one and in @tmp. MakeShare sets the scene and Files lists
 * the result. Many cases interfere halfway: the progress and cancelled callbacks write to the
 * share, swap folders or start a second copy while the first one runs. These callbacks are plain
 * functions without captures, so what they share with their test is static.
 */
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <ucontext.h>

#include "tests/copy/copy_test.h"
#include "tests/faults.h"

namespace {

// Both volumes have a "web": the one on /volume2 holds a stale file that has to survive or step
// aside, and @tmp/other stands for somebody else's copy under way. The icon in @eaDir belongs to
// the share but lies outside its folder.
void MakeShare() {
  MountNew("ext4", "/volume1");
  MountNew("ext4", "/volume2");
  Shell(
      "cd /volume1 && mkdir -p web/sub @eaDir && echo page > web/index && echo more > web/sub/page && echo icon > "
      "@eaDir/web@TeboResource && mkdir -p /volume2/web /volume2/@tmp/other && echo stale > /volume2/web/old");
}

#ifdef __x86_64__
// The appliance's kernel marks a folder as changed when it clears its archive bit; others don't know that command.
void ClearArchiveBits() {
  // The filter below turns that command into SIGSYS, and this handler plays the kernel: it takes
  // the descriptor from the register of the first argument and leaves the call's result in RAX.
  struct sigaction handler = {};
  handler.sa_flags = SA_SIGINFO;
  handler.sa_sigaction = [](int, siginfo_t *, void *context) {
    greg_t *registers = static_cast<ucontext_t *>(context)->uc_mcontext.gregs;
    struct stat status;
    const int folder = static_cast<int>(registers[REG_RDI]);
    // Setting the mode that the folder has already changes nothing but its change time, which is
    // the mark wanted here.
    registers[REG_RAX] = fstat(folder, &status) == 0 ? fchmod(folder, status.st_mode & 07777) : -1;
  };
  // The handler has to be there before the filter, since SIGSYS without one ends the process.
  sigaction(SIGSYS, &handler, nullptr);
  // A jump counts from the next instruction: another call than fcntl skips three and a different
  // command skips one, and both land on the last line, which allows the call. The filter can't be
  // taken off again and holds until the process ends.
  sock_filter filter[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                          BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fcntl, 0, 3),
                          BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[1])),
                          BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0x201, 0, 1),
                          BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_TRAP),
                          BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog program = {std::size(filter), filter};
  CHECK(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0);
}
#endif

// Each path is followed by a space, also the last one, so expected strings end in a space. Empty
// folders don't show.
std::string Files(const char *folder) { return Shell(Format("cd %s && find . -type f | sort | tr '\\n' ' '", folder)); }

}  // namespace

TEST("a share moves to another volume with its metadata, and others' copies stay, and what was in its place") {
  MakeShare();
  const TEBOCopyArgs options = {.move = 1, .keepOwner = 1};
  // The path begins with a volume but leads out of it by "..", and is refused before anything is
  // made in /tmp.
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/../tmp/web", 1, &options), -1);
  EQUAL(Shell("ls /tmp"), "");
  // The third argument decides whether the old folder stays, not options.move: here it is 1 and
  // the share is still on /volume1 afterwards, though move is set.
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web/", 1, &options), 0);
  // The folder that was in the way is renamed beside the new one, with something added after
  // "web.".
  EQUAL(Shell("cat /volume2/web.*/old"), "stale\n");
  Shell("rm -r /volume2/web /volume2/web.*");
  EQUAL(Files("/volume1"), "./@eaDir/web@TeboResource ./web/index ./web/sub/page ");
  // Now the old folder goes, and its icon with it. Doubled and trailing slashes make no
  // difference.
  EQUAL(TEBOCopyDirToExternal("/volume1//web/", "/volume2/web", 0, &options), 0);
  EQUAL(Files("/volume2"), "./@eaDir/web@TeboResource ./web/index ./web/sub/page ");
  EQUAL(Shell("ls /volume1; ls /volume2/@tmp; stat -c %a /volume2/web"), "@tmp\nlost+found\nother\n777\n");
  // Both paths name the same folder once ".." is resolved, so the move succeeds and must not
  // delete what it would have copied.
  EQUAL(TEBOCopyDirToExternal("/volume2/web", "/volume2/../volume2/web", 0, &options), 0);
  EQUAL(Text("/volume2/web/index"), "page\n");
}

TEST("a share that did not arrive whole stays where it is") {
  static int cancelled;
  const struct {
    const char *prepare;
    int cancelled, result;
    const char *left, *arrived;
  } cases[] = {
      // No room; nothing of it takes the new place.
      {"fallocate -l 700M /volume1/web/large 2> /dev/null || head -c 500M /dev/zero > /volume1/web/large; "
       "fallocate -l 200M /volume2/full",
       0, -1, "./index ./large ./sub/page ", "./old "},
      {"true", 1, 0, "./index ./sub/page ", "./old "},
  };
  // Both cases mount on the same folders, so each runs in a child that unmounts them at its end. A
  // check that fails there reaches the parent as an exit status other than 0.
  for (const auto &each : cases) {
    if (fork() == 0) {
      CHECK(unshare(0) == 0);
      MakeShare();
      // In the first case 700M can't be had on a volume of 600M, so head writes 500M instead. With
      // 200M taken on /volume2, less than 400M are left for them.
      Shell(each.prepare);
      cancelled = each.cancelled;
      const TEBOCopyArgs options = {.cancelled = [] { return cancelled; }};
      // A cancelled move returns 0 like a finished one, so only the folders tell that nothing has
      // moved.
      EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options), each.result);
      EQUAL(Files("/volume1/web"), each.left);
      EQUAL(Files("/volume2/web"), each.arrived);
      EQUAL(Shell("ls /volume2/@tmp"), "other\n");
      Shell("umount /volume1 /volume2");
      _exit(0);
    }
    int status;
    wait(&status);
    EQUAL(status, 0);
  }
}

TEST("what was in the place of a share is there again when what is written last finds no room") {
  MountNew("ext4", "/volume1", "40M");
  MountNew("ext4", "/volume2", "20M");
  Shell("mkdir /volume1/web /volume2/web && echo page > /volume1/web/index && echo stale > /volume2/web/old");
  // The share is tiny when the copy begins, so it fits. The callback then adds 25M, more than the
  // 20M of the new volume, and this is found out late.
  const TEBOCopyArgs options = {
      .progress = [](uint64_t, uint64_t) { Shell("head -c 25M /dev/urandom > /volume1/web/late"); }};
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options), -1);
  // The stale file is back under its own name, and no part of the copy is left on /volume2.
  EQUAL(Files("/volume1") + Files("/volume2"), "./web/index ./web/late ./web/old ");
}

TEST("what somebody puts in the place of a share's copy doesn't become the share") {
  MakeShare();
  // The callback runs repeatedly, and "mine" keeps it from swapping twice. It moves the growing
  // copy out of @tmp/web and puts a folder with the same names there.
  const TEBOCopyArgs options = {.progress = [](uint64_t, uint64_t) {
    Shell("cd /volume2/@tmp && [ -e mine ] || { mv web mine && mkdir -p web/sub; }");
  }};
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options), -1);
  EQUAL(Files("/volume1/web") + Files("/volume2/web"), "./index ./sub/page ./old ");
}

TEST("what is written to a share while it moves goes along, and what copies leave out") {
  MakeShare();
  Shell("touch /volume1/web/._index && chattr +i /volume1/web/sub/page");  // the old folder can't be deleted to its end
  static int steps;
  const TEBOCopyArgs options = {.progress = [](uint64_t, uint64_t) {
    // The second call is the one that acts, so the change and the rival copy happen once.
    if (++steps != 2) return;
    // "next" is as long as "page", so the size doesn't give the change away. Its time does: index
    // gets its former time plus one second.
    Shell("cd /volume1/web && touch -r index time && echo next > index && touch -r time -d +1sec index");
    // Nor does it go to a second place meanwhile.
    if (fork() == 0)
      _exit(TEBOCopyDirToExternal("/volume1/web", "/volume2/b", 0, nullptr) < 0 ? TLIBCErrGet() >> 8 : 0);
    int status;
    wait(&status);
    // The child handed over the upper byte of its error code, since an exit status holds just 8
    // bits.
    EQUAL(WEXITSTATUS(status), 4);
  }};
  // The file that can't be deleted doesn't make the move a failure: everything has arrived, and
  // the old path no longer leads to a share, as the next line shows.
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options), 0);
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, nullptr), -1);  // there is nothing any more
  EQUAL(Files("/volume2/web"), "./._index ./index ./sub/page ./time ");
  EQUAL(Text("/volume2/web/index"), "next\n");
}

#ifdef __x86_64__
TEST("a share that moves is copied once, though its archive bits are to be cleared") {
  MakeShare();
  Shell("mkdir /volume1/web/sub/deep && echo last > /volume1/web/sub/deep/page");
  static std::string copied;
  ClearArchiveBits();
  const TEBOCopyArgs options = {.clearArchiveBit = 1, .cancelled = [] {
                                  Put("/volume1/web/late", "text");
                                  // The time of birth tells a file from a second copy of it, which
                                  // would be born later. The value of the last call stays. Until
                                  // the page is there stat fails, hence the "|| :".
                                  copied = Shell("stat -c %w /volume2/@tmp/web/sub/page 2> /dev/null || :");
                                  return 0;
                                }};
  EQUAL(TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options), 0);
  EQUAL(Files("/volume2/web"), "./index ./late ./sub/deep/page ./sub/page ");
  // Clearing the bits makes the folders look changed. If that counted as new content, the page
  // would be copied again and its birth would differ.
  EQUAL(Shell("stat -c %w /volume2/web/sub/page"), copied);
}
#endif

TEST("a move that was cut off at its end is ended by the next try, with what was written last") {
  // This wipes both volumes, so that each round starts with one page on /volume1 and an empty
  // /volume2.
  const auto prepare = [] { Shell("rm -rf /volume?/* && mkdir /volume1/web && echo page > /volume1/web/index"); };
  const auto move = [] {
    const TEBOCopyArgs options = {.progress = [](uint64_t, uint64_t) { Put("/volume1/web/late", "the only copy"); }};
    return TEBOCopyDirToExternal("/volume1/web", "/volume2/web", 0, &options) == 0;
  };
  MountNew("ext4", "/volume1");
  MountNew("ext4", "/volume2");
  prepare();
  SpoilEachWrite(
      kKilled, move,
      [&](bool ended, bool) {
        // This has to be found out before the next try: when everything had arrived before the
        // kill, a second move finds no share and fails, and that is allowed.
        const bool isDone = access("/volume1/web", F_OK) != 0 && access("/volume2/web/late", F_OK) == 0;
        // From when it is open, the new place is where people work.
        const bool isOpen = Shell("stat -c %a /volume2/web 2> /dev/null || :") == "777\n";
        // After the folder is open somebody changes the page. The next try may still bring "late",
        // but must not put the old page over this one.
        if (isOpen) Put("/volume2/web/index", "theirs");
        // move() stands first so that the next try is made in either case.
        if (!ended) CHECK(move() || isDone);
        EQUAL(Text("/volume2/web/late"), "the only copy");
        EQUAL(Text("/volume2/web/index"), isOpen ? "theirs" : "page\n");
        // The pattern also finds an old folder that was renamed and left behind.
        EQUAL(Shell("ls -d /volume1/*web* 2> /dev/null || :"), "");
        prepare();
      },
      1);
}

KERNEL_TEST("a share goes to an exFAT disk, whether the old folder is kept or not") {
  Shell("modprobe -a loop ext4 exfat");
  MountNew("ext4", "/volumeUSB1/usbshare", "40M");
  MountNew("exfat", "/volumeUSB2/usbshare", "40M");
  Put("/volumeUSB1/usbshare/web/sub/page", "text");
  // The second round finds the copy of the first in its place. access() gives 0 while the old
  // folder is there and -1 when it is gone, which is keepOld - 1.
  for (const int keepOld : {1, 0}) {
    EQUAL(TEBOCopyDirToExternal("/volumeUSB1/usbshare/web", "/volumeUSB2/usbshare/web", keepOld, nullptr), 0);
    EQUAL(Text("/volumeUSB2/usbshare/web/sub/page"), "text");
    EQUAL(access("/volumeUSB1/usbshare/web", F_OK), keepOld - 1);
  }
}
