#include <signal.h>
#include <sys/personality.h>
#include <tebosdk/fs.h>
#include <tebosdk/quota.h>
#include <tebosdk/volume.h>

#include "tests/space/system_arrays.h"
#include "tests/volume/writer.h"

namespace {

// A mirror for a volume, on disks that it doesn't use to their end yet. The system's own arrays use all disks.
SPACE_INFO *MakeSmallSpace() {
  PrepareDisks();
  MakeSystemArrays();
  // Reading all of a partition that is to serve as swap space takes long, and so does a swap file on the system's volume.
  Shell("ln -sf /bin/true /bin/dd; mkdir /swap");
  const Words disks("/dev/sdb /dev/sdc /dev/sdd");
  SPACE_CREATE_INPUT request = {SPACE_REF_VOLUME, SPACE_DEV_RAID, RAID_1, 0};
  CopyText(request.reference, sizeof request.reference, "/volume1");
  request.disks = disks;
  char path[128];
  if (TEBOSpaceCreate(&request, path, sizeof path) < 0)
    TestFailed(__FILE__, __LINE__, Format("0x%X at %s:%d", TLIBCErrGet(), TLIBCErrorGetFile(), TLIBCErrorGetLine()));
  // Blank disks are alike: comparing all of them takes minutes here.
  Shell(
      Format("cd /sys/block/%s/md; echo frozen > sync_action; echo none > resync_start; echo idle > sync_action; "
             "mdadm -q --grow %s --size=300M; mdadm -q --grow /dev/md1 --raid-devices=4; mdadm --wait /dev/md1; "
             "mdadm --detail /dev/md1 | grep -q 'Active Devices : 4'",
             path + strlen("/dev/"), path));
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet(path, &space), 1);
  return space;
}

// Makes room on the disks and grows the volume, as a kernel must that has too little memory for it.
int Grow(SPACE_INFO *space) {
  Shell(Format("mdadm -q --grow %s --size=max --assume-clean", space->path));
  space->size = uint64_t{3} << 40;
  personality(UNAME26);
  const int result = TEBOVolumeExpand(space);
  personality(0);
  return result;
}

// Unmounts the volume, and takes the room back.
void Finish(const std::string &device) {
  EQUAL(VolumeUnmount("/volume1"), 0);
  EQUAL(TEBOFSCheck(device.c_str()), 0);
  Shell(Format("mdadm -q --grow %s --size=300M", device.c_str()));
}

uint64_t MebibytesOf(const char *folder) { return (TLIBGetFsUsedSize(folder) + TLIBGetFsFreeSize(folder)) >> 20; }

// The system's own swap array has its members, and none serves alone any more.
void CheckSystemSwap(const char *members) {
  EQUAL(Shell("grep -c /dev/sd /proc/swaps || true"), "0\n");
  EQUAL(Shell("cd /sys/block/md1/md && echo dev-* | sed 's/dev-//g'"), members);
  CHECK(access("/tmp/.hwevd_stop_check_md1", F_OK) != 0);
}

// Does something in a process that is killed when it starts a tool, which comes to its end alone.
template <class Work>
void KillAtTool(const char *tool, const Work &work) {
  Shell(Format("mkdir -p /tmp/real && mv /sbin/%s /tmp/real", tool));
  Put(Format("/sbin/%s", tool),
      Format("#!/bin/sh\nkill -9 $(cut -d ' ' -f 4 /proc/$PPID/stat)\nexec /tmp/real/%s \"$@\"\n", tool));
  const pid_t worker = fork();
  if (worker == 0) _exit(work());
  int status;
  waitpid(worker, &status, 0);
  EQUAL(status, SIGKILL);
  while (waitpid(-1, nullptr, 0) > 0) continue;  // a case is the parent of all orphans
  Shell(Format("mv /tmp/real/%s /sbin", tool));
}

}  // namespace

KERNEL_TEST("a volume is made on a space, and grows while it is used, with more swap where the kernel needs it") {
  SPACE_INFO *space = MakeSmallSpace();
  const std::string device = space->path;
  Shell("echo 'supportquota=\"yes\"' >> /etc.defaults/teboinfo.conf; mv /sbin/resize2fs /sbin/resize2fs.real");
  Put("/sbin/resize2fs", "#!/bin/sh\ncat /proc/swaps > /tmp/swaps\nexec /sbin/resize2fs.real \"$@\"\n");
  constexpr uint32_t kUser = 1500;
  constexpr float kLimit = 5;
  for (const int type : {FS_EXT4, FS_BTRFS}) {
    EQUAL(TEBOVolumeCreate(space, type), 0);
    FillFolder("/volume1");
    const pid_t writer = StartWriter("/volume1/growing");
    if (type == FS_EXT4) EQUAL(TEBOQuotaSetByUID(kUser, device.c_str(), &kLimit, 1), 0);
    const uint64_t before = MebibytesOf("/volume1");
    EQUAL(Grow(space), 0);
    CHECK(MebibytesOf("/volume1") > before + 100);
    CheckFolder("/volume1");
    if (type == FS_EXT4) {
      CheckSystemSwap("sda2 sdb2 sdc2 sdd2\n");
      EQUAL(Shell("grep -o '/dev/sd[a-z]*[0-9]' /tmp/swaps"), "/dev/sdd2\n");  // two members hold the array meanwhile
      Shell("! setpriv --reuid=1500 --clear-groups sh -c 'head -c 9000000 /dev/zero > /volume1/@tmp/big'");
      TEBO_QUOTA quota{};
      EQUAL(TEBOQuotaGetByUID(kUser, device.c_str(), &quota), 0);
      EQUAL(quota.quota, kLimit);
      // Somebody has his own data there next time.
      Shell("mdadm -q /dev/md1 --fail /dev/sdd2 --remove /dev/sdd2 && mkfs.ext4 -q -F /dev/sdd2");
    } else {
      CheckSystemSwap("sda2 sdb2 sdc2\n");
      Shell("e2fsck -fn /dev/sdd2");
    }
    EQUAL(TLIBVolumeTableUpdate(), 0);
    VolumeReadaheadAllset();
    EQUAL(Shell("cat /sys/block/" + device.substr(5) + "/queue/read_ahead_kb"), "2048\n");
    Finish(device);  // the writer is asked to end
    EQUAL(waitpid(writer, nullptr, 0), writer);
  }
  TEBOSpaceInfoFree(space);
}

KERNEL_TEST("a volume whose making or growth was cut off is made or grows again, and keeps its files") {
  SPACE_INFO *space = MakeSmallSpace();
  const auto make = [space] { return TEBOVolumeCreate(space, FS_EXT4); };
  const auto grow = [space] { return Grow(space); };
  KillAtTool("mkfs.ext4", make);
  EQUAL(make(), 0);
  FillFolder("/volume1");
  for (const char *tool : {"mkswap", "resize2fs"}) {
    KillAtTool(tool, grow);
    CheckFolder("/volume1");
  }
  EQUAL(grow(), 0);
  CHECK(MebibytesOf("/volume1") > 400);
  CheckFolder("/volume1");
  CheckSystemSwap("sda2 sdb2 sdc2 sdd2\n");
  Finish(space->path);
  TEBOSpaceInfoFree(space);
}
