// Shares that services and homes have: how they are made, and how they move.
#include <tebosdk/error.h>
#include <tebosdk/external.h>
#include <tebosdk/fs.h>
#include <tebosdk/home.h>
#include <tebosdk/servicedata.h>
#include <tebosdk/volume.h>

#include "common/accounts/homes.h"
#include "tests/copy/copy_test.h"
#include "tests/faults.h"
#include "tests/share/shares.h"
#include "tests/user/file_server.h"

namespace {

// kOld and kNew in shares.h spell out the folder web below these two places, so the four paths
// have to change together.
constexpr char kFrom[] = "/volumeUSB1/usbshare", kTo[] = "/volumeUSB2/usbshare";

// Both volumes are file systems of their own, so a folder can't be renamed from one to the other:
// a move between them has to copy. Their images lie beside the mount points, as
// /volumeUSB1/usbshare.img for kFrom, and tests that unmount a disk mount it again from there.
void PutVolumes() {
  PutMachine({"ann", "bob"});
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  Put("/etc/teboinfo.conf", "");
  for (const char *volume : {kFrom, kTo}) MountNew("ext4", volume, "20M");
  Shell("mkdir -p /var/services");
}

// Gives 0 when the share is at kTo afterwards, and -1 with the reason in TLIBCErrGet() when the
// move was refused or failed. Tests with another target call the wrapped function themselves.
int Move(const char *share) { return TLIBServiceShareMoveWraper(share, kTo, 0, 0); }

}  // namespace

// Makes the same six reads over SMB before and after the move, three by eve and three by dan. The
// folder has mode 777 and the share lets in @users, so the owner, group, mode and ACL of the files
// decide; a move that loses one of them can change the answers.
TEST("a moved file is open to whom it was open before, and to nobody else") {
  PutVolumes();
  StartFileServer();
  EQUAL(Set({{nullptr, "eve"}, {nullptr, "dan"}}), "0 0000 0000");
  Shell("echo 'team:x:65540:eve' >> /etc/group; mkdir /volumeUSB1/usbshare/web; chmod 777 /volumeUSB1/usbshare/web");
  EQUAL(StoreShare({.szName = "web", .szPath = "/volumeUSB1/usbshare/web", .szReadWrite = "@users", .browseable = 1}),
        0);
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
  // setfacl shows the ACL's mask where the mode has the group's bits: some had 600 and now shows
  // 660, though g::--- gives the group users nothing. A copy that took the mode without the ACL
  // would open the file to that group. list is readable to its group 65540, which has eve in it
  // and not dan, so it must keep that group too.
  Shell(
      "cd /volumeUSB1/usbshare/web && echo salaries > list && chown eve:65540 list && chmod 640 list && echo mine > "
      "own "
      "&& chown eve:users own && chmod 600 own && echo acl > some && chown eve:users some && chmod 600 some && setfacl "
      "-m u:eve:rw some && setfacl -m g::--- some");
  // /tmp/got is removed first, so that a file from the call before can't pass for an answer. The
  // result is the file's text, or the NT status that smbclient printed when no file came.
  const auto get = [](const char *user, const char *file) {
    return Shell(
        Format("rm -f /tmp/got; smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/web -U %s%%secret -c 'get %s "
               "/tmp/got' > /tmp/said 2>&1; cat /tmp/got 2> /dev/null || grep -o 'NT_[A-Z_]*' /tmp/said",
               user, file));
  };
  const auto all = [&] {
    std::string text;
    for (const char *user : {"eve", "dan"})
      for (const char *file : {"list", "own", "some"}) text += get(user, file);
    return text;
  };
  // Compared with the known text first; otherwise the comparison after the move would also hold if
  // both rounds failed alike.
  const std::string before = all();
  EQUAL(before, "salaries\nmine\nacl\nNT_STATUS_ACCESS_DENIED\nNT_STATUS_ACCESS_DENIED\nNT_STATUS_ACCESS_DENIED\n");
  EQUAL(Move("web"), 0);
  EQUAL(all(), before);
}

