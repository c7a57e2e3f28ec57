// Pictures have thumbnails, tags and forks, in folders that belong to root.
#include <dirent.h>
#include <grp.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <tebosdk/ea.h>

#include "base/deadline.h"

#include "tests/caller.h"
#include "tests/copy/copy_test.h"
#include "tests/emulated.h"
#include "tests/faults.h"

namespace {

// Both replace what is in the way. The fields that aren't named are zero, `eaOption` among them.
constexpr TEBOCopyArgs kCopy = {.overwrite = 1}, kMove = {.overwrite = 1, .move = 1};

// A picture whose content and thumbnail are its letter, with two streams.
void MakePicture(const std::string &path, const std::string &letter) {
  // Comes before Put and the thumbnail: it makes the file with its streams, and Put then sets the
  // content to the letter.
  MakeFileWithMetadata(path);
  Put(path, letter);
  const Fd thumbnail(TEBOEAOpen(EA_LAYOUT_FOLDER, path.c_str(), "TEBO_thumb", O_RDWR | O_CREAT, 0));
  CHECK(thumbnail && WriteAll(thumbnail.Get(), letter));
}

// The pictures below /srv, each with its thumbnail and the number of its streams; then the metadata that is no picture's.
std::string Pictures() {
  // A whole picture gives a line such as "./a.jpg aa2": content, thumbnail, number of streams.
  // Without its thumbnail it is "a2", without metadata "a0". The second loop cuts "@Tebo..." off
  // each name in an "@eaDir" and prints the entry if no file of that name lies beside the folder.
  // Last come names that begin with "._", so leftovers of a copy show up too.
  return Shell(R"sh(cd /srv && find . -name '*.jpg' -type f | LC_ALL=C sort | while read -r i; do
    d=$(dirname $i)/@eaDir/$(basename $i); echo "$i $(cat $i)$(cat $d/TEBO_thumb 2> /dev/null)$(ls -d $d@* 2> /dev/null | wc -l)"
  done; find . -path '*/@eaDir/*' -prune | LC_ALL=C sort | while read -r i; do
    n=${i##*/}; [ -f ${i%/@eaDir/*}/${n%@Tebo*} ] || echo $i; done; find . -name '._*')sh");
}

}  // namespace

TEST("users copy and move their pictures after \"chmod -R 755\", without what they may not touch, which stays") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  // What remains in the album when the picture leaves without being able to take its metadata
  // away: the thumbnail's folder and both streams, now without a picture.
  const std::string left =
      "./album/@eaDir/a.jpg\n./album/@eaDir/a.jpg@TeboEAStream\n./album/@eaDir/a.jpg@TeboResource\n";
  // `closed` is what chmod -R gets. In the results "a0" is a picture that came without metadata,
  // "aa2" one that came with all of it, and "ac2" one that lies beside the thumbnail and streams
  // of the picture it replaced, which the user could not remove.
  const struct {
    const char *closed, *source, *target;
    const TEBOCopyArgs &options;
    std::string pictures;
  } cases[] = {
      {"755 album", "album/a.jpg", "album/new.jpg", kMove, "./album/new.jpg a0\n./disk/c.jpg cc2\n" + left},
      {"755 album", "album/a.jpg", "disk/new.jpg", kMove, "./disk/c.jpg cc2\n./disk/new.jpg aa2\n" + left},
      {"755 album", "album/a.jpg", "disk/c.jpg", kMove, "./disk/c.jpg aa2\n" + left},
      {"755 disk", "album/a.jpg", "disk/new.jpg", kMove, "./disk/c.jpg cc2\n./disk/new.jpg a0\n" + left},
      {"755 disk", "album/a.jpg", "disk/new.jpg", kCopy, "./album/a.jpg aa2\n./disk/c.jpg cc2\n./disk/new.jpg a0\n"},
      {"755 disk", "album/a.jpg", "disk/c.jpg", kMove,
       "./disk/c.jpg ac2\n" + left},  // what lies in the way is no hindrance
      {"1777 disk/@eaDir", "album/a.jpg", "disk/c.jpg", kMove, "./disk/c.jpg ac2\n" + left},
      {"755 album", "album", "disk/album", kMove, "./disk/album/a.jpg aa2\n./disk/c.jpg cc2\n" + left},
  };
  for (const auto &[closed, source, target, options, pictures] : cases) {
    Shell("rm -rf /srv/album /srv/disk/*");
    MakePicture("/srv/album/a.jpg", "a");
    MakePicture("/srv/disk/c.jpg", "c");
    // The user gets the folders and the pictures, while "@eaDir" and what is in it stay root's.
    // The mode set by chmod then decides what he can do there.
    Shell(Format("cd /srv && chown 1000 . album disk */*.jpg && chmod -R %s", closed));
    // Changes the effective user only, so that the process can become root again for the checks
    // and the next round.
    CHECK(seteuid(1000) == 0);
    // Sources with a dot in the name are pictures; the one without is the folder "album".
    const auto copy = strchr(source, '.') ? TEBOFileCopy : TEBOFileCopyDirectory;
    // 0 is expected in each case: metadata that can't be moved is no failure of the call.
    EQUAL(copy(Format("/srv/%s", source).c_str(), Format("/srv/%s", target).c_str(), &options), 0);
    CHECK(seteuid(0) == 0);
    EQUAL(Pictures(), pictures);
  }
  // The first source is on the target's volume, the second on another one.
  for (const char *source : {"/srv/plain.jpg", "/srv/disk/plain.jpg"}) {  // which has nothing to bring along
    Shell("cd /srv && rm -rf album disk/* && chown 1000 .");
    MakePicture("/srv/album/a.jpg", "a");
    Put(source, "p");
    // The user may write in the album but not in its "@eaDir", so the old picture's metadata is
    // out of his reach. The move must succeed nevertheless.
    Shell(std::string("cd /srv && chown 1000 album disk album/a.jpg && chmod 755 album/@eaDir && chown 1000 ") +
          source);
    CHECK(seteuid(1000) == 0);
    EQUAL(TEBOFileCopy(source, "/srv/album/a.jpg", &kMove), 0);
    CHECK(seteuid(0) == 0);
    EQUAL(Text("/srv/album/a.jpg"), "p");
  }
}

TEST("both pictures are there with all that belongs to them when one can't replace the other") {
  CallAsItself();
  // The image of a volume lies beside its mount point, as /srv.img does for /srv. Mounted here and
  // bound into /srv afterwards, the btrfs image takes no room from the 60M volume that is to get
  // full.
  MountNew("btrfs", "/media/disk", "200M");  // /srv gets full
  MountNew("ext4", "/srv", "60M");
  Shell("mkdir /srv/disk && mount --bind /media/disk /srv/disk");
  const char *const tooLarge = "head -c 59M /dev/urandom >> disk/@eaDir/a.jpg@TeboResource";
  // Each case has the user, the source and the command that spoils the move. chattr +i closes
  // either the target's whole metadata folder or just one stream, and the large stream doesn't fit
  // on the 60M volume.
  const std::tuple<uid_t, const char *, const char *> cases[] = {{0, "album/a.jpg", "chattr +i old/@eaDir"},
                                                                 {0, "disk/a.jpg", "chattr +i old/@eaDir"},
                                                                 {0, "album/a.jpg", "chattr +i old/@eaDir/*EAStream"},
                                                                 {0, "disk/a.jpg", "chattr +i old/@eaDir/*EAStream"},
                                                                 {0, "disk/a.jpg", tooLarge},
                                                                 {1000, "disk/a.jpg", tooLarge}};
  for (const auto &[user, source, spoil] : cases) {
    Shell("rm -rf /srv/old /srv/album /srv/disk/*");
    MakePicture(std::string("/srv/") + source, "a");
    MakePicture("/srv/old/b.jpg", "b");
    // The extra line tells the target's stream from the one that the source has, and the copy in
    // /tmp is what the target is compared with at the end. Pictures() only counts streams and
    // wouldn't notice an exchange.
    Shell("echo b >> /srv/old/@eaDir/b.jpg@TeboResource; rm -rf /tmp/old; cp -a /srv/old /tmp/old");
    // Taken before the spoiling. The calls below must leave this listing unchanged.
    const std::string before = Pictures();
    Shell(std::string("cd /srv && ") + spoil);
    Shell("chown 1000 /srv/old /srv/disk /srv/*/*.jpg");
    CHECK(seteuid(user) == 0);
    const int result = TEBOFileCopy((std::string("/srv/") + source).c_str(), "/srv/old/b.jpg", &kMove);
    CHECK(seteuid(0) == 0);
    // Needs root, so it comes after seteuid(0). Immutable files would also resist the rm that
    // begins the next round.
    Shell("chattr -R -i /srv/old/@eaDir");
    EQUAL(result, -1);
    EQUAL(Pictures(), before);
    Shell("diff -r /tmp/old /srv/old");
  }
}

TEST("of pictures that get the same name at once, one is there, with what belongs to it") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  // Two sources are on the target's volume and two on another one, so renames and copies compete
  // for the same name.
  const std::string sources[] = {"/srv/1/a.jpg", "/srv/disk/b.jpg", "/srv/2/d.jpg", "/srv/disk/3/e.jpg"};
  // Which process wins depends on timing, hence many rounds. In odd ones a picture is already
  // there, in even ones the folder is empty.
  for (int round = 0; round < 30; round++) {
    Shell("rm -rf /srv/old /srv/[123] /srv/disk/*");
    if (round % 2)
      MakePicture("/srv/old/c.jpg", "c");
    else
      Shell("mkdir /srv/old");
    // The letter is the character before ".jpg": the fifth from the end, "a" for /srv/1/a.jpg.
    for (const std::string &source : sources) MakePicture(source, source.substr(source.size() - 5, 1));
    std::vector<pid_t> workers;
    for (const std::string &source : sources) {
      workers.push_back(fork());
      // The child leaves with 0 only if its move succeeded, and _exit keeps it from running the
      // rest of the test.
      if (workers.back() == 0) _exit(TEBOFileCopy(source.c_str(), "/srv/old/c.jpg", &kMove) != 0);
    }
    for (const pid_t worker : workers) {
      int status;
      waitpid(worker, &status, 0);
      EQUAL(status, 0);
    }
    const std::string letter = Text("/srv/old/c.jpg");
    // Each mover replaces what it finds, so the first picture can't be the one that remains.
    CHECK(letter != "c");
    // Any of the four may win, but its thumbnail must have the same letter. Since this is the
    // whole listing, no source, stream or temporary name may be left.
    EQUAL(Pictures(), Format("./old/c.jpg %s%s2\n", letter.c_str(), letter.c_str()));
  }
}

