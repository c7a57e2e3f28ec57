/*
 * Checks how volumes are recognised and recorded: by the identifier in a map and on the disk, by
 * the GUID and partition of an external disk, by their lines in fstab and by the options they are
 * mounted with. The tests write the settings and tables that the library reads and then compare
 * its answers. ShowMount stands in for external disks, so that only the test of mount options
 * needs a block device, which it gets from a loop device.
 */
#include <tebosdk/error.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "tests/copy/copy_test.h"

namespace {

// Holds one line for each volume, its path and its identifier. Writing it anew with another
// volume's line makes the library forget the one under test.
constexpr char kMap[] = "/usr/tebo/etc/volume_uuid.map";

// A USB disk's partition as everybody sees it who asks the mount table.
void ShowMount(const char *path, const char *device) {
  // A tmpfs takes any text as its source, so the mount table names the device although no such
  // disk exists. Neither argument is quoted for the shell.
  Shell(Format("mkdir -p %s && mount -t tmpfs %s %s", path, device, path));
}

}  // namespace

TEST("a volume keeps the identifier that its disk brings, unless that is none") {
  Put(kMap, "/volumeUSB9/usbshare=\"other\"\n");
  ShowMount("/volumeUSB1/usbshare", "/dev/sdq1");
  char uuid[64], again[64];
  EQUAL(TEBOFSUuidGet("/volumeUSB1/usbshare/file", uuid, sizeof uuid), -1);
  EQUAL(TEBOUSBPartsUuidGen("/volumeUSB1/usbshare"), 0);
  EQUAL(TEBOFSUuidGet("/volumeUSB1/usbshare/file", uuid, sizeof uuid), 0);
  EQUAL(strlen(uuid), 36);
  // With its line gone from the map, the same identifier can come back only from the disk.
  Put(kMap, "/volumeUSB9/usbshare=\"other\"\n");
  EQUAL(TEBOUSBPartsUuidGen("/volumeUSB1/usbshare"), 0);
  EQUAL(TEBOFSUuidGet("/volumeUSB1/usbshare", again, sizeof again), 0);
  EQUAL(again, uuid);
  // The 36 characters need a 37th byte for the terminator; a buffer that is too small is refused
  // rather than filled with a part.
  EQUAL(TEBOFSUuidGet("/volumeUSB1/usbshare", again, 36), -1);
  // Writing the new line must have kept that of the other volume.
  EQUAL(TEBOFSUuidGet("/volumeUSB9/usbshare", again, sizeof again), 0);
  EQUAL(again, "other");
  for (const char *path : {"/home", "/volumeUSB2/usbshare"}) EQUAL(TEBOUSBPartsUuidGen(path), -1);

  // A disk may come from anywhere, with anything under that name.
  const std::string file(Trim(Shell("find /volumeUSB1 -name .fsuuid")));
  Put("/precious", "uuid=\"kept\"\n");
  // Reading the pipe would block, /dev/zero never ends and 5G would not fit in a small memory. An
  // identifier from /precious would have 4 characters instead of 36, and one that looks like a
  // path must not be taken over. A folder can't be replaced, so generating fails there, while the
  // map still has the line from the round before.
  for (const char *trick : {"mkfifo %s", "ln -s /precious %s", "ln -s /dev/zero %s", "mkdir %s",
                            "echo 'uuid=\"../../etc/passwd\"' > %s", "truncate -s 5G %s"}) {
    Shell("rm -rf " + file + " && " + Format(trick, file.c_str()));
    const int result = TEBOUSBPartsUuidGen("/volumeUSB1/usbshare");
    EQUAL(Format("%s %d", trick, result), Format("%s %d", trick, strstr(trick, "mkdir") ? -1 : 0));
    EQUAL(TEBOFSUuidGet("/volumeUSB1/usbshare", again, sizeof again), 0);
    EQUAL(strlen(again), 36);
    EQUAL(Text("/precious"), "uuid=\"kept\"\n");
  }
}

TEST("a volume on an external disk tells the disk's identifier and its partition") {
  // Read as bits counted from sda, 0x20 is bit 5 and stands for sdf, and 0x10000 is bit 16 and
  // stands for sdq. The tables below use just these names.
  Put("/etc.defaults/teboinfo.conf",
      "internalportcfg=\"0x1f\"\nesataportcfg=\"0x20\"\nusbportcfg=\"0x10000\"\nmaxdisks=\"5\"\n");
  // The line for sdqa comes first, so a search that compares only the beginning of the name would
  // return the wrong one.
  Put("/tmp/usbguidtab", "sdqa=\"wrong\"\nsdq=\"GUID-Q\"\n");
  Put("/tmp/esataguidtab", "sdf=\"GUID-F\"\n");
  ShowMount("/volumeUSB1/usbshare1-2", "/dev/sdq2");
  ShowMount("/volumeUSB2/usbshare", "/dev/sdq");
  ShowMount("/volumeUSB3/usbshare", "/dev/sdr1");
  ShowMount("/volumeUSB4/usbshare", "/dev/sdq1x");
  ShowMount("/volumeSATA/satashare", "/dev/sdf12");
  ShowMount("/volume1", "/dev/md2");
  // 1 is an external disk, 0 an internal one and -1 one that can't be told, such as sdr, which no
  // table has, or sdq1x with its trailing letter. A whole disk has partition 0, which
  // TEBOUSBGuidGet refuses.
  const struct {
    const char *path;
    int result;
    const char *guid;
    int partition;
    int usbResult;
  } cases[] = {{"/volumeUSB1/usbshare1-2", 1, "GUID-Q", 2, 0},
               {"/volumeUSB1/usbshare1-2/file", 1, "GUID-Q", 2, 0},
               {"/volumeUSB2/usbshare", 1, "GUID-Q", 0, -1},
               {"/volumeUSB3/usbshare", -1, "", -1, -1},
               {"/volumeUSB4/usbshare", -1, "", -1, -1},
               {"/volumeUSB5/usbshare", -1, "", -1, -1},
               {"/volumeSATA/satashare", 1, "GUID-F", 12, -1},
               {"/volume1", 0, "", -1, -1},
               {"/home", -1, "", -1, -1}};
  for (const auto &each : cases) {
    char guid[64] = "", usbGuid[64] = "";
    // Set beforehand, so that the rows without a GUID also show that no partition was reported.
    int partition = -1;
    const int result = TLIBExtDevGuidPartNumGet(each.path, guid, sizeof guid, &partition);
    const int usbResult = TEBOUSBGuidGet(each.path, usbGuid, sizeof usbGuid);
    EQUAL(Format("%s %d %s %d %d", each.path, result, guid, partition, usbResult),
          Format("%s %d %s %d %d", each.path, each.result, each.guid, each.partition, each.usbResult));
    if (usbResult == 0) EQUAL(usbGuid, "GUID-Q");
  }
}