#ifdef __x86_64__
// Changes the users in the middle of a move that isn't interrupted: the condition given to
// KillWhen is false every time, so nothing is killed. Afterwards eva, who was eve, must still have
// both her letters, while a new eve and a new dan must get nothing that their namesakes left.
TEST("whoever is made, renamed or deleted while his share and his home move has what is his, and nothing else") {
  PutVolumes();
  StartFileServer();
  EQUAL(TEBOUserHomeEnable(kFrom, nullptr), 0);
  EQUAL(Set({{nullptr, "eve"}, {nullptr, "dan"}}), "0 0000 0000");
  Shell("mkdir -m 777 /volumeUSB1/usbshare/web && echo > /volumeUSB1/usbshare/web/0");
  EQUAL(StoreShare({.szName = "web", .szPath = "/volumeUSB1/usbshare/web", .szReadWrite = "eve,dan", .browseable = 1}),
        0);
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
  // Runs the same commands on web and then on home and joins the answers, so "of eve" twice means
  // that both shares gave the letter. The last : lets the command succeed where there is neither a
  // file nor a status, as after a put that went well, which gives an empty string.
  const auto client = [](const char *user, const char *commands) {
    std::string said;
    for (const char *share : {"web", "home"})
      said +=
          Shell(Format("rm -f /tmp/got; smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/%s -U %s%%secret -c '%s' > "
                       "/tmp/said 2>&1; cat /tmp/got 2> /dev/null || grep -o 'NT_[A-Z_]*' /tmp/said || :",
                       share, user, commands));
    return said;
  };
  for (const char *user : {"eve", "dan"}) {
    Put("/tmp/letter", std::string("of ") + user + "\n");
    EQUAL(client(user, Format("put /tmp/letter %s", user).c_str()), "");
  }
  // As the letters are closed to all but their owners, they still tell the new dan from the old
  // one when the share is opened to @users at the end.
  Shell("chmod 600 /volumeUSB1/usbshare/web/eve /volumeUSB1/usbshare/web/dan");

  // A new eve or dan is denied in web, where the letter of that name is another's, and finds none
  // in home, as the new user's home is not the old one's.
  const auto check = [&] {
    EQUAL(client("eva", "get eve /tmp/got"), "of eve\nof eve\n");
    EQUAL(client("eve", "get eve /tmp/got"), "NT_STATUS_ACCESS_DENIED\nNT_STATUS_OBJECT_NAME_NOT_FOUND\n");
    EQUAL(client("dan", "get dan /tmp/got"), "NT_STATUS_ACCESS_DENIED\nNT_STATUS_OBJECT_NAME_NOT_FOUND\n");
  };
  bool isChanged = false;
  const auto changeOnce = [&] {
    // ls prints nothing for a folder that is missing or empty, so the changes wait until the copy
    // in @tmp has its first entry. They may happen only once, as a second round would rename the
    // new eve instead of the old one.
    if (isChanged || Shell("ls /volumeUSB2/usbshare/@tmp/web 2> /dev/null || :").empty()) return false;
    isChanged = true;
    EQUAL(Set({{"eve", "eva"}}), "0 0000");
    EQUAL(TEBOUserHomeEnable(kTo, nullptr), 0);
    EQUAL(Delete({"dan"}), "0 0000");
    EQUAL(Set({{nullptr, "eve"}, {nullptr, "dan"}}), "0 0000 0000");
    check();
    return false;  // it goes on
  };
  KillWhen(changeOnce, [] { return Move("web"); });
  // Fails if the move ended before its copy was seen, in which case the checks below would say
  // nothing about changes during a move.
  CHECK(isChanged);
  EQUAL(ReadShare("web")->szPath, std::string(kTo) + "/web");
  check();
  // Also where the share opens to all, as what is in it has owners.
  EQUAL(StoreShare({.szName = "web", .szPath = "/volumeUSB2/usbshare/web", .szReadWrite = "@users"}, "web"), 0);
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
  EQUAL(client("dan", "get dan /tmp/got"), "NT_STATUS_ACCESS_DENIED\nNT_STATUS_OBJECT_NAME_NOT_FOUND\n");
}
#endif