TEST("a picture that takes another one's place while that moves has its own metadata there") {
  CallAsItself();
  MountNew("ext4", "/srv");
  // In the first case "b" replaces the picture that has just arrived as "new.jpg", and the mover
  // still succeeds. In the second "a" and "b" change places while the thumbnail of "a" is being
  // prepared; the move fails and nothing arrives.
  const struct {
    const char *target, *place;
    int lock;           // holds the mover up
    const char *ready;  // what is there then
    unsigned how;
    int result;
    const char *pictures;
  } cases[] = {{"old/new", "old/new", LOCK_EX, "new.jpg", 0, 0, "./old/c.jpg cc2\n./old/new.jpg bb2\n"},
               {"old/c", "album/a", LOCK_SH, "@eaDir/._copy-%d-0/TEBO_thumb", RENAME_EXCHANGE, -1,
                "./album/a.jpg bb2\n./album/b.jpg aa2\n./old/c.jpg cc2\n"}};
  for (const auto &[target, place, lock, ready, how, result, pictures] : cases) {
    Shell("rm -rf /srv/album /srv/old");
    for (const char *picture : {"album/a", "album/b", "old/c"})
      MakePicture(Format("/srv/%s.jpg", picture), strchr(picture, '/') + 1);
    const Fd folder = Open("/srv/old/@eaDir", O_RDONLY | O_DIRECTORY);
    // Taken before the fork, so that the mover can't get past the metadata folder before the
    // renames below are done.
    CHECK(flock(folder.Get(), lock) == 0);
    const pid_t mover = fork();
    // The child compares the result with the expected one itself, so an exit status of 0 is right
    // for the failing case too.
    if (mover == 0) _exit(TEBOFileCopy("/srv/album/a.jpg", Format("/srv/%s.jpg", target).c_str(), &kMove) != result);
    std::string sign = std::string("/srv/old/") + ready;
    // The temporary name contains the mover's process id, which is known only after the fork.
    if (const size_t at = sign.find("%d"); at != std::string::npos) sign.replace(at, 2, std::to_string(mover));
    // Waits until the mover has come to the point that the case needs, or until the deadline is
    // over.
    for (const Deadline end(10); access(sign.c_str(), F_OK) != 0 && !end.IsOver();) usleep(100);
    // For the place "album/a" `name` is "a" and `to` is "/srv/album/".
    const std::string name = strchr(place, '/') + 1, to = "/srv/" + std::string(place, strchr(place, '/') + 1);
    // The picture goes with its thumbnail folder and both streams, four renames in all. For
    // "album/a" the second one exchanges /srv/album/@eaDir/b.jpg with /srv/album/@eaDir/a.jpg.
    for (const auto &[before, after] : {std::pair("", ".jpg"),
                                        {"@eaDir/", ".jpg"},
                                        {"@eaDir/", ".jpg@TeboResource"},
                                        {"@eaDir/", ".jpg@TeboEAStream"}})
      CHECK(renameat2(AT_FDCWD, Format("/srv/album/%sb%s", before, after).c_str(), AT_FDCWD,
                      Format("%s%s%s%s", to.c_str(), before, name.c_str(), after).c_str(), how) == 0);
    // Lets the mover go on, which now meets a picture other than the one it knows.
    flock(folder.Get(), LOCK_UN);
    int status;
    waitpid(mover, &status, 0);
    EQUAL(status, 0);
    EQUAL(Pictures(), pictures);
  }
}

