/*
 * These tests switch users' homes on, move them between volumes and switch them off, on file
 * systems mounted for the purpose. The link /var/services/homes is what all users go through: it
 * leads to the folder on the volume in use, or to a fake target while there is none or a move is
 * under way. Most tests start with PutVolumes, act through the library, and then look at the link,
 * the folders with their owners, and the settings. Others cut a move off in the middle, put links
 * in users' places, or come as clients of a file server.
 */
#include <sys/xattr.h>
#include <teboacl.h>
#include <tebosdk/error.h>
#include <tebosdk/home.h>
#include <tebosdk/servicedata.h>

#include "tests/copy/copy_test.h"
#include "tests/faults.h"
#include "tests/user/file_server.h"

// In place of the functions for the lists that this machine's kernel lacks: while the file is there, they are known, and what
// gets an entry is written to it.
static constexpr char kLists[] = "/tmp/lists";
int TEBOACLIsSupport(const char *, int, int, int) { return access(kLists, F_OK) == 0; }
// Notes the real path, with links resolved, so that an entry which went through a link shows up
// under the link's target. The file is opened without being created, so the call fails when the
// lists are not switched on.
int TEBOACLAdd(const char *path, const TEBOACLENTRY *) {
  const Heap<char> real(realpath(path, nullptr));
  const std::string line = std::string(real.get()) + "\n";
  return WriteAll(Open(kLists, O_WRONLY | O_APPEND).Get(), line) ? 0 : -1;
}

namespace {

constexpr char kHomes[] = "/var/services/homes";

// The two volumes are file systems of their own. A rename can't cross from one to the other, so
// moving homes between them has to copy them.
void PutVolumes() {
  PutMachine({"ann", "bob"});
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  Put("/etc/teboinfo.conf", "");
  MountNew("ext4", "/volumeUSB1/usbshare", "20M");
  MountNew("ext4", "/volumeUSB2/usbshare", "20M");
  Shell("mkdir -p /var/services");
}

// Reads the link itself, whether or not its target exists. The newline that readlink prints stays
// in the result, hence the one in every expected text.
std::string Target(const char *link) { return Shell(std::string("readlink ") + link); }

}  // namespace