// The homes are found by the link /var/services/homes, which has to follow their share. A move
// gives up while another process has the homes locked, and a move of web leaves the link alone. On
// x86_64 the homes' move is also killed while the old homes are being deleted, when the link must
// already lead to the new ones.
TEST("users find their homes where the share has moved") {
  PutVolumes();
  EQUAL(TEBOUserHomeEnable(kFrom, nullptr), 0);
  const pid_t other = fork();  // deletes a user meanwhile
  if (other == 0) {
    const HomesLock lock(5);
    // Tells the parent that the lock is held; without this the move could come first and succeed.
    // pause() then keeps the lock in scope until the parent kills the child.
    Put("/run/locked", "");
    pause();
  }
  while (access("/run/locked", F_OK) != 0) usleep(10000);
  EQUAL(Move("homes"), -1);
  EQUAL(TLIBCErrGet(), kErrLock);
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  // Another share that moves leaves alone what is prepared for the link to them.
  Shell(std::string("ln -s new /var/services/homes.moved; mkdir ") + kOld);
  EQUAL(StoreShare("web", kOld), 0);
  EQUAL(Move("web"), 0);
  EQUAL(Shell("cd /var/services && readlink homes homes.moved"), std::string(kFrom) + "/homes\nnew\n");
#ifdef __x86_64__
  // Also while the old ones are deleted.
  const auto isDeleting = [] {
    // Becomes true when the old folder has its @leaving_homes name and ann's home in it is already
    // gone. Before the renaming the pattern matches nothing, the first test fails, and the : ends
    // the command with no output.
    return Shell(
               "cd /volumeUSB1/usbshare; [ -d @leaving_homes.* ] && [ ! -d @leaving_homes.*/ann ] && echo yes || :") !=
           "";
  };
  KillWhen(isDeleting, [] { return Move("homes"); });
  EQUAL(Shell("readlink /var/services/homes; ls -d /volumeUSB1/usbshare/@leaving_homes.* | wc -l"),
        std::string(kTo) + "/homes\n1\n");
#endif
  // On x86_64 the link leads to kTo already, so this asks for a move to where the homes are, which
  // has to give 0 and leave them in place.
  EQUAL(Move("homes"), 0);
  EQUAL(Shell("readlink /var/services/homes; ls /var/services/homes/"), std::string(kTo) + "/homes\nadmin\nann\nbob\n");
}

TEST("what is being written to a share or a home while it moves arrives whole, or the client hears that it doesn't") {
  PutVolumes();
  StartFileServer();
  EQUAL(TEBOUserHomeEnable(kFrom, nullptr), 0);
  EQUAL(Set({{nullptr, "eve"}}), "0 0000");
  Shell("mkdir -m 777 /volumeUSB1/usbshare/web");
  EQUAL(StoreShare({.szName = "web", .szPath = "/volumeUSB1/usbshare/web", .szReadWrite = "eve"}), 0);
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
  // The database calls the share homes, but a client reaches it as home and sees its own user's
  // folder there, so eve's film lies in homes/eve.
  for (const auto &[section, share, film] :
       {std::tuple("web", "web", "/usbshare/web/film"), {"home", "homes", "/usbshare/homes/eve/film"}}) {
    // More than the server takes before it has read on.
    Shell(
        Format("(head -c 4M /dev/zero; sleep 3; head -c 4M /dev/zero) | smbclient -s /usr/tebo/etc/smb.conf "
               "//127.0.0.1/%s -U eve%%secret -c 'put - film' > /tmp/%s 2>&1 &",
               section, section));
    // The move starts when the film has its first bytes. The 3 seconds between its halves leave
    // time for that while the client still has the file open.
    Shell(Format("until [ -s /volumeUSB1%s ]; do sleep 0.1; done", film));
    EQUAL(Move(share), 0);
    Shell(Format("until grep -q 'putting file\\|NT_STATUS' /tmp/%s; do sleep 0.1; done", section));
    // Two halves of 4 MiB are 2 * 4194304 = 8388608 bytes. The size doesn't matter if the client
    // was told of an error; a shorter film without one is what must not happen.
    if (Text(Format("/tmp/%s", section)).find("NT_STATUS") == std::string::npos)
      EQUAL(Shell(Format("stat -c %%s /volumeUSB2%s", film)), "8388608\n");
  }

  // By other ways than Samba's: one ends in time, and one doesn't.
  EQUAL(TLIBServiceShareMoveWraper("web", kFrom, 0, 0), 0);
  // The text comes after 2 seconds, and the writer holds the file for one more. A move that copied
  // at once would carry an empty log and still give 0.
  Shell("(sleep 2; echo whole; sleep 1) > /volumeUSB1/usbshare/web/log &");
  EQUAL(Move("web"), 0);
  EQUAL(Text("/volumeUSB2/usbshare/web/log"), "whole\n");
  // A job makes its folder again meanwhile.
  Shell(
      "exec > /dev/null 2>&1; cd /volumeUSB2/usbshare; (exec sleep 100) > web/busy & (while mkdir -p web/backup; do "
      "sleep 0.1; done) & until [ -e web/busy ]; do sleep 0.1; done");
  // busy stays open for 100 seconds, so the move gives up and has to put web back, although the
  // loop has made a new folder by that name in the meantime.
  EQUAL(TLIBServiceShareMoveWraper("web", kFrom, 0, 0), -1);
  // web has its mode 777 and its film again, and no copy of it stays on the first disk. The last
  // ls matches a folder whose name begins with "web." and prints what is in it: backup, made by
  // the job and set aside so that the share could have its name back.
  EQUAL(
      Shell("cd /volumeUSB2/usbshare && stat -c %a web && ls ../../volumeUSB1/usbshare && ls -d web/film && ls web.*"),
      "777\n@tmp\nlost+found\nweb/film\nbackup\n");
}