TEST("a picture that is moved twice at once, or moved while it is copied, is there with what belongs to it") {
  CallAsItself();
  MountNew("btrfs", "/srv", "200M");
  MountNew("ext4", "/srv/disk", "60M");
  for (const TEBOCopyArgs &first : {kCopy, kMove})
    for (const bool exists : {false, true}) {
      Shell("rm -rf /srv/album /srv/disk/*");
      MakePicture("/srv/album/a.jpg", "a");
      if (exists) MakePicture("/srv/disk/a.jpg", "b");
      TEBOCopyArgs options = first;
      options.eaOption = 1;
      // Runs in the middle of the outer call: another process moves the same picture to the same
      // target, and the callback waits for its end. A second report would start a move of a source
      // that no longer exists, and the status would not be 0.
      options.progress = [](uint64_t, uint64_t) {
        const pid_t other = fork();
        if (other == 0) _exit(TEBOFileCopy("/srv/album/a.jpg", "/srv/disk/a.jpg", &kMove) != 0);
        int status;
        waitpid(other, &status, 0);
        EQUAL(status, 0);
      };
      EQUAL(TEBOFileCopy("/srv/album/a.jpg", "/srv/disk/a.jpg", &options), -1);  // the source has gone
      EQUAL(TLIBCErrGet(), kErrVanished);
      // What is there came from the inner move. The outer call, which fails, must neither damage
      // it nor leave anything of its own.
      EQUAL(Pictures(), "./disk/a.jpg aa2\n");
    }
}