TEST("homes are switched on, move with their share, and are switched off") {
  PutVolumes();
  PutSpy("user_home_service");
  // Switching off what isn't on gives 0; further down, switching off what was on gives 1.
  EQUAL(TLIBServiceHomeDisablePure(AUTH_LOCAL), 0);
  // A call takes exactly one kind of users: none and two at once are both refused.
  for (const int kind : {0, AUTH_LOCAL | AUTH_DOMAIN})
    EQUAL(TLIBServiceHomeEnablePure("/volumeUSB1/usbshare", kind, 0, 0), -1);
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  EQUAL(Target(kHomes), "/volumeUSB1/usbshare/homes\n");
  EQUAL(Shell("stat -c '%U %a' /volumeUSB1/usbshare/homes/*"), "admin 700\nann 700\nbob 700\n");
  // The hook before the action is told -1, as there is no result yet; the one after it gets the
  // real one.
  EQUAL(Told("--pre", "ACTION AUTH RESULT"), "RESULT=-1 TEBO_AUTH_TYPE=local TEBO_HOME_ACTION=enable ");
  EQUAL(Told("--post", "ACTION RESULT"), "RESULT=0 TEBO_HOME_ACTION=enable ");
  CHECK(Text("/usr/tebo/etc/smb.conf").find("/var/services/homes/%u") != std::string::npos);
  const uint32_t admin = 1024, guest = 1025;
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, &admin), 1);
  // The guest has no home, though homes are on for the other local users.
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, &guest), 0);

  Put("/volumeUSB1/usbshare/homes/ann/letter", "dear");
  // Clients that come back in the middle of a move don't find the old folder.
  Put("/usr/bin/smbcontrol", "#!/bin/sh\n[ $5 != home ] || readlink /var/services/homes > /tmp/meanwhile\n");
  // A copy of sleep under the name smbd gives the machine a process of that name. Its output is
  // sent away so that it doesn't hold the shell's output open for its 100 seconds.
  Shell("cp /bin/sleep /tmp/smbd; /tmp/smbd 100 > /dev/null 2>&1 &");
  EQUAL(TEBOUserHomeEnable("/volumeUSB2/usbshare", nullptr), 0);
  // In the middle of the move the link led to the fake target, neither to the old folder nor to a
  // half-filled new one.
  EQUAL(Text("/tmp/meanwhile"), "/volume1/@fake_home_link\n");
  EQUAL(Target(kHomes), "/volumeUSB2/usbshare/homes\n");
  EQUAL(Text("/var/services/homes/ann/letter"), "dear");
  EQUAL(TEBOUserHomeEnable("/volume3/none", nullptr), -1);  // no such volume: they stay
  EQUAL(Text("/var/services/homes/ann/letter"), "dear");

  // From here two kinds of users share the folder. The link may go to the fake target only when
  // the last of them is switched off.
  EQUAL(TLIBServiceHomeEnablePure("/volumeUSB2/usbshare", AUTH_DOMAIN, 0, 0), 0);
  EQUAL(TLIBServiceHomeDisablePure(AUTH_DOMAIN), 1);
  EQUAL(Target(kHomes), "/volumeUSB2/usbshare/homes\n");  // local users go on
  EQUAL(TLIBServiceHomeDisablePure(AUTH_LOCAL), 1);
  EQUAL(Target(kHomes), "/volume1/@fake_home_link\n");
  EQUAL(Text("/usr/tebo/etc/smb.conf").find("%u"), std::string::npos);
  // Switching homes off takes away the way to them, not what users have in them.
  EQUAL(Text("/volumeUSB2/usbshare/homes/ann/letter"), "dear");
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr), 0);

  // Their volume goes for good.
  for (const int kind : {AUTH_LOCAL, AUTH_DOMAIN})
    EQUAL(TLIBServiceHomeEnablePure("/volumeUSB2/usbshare", kind, 0, 0), 0);
  // With the volume gone for good both kinds are switched off in the settings, also when its path
  // is given with a slash at the end.
  EQUAL(TEBOServiceRemovebyVolume("/volumeUSB2/usbshare/"), 0);
  EQUAL(Text("/etc/teboinfo.conf").find("yes"), std::string::npos);
}

TEST("a move of homes that was cut off is finished or taken back by whoever asks next") {
  PutVolumes();
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  Put("/var/services/homes/ann/letter", "dear");
  // At the start of each round the homes are at from. The functions below hold both pointers by
  // reference, so the swap at the end of a round makes the next one move them back the other way.
  const char *to = "/volumeUSB2/usbshare", *from = "/volumeUSB1/usbshare";
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return TEBOUserHomeEnable(to, nullptr) == 0; },
        [&](bool ended, bool result) {
          // The question itself repairs a move that was cut off, so it has to come before the
          // checks of the link and the folders.
          EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr), 1);
          EQUAL(Text("/var/services/homes/ann/letter"), "dear");
          // What is left of an old folder that couldn't get another name stays.
          if (fault == kRefused && result) Shell(Format("rm -rf %s/*homes*", from));
          EQUAL(Shell("ls -d /volumeUSB?/usbshare/*homes* | wc -l"), "1\n");  // no second copy of all
          if (ended && result) EQUAL(Target(kHomes), std::string(to) + "/homes\n");
          // Whatever the fault left behind, a new move must work, and it brings the homes to a
          // known place for the next round.
          EQUAL(TEBOUserHomeEnable(to, nullptr), 0);
          EQUAL(Text("/var/services/homes/ann/letter"), "dear");
          std::swap(to, from);
        });
#ifdef __x86_64__
  // A job makes its folder again before anybody asks.
  const std::string old = std::string(from) + "/homes";
  // The move is killed at the moment the old folder has lost its name, when the new copy is
  // already complete.
  KillWhen([&] { return access(old.c_str(), F_OK) != 0; }, [&] { return TEBOUserHomeEnable(to, nullptr); });
  // This makes a new folder under the old name with nothing of ann's in it. If the repair took it
  // for the old homes, her letter would be lost.
  Put(old + "/backup/today", "");
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr), 1);
  EQUAL(Text("/var/services/homes/ann/letter"), "dear");
  // The way back finds the job's folder in its place. It is set aside under a name that begins
  // with "homes.", which the next line removes.
  EQUAL(TEBOUserHomeEnable(from, nullptr), 0);
  Shell(Format("rm -r %s/homes.*", from));