// Makes a move of homes go wrong at one write after another, and asks each time whether its files
// can still be reached. anyMove asks for photo to go to the disk it is already on; this has to be
// enough to put right what a killed move of homes has left.
TEST("a share whose move was cut short has its files, also when a disk is away for a while") {
  PutVolumes();
  constexpr char kOther[] = "/volumeUSB3/usbshare", kLink[] = "/var/services/homes";
  MountNew("ext4", kOther, "20M");
  Shell(std::string("mkdir ") + kOther + "/photo");
  EQUAL(StoreShare("photo", (std::string(kOther) + "/photo").c_str()), 0);
  const std::string old = std::string(kFrom) + "/homes";
  const auto prepare = [&] {
    // -n replaces the link itself; without it ln would follow a link to a folder and make the new
    // link inside. share_moves is removed too, so that one round's remains aren't taken up in the
    // next.
    Shell(Format("rm -rf /volumeUSB[12]/usbshare/* /usr/tebo/etc/share_moves; ln -sfn %s %s", old.c_str(), kLink));
    Put(old + "/file", "letters");
    EQUAL(StoreShare({.szName = "homes", .szPath = old.c_str()}, ReadShare("homes") ? "homes" : nullptr), 0);
  };
  // Joins the letter read by the path in the share's record, the letter read by the link, and the
  // folder's mode. "letters letters 755" thus means that record and link both lead to the files
  // and the folder is open.
  const auto found = [&] {
    const std::string folder = ReadShare("homes")->szPath, mode = Shell("stat -c %a " + folder + " 2> /dev/null || :");
    return Text(folder + "/file") + " " + Text(std::string(kLink) + "/file") + " " + mode;
  };
  const auto anyMove = [&] { EQUAL(TLIBServiceShareMoveWraper("photo", kOther, 0, 0), 0); };
  const struct {
    Fault fault;
    const char *away;
  } cases[] = {{kRefused, nullptr}, {kKilled, nullptr}, {kKilled, kFrom}, {kKilled, kTo}};
  for (const auto &each : cases) {
    prepare();
    SpoilEachWrite(
        each.fault, [] { return Move("homes") == 0; },
        [&](bool ended, bool) {
          // A move that came to its end has to leave the share whole at once. After a kill this is
          // asked only when anyMove has run.
          if (ended) EQUAL(found(), "letters letters 755\n");
          // A job makes its folder again.
          const bool isAway = access(old.c_str(), F_OK) != 0;
          if (isAway) Put(old + "/backup/today", "");
          if (each.away) {
            // With the disk away, its mount point is a bare folder, and the homes made there looks
            // like the share but isn't. It is removed before the disk is mounted again, as the
            // mount would hide it.
            Shell(Format("umount %s", each.away));
            Put(std::string(each.away) + "/homes/backup/today", "");
            anyMove();
            // The other disk has all, or the share waits for this one, and takes nothing else for its own.
            if (std::string(ReadShare("homes")->szPath).starts_with(each.away))
              EQUAL(TLIBServiceShareMoveWraper("homes", kOther, 0, 0), -1);
            else
              EQUAL(found(), "letters letters 755\n");
            Shell(Format("rm -r %s/homes && mount -o loop %s.img %s", each.away, each.away, each.away));
          }
          anyMove();
          EQUAL(found(), "letters letters 755\n");
          EQUAL(Shell("find /usr/tebo/etc -name 'share.*'; ls -d /volumeUSB?/usbshare/@leaving* 2> /dev/null || :"),
                "");
          const std::string folder = ReadShare("homes")->szPath;
          // The file server has to be told of the same folder as the record names, on whichever
          // disk the spoiled move has left the share.
          CHECK(Text("/usr/tebo/etc/smb.conf").find("path=" + folder + '\n') != std::string::npos);
          EQUAL(TLIBServiceShareMoveWraper("homes", kFrom, 0, 0), 0);  // back again
          EQUAL(Text(old + "/file"), "letters");
          prepare();
        },
        3);
  }
  // Its record can't be replaced.
  Shell("cd /usr/tebo/etc && mount --bind teboshare.db teboshare.db && mount -o remount,bind,ro teboshare.db");
  // The database is mounted on itself read-only: it can't be written, nor can a rename put another
  // file in its place, as it is a mount point. The new path can't be recorded, so the share has to
  // stay whole at the old one.
  EQUAL(Move("homes"), -1);
  Shell("umount /usr/tebo/etc/teboshare.db");
  EQUAL(found(), "letters letters 755\n");
  // Its folder is nowhere, and another one by its name is not its own.
  Shell("rm -r " + old);
  Put(std::string(kTo) + "/homes/letter", "private");
  // kFrom is where the record says the share is, and kTo has a folder of the right name with a
  // letter that isn't the share's. The second try with kTo must fail like the first, whatever that
  // one left behind.
  for (const char *volume : {kFrom, kTo, kTo}) EQUAL(TLIBServiceShareMoveWraper("homes", volume, 0, 0), -1);
}