TEST("whoever may write beside a picture that root replaces gets nobody's folder deleted") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  for (const std::string source : {"/srv/disk/a.jpg", "/srv/album/a.jpg"}) {
    MakePicture(source, "a");
    // Copying 50M takes a while, so a temporary name, if there is one, can be seen for longer.
    // substr cuts off "a.jpg" and leaves the folder.
    Shell("head -c 50M /dev/urandom >> " + source.substr(0, source.size() - 5) + "@eaDir/a.jpg@TeboResource");
    Shell("rm -rf /srv/share");
    MakePicture("/srv/share/a.jpg", "b");
    // Everyone may create, rename and delete in "share". "ann" belongs to another user and only
    // she can open it, so root alone could delete what is in it.
    Shell("cd /srv/share && chmod 777 . && mkdir -m 700 ann && echo 'dear diary' > ann/letter && chown -R 1001 ann");
    const pid_t mallory = fork();
    if (mallory == 0) {  // puts it in the place of whatever has a name for a moment
      // The group comes first: once the user id is no longer root's, the group can't be changed.
      CHECK(setresgid(1002, 1002, 1002) == 0 && setresuid(1002, 1002, 1002) == 0);
      for (;;) {
        DIR *const folder = opendir("/srv/share");
        while (const dirent *entry = readdir(folder)) {
          const std::string name = std::string("/srv/share/") + entry->d_name;
          if (strncmp(entry->d_name, "._", 2) == 0 && unlink(name.c_str()) == 0 &&
              rename("/srv/share/ann", name.c_str()) == 0)
            _exit(0);
        }
        closedir(folder);
      }
    }
    // The result isn't checked, since the other process may make the move fail. What counts is the
    // letter.
    TEBOFileCopy(source.c_str(), "/srv/share/a.jpg", &kMove);
    // The child may have ended already, but it keeps its process id until waitpid, so the signal
    // can't reach another process.
    kill(mallory, SIGKILL);
    int status;
    waitpid(mallory, &status, 0);
    // The search covers the whole share, because "ann" may by now have the name of a temporary
    // file.
    EQUAL(Shell("find /srv/share -name letter -exec cat {} +"), "dear diary\n");
  }
}