#endif
  // The number of the folder that is there now was that of another one, whose copy would be marked so.
  Shell(Format("mkdir %s/homes", to));
  struct stat status;
  CHECK(stat((std::string(from) + "/homes").c_str(), &status) == 0);
  // The mark has the inode number of the present homes but a time that isn't theirs. Inode numbers
  // are used again after a folder is deleted, so the number alone doesn't prove what a folder is a
  // copy of.
  const std::string mark = Format("%llu 1.000000000", static_cast<unsigned long long>(status.st_ino));
  CHECK(setxattr((std::string(to) + "/homes").c_str(), "trusted.tebo.copy-of", mark.data(), mark.size(), 0) == 0);
  Put("/var/services/.homes-move", Format("homes\n%s", to));
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr), 1);
  // The folder with the false mark must still be there: rmdir fails on a missing one, and then
  // nothing is printed.
  EQUAL(Shell(Format("rmdir %s/homes && echo there", to)), "there\n");
  // Users who were created while the homes moved have no home yet.
  Shell("rm -r /var/services/homes/bob; ln -sfn /volume1/@fake_home_link /var/services/homes");
  Shell("ln -s /none /var/services/homes.0123abcd");  // nor has its new place got its name
  Put("/var/services/.homes-move", Format("homes\n%s", to));
  EQUAL(TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr), 1);
  // Asking has made bob's home, and the link with the unfinished name is gone.
  EQUAL(Shell("stat -c %U /var/services/homes/bob; ls /var/services"), "bob\nhomes\n");
}

TEST("what users keep is still theirs when homes have moved, and so is what was in their new place") {
  PutVolumes();
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  // The folder and the file get a group and modes that a plain copy by root would not keep.
  Shell(
      "cd /var/services/homes/ann && mkdir box && echo dear > box/diary && chown -R ann:staff box && chmod 700 box && "
      "chmod 640 box/diary");
  Put("/volumeUSB2/usbshare/homes/bob/thesis", "the only copy");  // of an earlier machine
  EQUAL(TEBOUserHomeEnable("/volumeUSB2/usbshare", nullptr), 0);
  EQUAL(Shell("stat -c '%U %G %a' /var/services/homes/ann/box /var/services/homes/ann/box/diary"),
        "ann staff 700\nann staff 640\n");
  // The folder that was in the new place is kept whole beside the homes and isn't mixed with them.
  // The pattern is needed because the end of its name isn't fixed.
  EQUAL(Shell("cat /volumeUSB2/usbshare/homes.*/bob/thesis"), "the only copy");
}

TEST("remote homes stay while users of another kind have theirs there") {
  PutVolumes();
  // Domain and directory users both have their homes in the one remote folder, so the section and
  // the link must last until both kinds are off.
  Put("/etc/teboinfo.conf", "enableduserhome=\"yes\"\nenableluserhome=\"yes\"\nremote_userhome=\"dirhomes\"\n");
  Shell("ln -s /volumeUSB1/usbshare/dirhomes /var/services/dirhomes");
  EQUAL(TEBOServiceSmbHomeSectionCreate(), 0);
  const auto hasSection = [] {
    PTLIBSZHASH pairs = TLIBCSzHashAlloc(64);
    const int count = TEBOShareRSectionGet("home", &pairs);
    TLIBCSzHashFree(pairs);
    return count > 0;
  };
  // The first kind goes: the call reports success, but directory users still need the section and
  // the link.
  EQUAL(TLIBServiceHomeDisablePure(AUTH_DOMAIN), 1);
  CHECK(hasSection());
  EQUAL(Target("/var/services/dirhomes"), "/volumeUSB1/usbshare/dirhomes\n");
  EQUAL(TEBOServiceRemoteHomeCheckAll(nullptr, 0), 1);
  // Now the last kind goes, and with it the section, while the link turns to the fake target.
  EQUAL(TEBOUpdateLdapUserHome(0), 1);
  CHECK(!hasSection());
  EQUAL(Target("/var/services/dirhomes"), "/volume1/@fake_home_link\n");
  EQUAL(TEBOServiceRemoteHomeCheckAll(nullptr, 0), 0);
}