#ifdef __x86_64__
// web is killed when its copy has a file, then removed and made again with new content, while an
// unrelated older file lies at kNew. If a later move took up the broken one, "old" from @tmp or
// "older" from kNew could take the place of "new".
TEST(
    "a share that is made anew or restored after its move was killed stays as it is, whatever lies where it was to "
    "go") {
  PutVolumes();
  for (const char *share : {"web", "photo"}) {
    Put(Format("/volumeUSB1/usbshare/%s/file", share), "old");
    EQUAL(StoreShare(share, Format("/volumeUSB1/usbshare/%s", share).c_str()), 0);
  }
  Put(std::string(kNew) + "/file", "older");
  const auto isCopied = [] { return access("/volumeUSB2/usbshare/@tmp/web/file", F_OK) == 0; };
  KillWhen(isCopied, [] { return Move("web"); });
  Shell(std::string("rm -r ") + kOld);
  Put(std::string(kOld) + "/file", "new");
  // photo goes to kTo and back, with a slash behind the volume: /volumeUSB2/usbshare/ must still
  // be recorded as /volumeUSB2/usbshare/photo. These moves have to leave @tmp empty and the new
  // web untouched.
  for (const char *volume : {kTo, kFrom}) {
    EQUAL(TLIBServiceShareMoveWraper("photo", (std::string(volume) + "/").c_str(), 0, 0), 0);
    EQUAL(ReadShare("photo")->szPath, std::string(volume) + "/photo");
    EQUAL(ReadShare("web")->szPath + Text(std::string(kOld) + "/file"), std::string(kOld) + "new");
    EQUAL(Shell("ls -A /volumeUSB2/usbshare/@tmp"), "");
  }
}

// A leaving folder is named @leaving_, the share's name, one more field and the mode, and is
// itself closed to mode 0. Mounting its volume after a cut has to give it back its name and mode,
// whether VolumeMount or TLIBVolumeExternalPartMount does it.
TEST("a share whose move a power cut has ended has its folder as soon as the volume is mounted") {
  PutVolumes();
  // The copies of some are whole, one has a name that is taken, and one is a link.
  Shell(
      Format("cd %s && mkdir photo @leaving_photo.1.755 @leaving_done.1-2-3.755.carried.17 "
             "@leaving_done.1-2-3.755.recorded.17 && ln -s /etc @leaving_link.1.755",
             kFrom));
  const auto left = [] { return Shell(Format("ls -A %s | grep leaving", kFrom)); };
  // others is read before @leaving_private is made, so a later match with it also shows that this
  // folder no longer has its leaving name.
  const std::string others = left(), disk = Shell(Format("basename $(findmnt -no SOURCE %s) | tr -d '\\n'", kFrom));
  DISK_PARTITION partition = {.kind = 1};
  CopyText(partition.disk, sizeof partition.disk, disk);
  CopyText(partition.name, sizeof partition.name, disk);
  CopyText(partition.path, sizeof partition.path, "/dev/" + disk);
  const Fd held = Open(partition.path, O_RDONLY);  // else it goes with its mount
  // Another user has called somebody's folder so.
  Shell(Format("mkdir -m 700 %s/@leaving_private.1.777", kFrom));
  const auto mount = [&](bool isExternal) {
    return isExternal ? TLIBVolumeExternalPartMount(&partition, FS_EXT4, 1, 1, EXTERNAL_USB_DEVICE)
                      : VolumeMount(partition.path, kFrom);
  };
  for (const bool isExternal : {false, true}) {
    // The dots in my.web.2 must not be taken for those that part the fields behind it: the folder
    // has to become my.web.2 again, not my or my.web.
    const char *share = isExternal ? "my.web.2" : "web";
    const std::string old = std::string(kFrom) + '/' + share;
    Put(old + "/letter", "dear");
    EQUAL(StoreShare(share, old.c_str()), 0);
    const auto isLeaving = [&] {
      // Mode 0 shows that the folder is on its way out. Mounting at this moment must not give it
      // its name back, as the mover still works with it. Returning true then gets the mover
      // killed, and the next mount has to bring the folder back.
      if (Shell(Format("find %s/@leaving_%s.* -prune -perm 0 2> /dev/null || :", kFrom, share)).empty()) return false;
      mount(isExternal);
      EQUAL(access(old.c_str(), F_OK), -1);  // its mover is alive
      return true;
    };
    KillWhen(isLeaving, [&] { return Move(share); });
    Shell(Format("umount %s", kFrom));
    EQUAL(mount(isExternal), 0);
    EQUAL(Text(old + "/letter") + Shell("stat -c ' %a' " + old), "dear 755\n");
    EQUAL(left(), others);
    EQUAL(Move(share), 0);
    EQUAL(Text(Format("%s/%s/letter", kTo, share)), "dear");
  }
  // The folder gets its name back, but the 777 in the leaving name must not widen the 700 it
  // really had.
  EQUAL(Shell(Format("stat -c %%a %s/private", kFrom)), "700\n");
}