TEST("what a killed process has left of a picture's copy belongs to no later one") {
  CallAsItself();
  MountNew("ext4", "/srv");
  MakePicture("/srv/a.jpg", "a");
  // Gives the thumbnail folder the temporary name that a copy in this very process would use, as
  // if an earlier process with the same id had been killed.
  Shell(Format("cd /srv/@eaDir && mv a.jpg ._copy-%d-0", getpid()));
  EQUAL(TEBOFileCopy("/srv/a.jpg", "/srv/b.jpg", &kCopy), 0);
  // Neither picture has a thumbnail now: "b" must not take over the one left behind. The leftover
  // would be listed as well, so it has to be gone.
  EQUAL(Pictures(), "./a.jpg a2\n./b.jpg a2\n");
  EQUAL(Shell("find /srv -type f -links +1"), "");  // nor does it share anything with the source
}

TEST("who has locked a folder holds up nobody who replaces pictures there") {
  CallAsItself();
  MountNew("ext4", "/srv");
  // With many pictures even a short wait for each would add up against the deadline below.
  for (int i = 0; i < 20; i++) MakePicture(Format("/srv/new/%d.jpg", i), "a");
  Shell("cp -a /srv/new /srv/old");
  const Fd folder = Open("/srv/old", O_RDONLY | O_DIRECTORY);
  // A shared lock, held through both calls. An exclusive lock on the same folder can't be had
  // meanwhile.
  CHECK(flock(folder.Get(), LOCK_SH) == 0);
  const Deadline end(15);
  // The copy comes first because it leaves the source in place for the move.
  for (const TEBOCopyArgs &options : {kCopy, kMove}) EQUAL(TEBOFileCopyDirectory("/srv/new", "/srv/old", &options), 0);
  CHECK(!end.IsOver());
}

