/*
 * Checks what the SDK says about mounted file systems and what it unmounts. Most tests mount file
 * systems and compare the answers with fixed values or with what findmnt and df print. The unmount
 * test instead lays a made-up mount table over this process's own and puts a logging script in
 * place of the unmounting program; its steps read and erase that log, so their order counts.
 * Another writes one format after the other to the same loop device, and the last goes through
 * type names, filters and defaults.
 */
#include <tebosdk/fs.h>
#include <tebosdk/user.h>

#include "tests/copy/copy_test.h"
#include "tests/emulated.h"

namespace {

std::string Text(PTLIBSZLIST list) {
  std::string text;
  for (int i = 0; i < list->count; i++) text.append(i ? " " : "").append(list->items[i]);
  return text;
}

std::string Joined(const FS_PATH_FILTER *filter) {
  PTLIBSZLIST folders = TLIBCSzListAlloc(8);
  EQUAL(FSPathEnum(filter, &folders), 0);
  std::string text = Text(folders);
  TLIBCSzListFree(folders);
  return text;
}

// Shows this process a mount table of "PATH TYPE SOURCE OPTIONS" lines: not every kernel has every file system.
void ShowMounts(const std::string &lines) {
  std::string table;
  int id = 100;
  for (const std::string_view line : Split(lines, "\n")) {
    const auto fields = Split(line);
    // The pieces are string_views without a null at their end, hence the lengths for %.*s.
    // "/volume1 ext4 /dev/md2 rw" as the first line becomes "100 1 0:100 / /volume1 rw - ext4
    // /dev/md2 rw"; the counted id is also the minor device number, so no two lines look like the
    // same file system.
    table += Format("%d 1 0:%d / %.*s rw - %.*s %.*s rw\n", id, id, static_cast<int>(fields[0].size()),
                    fields[0].data(), static_cast<int>(fields[1].size()), fields[1].data(),
                    static_cast<int>(fields[2].size()), fields[2].data());
    id++;
  }
  Put("/tmp/mountinfo", table);
  Shell(Format("mount --bind /tmp/mountinfo /proc/%d/mountinfo", getpid()));
}

}  // namespace

