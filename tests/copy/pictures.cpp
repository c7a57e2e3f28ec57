// Pictures have thumbnails, tags and forks, in folders that belong to root.
#include <tebosdk/ea.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"
#include "tests/faults.h"

namespace {

constexpr TEBOCopyArgs kCopy = {.overwrite = 1}, kMove = {.overwrite = 1, .move = 1};

// A picture whose content and thumbnail are its letter, with two streams.
void MakePicture(const std::string &path, const std::string &letter) {
  MakeFileWithMetadata(path);
  Put(path, letter);
  const Fd thumbnail(TEBOEAOpen(EA_LAYOUT_FOLDER, path.c_str(), "TEBO_thumb", O_RDWR | O_CREAT, 0));
  CHECK(thumbnail && WriteAll(thumbnail.Get(), letter));
}

// The pictures below /srv, each with its thumbnail and the number of its streams; then the metadata that is no picture's.
std::string Pictures() {
  return Shell(R"sh(cd /srv && find . -name '*.jpg' -type f | LC_ALL=C sort | while read -r i; do
    d=$(dirname $i)/@eaDir/$(basename $i); echo "$i $(cat $i)$(cat $d/TEBO_thumb 2> /dev/null)$(ls -d $d@* 2> /dev/null | wc -l)"
  done; find . -path '*/@eaDir/*' -prune | LC_ALL=C sort | while read -r i; do
    n=${i##*/}; [ -f ${i%/@eaDir/*}/${n%@Tebo*} ] || echo $i; done; find . -name '._*')sh");
}

}  // namespace

TEST("users' pictures go with all that belongs to them after \"chmod -R 755\", which closes the system's folders") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  const struct {
    const char *source, *target;
    const TEBOCopyArgs &options;
    const char *pictures;
  } cases[] = {
      {"album/a.jpg", "album/new.jpg", kMove, "./album/b.jpg bb2\n./album/new.jpg aa2\n./disk/c.jpg cc2\n"},
      {"album/a.jpg", "album/b.jpg", kMove, "./album/b.jpg aa2\n./disk/c.jpg cc2\n"},
      {"album/a.jpg", "disk/a.jpg", kMove, "./album/b.jpg bb2\n./disk/a.jpg aa2\n./disk/c.jpg cc2\n"},
      {"album/a.jpg", "disk/c.jpg", kMove, "./album/b.jpg bb2\n./disk/c.jpg aa2\n"},
      {"album/a.jpg", "disk/c.jpg", kCopy, "./album/a.jpg aa2\n./album/b.jpg bb2\n./disk/c.jpg a2\n"},
      {"album/plain.jpg", "disk/c.jpg", kMove, "./album/a.jpg aa2\n./album/b.jpg bb2\n./disk/c.jpg plain0\n"},
      {"album", "disk/album", kMove, "./disk/album/a.jpg aa2\n./disk/album/b.jpg bb2\n./disk/c.jpg cc2\n"},
  };
  for (const auto &each : cases) {
    Shell("rm -rf /srv/album /srv/disk/*");
    for (const char *path : {"album/a.jpg", "album/b.jpg", "disk/c.jpg"})
      MakePicture("/srv/" + std::string(path), std::string(strrchr(path, '/') + 1, 1));
    const std::string source = std::string("/srv/") + each.source, target = std::string("/srv/") + each.target;
    if (source.ends_with("plain.jpg")) Put(source, "plain");
    Shell("cd /srv && chown 1000 . album disk */*.jpg && chmod -R 755 album disk");
    CHECK(seteuid(1000) == 0);
    const int result = (source.ends_with(".jpg") ? TEBOFileCopy : TEBOFileCopyDirectory)(source.c_str(), target.c_str(),
                                                                                         &each.options);
    CHECK(seteuid(0) == 0);
    EQUAL(result, 0);
    EQUAL(Pictures(), each.pictures);
  }
}

TEST("a program that never was root moves pictures without what it may not touch, which becomes no other picture's") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  constexpr char kLeft[] =
      "./album/@eaDir/a.jpg\n./album/@eaDir/a.jpg@TeboEAStream\n./album/@eaDir/a.jpg@TeboResource\n";
  const struct {
    const char *target;
    int result;
    std::string pictures;
  } cases[] = {{"album/new.jpg", 0, std::string("./album/new.jpg a0\n./disk/c.jpg cc2\n") + kLeft},
               {"disk/new.jpg", 0, std::string("./disk/c.jpg cc2\n./disk/new.jpg a0\n") + kLeft},
               {"disk/c.jpg", -1, "./album/a.jpg aa2\n./disk/c.jpg cc2\n"}};
  for (const auto &[target, result, pictures] : cases) {
    Shell("rm -rf /srv/album /srv/disk/*");
    MakePicture("/srv/album/a.jpg", "a");
    MakePicture("/srv/disk/c.jpg", "c");
    Shell("cd /srv && chown 1000 album disk */*.jpg && chmod -R 755 album disk");
    const pid_t user = fork();
    if (user == 0) {
      CHECK(setresgid(1000, 1000, 1000) == 0 && setresuid(1000, 1000, 1000) == 0);
      _exit(-TEBOFileCopy("/srv/album/a.jpg", (std::string("/srv/") + target).c_str(), &kMove));
    }
    int status;
    waitpid(user, &status, 0);
    EQUAL(-WEXITSTATUS(status), result);
    EQUAL(Pictures(), pictures);
  }
}

