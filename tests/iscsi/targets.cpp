/*
 * Tries the calls that change targets, LUNs and rights as a whole: against the settings files
 * alone, against a tmpfs tree in the place of the kernel's configfs, and against the real kernel
 * with an initiator logged in. PutKernelType and PutLun prepare what the calls look for: the kind
 * of kernel target, and a LUN's record with the file behind it. Mappings then shows as one text
 * which numbers were given out, so that one comparison also proves that no other mapping changed.
 */
#include <sched.h>
#include <sys/wait.h>
#include <tebosdk/iscsikernel.h>

#include "base/change.h"
#include "common/iscsi/iscsi_conf.h"
#include "tests/faults.h"
#include "tests/iscsi/initiator.h"

namespace {

constexpr char kDisk[] = "iqn.2000-01.net.example:disk";

void PutKernelType(const char *type) {
  Put("/etc.defaults/teboinfo.conf", Format("support_iscsi_target=\"yes\"\niscsi_target_type=\"%s\"\n", type));
}

ISCSI_LUN_STRUCT PutLun(const char *name) {
  ISCSI_LUN_STRUCT lun = ALun(name);
  lun.bytes = 64 << 20;
  // The record comes first, since the file's name holds the lid that this call gives out. The file
  // is then stretched to 64 MiB without being filled, so it takes hardly any room.
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  const std::string file = Format("/volume1/@iSCSITrg/iSCSI_%d_%s_000", lun.lid, name);
  Put(file, "");
  CHECK(truncate(file.c_str(), static_cast<off_t>(lun.bytes)) == 0);
  return lun;
}

// "1-3=0 2-3=0": which target shows which LUN under which number.
std::string Mappings() {
  IscsiConf conf({.flags = ISCSI_LOAD_MAPPINGS});
  std::string text;
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    text += Format("%s%d-%d=%d", text.empty() ? "" : " ", mapping.tid, mapping.lid, mapping.lun);
  return text;
}

}  // namespace