TEST("what belongs to a picture that moved to another volume is on the disk before the source goes") {
  if (IsEmulated()) TestSkipped("the emulator can't cut a file system off");
  CallAsItself();
  MountNew("ext4", "/tmp/disk");
  MountNew("btrfs", "/srv", "200M");
  MakePicture("/srv/photos/a.jpg", "a");
  // The reference is made first, as the move removes the source.
  Shell("cp -a /srv/photos /tmp/photos; mkdir /tmp/disk/photos");
  EQUAL(TEBOFileCopy("/srv/photos/a.jpg", "/tmp/disk/photos/a.jpg", &kMove), 0);
  uint32_t journalOnly = 1;
  // Comes right after the move without a sync between them, so only what the move itself has
  // brought to the disk survives.
  CHECK(ioctl(Open("/tmp/disk", O_RDONLY).Get(), _IOR('X', 125, uint32_t), &journalOnly) == 0);
  Shell("umount /tmp/disk && mount -o loop /tmp/disk.img /tmp/disk && diff -r /tmp/photos /tmp/disk/photos");
}

TEST(
    "pictures take the places of others in their volume with all that belongs to them, though the power goes "
    "meanwhile") {
  if (IsEmulated()) TestSkipped("the emulator can't cut a file system off");
  CallAsItself();
  MountNew("ext4", "/srv");
  const auto prepare = [] {
    Shell("rm -rf /srv/new /srv/old");
    for (const char *name : {"a.jpg", "b.jpg"})
      for (const std::string folder : {"new", "old"}) MakePicture("/srv/" + folder + '/' + name, folder);
    // The prepared state has to be on the disk before the move begins; otherwise the cut would
    // lose the test's own files.
    Shell("rm -rf /tmp/new; cp -a /srv/new /tmp/new; sync -f /srv");
  };
  const auto move = [] { return TEBOFileCopyDirectory("/srv/new", "/srv/old", &kMove) == 0; };
  prepare();
  SpoilEachWrite(kKilled, move, [&](bool, bool) {
    uint32_t journalOnly = 1;
    CHECK(ioctl(Open("/srv", O_RDONLY).Get(), _IOR('X', 125, uint32_t), &journalOnly) == 0);
    Shell("umount /srv && mount -o loop /srv.img /srv");
    // If the source folder is still there, the move is simply repeated and must then succeed.
    CHECK(access("/srv/new", F_OK) != 0 || move());
    // Temporary names may survive the cut, but the pictures and their metadata must equal the
    // reference.
    Shell("diff -r -x '._copy*' /tmp/new /srv/old");
    prepare();
  });
}

TEST("a picture on btrfs keeps its tags when the folder that it has left is synced, and the power goes") {
  CallAsItself();
  MountNew("btrfs", "/srv", "200M");
  for (const char *folder : {"new", "old"}) MakePicture(Format("/srv/%s/a.jpg", folder), folder);
  // A second entry keeps "new/@eaDir" from becoming empty, so that it is still there to be synced
  // after the move.
  Put("/srv/new/@eaDir/other", "");
  Shell("cp -a /srv/new /tmp/new; sync -f /srv");
  EQUAL(TEBOFileCopy("/srv/new/a.jpg", "/srv/old/a.jpg", &kMove), 0);
  // Syncs only the folder that the metadata has left. Copying the image while it is mounted then
  // catches just what has reached the disk, as a power cut would.
  Shell(
      "sync /srv/new/@eaDir; cp --sparse=always /srv.img /tmp/cut.img; umount /srv; mount -o loop /tmp/cut.img /srv; "
      "[ ! -e /srv/new/a.jpg ] || mv /srv/new /srv/old; rm -f /tmp/new/@eaDir/other /srv/old/@eaDir/other; "
      "diff -r -x '._copy*' /tmp/new /srv/old");
}