// The kill comes when smb.conf names the new folder, so people can work there although the move
// isn't finished. The next move must finish it without copying again, or letter would say old
// instead of mine, and gone would be back.
TEST("whoever works in a share whose move was killed at its end finds all as he left it") {
  PutVolumes();
  Shell(Format("mkdir %s/photo %s && cd %s && echo old | tee letter > gone", kFrom, kOld, kOld));
  EQUAL(StoreShare("photo", (std::string(kFrom) + "/photo").c_str()), 0);
  EQUAL(StoreShare("web", kOld), 0);
  KillWhen([] { return Text("/usr/tebo/etc/smb.conf").find(kNew) != std::string::npos; }, [] { return Move("web"); });
  EQUAL(Shell(std::string("stat -c %a ") + kNew), "755\n");
  Shell(Format("cd %s && echo mine > letter && rm gone", kNew));
  Put(std::string(kOld) + "/page", "");  // another share has the old place now
  EQUAL(StoreShare("pages", kOld), 0);
  EQUAL(TLIBServiceShareMoveWraper("photo", kFrom, 0, 0), 0);
  // The web listed on the first disk is the folder of pages, which has to survive when the remains
  // of the moved web are cleared.
  EQUAL(Shell(Format("cd %s && ls && cat letter && ls -A %s", kNew, kFrom)),
        "letter\nmine\n@tmp\nlost+found\nphoto\nweb\n");
  EQUAL(ReadShare("pages")->szPath, std::string(kOld));
}

TEST("a share that is deleted and made anew where a killed move was deleting its old folder keeps what is new") {
  PutVolumes();
  Shell(Format("mkdir %s/photo", kFrom));
  EQUAL(StoreShare("photo", (std::string(kFrom) + "/photo").c_str()), 0);
  Put(std::string(kOld) + "/letter", "old");
  EQUAL(StoreShare("web", kOld), 0);
  // ls prints the letter's path, beginning with /, while it is there; once it is gone, the message
  // begins with "ls:". That is also so before there is a @leaving_web folder, so the condition
  // below first asks that kOld is gone.
  const auto isDeleting = [] { return Shell("ls /volumeUSB1/usbshare/@leaving_web.*/letter 2>&1 || :")[0] == 'l'; };
  KillWhen([&] { return access(kOld, F_OK) != 0 && isDeleting(); }, [] { return Move("web"); });
  Shell(std::string("rm -r ") + kNew);
  Put(std::string(kOld) + "/letter", "new");
  // Name and path are those that the killed move started from, so they can't show that this is
  // another folder. The move of photo has to finish without taking it for a remnant.
  EQUAL(StoreShare({.szName = "web", .szPath = kOld}, "web"), 0);
  EQUAL(TLIBServiceShareMoveWraper("photo", kFrom, 0, 0), 0);
  EQUAL(Text(std::string(kOld) + "/letter"), "new");
}

TEST("what a killed move has left on a disk that is away doesn't stay hidden there when the share has moved on") {
  PutVolumes();
  MountNew("ext4", "/volumeUSB3/usbshare", "20M");
  Put(std::string(kOld) + "/letter", "dear");
  EQUAL(StoreShare("web", kOld), 0);
  KillWhen([] { return Text("/usr/tebo/etc/smb.conf").find(kNew) != std::string::npos; }, [] { return Move("web"); });
  Shell(Format("ls -d %s/@leaving_web.* && umount %s", kFrom, kFrom));
  // web goes on from the second disk to the third, so when the first one returns, the record names
  // neither place of the killed move.
  EQUAL(TLIBServiceShareMoveWraper("web", "/volumeUSB3/usbshare", 0, 0), 0);
  // Mounted by the plain command rather than by VolumeMount, so clearing the leaving folder is up
  // to the next move.
  Shell(Format("mount -o loop %s.img %s", kFrom, kFrom));
  EQUAL(TLIBServiceShareMoveWraper("web", "/volumeUSB3/usbshare", 0, 0), 0);
  EQUAL(Shell(Format("ls -A %s | grep leaving; cat /volumeUSB3/usbshare/web/letter", kFrom)), "dear");
}
#endif