TEST("mounted folders are found whatever their names, and a neighbour's name is not taken for a parent") {
  // The names begin alike: /volume1 and /volume10, /volume1/sh and /volume1/share. A comparison
  // that ignores where a name ends would give one the mounts of the other.
  MountNew("ext4", "/volume1");
  MountNew("btrfs", "/volume10", "200M");
  Shell("mkdir -p /volume1/share/iso /volume1/share2/'a b' /volume1/sh && ln -s /volume1/share2 /tmp/link");
  MountNew("ext3", "/volume1/share2/a\\ b", "20M");
  Shell("mount -o remount,ro '/volume1/share2/a b' && touch /volume10/file");
  // hasMount counts the folder itself and what lies below it: /volume10 has 1 with nothing mounted
  // inside, /volume1/share2 has 1 for its "a b" alone. /volume1 is ext4, yet has an ext3 because
  // of that same folder.
  const struct {
    const char *path;
    int isMounted, isPoint, hasMount, hasExt3, type;
  } cases[] = {{"/volume1", 1, 1, 1, 1, FS_EXT4},
               {"/volume1/", 1, 1, 1, 1, FS_EXT4},
               {"/volume1/share", 0, 0, 0, 0, FS_NOT_MOUNTED},
               {"/volume1/sh", 0, 0, 0, 0, FS_NOT_MOUNTED},
               {"/volume1/share2", 0, 0, 1, 1, FS_NOT_MOUNTED},
               {"/tmp/link", 0, 0, 1, 1, FS_NOT_MOUNTED},
               {"/volume1/share2/a b", 1, 1, 1, 1, FS_EXT3},
               {"/volume10", 1, 1, 1, 0, FS_BTRFS},
               {"/proc", 1, 1, 1, 0, FS_OTHER},
               {"/volume", 0, 0, 0, 0, FS_NOT_MOUNTED}};
  for (const auto &each : cases) {
    const int got[] = {TEBOIBlPathMounted(each.path), TEBOFSDirIsMntPoint(each.path), TEBOFSHasMountPoint(each.path),
                       TEBOFSHasMountPointType(each.path, FS_FILTER_EXT3), TEBOFSIsInMountTable(each.path)};
    const int wanted[] = {each.isMounted, each.isPoint, each.hasMount, each.hasExt3, each.type};
    for (int i = 0; i < 5; i++)
      if (got[i] != wanted[i])
        TestFailed(__FILE__, __LINE__, Format("question %d on %s: %d, not %d", i, each.path, got[i], wanted[i]));
  }
  // The prefix is plain text and not a folder, so /volume matches although nothing is mounted
  // there. The folders come in the order they were mounted; sorted by name, "/volume1/share2/a b"
  // would stand before /volume10.
  const FS_PATH_FILTER volumes = {.prefix = "/volume"}, readOnly = {.prefix = "/volume", .access = FS_READ_ONLY};
  EQUAL(Joined(&volumes), "/volume1 /volume10 /volume1/share2/a b");
  EQUAL(Joined(&readOnly), "/volume1/share2/a b");

  char text[PATH_MAX];
  EQUAL(TEBOFSMntPathGet("/volume1/missing", text, sizeof text), 0);
  EQUAL(text, "/volume1");
  EQUAL(TEBOFSMntPathGet("/tmp/link/a b/x", text, sizeof text), 0);
  EQUAL(text, "/volume1/share2/a b");
  EQUAL(TEBOFSMntPathGet("/volume1/missing/too", text, sizeof text), -1);

  const std::string device = Shell("findmnt -no SOURCE /volume10");
  EQUAL(TEBOVolPathToDevPath("/volume10/file", text, sizeof text), 0);
  EQUAL(std::string(text) + "\n", device);
  EQUAL(TEBOVolPathToDevPath("/volume1/share2/a b", text, sizeof text), 0);  // still on that volume's disk
  EQUAL(std::string(text) + "\n", Shell("findmnt -no SOURCE /volume1"));
  EQUAL(TEBOVolPathToDevPath("/tmp", text, sizeof text), -1);
  EQUAL(TEBOFSTypeGetFromDisk("/volume10/file"), FS_BTRFS);

  // A btrfs subvolume has a device number of its own without being mounted, so that number alone
  // doesn't prove a mount point.
  Shell("btrfs -q subvolume create /volume10/sub");
  EQUAL(TEBOFSPathIsUnderMntPoint("/volume1/share2/a b"), 1);
  EQUAL(TEBOFSPathIsUnderMntPoint("/volume1/share2"), 0);
  if (!IsEmulated()) EQUAL(TEBOFSPathIsUnderMntPoint("/volume10/sub"), 0);  // else btrfs isn't asked
  EQUAL(TEBOFSPathIsUnderMntPoint("/tmp"), -1);
}

TEST("a mounted file system is described with its size, what is free and whether it takes writes") {
  MountNew("ext4", "/volume1");
  MountNew("btrfs", "/volume3", "200M");
  Shell("mkdir /volume2 && mount -o remount,ro /volume3");
  PTLIBSZLIST paths = TLIBCSzListAlloc(3);
  for (const char *path : {"/volume1", "/volume2", "/volume3"}) TLIBCSzListPush(&paths, path);
  FS_INFO **infos;
  // The result counts the mounted folders, 2 of 3, while the array has a place for each path;
  // /volume2 is a plain folder and leaves a null.
  EQUAL(FSInfoGetAll(paths, &infos), 2);
  CHECK(infos[0] && !infos[1] && infos[2]);
  EQUAL(infos[0]->type, FS_EXT4);
  EQUAL(infos[0]->access, FS_READ_WRITE);
  EQUAL(infos[2]->type, FS_BTRFS);
  EQUAL(infos[2]->access, FS_READ_ONLY);
  // The SDK's free size has to equal df's avail, which is less than all free blocks because ext4
  // holds some back for root.
  EQUAL(Format("%s %llu %llu\n", infos[0]->device, static_cast<unsigned long long>(infos[0]->total),
               static_cast<unsigned long long>(infos[0]->free)),
        Shell("df -B1 --output=source,size,avail /volume1 | tail -1 | tr -s ' '"));
  FSInfoFree(infos[0]);
  FSInfoFree(infos[2]);
  free(infos);
  TLIBCSzListFree(paths);
  FS_INFO *info;
  EQUAL(FSInfoGet("/volume2", &info), 0);
  CHECK(!info);
}

