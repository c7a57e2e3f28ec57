// LUNs that change while an initiator works on them.
#include <sched.h>
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "tests/faults.h"
#include "tests/forking_thread.h"
#include "tests/iscsilun/volumes.h"

namespace {

constexpr char kInitiator[] = "iqn.2000-01.net.example:pc";

// Waits a minute at most.
void Await(const std::string &condition) {
  Shell(Format("i=0; until %s; do i=$((i + 1)); [ $i -lt 600 ] || exit 1; sleep 0.1; done", condition.c_str()));
}

// The disk that the initiator has of a LUN, by its number: "sdh".
std::string DiskOf(int number) {
  const std::string disk = Format("/sys/class/iscsi_session/session*/device/target*/*:%d/block/*", number);
  Shell("iscsiadm -m session -R > /dev/null");
  Await("ls -d " + disk + " > /dev/null 2>&1");
  return std::string(Trim(Shell("basename " + disk)));
}

}  // namespace

KERNEL_TEST("a file system on a LUN lives through growth, moves, one of them killed, and the end of another LUN") {
  if (access("/sbin/iscsid", X_OK) != 0) TestSkipped("open-iscsi is missing");
  CHECK(setns(Open("/run/machine-net", O_RDONLY).Get(), CLONE_NEWNET) == 0);  // no initiator works in another
  Shell("modprobe loop");
  MountVolumes("300M");
  Put(kAclFile, "");
  Shell(
      "modprobe -a target_core_mod iscsi_tcp dummy; mountpoint -q /sys/kernel/config || mount -t configfs none "
      "/sys/kernel/config; ip link del eth0 2> /dev/null; ip link add eth0 type dummy; ip addr add 10.9.9.1/24 dev "
      "eth0; "
      "ip link set eth0 up; mkdir -p /run/lock/iscsi /disk; rm -rf /etc/iscsi/nodes /etc/iscsi/send_targets");
  Put("/etc/iscsi/initiatorname.iscsi", std::string("InitiatorName=") + kInitiator + "\n");

  ISCSI_TARGET_STRUCT target = ATarget("disk");
  target.enabled = 1;
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  ISCSI_ACL_STRUCT acl{};
  acl.tid = target.tid;
  acl.authority = ISCSI_TARGET_AUTH_RW;
  CopyText(acl.initiator, sizeof acl.initiator, kInitiator);
  EQUAL(TEBOiSCSIMaskingCreate(&acl), 0);
  ISCSI_LUN_STRUCT lun = ALun("vm"), other = ALun("other");
  lun.bytes = 64 << 20;
  for (ISCSI_LUN_STRUCT *each : {&lun, &other}) {
    EQUAL(TEBOiSCSILunCreate(each), 0);
    EQUAL(TEBOiSCSIMappingAdd(target.tid, each->lid, each->lid), 0);
    EQUAL(TEBOiSCSILunStatusGet(target.tid, each->lid, nullptr), 12);
  }
  Shell("iscsid");
  Await("iscsiadm -m discovery -t st -p 10.9.9.1 > /tmp/login 2>&1");
  Shell("iscsiadm -m node --login > /tmp/login 2>&1 || { cat /tmp/login >&2; exit 1; }");
  const std::string disk = DiskOf(lun.lid);
  Shell("mkfs.ext4 -q /dev/" + disk + " && mount /dev/" + disk + " /disk");
  // A client writes all the time, and stops at the first error.
  Put("/tmp/write.sh",
      "#!/bin/bash\nwhile [ ! -e /tmp/enough ]; do date > /disk/now && sync -f /disk/now || exit 1; touch /tmp/writes; "
      "done\ntouch /tmp/done\n");
  Shell("/tmp/write.sh > /tmp/write.log 2>&1 &");
  const auto isWritten = [] { Shell("rm -f /tmp/writes"), Await("[ -e /tmp/writes ]"); };
  isWritten();

  lun.bytes = 96 << 20;
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  Shell("iscsiadm -m session -R > /dev/null");
  Await("[ $(cat /sys/block/" + disk + "/size) = $((96 << 11)) ]");
  Shell("resize2fs /dev/" + disk + " 2> /dev/null");
  isWritten();

  CopyText(lun.name, sizeof lun.name, "moved");
  CopyText(lun.rootpath, sizeof lun.rootpath, "/volume2");
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 3);
  isWritten();

  // The target opens again though the process that closed it was killed, and what that had forked lives on.
  const auto work = [](const auto &change) {
    const ForkingThread forker(10000);
    _exit(change() == 0 ? 0 : 1);
  };
  ISCSI_LUN_STRUCT back = lun;
  CopyText(back.rootpath, sizeof back.rootpath, "/volume1");
  for (int status = 0; !WIFSIGNALED(status);) {  // until it is caught at work
    const pid_t mover = fork();
    if (mover == 0) work([&] { return TEBOiSCSILunUpdate(&back); });
    while (TEBOiSCSITargetStatusGet(target.tid, &target) == 3 && waitpid(mover, &status, WNOHANG) == 0) usleep(100);
    if (kill(mover, SIGKILL) == 0) waitpid(mover, &status, 0);
    EQUAL(WIFSIGNALED(status) || WEXITSTATUS(status) == 0, true);
    std::swap(back, lun);
  }
  isWritten();
  EQUAL(TEBOiSCSILunStatusGet(target.tid, lun.lid, nullptr), 12);
  CopyText(lun.rootpath, sizeof lun.rootpath, "/volume1");
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  isWritten();

  // As it does when its own settings change.
  for (int status = 0; !WIFSIGNALED(status);) {
    const pid_t changer = fork();
    if (changer == 0) work([&] { return TEBOiSCSITargetUpdate(&target); });
    while (TEBOiSCSITargetStatusGet(target.tid, &target) == 3 && waitpid(changer, &status, WNOHANG) == 0) usleep(100);
    if (kill(changer, SIGKILL) == 0) waitpid(changer, &status, 0);
    EQUAL(WIFSIGNALED(status) || WEXITSTATUS(status) == 0, true);
  }
  isWritten();

  EQUAL(TEBOiSCSILunDelete(&other), 0);
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 3);
  isWritten();

  // Once it is more than one file, what was flushed is on the volume, though the initiator knows of no cache yet.
  const auto flushed = [&](const char *text) {
    Shell(Format("echo %s | dd of=/dev/%s bs=512 conv=sync,fsync oflag=direct 2> /dev/null", text, disk.c_str()));
    return Trim(Shell("volume=$(awk '$2 == \"/volume1\" { print $1 }' /proc/mounts); place=$(filefrag -b1024 -v "
                      "/volume1/@iSCSITrg/iSCSI_1_moved_000 | awk '$1 == \"0:\" { print int($4) }'); dd if=$volume "
                      "bs=1024 count=4 skip=$place iflag=direct 2> /dev/null | head -n 1")) == text;
  };
  CHECK(flushed("before"));
  lun.bytes = (1ULL << 40) + (1 << 20);
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  CHECK(flushed("after"));
  isWritten();
  Shell("iscsiadm -m session -R > /dev/null");
  EQUAL(TEBOiSCSITargetUpdate(&target), 0);
  CHECK(flushed("rescanned"));
  isWritten();
  Shell("touch /tmp/enough");
  Await("[ -e /tmp/done ]");
  Shell("umount /disk; iscsiadm -m node -u > /dev/null; kill $(cat /run/iscsid.pid)");
  Shell("e2fsck -fn /volume1/@iSCSITrg/iSCSI_1_moved_000 > /tmp/fsck 2>&1 || { cat /tmp/fsck >&2; exit 1; }");

  // A process killed while it deletes a LUN leaves nothing in the way of the next LUN.
  SpoilEachWrite(
      kKilled, [&] { return TEBOiSCSILunDelete(&lun) == 0; },
      [&](bool, bool) {
        TEBOiSCSILunDelete(&lun);
        Shell("rm -f /volume?/@iSCSITrg/*");
        lun = ALun("next");
        EQUAL(TEBOiSCSILunCreate(&lun), 0);
        EQUAL(TEBOiSCSIMappingAdd(target.tid, lun.lid, 1), 0);
      });

  // Several processes change one LUN. In the end its target is open, and shows the LUN only as the settings say.
  const time_t until = time(nullptr) + 6;
  for (const char *name : {"next", "other", ""})
    if (fork() == 0) {
      while (time(nullptr) < until) {
        ISCSI_LUN_STRUCT changed = lun;
        CopyText(changed.name, sizeof changed.name, name);
        if (*name)
          TEBOiSCSILunUpdate(&changed);
        else if (TEBOiSCSIMappingRemove(target.tid, lun.lid) == 0)
          TEBOiSCSIMappingAdd(target.tid, lun.lid, 1);
      }
      _exit(0);
    }
  while (wait(nullptr) > 0) {
  }
  TEBOiSCSIMappingRemove(target.tid, lun.lid);
  const std::string group = Format("/sys/kernel/config/target/iscsi/%s/tpgt_0", target.iqn);
  Await("[ $(cat " + group + "/enable) = 1 -a ! -e " + group + "/lun/lun_1 ]");
  EQUAL(TEBOiSCSIMappingAdd(target.tid, lun.lid, 1), 0);

  // A target that is switched off while its LUN moves is off in the end.
  const pid_t mover = fork();
  CopyText(lun.rootpath, sizeof lun.rootpath, "/volume2");
  if (mover == 0) _exit(TEBOiSCSILunUpdate(&lun) == 0 ? 0 : 1);
  int status = 0;
  while (TEBOiSCSITargetStatusGet(target.tid, &target) == 3 && waitpid(mover, &status, WNOHANG) == 0) usleep(100);
  EQUAL(TEBOiSCSITargetDisable(&target), 0);
  waitpid(mover, &status, 0);
  EQUAL(status, 0);
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 0);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 0);
  EQUAL(TEBOiSCSILunDelete(&lun), 0);
  EQUAL(AllFiles(), "\n");
  EQUAL(TEBOiSCSITargetRemove(&target), 0);
  EQUAL(TEBOiSCSIStopAll(), 0);
  Shell("ip link del eth0; umount /volume1 /volume2");
}