TEST("each mounted volume has its one line in fstab, and all others stay as they are") {
  // The text has a comment that names /volume1, a line with tabs and the longer path /volume10; a
  // careless search for /volume1 would hit the first or the last.
  constexpr char kFstab[] = "/etc/fstab";
  const std::string system =
      "# /dev/md2 /volume1 ext4\n/dev/md0\t/\text4\tdefaults 1 0\n/dev/md3 /volume10 ext4 x 0 0\n";
  // The old line for /volume1 must be replaced, not joined by a second one.
  Put(kFstab, system + "/dev/old\t/volume1\text3 defaults 0 0\n");
  EQUAL(TEBOFstabAddWithOpts("/dev/md2", "/volume1", "ext4", "usrquota"), 0);
  EQUAL(Text(kFstab), system + "/dev/md2 /volume1 ext4 usrquota 0 0\n");
  // Written as it is, the line break would add an entry for the root folder. Escaped, the path
  // stays in one line, and findmnt still finds it by its real name.
  EQUAL(TEBOFstabAdd("/dev/sdq1", "/volumeUSB1/a b\n/dev/x / ext4", "vfat"), 0);
  EQUAL(Shell("findmnt -sno SOURCE,OPTIONS '/volumeUSB1/a b\n/dev/x / ext4' | tr -s ' '"), "/dev/sdq1 defaults\n");
  // The entries for md0, md3, md2 and sdq1; the comment doesn't count.
  EQUAL(Shell("findmnt -sn | wc -l"), "4\n");
  EQUAL(TEBOFstabRemove("/volumeUSB1/a b\n/dev/x / ext4"), 0);
  EQUAL(TEBOFstabRemove("/volume1"), 0);
  // No entry has exactly this path. Removing it succeeds all the same and must not take /volume10
  // along.
  EQUAL(TEBOFstabRemove("/volume"), 0);
  EQUAL(Text(kFstab), system);
  EQUAL(TEBOFstabAdd("/dev/md2", nullptr, "ext4"), -1);
}

TEST("a volume is mounted with what its file system, its model and a pair of machines need") {
  // A pair of machines adds data=ordered and barrier=1 on ext3 and ext4, but not on btrfs. The
  // ext3 row gets its quotas without any supportquota, while "no" turns them off for ext4. teboacl
  // is left out on ext3.
  const struct {
    const char *make, *model, *settings, *options;
    int type;
  } cases[] = {{"mkfs.ext4 -qF", "supportquota=\"yes\"\nsupport_teboacl=\"yes\"\n", "runha=\"yes\"\n",
                "usrjquota=aquota.user,grpjquota=aquota.group,jqfmt=vfsv0,teboacl,data=ordered,barrier=1", FS_EXT4},
               {"mkfs.ext4 -qF", "supportquota=\"no\"\n", "", "defaults", FS_EXT4},
               {"mkfs.ext3 -qF", "support_teboacl=\"yes\"\n", "runha=\"yes\"\n",
                "usrquota,grpquota,data=ordered,barrier=1", FS_EXT3},
               {"mkfs.btrfs -qf", "support_teboacl=\"yes\"\n", "runha=\"yes\"\n", "defaults,teboacl", FS_BTRFS},
               {"mkfs.vfat", "support_teboacl=\"yes\"\n", "runha=\"yes\"\n", "mine", FS_VFAT}};
  Shell("truncate -s 200M /tmp/disk");
  const std::string device(Trim(Shell("losetup -f --show /tmp/disk")));
  for (const auto &each : cases) {
    // The signature of the round before is wiped first, so that the type found is that of the new
    // file system.
    Shell(Format("wipefs -qa %s; %s %s > /dev/null 2>&1", device.c_str(), each.make, device.c_str()));
    Put("/etc.defaults/teboinfo.conf", each.model);
    Put("/etc/teboinfo.conf", each.settings);
    // For vfat this text has to come back unchanged.
    char options[128] = "mine";
    int type = -1;
    EQUAL(TEBOFSMountOptsDetect(device.c_str(), options, sizeof options, &type), 0);
    EQUAL(options, each.options);
    EQUAL(type, each.type);
  }
  Shell("losetup -d " + device);
}
