// What is changed while a target opens counts when it is open. A target waits for a LUN that another process changes.
#include <signal.h>

#include <functional>

#include "tests/iscsi/initiator.h"

namespace {

// Stores a target that shows lun as number 0 to kPc with the given right. ATarget leaves enabled
// at 0, so the target isn't open yet. The copy that comes back carries the tid that
// TEBOiSCSITargetCreate filled in, which the later calls need.
ISCSI_TARGET_STRUCT AddTarget(const char *name, const ISCSI_LUN_STRUCT &lun, int authority = ISCSI_TARGET_AUTH_RW) {
  ISCSI_TARGET_STRUCT target = ATarget(name);
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  ISCSI_ACL_STRUCT pc = AnAcl(target.tid, kPc, authority);
  EQUAL(TEBOiSCSIMaskingCreate(&pc), 0);
  EQUAL(TEBOiSCSIMappingAdd(target.tid, lun.lid, 0), 0);
  return target;
}

void SetPassword(ISCSI_TARGET_STRUCT &target) {
  target.authen = ISCSI_AUTHEN_CHAP;
  CopyText(target.username, sizeof target.username, "anna");
  CopyText(target.password, sizeof target.password, "secret-of-anna");
}

}  // namespace

KERNEL_TEST("rights, passwords and names that are set while targets open hold once they are open") {
  StartMachine();
  const ISCSI_LUN_STRUCT busy = MakeLun("busy", "data"), free = MakeLun("free", "more");
  ISCSI_TARGET_STRUCT first = AddTarget("first", busy), off = AddTarget("off", free), renamed = AddTarget("old", free);
  off.enabled = renamed.enabled = 1;
  // Stored as enabled without being opened, so that they stay shut until TEBOiSCSIStartAll below
  // takes them from the settings.
  for (ISCSI_TARGET_STRUCT *target : {&off, &renamed}) EQUAL(TEBOiSCSIConfTargetUpdate(target), 0);
  std::string found;
  {
    Busy work(busy.lid);
    const pid_t opener = Start([&] { return TEBOiSCSITargetEnable(&first); });
    ISCSI_ACL_STRUCT pc = AnAcl(first.tid, kPc, ISCSI_TARGET_AUTH_NONE);
    // The opener is still waiting for the LUN. If it gave out rights that it had read before
    // waiting, kPc would see the disk and found would not begin with a bare "none:".
    EQUAL(TEBOiSCSIMaskingUpdate(&pc), 0);
    work.End();
    EQUAL(End(opener), 0);
    Login(kPc, first.iqn);
    found = "none:" + Disks();
    pc.authority = ISCSI_TARGET_AUTH_RW;
    EQUAL(TEBOiSCSIMaskingUpdate(&pc), 0);
    found += " all:" + Disks();
    Shell("iscsiadm -m node -u > /dev/null");
  }
  EQUAL(TEBOiSCSIStopAll(), 0);
  {
    Busy work(busy.lid);
    const pid_t starter = Start([] { return TEBOiSCSIStartAll(); });
    EQUAL(TEBOiSCSITargetDisable(&off), 0);
    CopyText(renamed.iqn, sizeof renamed.iqn, "iqn.2000-01.net.example:new");
    SetPassword(renamed);
    EQUAL(TEBOiSCSITargetUpdate(&renamed), 0);
    SetPassword(first);
    // The target was enabled in another process, so this copy still says 0 and would be stored
    // that way.
    first.enabled = 1;
    // This target's LUN is the busy one, so the update may have to wait. In a process of its own
    // it can't keep this one from reaching work.End(), which lets the starter go on.
    const pid_t changer = Start([&] { return TEBOiSCSITargetUpdate(&first); });
    work.End();
    EQUAL(End(starter), 0);
    EQUAL(End(changer), 0);
  }
  // Without a password: first and renamed now ask for one, the name with old at its end is gone,
  // and off was disabled while the others were being started. That makes four times refused; the
  // login with the password follows and gives 0=data.
  for (const std::string iqn : {first.iqn, renamed.iqn, ATarget("old").iqn, off.iqn}) {
    const bool isRefused = Login(kPc, iqn.c_str()) != "0";
    found += isRefused ? " refused" : " in:" + Disks();
  }
  found += " in:" + (Login(kPc, first.iqn, "secret-of-anna") == "0" ? Disks() : "");
  const int enabled = TEBOiSCSIEnabledTargetCount(), state = TEBOiSCSITargetStatusGet(off.tid, nullptr);
  StopMachine();
  EQUAL(found, "none: all:0=data refused refused refused refused in:0=data");
  // Two results in one number: 2 enabled targets, first and renamed, times 10, plus state 0 of
  // off, which isn't open.
  EQUAL(enabled * 10 + state, 20);
}