TEST("a picture that a user has moved over another one shares nothing with what he couldn't take away") {
  CallAsItself();
  MountNew("ext4", "/srv");
  for (const char *closed : {"755 new/@eaDir", "1777 new/@eaDir", "1777 old/@eaDir"}) {
    Shell("rm -rf /srv/new /srv/old");
    for (const char *folder : {"new", "old"}) MakePicture(Format("/srv/%s/a.jpg", folder), folder);
    // The user owns the pictures and the metadata, but the "@eaDir" folders are root's, and their
    // mode decides what can be renamed or removed there.
    Shell(Format("cd /srv && chown -R 1000 new old && chown 0 */@eaDir && chmod %s", closed));
    CHECK(seteuid(1000) == 0);
    const int result = TEBOFileCopy("/srv/new/a.jpg", "/srv/old/a.jpg", &kMove);
    CHECK(seteuid(0) == 0);
    EQUAL(result, 0);
    EQUAL(Text("/srv/old/@eaDir/a.jpg/TEBO_thumb"), "new");
    // A file with more than one link would mean that the moved picture and the remains at its old
    // name are the same file, and that a change to one changes the other.
    EQUAL(Shell("find /srv -type f -links +1"), "");
  }
  // Nor does the next one of its old name, where only the folder of its thumbnail is closed.
  for (const std::string type : {"ext4", "btrfs"}) {
    const std::string disk = "/srv/" + type;
    MountNew(type, disk, "200M");
    for (const char *folder : {"new", "old"}) MakePicture(disk + '/' + folder + "/a.jpg", folder);
    // "new/@eaDir" belongs to root but keeps its mode; only the thumbnail's folder in it is closed
    // to the user.
    Shell("cd " + disk +
          " && chown -R 1000 new old && chown 0 new/@eaDir new/@eaDir/a.jpg && chmod 755 new/@eaDir/a.jpg");
    CHECK(seteuid(1000) == 0);
    const int result = TEBOFileCopy((disk + "/new/a.jpg").c_str(), (disk + "/old/a.jpg").c_str(), &kMove);
    CHECK(seteuid(0) == 0);
    EQUAL(result, 0);
    // Nothing may stay under the old name, or the next picture called a.jpg would find it as its
    // own.
    EQUAL(Shell("ls " + disk + "/new/@eaDir"), "");
  }
}

TEST("a tagged picture takes another one's place on a full disk") {
  CallAsItself();
  for (const std::string type : {"ext4", "btrfs"}) {
    MountNew(type, "/srv/" + type, "150M");
    Shell("cd /srv/" + type + " && mkdir new old && echo > new/a && cp new/a old/a");
    for (const char *name : {"/new/a", "/old/a"}) MakeFileWithMetadata("/srv/" + type + name);
    // Both resource streams grow by 100K, then "full" takes up the rest of the volume. cat ends
    // with an error when no room is left, hence "|| true".
    Shell("cd /srv/" + type +
          " && head -c 100K /dev/urandom | tee -a new/@eaDir/a@TeboResource old/@eaDir/a@TeboResource > full; "
          "cat /dev/zero >> full || true; sync -f .");
    // There is no room for a second copy of the streams, so the move has to do without one.
    EQUAL(TEBOFileCopy(("/srv/" + type + "/new/a").c_str(), ("/srv/" + type + "/old/a").c_str(), &kMove), 0);
  }
}

TEST(
    "a file that is kept stays as it is, also when its tags are empty") {  // as a container whose program keeps its time
  CallAsItself();
  MountNew("ext4", "/srv");
  for (const std::string letter : {"a", "b"}) {
    MakePicture("/srv/" + letter + "/box.jpg", letter);
    // Both pictures get the same time, so neither is newer than the other.
    Shell("touch -d 2026-01-01 /srv/" + letter + "/box.jpg");
  }
  Shell("truncate -s 0 /srv/b/@eaDir/box.jpg@*");
  // `overwrite` 0 keeps the picture that is there, while `eaOption` is set as well.
  constexpr TEBOCopyArgs kKeep = {.overwrite = 0, .eaOption = 1};
  EQUAL(TEBOFileCopy("/srv/a/box.jpg", "/srv/b/box.jpg", &kKeep), 0);
  EQUAL(Text("/srv/b/box.jpg"), "b");
  // The stream of "b" was emptied above and must now equal that of "a": the tags are filled in
  // although the content stays.
  Shell("cd /srv && cmp a/@eaDir/box.jpg@TeboEAStream b/@eaDir/box.jpg@TeboEAStream");
}