TEST("LUNs get numbers under their targets; one that a target shows already gets no second one") {
  Put(kAclFile, "");
  PutKernelType("lio");
  for (const char *name : {"a", "b", "c"}) {
    ISCSI_TARGET_STRUCT target = ATarget(name);
    EQUAL(TEBOiSCSITargetCreate(&target), 0);
  }
  for (const char *name : {"x", "y", "z"}) PutLun(name);
  // 300 is too large for a number and asks for the lowest free one, 0. The refusals that follow:
  // number 2 is taken, LUN 1 is shown already, and there is neither a LUN 4 nor a target 4.
  EQUAL(TEBOiSCSIMappingAdd(1, 1, 300), 0);
  EQUAL(TEBOiSCSIMappingAdd(1, 2, 2), 0);
  EQUAL(TEBOiSCSIMappingAdd(1, 3, 2), -1);
  EQUAL(TEBOiSCSIMappingAdd(1, 1, 5), -1);
  EQUAL(TEBOiSCSIMappingAdd(1, 4, 5), -1);
  EQUAL(TEBOiSCSIMappingAdd(4, 1, 5), -1);
  EQUAL(Mappings(), "1-1=0 1-2=2");

  const int32_t tids[] = {1, 3}, others[] = {2, 3}, lids[] = {2, 3}, missing[] = {3, 9};
  EQUAL(TEBOiSCSITargetMappingsAdd(1, lids, 2), -1);  // has one of them: the other isn't begun
  EQUAL(TEBOiSCSITargetMappingsAdd(2, missing, 2), -1);
  EQUAL(TEBOiSCSILunMappingsAdd(tids, 1, 2), -1);
  EQUAL(Mappings(), "1-1=0 1-2=2");
  // Target 1 has 0 and 2 in use, so LUN 3 gets 1 there; target 3 is empty and gives 0. Target 2
  // then numbers its two LUNs 0 and 1.
  EQUAL(TEBOiSCSILunMappingsAdd(tids, 3, 2), 0);
  EQUAL(TEBOiSCSITargetMappingsAdd(2, lids, 2), 0);
  EQUAL(Mappings(), "1-1=0 1-2=2 1-3=1 3-3=0 2-2=0 2-3=1");
  int32_t luns[ISCSI_MAX_TID + 1] = {};
  // The result is indexed by tid, hence the size of the array: luns[1] is 3 after 0, 1 and 2, and
  // luns[3] is 1 after 0.
  EQUAL(TEBOiSCSIIUnMappedLunsGet(tids, 2, luns), 0);
  EQUAL(luns[1], 3);
  EQUAL(luns[3], 1);

  EQUAL(TEBOiSCSILunMappingsRemove(others, 3, 2), 0);
  EQUAL(TEBOiSCSITargetMappingsRemove(1, lids, 2), 0);
  EQUAL(TEBOiSCSIMappingRemove(2, 3), -1);
  EQUAL(Mappings(), "1-1=0 2-2=0");

  // The next target of this id inherits nothing.
  Put(kMappingFile, Text(kMappingFile) + "[iSCSI_MAP_T4_L1]\n\ttid=4\n\tlid=1\n\tlun=0\n");
  EQUAL(TEBOiSCSIConfACLAdd(4, kPc, ISCSI_TARGET_AUTH_RW), 0);
  ISCSI_TARGET_STRUCT next = ATarget("next"), twin = ATarget("NEXT");
  EQUAL(TEBOiSCSITargetCreate(&next), 0);
  EQUAL(next.tid, 4);
  EQUAL(Mappings(), "1-1=0 2-2=0");
  EQUAL(TEBOiSCSIConfACLIsExist(4, kPc), 0);
  // iSCSI names don't depend on case, so NEXT is the same target as next.
  EQUAL(TEBOiSCSITargetCreate(&twin), -1);
  ISCSI_TARGET_STRUCT mute = ATarget("mute");
  mute.recv_seg_bytes = 0;  // nothing could serve it
  EQUAL(TEBOiSCSITargetCreate(&mute), -1);

  ISCSI_ACL_STRUCT pc = AnAcl(1, kPc, ISCSI_TARGET_AUTH_READ),
                   samePc = AnAcl(1, "iqn.2000-01.net.example:PC", ISCSI_TARGET_AUTH_RW);
  EQUAL(TEBOiSCSIMaskingCreate(&pc), 0);
  EQUAL(TEBOiSCSIMaskingCreate(&samePc), -1);
  // Of several initiators all get their rights, or none.
  ISCSI_ACL_STRUCT guests[] = {AnAcl(1, kGuest, ISCSI_TARGET_AUTH_READ), pc};
  // Refused because pc has its rights already, and the update after it because kGuest has none
  // yet. The other initiator of the pair would have been accepted, but has to stay as it was.
  EQUAL(TEBOiSCSIMaskingsCreate(guests, 2), -1);
  EQUAL(TEBOiSCSIMaskingsUpdate(guests, 2), -1);
  EQUAL(TEBOiSCSIConfACLIsExist(1, kGuest), 0);
  guests[1] = AnAcl(2, kPc, ISCSI_TARGET_AUTH_READ);
  EQUAL(TEBOiSCSIMaskingsCreate(guests, 2), -1);
  EQUAL(TEBOiSCSIConfACLIsExist(1, kGuest), 0);

  int made = 0, status;
  // Eight processes create the same target at once. Each exits with 1 if it succeeded, so the sum
  // of the exit codes counts the winners. It is one just as long as no other process gets between
  // the check for the name and the storing.
  for (int i = 0; i < 8; i++)
    if (fork() == 0) {
      ISCSI_TARGET_STRUCT same = ATarget("same");
      _exit(TEBOiSCSITargetCreate(&same) == 0);
    }
  while (wait(&status) > 0) made += WEXITSTATUS(status);
  EQUAL(made, 1);
}