TEST("links on a prepared disk that are named as what moves leave behind open nothing of the machine") {
  PutVolumes();
  Shell("mkdir -m 700 /secret && echo key > /secret/key");
  for (const char *links :
       {"ln -s /secret @leaving_web.1.777", "ln -s /secret @leaving_web.1.777; mkdir @leaving_web.1.777.late",
        "ln -s /secret @leaving_web.1.777.carried.5.late"}) {
    Shell("rm -rf /volumeUSB?/usbshare/*");
    Put(std::string(kOld) + "/letter", "dear");
    EQUAL(StoreShare({.szName = "web", .szPath = kOld}, ReadShare("web") ? "web" : nullptr), 0);
    Shell(Format("cd %s && %s", kFrom, links));
    EQUAL(Move("web"), 0);
    // If a move followed the link to set the mode in its name, /secret would have 777; if it took
    // the link for the share's old folder, key could turn up beside letter.
    EQUAL(Shell(Format("stat -c %%a /secret; ls %s", kNew)), "700\nletter\n");
  }
}

TEST("an encrypted share doesn't move, and no share takes another one's place") {
  PutVolumes();
  Put("/volumeUSB1/usbshare/@secret@/file", "cipher");
  Put("/volumeUSB1/usbshare/open/file", "clear");
  Put("/volumeUSB1/usbshare/web/page", "new");
  Put("/volumeUSB2/usbshare/web/thesis", "the only copy");
  Shell("mkdir /volumeUSB1/usbshare/secret");
  EQUAL(StoreShare("secret", "/volumeUSB1/usbshare/secret", SHARE_ENCRYPTED | SHARE_LOCKED), 0);
  EQUAL(StoreShare("open", "/volumeUSB1/usbshare/open", SHARE_ENCRYPTED), 0);
  EQUAL(StoreShare("web", "/volumeUSB1/usbshare/web"), 0);
  EQUAL(StoreShare("old pages", "/volumeUSB2/usbshare/web"), 0);
  // What lies in a share that moves would lose its folder, or be written in the clear.
  Shell("mkdir -p /volumeUSB1/usbshare/shelf/inner /volumeUSB1/usbshare/around/opened");
  EQUAL(StoreShare("shelf", "/volumeUSB1/usbshare/shelf"), 0);
  EQUAL(StoreShare("inner", "/volumeUSB1/usbshare/shelf/inner"), 0);
  EQUAL(StoreShare("around", "/volumeUSB1/usbshare/around"), 0);
  EQUAL(StoreShare("opened", "/volumeUSB1/usbshare/around/opened", SHARE_ENCRYPTED), 0);
  Shell("mkdir -p /var/services && ln -sfn /volumeUSB1/usbshare/web /var/services/homes");
  // web is refused because old pages has the folder it would get, /volumeUSB2/usbshare/web. shelf
  // has another share inside, and around an encrypted one, for which the code is that of
  // encryption.
  for (const auto &[share, code] : {std::pair("secret", kErrEncryptedShare),
                                    {"open", kErrEncryptedShare},
                                    {"web", kErrShareExists},
                                    {"shelf", kErrShareExists},
                                    {"around", kErrEncryptedShare}}) {
    EQUAL(Move(share), -1);
    EQUAL(TLIBCErrGet(), code);
    EQUAL(std::string(ReadShare(share)->szPath), std::string(kFrom) + "/" + share);
  }
  EQUAL(Shell("readlink /var/services/homes"), "/volumeUSB1/usbshare/web\n");
  // Nor when its path, or the other one's, is written in another way.
  const struct {
    const char *from, *to;
    int code;
  } paths[] = {{"/volumeUSB1//usbshare/open/", "/volumeUSB2/usbshare/open", kErrEncryptedShare},
               {"/volumeUSB1/usbshare/web", "/volumeUSB2/../volumeUSB2/usbshare//web/", kErrShareExists},
               {"/volumeUSB1/usbshare/web", "/volumeUSB2/../etc/web", kErrBadPath}};
  for (const auto &each : paths) {
    EQUAL(TEBOCopyDirToExternal(each.from, each.to, 0, nullptr), -1);
    EQUAL(TLIBCErrGet(), each.code);
    EQUAL(ShareMove(each.from, each.to, SHARE_MOVE_STRAIGHT, nullptr), -1);
    EQUAL(TLIBCErrGet(), each.code);
  }
  EQUAL(access("/etc/web", F_OK), -1);
  EQUAL(Shell("cd /volumeUSB2/usbshare && find . -type f"), "./web/thesis\n");
}

