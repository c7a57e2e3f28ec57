#include <signal.h>
#include <sys/personality.h>
#include <tebosdk/fs.h>
#include <tebosdk/quota.h>
#include <tebosdk/volume.h>

#include "tests/space/system_arrays.h"
#include "tests/volume/writer.h"

namespace {

// A mirror for a volume, on disks that it doesn't use to their end yet.
SPACE_INFO *MakeSmallSpace() {
  const Words disks("/dev/sdb /dev/sdc /dev/sdd");
  SPACE_CREATE_INPUT request = {SPACE_REF_VOLUME, SPACE_DEV_RAID, RAID_1, 0};
  CopyText(request.reference, sizeof request.reference, "/volume1");
  request.disks = disks;
  char path[128];
  if (TEBOSpaceCreate(&request, path, sizeof path) < 0)
    TestFailed(__FILE__, __LINE__, Format("0x%X at %s:%d", TLIBCErrGet(), TLIBCErrorGetFile(), TLIBCErrorGetLine()));
  Shell(Format("mdadm --wait %s; mdadm -q --grow %s --size=300M", path, path));
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet(path, &space), 1);
  return space;
}

uint64_t MebibytesOf(const char *folder) { return (TLIBGetFsUsedSize(folder) + TLIBGetFsFreeSize(folder)) >> 20; }

// The system's own swap array has all its members, and none serves alone any more.
void CheckSystemSwap() {
  EQUAL(Shell("grep -c /dev/sd /proc/swaps || true"), "0\n");
  EQUAL(Shell("ls -d /sys/block/md1/md/dev-* | wc -l"), "4\n");
  CHECK(access("/tmp/.hwevd_stop_check_md1", F_OK) != 0);
}

// Does something in a process that is killed after a while; what it has started comes to its end alone. How long it took
// when it was left in peace, in milliseconds.
template <class Work>
int Interrupt(const Work &work, int milliseconds) {
  const pid_t worker = fork();
  if (worker == 0) _exit(work() == 0 ? 0 : 1);
  int passed = 0, status;
  for (; waitpid(worker, &status, WNOHANG) == 0; passed += 10, usleep(10'000))
    if (passed >= milliseconds) kill(worker, SIGKILL);
  while (waitpid(-1, nullptr, 0) > 0) continue;  // a case is the parent of all orphans
  return passed;
}

}  // namespace

KERNEL_TEST("a volume is made on a space, and grows while it is used, with more swap where the kernel needs it") {
  PrepareDisks();
  MakeSystemArrays();
  Shell("echo 'supportquota=\"yes\"' >> /etc.defaults/teboinfo.conf; mv /sbin/resize2fs /sbin/resize2fs.real");
  Put("/sbin/resize2fs", "#!/bin/sh\ncat /proc/swaps > /tmp/swaps\nexec /sbin/resize2fs.real \"$@\"\n");
  SPACE_INFO *space = MakeSmallSpace();
  const std::string device = space->path;
  constexpr uint32_t kUser = 1500;
  constexpr float kLimit = 5;
  for (const int type : {FS_EXT4, FS_BTRFS}) {
    EQUAL(TEBOVolumeCreate(space, type), 0);
    FillFolder("/volume1");
    const pid_t writer = StartWriter("/volume1/growing");
    if (type == FS_EXT4) EQUAL(TEBOQuotaSetByUID(kUser, device.c_str(), &kLimit, 1), 0);
    const uint64_t before = MebibytesOf("/volume1");
    Shell("mdadm -q --grow " + device + " --size=max --assume-clean");
    space->size = uint64_t{3} << 40;  // for which an old kernel has too little memory
    personality(UNAME26);
    EQUAL(TEBOVolumeExpand(space), 0);
    personality(0);
    CHECK(MebibytesOf("/volume1") > before + 100);
    CheckFolder("/volume1");
    if (type == FS_EXT4) {
      // Two members hold the array meanwhile.
      EQUAL(Shell("grep -o '/dev/sd[a-z]*[0-9]' /tmp/swaps | xargs"), "/dev/sdc2 /dev/sdd2\n");
      Shell("! setpriv --reuid=1500 --clear-groups head -c 9000000 /dev/zero > /volume1/@tmp/big");
      TEBO_QUOTA quota{};
      EQUAL(TEBOQuotaGetByUID(kUser, device.c_str(), &quota), 0);
      EQUAL(quota.quota, kLimit);
    }
    CheckSystemSwap();

    EQUAL(TLIBVolumeTableUpdate(), 0);
    VolumeReadaheadAllset();
    EQUAL(Shell("cat /sys/block/" + device.substr(5) + "/queue/read_ahead_kb"), "2048\n");
    EQUAL(VolumeUnmount("/volume1"), 0);  // the writer is asked to end
    EQUAL(waitpid(writer, nullptr, 0), writer);
    EQUAL(TEBOFSCheck(device.c_str()), 0);
    Shell("mdadm -q --grow " + device + " --size=300M");
  }
  TEBOSpaceInfoFree(space);
}

KERNEL_TEST("a volume whose making or growth was cut off is made or grows again, and keeps its files") {
  PrepareDisks();
  MakeSystemArrays();
  SPACE_INFO *space = MakeSmallSpace();
  const std::string device = space->path;
  const auto make = [space] { return TEBOVolumeCreate(space, FS_EXT4); };
  const auto grow = [space] {
    personality(UNAME26);
    space->size = uint64_t{3} << 40;
    return TEBOVolumeExpand(space);
  };
  int making = 600'000, growing = making;
  for (const int third : {3, 1, 2}) {
    const int made = Interrupt(make, making * third / 3);
    printf("made %d\n", made);
    if (third == 3) making = made;
    if (TEBOIBlPathMounted("/volume1") == 1) EQUAL(VolumeUnmount("/volume1"), 0);
    if (third != 3)
      EQUAL(make(), 0);
    else
      EQUAL(VolumeMount(device.c_str(), "/volume1"), 0);
    FillFolder("/volume1");
    Shell("mdadm -q --grow " + device + " --size=max --assume-clean");
    const int grown = Interrupt(grow, growing * third / 3);
    printf("grown %d\n", grown);
    if (third == 3) growing = grown;
    CheckFolder("/volume1");
    EQUAL(Interrupt(grow, 600'000) > 0, true);
    CHECK(MebibytesOf("/volume1") > 400);
    CheckFolder("/volume1");
    CheckSystemSwap();
    EQUAL(VolumeUnmount("/volume1"), 0);
    EQUAL(TEBOFSCheck(device.c_str()), 0);
    Shell("mdadm -q --grow " + device + " --size=300M");
  }
  TEBOSpaceInfoFree(space);
}