KERNEL_TEST("an initiator writes only where it may, and who is shut out is out at once") {
  StartMachine();
  ISCSI_LUN_STRUCT lun = MakeLun("vm", "data");
  ISCSI_TARGET_STRUCT target = AddTarget("disk", lun, ISCSI_TARGET_AUTH_READ);
  // An older library has brought it into the kernel: its links to LUNs have their names.
  EQUAL(TEBOiSCSILunLoad(&lun), 0);
  Shell(
      Format("cd /sys/kernel/config/target; mkdir -p iscsi; shown=iscsi/%s/tpgt_0/lun/lun_0; mkdir -p $shown; "
             "ln -s $PWD/core/fileio_0/vm $shown/vm",
             target.iqn));
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(Login(kPc, target.iqn), "0");
  // Gives gone without a disk, else yes or no for whether dd could write. Direct output takes
  // whole blocks, so conv=sync fills the few bytes of the text up to 512; it also goes past the
  // page cache, so that a refusal comes back to dd itself.
  const auto write = [](const char *text = "next") {
    const std::string disk(Trim(Shell("ls /sys/class/iscsi_session/session*/device/target*/*/block || true")));
    return disk.empty()
               ? std::string("gone")
               : std::string(Trim(Shell(Format("echo %s | dd of=/dev/", text) + disk +
                                        " oflag=direct conv=sync bs=512 2> /dev/null && echo yes || echo no")));
  };
  std::string found = Disks();
  found += " " + write();
  ISCSI_ACL_STRUCT pc = AnAcl(target.tid, kPc, ISCSI_TARGET_AUTH_RW);
  // A read-only bind mount over the file itself makes storing fail while the kernel could still be
  // changed, hence -1 and a write that is still refused.
  Shell(Format("mount --bind %s %s && mount -o remount,ro,bind %s", kAclFile, kAclFile, kAclFile));
  found += Format(" %d ", TEBOiSCSIMaskingUpdate(&pc));
  found += write();  // a right that isn't stored isn't given
  Shell(Format("umount %s", kAclFile));
  found += Format(" %d ", TEBOiSCSIMaskingUpdate(&pc));
  Login(kPc, target.iqn);  // it asks only then whether it may write
  found += Disks();
  found += " " + write();
  EQUAL(TEBOiSCSIMaskingRemove(&pc), 0);
  const std::string sessions = Shell("cat /sys/kernel/config/target/iscsi/*/tpgt_0/acls/*/info 2> /dev/null || true");
  const bool isIn = sessions.find(kPc) != std::string::npos;
  const std::string again = Login(kPc, target.iqn);

  // One that may write as everybody may, and is shut out by a process that is killed when it has only stored that.
  ISCSI_ACL_STRUCT all = AnAcl(target.tid, "iqn.2000-01.com.tebo:default.acl", ISCSI_TARGET_AUTH_RW);
  EQUAL(TEBOiSCSIMaskingCreate(&all), 0);
  pc.authority = ISCSI_TARGET_AUTH_NONE;
  const std::function<int()> ways[] = {[&] { return TEBOiSCSIMaskingUpdate(&pc); },
                                       [&] { return TEBOiSCSITargetEnable(&target); }};
  for (const auto &finish : ways) {
    Login(kPc, target.iqn);
    found += ", " + Disks();
    found += " " + write();  // only now: before, the disk may not be there yet
    // The settings alone say NONE now; the session is still open under the right for everybody.
    // Both ways of finishing must carry the change into the kernel.
    EQUAL(TEBOiSCSIConfACLAdd(target.tid, kPc, ISCSI_TARGET_AUTH_NONE), 0);
    found += Format(" %d ", finish());
    // What this returns doesn't matter: the proof is the LUN's file, which must still begin with
    // next and not with late.
    write("late");
    found += Text("/volume1/@iSCSITrg/iSCSI_1_vm_000").substr(0, 4);
    EQUAL(TEBOiSCSIMaskingRemove(&pc), 0);
  }

  // The kernel has things of these names where it keeps LUNs.
  for (const char *name : {"hba_info", "statistics", "alua_tg_pt_gp", "hba_mode"}) {
    CopyText(lun.name, sizeof lun.name, name);
    found += Format(", %d", TEBOiSCSILunUpdate(&lun));
    found += Format(" %d %d", TEBOiSCSILunStatusGet(target.tid, lun.lid, nullptr),
                    TEBOiSCSIMappingStatusGet(target.tid, lun.lid, nullptr));
  }
  Login(kPc, target.iqn);
  found += " " + Disks();
  SPACE_INFO crashed{};
  crashed.referenceType = SPACE_REF_VOLUME;
  CopyText(crashed.reference, sizeof crashed.reference, "/volume1");
  found += Format(", %d", TEBOiSCSICrashHandler(&crashed));
  found += Format(" %d", TEBOiSCSILunStatusGet(target.tid, lun.lid, nullptr));
  StopMachine();
  EQUAL(found,
        "0=data no -1 no 0 0=data yes, 0=next yes 0 next, 0=next yes 0 next, 0 12 48, 0 12 48, 0 12 48, 0 12 48 "
        "0=next, 0 0");
  CHECK(!isIn && again != "0");
}

