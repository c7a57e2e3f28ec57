#include <fcntl.h>
#include <sys/wait.h>
#include <tebosdk/sata.h>
#include <tebosdk/volume.h>

#include "tests/machine/disks.h"

namespace {

constexpr char kVolume[] = "/volumeSATA/satashare";

// Tries to let the disk on the eSATA port go: "refused", "gone", or what doesn't fit together.
std::string PullOut() {
  const int result = TEBOSATAHotPullOut("sdf");
  const bool isThere = access("/sys/block/sdf", F_OK) == 0, isListed = !Text("/tmp/satatab").empty();
  if (result == -1 && isThere && isListed) return "refused";
  return result == 0 && !isThere && !isListed ? "gone" : Format("%d %d %d", result, isThere, isListed);
}

void PlugIn() {
  Shell(
      "for host in /sys/class/scsi_host/*; do echo '- - -' > $host/scan; done; "
      "for i in $(seq 300); do [ ! -b /dev/sdf3 ] || break; sleep 0.1; done; udevadm settle");
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
}

}  // namespace

KERNEL_TEST("no disk leaves while anything uses it, in whatever way, and each leaves when nothing does") {
  PrepareDisks();
  Shell("mkdir -p /usr/tebo/etc; touch /usr/tebo/etc/esatano_guid.map /tmp/satatab; modprobe loop");
  MakePartitions("sda", 100);
  Shell("mkfs.ext4 -q -F /dev/sda1 && mkdir /srv/inside && mount /dev/sda1 /srv/inside");
  EQUAL(TEBOSATAEjectDisk("sda"), -1);
  CHECK(access("/sys/block/sda", F_OK) == 0);

  // The disk of another appliance: only what its users had there is mounted.
  Shell(
      "printf '2048,4980480,83\n4982528,4194304,82\n9437184,,83\n' | sfdisk -q -X dos /dev/sdf && udevadm settle && "
      "mkfs.ext4 -q -F /dev/sdf1 100M && mkswap -q /dev/sdf2 && mkfs.ext4 -q -F /dev/sdf3 200M");
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  EQUAL(Shell("grep -o '^/dev/sdf[^ ]*' /proc/mounts"), "/dev/sdf3\n");
  EQUAL(TLIBVolumeExternalUnmount("sdf", 1), 0);

  Shell(
      "printf '2048,100M,83\n,100M,82\n,100M,83\n' | sfdisk -q -X dos /dev/sdf && udevadm settle && wipefs -qa "
      "/dev/sdf3 && "
      "mkfs.ext4 -q -F /dev/sdf1 && mkswap -q /dev/sdf2");
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  const std::string mountPoint(Trim(Shell("findmnt -no TARGET /dev/sdf1")));
  FillFolder(mountPoint);
  const struct {
    const char *use, *end;
  } uses[] = {
      {"swapon /dev/sdf2", "swapoff /dev/sdf2"},
      {"dmsetup create secret --table '0 2048 linear /dev/sdf3 0'", "dmsetup remove --retry secret"},
      // A program that writes without a file system.
      {"(exec sleep 999 > /dev/null 2>&1 9>> /dev/sdf3) & echo $! > /tmp/pid", "kill $(cat /tmp/pid)"},
      {"mkdir /srv/dev; cp -a /dev/sdf3 /srv/dev/disk; (exec sleep 999 > /dev/null 2>&1 9>> /srv/dev/disk) & echo $! > "
       "/tmp/pid",
       "kill $(cat /tmp/pid)"},
  };
  for (const auto &each : uses) {
    Shell(each.use);
    if (const std::string said = PullOut(); said != "refused") TestFailed(__FILE__, __LINE__, each.use + (": " + said));
    CheckFolder(mountPoint);  // which nobody had to leave
    Shell(each.end);
  }

  // What is mounted inside goes first, also a folder of the disk that is mounted elsewhere, and a program on it is ended.
  Shell(Format("cd %s && mkdir inner && truncate -s 8M image && mkfs.ext4 -q image && mount -o loop image inner",
               mountPoint.c_str()));
  Shell(Format("mkdir /srv/home && mount --bind %s /srv/home", mountPoint.c_str()));
  Shell(Format("(cd %s && exec sleep 999 > /dev/null 2>&1) &", mountPoint.c_str()));
  const pid_t other = fork();  // somebody presses the button twice
  if (other == 0) _exit(TEBOSATAHotPullOut("sdf") == 0 ? 0 : 1);
  const int result = TEBOSATAHotPullOut("sdf");
  int status;
  waitpid(other, &status, 0);
  CHECK(result == 0 || status == 0);
  Shell("rmdir /srv/home");  // it was there before the disk
  CHECK(access("/sys/block/sdf", F_OK) != 0 && Text("/proc/mounts").find("/dev/sdf") == std::string::npos);
  PlugIn();
  CheckFolder(mountPoint);

  // A service with a mount table of its own still writes when the disk has left the system's table.
  Put("/tmp/service", Format("#!/bin/sh\necho $$ > /tmp/pid\nwhile sleep 0.1; do echo more >> %s/book; touch "
                             "/tmp/writes; done\n",
                             mountPoint.c_str()));
  Shell("setsid unshare -m /tmp/service < /dev/null > /dev/null 2>&1 & until [ -e /tmp/writes ]; do sleep 0.1; done");
  for (int i = 0; i < 2; i++) {
    EQUAL(PullOut(), "refused");
    EQUAL(Shell("findmnt -no TARGET /dev/sdf1"), mountPoint + '\n');
  }
  Shell("kill $(cat /tmp/pid)");
  EQUAL(PullOut(), "gone");
  PlugIn();
  CheckFolder(mountPoint);

  // A disk that was torn out is let go, though a process still uses it, and users are told.
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[DeviceEjectedImproperly]\nSubject: %DEVICE_NAME% was torn out\n");
  Put("/usr/tebo/bin/tebopxmnotify", "#!/bin/sh\necho \"$@\" >> /tmp/told\n");
  Shell(Format("(exec sleep 999 > /dev/null 2>&1 9>> %s/book) & echo 1 > /sys/block/sdf/device/delete",
               mountPoint.c_str()));
  EQUAL(PullOut(), "gone");
  CHECK(Text("/proc/mounts").find(kVolume) == std::string::npos);
  Shell("for i in $(seq 300); do grep 'was torn out' /tmp/told && exit; sleep 0.1; done; exit 1");
  Shell("umount /srv/inside");
}