TEST("a home is made where there is a place for it, and nowhere else") {
  PutVolumes();
  // The text in the buffer shows whether a call wrote to it. For the guest the call succeeds and
  // writes nothing, so a caller can't rely on the result alone to have a path.
  char path[PATH_MAX] = "untouched";
  EQUAL(TEBOServiceHomePathGet("ann", path, sizeof path), -1);
  EQUAL(TLIBCErrGet(), kErrFeatureOff);
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  EQUAL(TEBOServiceHomePathGet("Guest", path, sizeof path), 0);
  EQUAL(path, "untouched");
  Shell("rmdir /volumeUSB1/usbshare/homes/*");
  // The path has 23 characters and needs 24 bytes with its end, so a buffer of 23 is refused.
  EQUAL(TEBOServiceHomePathGet("ann", path, strlen("/var/services/homes/ann")), -1);
  EQUAL(TEBOServiceHomePathGet("ann", path, sizeof path), 0);
  EQUAL(path, "/var/services/homes/ann");
  Shell("mkdir /volumeUSB1/usbshare/homes/bob");  // left by a process that was killed before it gave it to bob
  EQUAL(TLIBServiceHomePathCreate("bob"), 0);
  EQUAL(Shell("stat -c '%U %a' /volumeUSB1/usbshare/homes/*"), "ann 700\nbob 700\n");

  // A link that an administrator has made leads to the user's home; one that a user has put there doesn't count.
  Shell("cd /volumeUSB1/usbshare/homes && mkdir /srv/bob && rmdir bob && ln -s /srv/bob bob");
  EQUAL(TLIBServiceHomePathCreate("bob"), 0);
  EQUAL(Target("/volumeUSB1/usbshare/homes/bob"), "/srv/bob\n");
  Shell("mv /srv/bob /srv/away");  // its disk
  // While the target is away the call fails, rather than putting an empty folder where the link
  // is.
  EQUAL(TLIBServiceHomePathCreate("bob"), -1);
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);  // all others have theirs
  EQUAL(Target("/volumeUSB1/usbshare/homes/bob"), "/srv/bob\n");
  // The rmdir also proves that the call above has made the admin's home again, and chown -h
  // changes the owner of the link, not of its target. Since the link now belongs to ann, bob gets
  // a folder of his own, although the target is back.
  Shell("rmdir /volumeUSB1/usbshare/homes/admin; mv /srv/away /srv/bob; chown -h ann /volumeUSB1/usbshare/homes/bob");
  EQUAL(TLIBServiceHomePathCreate("bob"), 0);
  EQUAL(Shell("stat -c '%F %U' /volumeUSB1/usbshare/homes/bob"), "directory bob\n");

  Put("/etc/teboinfo.conf", Text("/etc/teboinfo.conf") + "supportweblocaluser=\"yes\"\n");
  EQUAL(TLIBServiceHomePathCreate("ann"), 0);  // there is no account of the web server's
  // With web pages switched on, the home is opened to others for passing through but not for
  // listing, and www inside it can be read.
  EQUAL(Shell("stat -c '%U %a' /volumeUSB1/usbshare/homes/ann /volumeUSB1/usbshare/homes/ann/www"),
        "ann 711\nann 755\n");

  PTLIBSZLIST paths = TLIBCSzListAlloc(0);
  Shell("mkdir -p '/volumeUSB1/usbshare/homes/@DH-CORP/61/eve-1000003' /volumeUSB1/usbshare/homes/@tmp");
  // The three are ann, bob and eve, who is found two levels down in the folder of her domain; @tmp
  // is no home.
  EQUAL(TEBOServiceHomePathEnum(&paths, AUTH_ALL), 3);
  EQUAL(paths->items[2], "/volumeUSB1/usbshare/homes/@DH-CORP/61/eve-1000003");
  TLIBCSzListFree(paths);

  Shell("umount /volumeUSB1/usbshare");
  Put("/etc/teboinfo.conf", Text("/etc/teboinfo.conf") + "enableduserhome=\"yes\"\n");
  Shell("echo 'CORP\\\\eve:x:1000003:100::/var/services/homes/@DH-CORP/61/eve-1000003:/bin/sh' >> /etc/passwd");
  // Without its volume the folder is a bare mount point, and a home made there would land on the
  // system's own disk and be hidden by the next mount.
  for (const char *user : {"ann", "CORP\\eve"}) EQUAL(TLIBServiceHomePathCreate(user), -1);
  EQUAL(Shell("ls /volumeUSB1/usbshare"), "");
  EQUAL(Target(kHomes), "/volumeUSB1/usbshare/homes\n");
}