KERNEL_TEST("a change of a LUN that takes long leaves initiators the target's other LUNs") {
  StartMachine();
  ISCSI_LUN_STRUCT slow = MakeLun("slow", "data");
  const ISCSI_LUN_STRUCT other = MakeLun("other", "more");
  ISCSI_TARGET_STRUCT target = AddTarget("disk", slow);
  EQUAL(TEBOiSCSIMappingAdd(target.tid, other.lid, 1), 0);
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(Login(kPc, target.iqn), "0");
  std::string found = Disks();
  int status = 0;
  pid_t changer = 0;
  for (bool isCaught = false; !isCaught;) {  // until it is stopped while it has the LUN
    // Taken before the name changes: this is the folder that vanishes while the changer has the
    // LUN. The names alternate between slow and late, so that each try is a real rename.
    const std::string object = std::string("/sys/kernel/config/target/core/fileio_0/") + slow.name;
    CopyText(slow.name, sizeof slow.name, strcmp(slow.name, "slow") == 0 ? "late" : "slow");
    changer = fork();
    if (changer == 0) _exit(TEBOiSCSILunUpdate(&slow) == 0 ? 0 : 1);
    while (access(object.c_str(), F_OK) == 0) usleep(100);
    kill(changer, SIGSTOP);
    // Status 3 means that the target is open, so the stop missed the moment. The changer then runs
    // to its end, and the next try starts from a whole LUN.
    isCaught = TEBOiSCSITargetStatusGet(target.tid, &target) != 3;
    if (isCaught) continue;
    kill(changer, SIGCONT);
    EQUAL(End(changer), 0);
  }
  // The changer stays stopped here, so the target has to open without this LUN. Both waits have an
  // end, after about 120 and 60 seconds; the comparison below then shows what was missing.
  for (int i = 0; i < 120 && TEBOiSCSITargetStatusGet(target.tid, &target) != 3; i++) sleep(1);
  Shell("for i in $(seq 60); do iscsiadm -m session -P 1 | grep -q 'State: LOGGED IN' && exit; sleep 1; done; true");
  found += ", " + Disks();
  kill(changer, SIGCONT);
  status = End(changer);
  found += ", " + Disks();
  StopMachine();
  EQUAL(status, 0);
  EQUAL(found, "0=data 1=more, 0= 1=more, 0=data 1=more");
}