TEST("images and remote folders of users are unmounted where they are asked for, and nothing else") {
  // The script's last command sets its exit status, so it fails for /volume1/busy and succeeds for
  // other folders.
  Put("/usr/tebo/bin/tebomount", "#!/bin/bash\necho \"$@\" >> /tmp/calls\n[ \"$2\" != /volume1/busy ]\n");
  Shell("mkdir -p /var/services /volume1/homes && ln -sfn /volume1/homes /var/services/homes");
  ShowMounts(
      "/volume1 ext4 /dev/md2 rw\n/volume1/s cifs //a/b rw\n/volume1/s/iso iso9660 /dev/loop1 ro\n"
      "/volume1/s/disk vfat /dev/sdq1 rw\n/volume1/sx udf /dev/loop2 ro\n/volume1/homes/ann/iso iso9660 /dev/loop3 ro\n"
      "/volume1/homes/@DH-X/1/bob/iso iso9660 /dev/loop4 ro\n/volume1/busy udf /dev/loop5 ro\n");
  const auto calls = [] {
    const std::string text = Shell("cat /tmp/calls 2> /dev/null; rm -f /tmp/calls");
    return text;
  };
  // /volume1/s/disk is vfat and matches the filter, but it is neither an image nor a remote
  // folder, so it stays.
  EQUAL(TEBOFSISORemoteUnmount("/volume1", FS_FILTER_VFAT, 1), 0);
  EQUAL(calls(), "");
  // The image inside goes first, since a folder can't be unmounted while something is mounted in
  // it. /volume1/sx is udf too, but a neighbour and not below /volume1/s.
  EQUAL(TEBOFSISORemoteUnmount("/volume1/s/", FS_FILTER_ISO9660 | FS_FILTER_UDF | FS_FILTER_CIFS, 1), 0);
  EQUAL(calls(), "--remove /volume1/s/iso\n--remove /volume1/s\n");
  EQUAL(TEBOFSISORemoteUnmount("/volume1/s", FS_FILTER_ISO9660 | FS_FILTER_CIFS, 0), 0);
  EQUAL(calls(), "--remove /volume1/s\n");
  EQUAL(TEBOFSISORemoteUnmountHomeMp(AUTH_LOCAL, FS_FILTER_ISO9660), 0);
  EQUAL(calls(), "--remove /volume1/homes/ann/iso\n");
  EQUAL(TEBOFSISORemoteUnmountHomeMp(AUTH_DOMAIN, FS_FILTER_ISO9660), 0);
  EQUAL(calls(), "--remove /volume1/homes/@DH-X/1/bob/iso\n");
  EQUAL(TEBOFSISORemoteUnmount("/volume1/busy", FS_FILTER_UDF, 1), -1);
}

KERNEL_TEST("a remote folder whose server doesn't answer is detached") {
  Put("/tmp/smb.conf",
      "[global]\nmap to guest = Bad User\nguest account = nobody\nlog file = /tmp/smbd.log\n"
      "[remote]\npath = /srv\nguest ok = yes\n");
  // smbd needs a while until it listens, so the mount is tried up to 60 times, a second apart.
  // exec leaves the loop and the shell with the status of ls; without any success the status is 1.
  Shell(
      "modprobe cifs; mkdir -p /volume1/far /var/lib/samba/private /run/samba; "
      "smbd -F -s /tmp/smb.conf < /dev/null > /dev/null 2>&1 & echo $! > /tmp/smbd.pid; "
      "for i in $(seq 60); do mount -t cifs -o ip=127.0.0.1,username=nobody9,password=x,vers=3.0 "
      "//127.0.0.1/remote /volume1/far 2> /dev/null && exec ls /volume1/far; sleep 1; done; exit 1");
  // The minus means the whole process group, since smbd serves a connection in a child process.
  // The kernel keeps the connections of stopped processes open, so the client waits instead of
  // getting an error.
  Shell("kill -STOP -$(cat /tmp/smbd.pid)");
  const time_t start = time(nullptr);
  EQUAL(TEBOFSISORemoteUnmount("/volume1", FS_FILTER_CIFS, 1), 0);
  CHECK(time(nullptr) < start + 60);  // and not some minutes
  Shell("kill -CONT -$(cat /tmp/smbd.pid); ! grep /volume1/far /proc/mounts");
}