TEST("a link in place of a user's web pages opens nothing behind it to the web server") {
  PutVolumes();
  Shell("useradd http");
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  Put("/etc/teboinfo.conf", Text("/etc/teboinfo.conf") + "supportweblocaluser=\"yes\"\n");
  Shell("ln -s /etc /volumeUSB1/usbshare/homes/ann/www");
  // From here the lists count as supported, and each entry that is added gets noted in this file.
  Put(kLists, "");
  for (const char *user : {"ann", "bob"}) EQUAL(TLIBServiceHomePathCreate(user), 0);
  // Only bob's folder got an entry. Had ann's link been followed, /etc would be in the file as
  // well.
  EQUAL(Text(kLists), "/volumeUSB1/usbshare/homes/bob/www\n");
  Shell("ln -sfn /away /volumeUSB1/usbshare/homes/ann/www");
  EQUAL(TLIBServiceHomePathCreate("ann"), 0);
  // A link that leads nowhere is left alone too, and no folder is made at its target.
  EQUAL(Target("/volumeUSB1/usbshare/homes/ann/www"), "/away\n");
}

TEST("homes of a directory's users stand where the name service looks for them") {
  char path[64];
  EQUAL(TLIBServiceHomePathGetForWinbind(70000, path, sizeof path), 0);
  // The folder between is the number divided by 16384, rounded down: 70000 gives 4 and 16383 gives
  // 0. In this way no folder gets more than 16384 homes. %D and %U stay in the path for winbind to
  // fill in.
  EQUAL(path, "/var/services/homes/@DH-%D/4/%U-70000");
  EQUAL(TLIBServiceHomePathGetForNslcd("corp", "ann", 16383, path, sizeof path), 0);
  EQUAL(path, "/var/services/homes/@LH-CORP/0/ann-16383");
  // A name with slashes would lead out of the folder of homes, so it is refused, as is a buffer
  // too small for the path.
  EQUAL(TLIBServiceHomePathGetForNslcd("corp", "../../etc", 16383, path, sizeof path), -1);
  EQUAL(TLIBServiceHomePathGetForNslcd("corp", "ann", 16383, path, 20), -1);
}

TEST("a client of the file server finds his own home, and nobody else's") {
  PutVolumes();
  StartFileServer();
  // Capitals, a letter beyond ASCII and a space: each must lead to the same folder for the file
  // server and for the library.
  const char *const names[] = {"eve", "Dan", "Jörg", "Bob Smith"};
  for (const char *name : names) EQUAL(Set({{nullptr, name}}), "0 0000");
  Put("/usr/tebo/etc/smb.conf", Text("/usr/tebo/etc/smb.conf") +
                                    "[home]\n\tpath = /var/services/homes/%U\n\tvalid users = %U\n\twritable = yes\n");
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  // The doubled percent sign becomes the single one that separates name and password. "|| :" hides
  // the exit code, so that a refusal comes back as text to compare.
  const auto client = [](const char *share, const std::string &user, const char *command) {
    return Shell(Format("smbclient -t 300 -s /usr/tebo/etc/smb.conf '//127.0.0.1/%s' -U '%s%%secret' -c '%s' 2>&1 || :",
                        share, user.c_str(), command));
  };
  for (const char *name : names) {
    client("home", name, "put /etc/hostname letter");
    // The pattern covers all homes, so one line with the right owner means that the letter is in a
    // single home. It is removed at the end of the round to keep this true for the next name.
    EQUAL(Shell("stat -c %U /var/services/homes/*/letter"), name + std::string("\n"));
    CHECK(client("home", name, "ls").find("letter") != std::string::npos);
    // The same share shows ann her own home, where there is no letter.
    CHECK(client("home", "ann", "ls").find("letter") == std::string::npos);
    // The share with everybody's homes is closed to an ordinary user.
    EQUAL(client("homes$", name, "ls"), "tree connect failed: NT_STATUS_ACCESS_DENIED\n");
    Shell("rm /var/services/homes/*/letter");
  }
}