// A second process moves web, and this one changes the record before the mover can. The mover has
// to build on the record as it then is: it keeps the denial of ann, moves a share now called pages
// into the folder web, and fails without writing anything back when the share is deleted.
TEST("what is set for a share while it moves stays set, and a deleted one doesn't return") {
  PutVolumes();
  const struct {
    const char *name, *denied;  // what becomes of it meanwhile; no name: it is deleted
    const char *left;
  } cases[] = {{"web", "ann", "0 /volumeUSB2/usbshare/web ann"},
               {"pages", "", "0 /volumeUSB2/usbshare/web "},
               {nullptr, "", "-1 none"}};
  for (const auto &each : cases) {
    Shell("rm -rf /volumeUSB?/usbshare/*");
    Put("/volumeUSB1/usbshare/web/page", "text");
    EQUAL(StoreShare("web", "/volumeUSB1/usbshare/web"), 0);
    const pid_t mover = fork();
    if (mover == 0) {
      // The mover stops itself, and waitpid returns at that because of WUNTRACED, so the lock
      // below is held before the move begins.
      raise(SIGSTOP);
      _exit(Move("web") == 0 ? 0 : 1);
    }
    int status;
    waitpid(mover, &status, WUNTRACED);
    CHECK(TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_SHARED, 5) == 0);  // it may read the shares, and waits to change them
    kill(mover, SIGCONT);
    // Waits up to 600 * 0.1 = 60 seconds for the old folder to leave its place. The move is then
    // well under way, but the shared lock held here keeps it from changing the record.
    Shell("for i in $(seq 600); do [ -e /volumeUSB1/usbshare/web ] || exit 0; sleep 0.1; done; exit 1");
    TEBOSHARE_DB *db = TEBOShareDBOpen();
    const TEBOSHARE now = {.szName = each.name, .szPath = "/volumeUSB1/usbshare/web", .szDeny = each.denied};
    // Goes past ChangeShares, which would take and release the lock itself. web is the name the
    // record has so far, so a different szName renames the share.
    EQUAL(each.name ? TEBOShareDBSet(db, "web", &now) : TEBOShareDBDelete(db, "web"), 0);
    TEBOShareDBClose(db);
    TLIBCFileUnlock(LOCK_SHARE);
    waitpid(mover, &status, 0);
    const TestShare share = ReadShare(each.name ? each.name : "web");
    EQUAL((status == 0 ? "0 " : "-1 ") + (share ? share->szPath + std::string(" ") + share->szDeny : "none"),
          each.left);
    if (each.name) EQUAL(ChangeShares([&](TEBOSHARE_DB *all) { return TEBOShareDBDelete(all, each.name); }), 0);
    // pages is deleted by now, so a web found here would be one that the mover had written back
    // under the old name.
    EQUAL(ReadShare("web").get(), nullptr);
  }
}

TEST("a service's share is served and open to administrators, also when its maker was cut off") {
  PutVolumes();
  StartFileServer();
  EQUAL(Set({{nullptr, "eve"}}), "0 0000");
  Shell("sed -i 's/^administrators:.*/&,eve/' /etc/group");
  // With 022 a plain mkdir leaves the group no right to write, so eve's put works only if the
  // maker of the share opens the folder to administrators itself.
  umask(022);
  EQUAL(TLIBServiceShareDefaultShareCreateWrapper("web", "/volumeUSB1/usbshare/web"), 0);
  // That far others came before they told the file server.
  Shell("mkdir -m 777 /volumeUSB1/usbshare/photo");
  EQUAL(StoreShare({.szName = "photo", .szPath = "/volumeUSB1/usbshare/photo", .szReadWrite = "@administrators"}), 0);
  // photo has a folder and a record, but the file server hasn't been told. The call fails because
  // the share exists, and yet the share has to be served afterwards, or the put below would find
  // none.
  EQUAL(TLIBServiceShareDefaultShareCreateWrapper("photo", "/volumeUSB1/usbshare/photo"), -1);
  EQUAL(TLIBCErrGet(), kErrShareExists);
  for (const char *share : {"web", "photo"}) {
    Shell(Format("smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/%s -U eve%%secret -c 'put /etc/hostname file' 2>&1",
                 share));
    CHECK(access(Format("/volumeUSB1/usbshare/%s/file", share).c_str(), F_OK) == 0);
  }
}