TEST("a batch of mappings that is refused anywhere changes nothing; one that is killed leaves those that there were") {
  Put(kAclFile, "");
  PutKernelType("lio");
  ISCSI_TARGET_STRUCT target = ATarget("a");
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  for (const char *name : {"x", "y", "z"}) PutLun(name);
  EQUAL(TEBOiSCSIMappingAdd(1, 1, 4), 0);
  const int32_t lids[] = {2, 3};
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSITargetMappingsAdd(1, lids, 2) == 0; },
        [&](bool ended, bool success) {
          const std::string mappings = Mappings();
          // A batch that ended, even with an error, has to be whole or undone. One that was killed
          // may leave a part of the new mappings, but the old 1-1=4 has to survive.
          if (ended) EQUAL(mappings, success ? "1-1=4 1-2=0 1-3=1" : "1-1=4");
          CHECK(mappings.starts_with("1-1=4"));
          for (const int32_t lid : lids) TEBOiSCSIMappingRemove(1, lid);
          EQUAL(Mappings(), "1-1=4");
        });
    EQUAL(TEBOiSCSITargetMappingsAdd(1, lids, 2), 0);
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSITargetMappingsRemove(1, lids, 2) == 0; },
        [&](bool, bool) {
          CHECK(Mappings().starts_with("1-1=4"));
          // Takes away what the spoiled removal left before both are added again, since the batch
          // is refused when one is still there.
          for (const int32_t lid : lids) TEBOiSCSIMappingRemove(1, lid);
          EQUAL(TEBOiSCSITargetMappingsAdd(1, lids, 2), 0);
        });
    EQUAL(TEBOiSCSITargetMappingsRemove(1, lids, 2), 0);
  }
}