TEST("both pictures are there with all that belongs to them when one can't replace the other") {
  CallAsItself();
  MountNew("ext4", "/srv", "60M");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  const std::pair<const char *, const char *> cases[] = {
      {"album/a.jpg", "chattr +i old/@eaDir"},
      {"disk/a.jpg", "chattr +i old/@eaDir"},
      {"disk/a.jpg", "head -c 59M /dev/urandom >> disk/@eaDir/a.jpg@TeboResource"}};
  for (const auto &[source, spoil] : cases) {
    Shell("rm -rf /srv/old /srv/album /srv/disk/*");
    MakePicture(std::string("/srv/") + source, "a");
    MakePicture("/srv/old/b.jpg", "b");
    const std::string before = Pictures();
    Shell(std::string("cd /srv && ") + spoil);
    const int result = TEBOFileCopy((std::string("/srv/") + source).c_str(), "/srv/old/b.jpg", &kMove);
    Shell("chattr -i /srv/old/@eaDir");
    EQUAL(result, -1);
    EQUAL(Pictures(), before);
  }
}

TEST("one picture replaces another with all that belongs to it, or both are there, whatever is refused or killed") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("mkdir /srv/disk");
  MountNew("btrfs", "/srv/disk", "200M");
  for (const std::string source : {"album/a.jpg", "disk/a.jpg"}) {
    const std::string whole = "./old/b.jpg aa2\n", left = "./" + source + " aa2\n";
    const auto prepare = [&] {
      Shell("rm -rf /srv/old /srv/album /srv/disk/*");
      MakePicture("/srv/" + source, "a");
      MakePicture("/srv/old/b.jpg", "b");
    };
    const auto move = [&] { return TEBOFileCopy(("/srv/" + source).c_str(), "/srv/old/b.jpg", &kMove) == 0; };
    for (const Fault fault : {kRefused, kKilled}) {
      prepare();
      SpoilEachWrite(fault, move, [&](bool ended, bool done) {
        const std::string now = Pictures();
        const bool isLeft = now.starts_with(left);
        if (done) CHECK(now.starts_with(whole));
        if (ended && !done) CHECK(now == left + "./old/b.jpg bb2\n" || now == left + whole);
        EQUAL(Shell("ls /srv/old"), "@eaDir\nb.jpg\n");  // and nothing else that people see
        if (isLeft) CHECK(move());
        EQUAL(Text("/srv/old/b.jpg"), "a");
        if (isLeft) CHECK(Pictures().starts_with(whole));
        prepare();
      });
    }
  }
}
