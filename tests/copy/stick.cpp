// What somebody has prepared on a disk of his own, which is mounted without devices and without other owners' programs.
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"

// Each way of carrying the folder meets the same four traps: a device node, a set-id program, a
// program with a capability, and a set-id file among the metadata.
TEST("what is on somebody's stick opens no disk and runs as nobody else in its new place, however it gets there") {
  CallAsItself();
  static constexpr char kStick[] = "/volumeUSB1/usbshare/web", kVolume[] = "/volumeUSB2/usbshare/web";
  MountNew("ext4", "/volumeUSB1/usbshare", "60M");
  MountNew("ext4", "/volumeUSB2/usbshare", "60M");
  const struct {
    int (*carry)();
    // Names as the find further down prints them, sorted and with a space after each, so "disk "
    // means that the node alone stays behind and "" that nothing does.
    const char *left;  // on the stick
  } ways[] = {
      {[] { return TEBOFileCopyDirectory(kStick, kVolume, &kKeepAll); }, "disk photo program raised "},
      {[] {
         TEBOCopyArgs move = kKeepAll;
         move.move = 1;
         return TEBOFileCopyDirectory(kStick, kVolume, &move);
       },
       "disk "},
      {[] { return ShareMove(kStick, kVolume, SHARE_MOVE_BOTH, nullptr); }, ""},
      {[] { return ShareMove(kStick, kVolume, SHARE_MOVE_STRAIGHT, nullptr); }, ""},
      {[] { return TEBOCopyDirToExternal(kStick, kVolume, 0, &kKeepAll); }, ""},
  };
  for (const auto &way : ways) {
    // The node bears the numbers of the second volume's own disk, so a carried one would open that
    // disk, and to everybody with its mode 666. The traps are laid while devices and set-id
    // programs are allowed, and the last remount forbids both again before anything is carried.
    Shell(
        "mount -o remount,dev,suid /volumeUSB1/usbshare; rm -rf /volumeUSB?/usbshare/*; mkdir -p "
        "/volumeUSB1/usbshare/web && cd /volumeUSB1/usbshare/web && mkdir -p sub @eaDir/photo && chmod 2775 sub && "
        "echo 1 > photo && mknod -m 666 disk b $(stat -c '%Hd %Ld' /volumeUSB2/usbshare) && for i in program raised "
        "@eaDir/photo/TEBO_id; do cp /usr/bin/id $i; done && chmod 6755 program @eaDir/photo/TEBO_id && setcap "
        "cap_setuid+ep raised && mount -o remount,nodev,nosuid /volumeUSB1/usbshare");
    EQUAL(way.carry(), 0);
    // find and getcap must print nothing: no block device, no set-id file, no capability. Folders
    // are left out of that find because sub is to keep its 2775. Only the plain copy brings no
    // metadata along.
    EQUAL(Shell("cd /volumeUSB2/usbshare && find . -type b -o ! -type d -perm /6000; getcap -r .; stat -c '%n %a' "
                "web/[!@]* | sort; ls web/@eaDir/photo 2> /dev/null; :"),
          std::string("web/photo 644\nweb/program 755\nweb/raised 755\nweb/sub 2775\n") +
              (way.left == std::string_view("disk photo program raised ") ? "" : "TEBO_id\n"));
    EQUAL(Shell("cd /volumeUSB1/usbshare && find . ! -type d ! -path '*@eaDir*' -printf '%f\n' | sort | tr '\\n' ' '"),
          way.left);
  }
  // A file that other programs have moved is followed by what belongs to it.
  Shell(
      "mount -o remount,dev,suid /volumeUSB1/usbshare; cd /volumeUSB1/usbshare && mkdir -p @eaDir/a && for i in "
      "@eaDir/a@TeboResource @eaDir/a/TEBO_id; do cp /usr/bin/id $i && chmod 6755 $i; done; mknod @eaDir/a/disk b 1 2; "
      "mount -o remount,nodev,nosuid /volumeUSB1/usbshare; rm -rf /volumeUSB2/usbshare/*; touch "
      "/volumeUSB2/usbshare/a");
  // Only the metadata moves here, since a is already in its new place. The node among it would
  // show up as a/disk in the list below.
  EQUAL(TEBOEARename("/volumeUSB1/usbshare/a", "/volumeUSB2/usbshare/a", -1, nullptr), 0);
  EQUAL(Shell("cd /volumeUSB2/usbshare && find @eaDir ! -type d -printf '%P %m\n' | sort; find /volumeUSB1/usbshare "
              "-name 'TEBO*'"),
        "a/TEBO_id 755\na@TeboResource 755\n");
  // Nor is there a program among the metadata on a volume, where clients write it.
  Shell("chmod 6755 /volumeUSB2/usbshare/@eaDir/a/TEBO_id /volumeUSB2/usbshare/@eaDir/a@TeboResource");
  // The bits set just above must be gone in /srv too, so 6755 becomes 755.
  EQUAL(TEBOEARename("/volumeUSB2/usbshare/a", "/srv/a", FS_EXT4, nullptr), 0);
  EQUAL(Shell("find /srv/@eaDir ! -type d -printf '%P %m\n' | sort"), "a/TEBO_id 755\na@TeboResource 755\n");
}