TEST("what a device holds is told from its content, whatever was on it before") {
  // Nothing is wiped between the cases, so their order counts: the two printf commands write 11
  // bytes and leave the btrfs superblock at 64 KiB as it was. The last ext4 is made without
  // extents, 64-bit numbers and checksums and therefore counts as ext3.
  const struct {
    const char *make;
    int type;
  } cases[] = {{"mkfs.btrfs -qf", FS_BTRFS},
               {"mkntfs -qQF", FS_NTFS},
               {"mkfs.ext4 -qF", FS_EXT4},
               {"mkfs.btrfs -qf", FS_BTRFS},
               {"printf '\\353v\\220EXFAT   ' | tee", FS_UNKNOWN},  // what formats such disks leaves the btrfs in a gap
               {"printf '\\353X\\220-FVE-FS-' | tee", FS_UNKNOWN},
               {"mkfs.vfat -F 32", FS_VFAT},
               {"mkfs.ext3 -qF", FS_EXT3},
               {"mkfs.ext4 -qF -b 1024 -N 22600", FS_EXT4},  // a number that begins like an HFS+
               {"mkfs.ext4 -qF -O ^extents,^64bit,^metadata_csum", FS_EXT3}};
  Shell("truncate -s 200M /tmp/disk");
  char device[64];
  CopyText(device, sizeof device, Trim(Shell("losetup -f --show /tmp/disk")));
  // A disk of zeros is an error, unlike the foreign content below, which gets the type FS_UNKNOWN.
  EQUAL(TEBOFSTypeGetFromDisk(device), -1);
  EQUAL(TLIBCErrGet(), kErrNotSupported);
  for (const auto &each : cases) {
    Shell(Format("%s %s > /dev/null 2>&1", each.make, device));
    const int type = TEBOFSTypeGetFromDisk(device);
    if (type != each.type) TestFailed(__FILE__, __LINE__, Format("%s made a type %d", each.make, type));
    EQUAL(BlPartitionIsExt3(device), type == FS_EXT3 || type == FS_EXT4);
  }
  Shell(Format("losetup -d %s", device));
}

TEST("types have names, numbers and filters, and a model has a default") {
  char name[16];
  for (int type = 0; type < FS_TYPE_COUNT; type++) {
    EQUAL(TEBOFSGetFSNameById(type, name, sizeof name), 0);
    EQUAL(TEBOFSGetFSIdByName(name), type);
    EQUAL(FSIsMatchSkipFS(type, TEBOFSType2fsFilter(name)), type <= FS_HFSPLUS ? 1 : -1);
  }
  EQUAL(TEBOFSGetFSNameById(FS_TYPE_COUNT, name, sizeof name), -1);
  EQUAL(TEBOFSType2fsFilter("btrfs"), 0x200);
  EQUAL(FSIsMatchSkipFS(FS_EXT4, FS_FILTER_EXT3), 0);
  uint64_t limit;
  // A default that isn't accepted gives -1 as the type, but the limit is still that of ext4.
  // 0xFFFFFC00000 is 16 TiB less 4 MiB, and 0x6C0000000000 is 108 TiB.
  const struct {
    const char *settings;
    int type;
    uint64_t limit;
  } cases[] = {{"", FS_EXT4, 0xFFFFFC00000},
               {"defaultfs=\"btrfs\"\n", FS_BTRFS, 0x6C0000000000},
               {"defaultfs=\"xfs\"\n", -1, 0xFFFFFC00000}};
  for (const auto &each : cases) {
    Put("/etc.defaults/teboinfo.conf", each.settings);
    EQUAL(TEBOFSDefaultTypeGet(), each.type);
    EQUAL(TEBOFSGetFSSizeLimit(&limit), 0);
    EQUAL(limit, sizeof(void *) == 8 ? each.limit : 0xFFFFFC00000);
  }
}