TEST("a LUN leaves a target also when that gets another name meanwhile") {
  Put(kAclFile, "");
  PutKernelType("lio");
  ISCSI_TARGET_STRUCT target = ATarget("old");
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  PutLun("vm");
  EQUAL(TEBOiSCSIMappingAdd(1, 1, 0), 0);
  // A tmpfs takes the place of the kernel's tree: plain folders and a link, which the test can
  // rename and make read-only.
  Shell(
      Format("mount -t tmpfs config /sys/kernel; mkdir -p /sys/kernel/config/target/core/fileio_0/vm; "
             "cd /sys/kernel/config/target; mkdir -p iscsi/%s/tpgt_0/lun/lun_0; "
             "ln -s $PWD/core/fileio_0/vm iscsi/%s/tpgt_0/lun/lun_0/vm",
             target.iqn, target.iqn));
  std::optional<ChangeLock> held(std::in_place, Format("/usr/tebo/etc/iscsi_target.%s", target.iqn), 5);
  const pid_t worker = fork();
  if (worker == 0) {
    // The child drops its inherited copy while the parent goes on holding the lock, so the child
    // has to wait inside TEBOiSCSIMappingRemove.
    held.reset();
    _exit(TEBOiSCSIMappingRemove(1, 1) < 0);
  }
  usleep(300'000);  // it waits for the target
  // The settings and the folder both get the new name before the lock goes. A worker that kept the
  // old name would look into a folder that is gone and leave the LUN's link behind.
  CopyText(target.iqn, sizeof target.iqn, "iqn.2000-01.net.example:new");
  EQUAL(TEBOiSCSIConfTargetUpdate(&target), 0);
  Shell("cd /sys/kernel/config/target/iscsi; mv *:old iqn.2000-01.net.example:new");
  held.reset();
  int status;
  CHECK(waitpid(worker, &status, 0) == worker && status == 0);
  EQUAL(Mappings(), "");
  EQUAL(Shell("ls /sys/kernel/config/target/iscsi/*:new/tpgt_0/lun"), "");

  // An initiator that the kernel refuses doesn't get in later either.
  ISCSI_ACL_STRUCT guest = AnAcl(1, kGuest, ISCSI_TARGET_AUTH_READ);
  // Read-only, the tree refuses the initiator's folder. The right must then not stay in the
  // settings, or a later start could let the guest in.
  Shell("mount -o remount,ro /sys/kernel");
  EQUAL(TEBOiSCSIMaskingCreate(&guest), -1);
  EQUAL(TEBOiSCSIConfACLIsExist(1, kGuest), 0);
  Shell("mount -o remount,rw /sys/kernel");

  // Nor does one that goes while an initiator gets its rights keep him from the others.
  ISCSI_ACL_STRUCT pc = AnAcl(1, kPc, ISCSI_TARGET_AUTH_READ);
  EQUAL(TEBOiSCSIConfACLAdd(1, kPc, ISCSI_TARGET_AUTH_NONE), 0);
  Shell(Format("cd /sys/kernel/config/target/iscsi/*:new/tpgt_0; mkdir -p lun/lun_0 acls/%s", kPc));
  held.emplace(Format("/usr/tebo/etc/iscsi_target.%s", target.iqn), 5);
  const pid_t other = fork();
  if (other == 0) {
    held.reset();
    _exit(TEBOiSCSIMaskingUpdate(&pc) < 0);
  }
  usleep(300'000);
  // The LUN's folder goes while the child waits, so a list of LUNs from before the wait would name
  // one that is gone; the update has to succeed all the same.
  Shell("rmdir /sys/kernel/config/target/iscsi/*:new/tpgt_0/lun/lun_0");
  held.reset();
  CHECK(waitpid(other, &status, 0) == other && status == 0);
}

KERNEL_TEST("an initiator sees its disks live, and nobody else does") {
  if (access("/sbin/iscsid", X_OK) != 0) TestSkipped("open-iscsi is missing");
  CHECK(setns(Open("/run/machine-net", O_RDONLY).Get(), CLONE_NEWNET) == 0);  // no initiator works in another
  PutKernelType("lio");
  Put(kAclFile, "");
  Shell(
      "modprobe -a target_core_mod iscsi_tcp dummy; mountpoint -q /sys/kernel/config || mount -t configfs none "
      "/sys/kernel/config; mkdir -p /var/target/pr; ip link del eth0 2> /dev/null; ip link add eth0 type dummy; ip "
      "addr add 10.9.9.1/24 dev eth0; "
      "ip link set eth0 up; mkdir -p /run/lock/iscsi; echo InitiatorName=iqn.2000-01.net.example:nobody > "
      "/etc/iscsi/initiatorname.iscsi; iscsid");
  MountMemory("/volume1");
  const ISCSI_LUN_STRUCT first = PutLun("first"), second = PutLun("second");
  // conv=notrunc keeps the 64 MiB; otherwise dd would cut the LUN's file to three bytes.
  Shell("printf one | dd of=/volume1/@iSCSITrg/iSCSI_1_first_000 conv=notrunc 2> /dev/null");
  Shell("printf two | dd of=/volume1/@iSCSITrg/iSCSI_2_second_000 conv=notrunc 2> /dev/null");
  ISCSI_TARGET_STRUCT target = ATarget("disk");
  target.enabled = 1;
  target.authen = ISCSI_AUTHEN_CHAP;
  CopyText(target.username, sizeof target.username, "anna");
  CopyText(target.password, sizeof target.password, "secret-of-anna");
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  // 3 means open: with enabled set, creating the target also starts it.
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 3);
  EQUAL(TEBOiSCSIMappingAdd(target.tid, first.lid, 300), 0);
  EQUAL(TEBOiSCSIMappingStatusGet(target.tid, first.lid, nullptr), 0x30);

  // An initiator that comes later gets the disks, and the password counts for it, too.
  ISCSI_ACL_STRUCT pc = AnAcl(target.tid, kPc, ISCSI_TARGET_AUTH_RW);
  EQUAL(TEBOiSCSIMaskingCreate(&pc), 0);
  EQUAL(TEBOiSCSIMaskingCreate(&pc), -1);
  CHECK(Login(kGuest, kDisk, "secret-of-anna") != "0");
  CHECK(Login(kPc, kDisk, "wrong-password") != "0");
  EQUAL(Login(kPc, kDisk, "secret-of-anna"), "0");
  EQUAL(Disks(), "0=one");
  // Added while kPc is logged in; the disk has to show up without another login.
  EQUAL(TEBOiSCSIMappingAdd(target.tid, second.lid, 7), 0);
  EQUAL(Disks(), "0=one 7=two");

  // The password also counts for one whose creation was killed before the kernel knew of it.
  ISCSI_ACL_STRUCT guest = AnAcl(target.tid, kGuest, ISCSI_TARGET_AUTH_READ);
  EQUAL(TEBOiSCSIConfACLAdd(target.tid, kGuest, ISCSI_TARGET_AUTH_NONE), 0);
  EQUAL(TEBOiSCSIMaskingUpdate(&guest), 0);
  EQUAL(Trim(Shell("cat /sys/kernel/config/target/iscsi/*:disk/tpgt_0/acls/*:guest/auth/userid")), "anna");

  // Reading stays, writing goes.
  pc.authority = ISCSI_TARGET_AUTH_READ;
  EQUAL(TEBOiSCSIMaskingUpdate(&pc), 0);
  const std::string disk(Trim(Shell("ls /sys/class/iscsi_session/session*/device/target*/*/block | head -n 1")));
  // The ! turns the result round: Shell sees a success when dd fails to write.
  Shell("! printf new | dd of=/dev/" + disk + " oflag=sync bs=512 conv=sync 2> /dev/null");
  EQUAL(Text("/volume1/@iSCSITrg/iSCSI_1_first_000").substr(0, 3), "one");

  // Settings that the kernel refuses leave it open with the old ones.
  ISCSI_TARGET_STRUCT wrong = target;
  wrong.recv_seg_bytes = 0;
  EQUAL(TEBOiSCSITargetUpdate(&wrong), -1);
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 3);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 1);
  EQUAL(Login(kPc, kDisk, "secret-of-anna"), "0");
  EQUAL(Disks(), "0=one 7=two");

  ISCSI_CONNECTION_STATUS connection{};
  EQUAL(TEBOiSCSITargetConnectionStatusGet(target.tid, &connection), 0);
  EQUAL(connection.status, ISCSI_CONNECTION_OPEN);
  ISCSI_SESSION_LIST sessions;
  EQUAL(TEBOiSCSISessionStateListGet(target.tid, &sessions), 1);
  // session points into the list, so it is read before the list is freed.
  const ISCSI_SESSION &session = *ISCSI_RECORD(sessions.sessions.next, ISCSI_SESSION);
  EQUAL(session.initiator, kPc);
  EQUAL(session.ip, "10.9.9.1");
  TEBOiSCSIStateListFree(&sessions);

  // All stop and start, and the initiator has its disks again.
  EQUAL(TEBOiSCSIStopAll(), 0);
  EQUAL(Shell("ls /sys/kernel/config/target/core /sys/kernel/config/target | grep -E 'fileio|iblock|iscsi' || true"),
        "");
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 0);
  EQUAL(TEBOiSCSIStartAll(), 0);
  EQUAL(Login(kPc, kDisk, "secret-of-anna"), "0");
  EQUAL(Disks(), "0=one 7=two");

  // Unloading closes the target but leaves it enabled in the settings, so the count stays 1.
  // TEBOiSCSITargetDisable below brings it to 0.
  EQUAL(TEBOiSCSITargetUnload(&target), 0);
  EQUAL(TEBOiSCSITargetStatusGet(target.tid, nullptr), 0);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 1);  // for now only
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(TEBOiSCSIAliveTargetCount(), 1);
  Shell("iscsiadm -m node -u > /dev/null 2>&1 || true");
  EQUAL(TEBOiSCSIMappingRemove(target.tid, first.lid), 0);
  EQUAL(TEBOiSCSIMaskingRemove(&pc), 0);
  EQUAL(TEBOiSCSITargetDisable(&target), 0);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 0);
  EQUAL(TEBOiSCSITargetRemove(&target), 0);
  // The first LUN was unmapped by its own call; the second one's mapping went with the target.
  EQUAL(Mappings(), "");
  Shell("kill $(cat /run/iscsid.pid); ip link del eth0; rmdir /sys/kernel/config/target/core/fileio_0/*/");
}

TEST("a target above the ones that initiators can be kept for is removed, too") {
  Put(kTargetFile, "");
  ISCSI_TARGET_STRUCT full = ATarget("t256", ISCSI_MAX_TID);
  EQUAL(TEBOiSCSIConfTargetAdd(&full), 0);
  // Copies of record 256 with the number replaced wherever it stands, in the tid, the name and the
  // iqn, too, give targets 1 to 255. 262144 doesn't contain 256, so the segment sizes stay.
  Shell(Format("text=$(cat %s); for i in $(seq 255); do echo \"$text\" | sed s/256/$i/g; done >> %s", kTargetFile,
               kTargetFile));
  const std::string text = Text(kTargetFile);
  ISCSI_TARGET_STRUCT last = ATarget("last");
  // 1 to 256 are taken, so the new target gets 257; its removal has to leave the file as it was,
  // byte for byte.
  EQUAL(TEBOiSCSITargetCreate(&last), 0);
  EQUAL(last.tid, ISCSI_MAX_TID + 1);
  EQUAL(TEBOiSCSITargetRemove(&last), 0);
  EQUAL(Text(kTargetFile), text);
}