TEST("one picture replaces another with all that belongs to it, or both are there, whatever is refused or killed") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  for (const uid_t user : {0, 1000})
    for (const std::string source : {"album/a.jpg", "disk/a.jpg"}) {
      // A listing is sorted by path, and "./album" and "./disk" both come before "./old", so the
      // source's line is first as long as the source is there.
      const std::string whole = "./old/b.jpg aa2\n", left = "./" + source + " aa2\n";
      const auto prepare = [&] {
        Shell("rm -rf /srv/old /srv/album /srv/disk/*");
        MakePicture("/srv/" + source, "a");
        MakePicture("/srv/old/b.jpg", "b");
        // The target belongs to a third user, but its folder is open to everyone, so user 1000 can
        // replace a picture that isn't his.
        Shell("cd /srv && chmod 777 old && chown -R 2000 old");
        if (user) Shell("cd /srv && chown -R 1000 disk && [ ! -e album ] || chown -R 1000 album");
      };
      // The user is changed just around the call, so that preparing and checking run as root.
      const auto move = [&] {
        CHECK(seteuid(user) == 0);
        const int result = TEBOFileCopy(("/srv/" + source).c_str(), "/srv/old/b.jpg", &kMove);
        CHECK(seteuid(0) == 0);
        return result == 0;
      };
      for (const Fault fault : {kRefused, kKilled}) {
        prepare();
        SpoilEachWrite(fault, move, [&](bool ended, bool done) {
          const std::string now = Pictures();
          const bool isLeft = now.starts_with(left);
          // Once the move has succeeded or the source is gone, the target must have the new
          // picture with its thumbnail and both streams.
          if (done || !isLeft) CHECK(now.starts_with(whole));
          // A move that ended without success leaves both pictures: the target is either as
          // before, or already replaced while the source still exists. Nothing else may be listed
          // then.
          if (ended && !done) CHECK(now == left + "./old/b.jpg bb2\n" || now == left + whole);
          // ls passes over names that begin with a dot, so a killed move may leave hidden
          // temporary files.
          EQUAL(Shell("ls /srv/old"), "@eaDir\nb.jpg\n");  // and nothing else that people see
          // A second try without a fault must succeed from whatever state the first one has left.
          if (isLeft) CHECK(move());
          EQUAL(Text("/srv/old/b.jpg"), "a");
          if (isLeft) CHECK(Pictures().starts_with(whole));
          prepare();
        });
      }
    }
}

KERNEL_TEST(
    "a picture is copied with its tags or not at all when they are too much for its owner's quota, which the code "
    "tells") {
  CallAsItself();
  Shell("modprobe -a loop ext4 quota_v2");
  MountNew("ext4", "/srv", "40M");
  MakeFileWithMetadata("/srv/a");
  // The volume is unmounted because tune2fs changes it on the image, and "to" is made before that,
  // open to everyone.
  Shell(
      "mkdir -m 777 /srv/to; umount /srv; tune2fs -O quota /srv.img > /dev/null; mount -o loop,usrquota /srv.img /srv");
  for (const int files : {1, 2, 3}) {
    // The last of the four numbers is the hard limit on files; the zeros set no limit.
    Shell(Format("setquota -u 1234 0 0 0 %d /srv", files));
    CHECK(seteuid(1234) == 0);
    // The error code is read before seteuid runs, in the same declaration as the call.
    const int result = TEBOFileCopy("/srv/a", "/srv/to/a", &kKeepAll), code = TLIBCErrGet();
    CHECK(seteuid(0) == 0);
    EQUAL(result, files < 3 ? -1 : 0);
    if (result < 0) EQUAL(code, kErrQuota);
    // The picture and its two streams are three files. With a limit of 1 or 2 the copy fails and
    // must take back what it has made. With 3 it just fits, so "@eaDir" isn't charged to this
    // user.
    EQUAL(Shell("find /srv/to -type f | wc -l"), files < 3 ? "0\n" : "3\n");
  }
}
