/*
 * Takes one iSCSI target through its life in the real kernel, with open-iscsi on the same machine
 * as the initiator. PutFile makes the disk files, the calls under test load and show them, and
 * Login and Disks tell what an initiator gets in the end. The target, its masking list and the LUN
 * records are kept throughout, so later blocks depend on the sessions, mappings and rights that
 * earlier ones left. Settings and kernel are often changed by separate calls, which lets the test
 * put them at odds on purpose.
 */
#include <sched.h>
#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/faults.h"
#include "tests/iscsi/records.h"

namespace {

constexpr char kPc[] = "iqn.2000-01.net.example:PC", kGuest[] = "iqn.2000-01.net.example:guest",
               kAll[] = "iqn.2000-01.com.tebo:default.acl";

// The text goes in first and truncate then stretches the file with a hole, so a piece of 4 GiB
// takes hardly any memory of the tmpfs. Pieces have five digits if bkp_obj is set, else three:
// iSCSI_3_pieces_00001, but iSCSI_1_plain_000.
void PutFile(const ISCSI_LUN_STRUCT &lun, int piece, const char *text, uint64_t size) {
  const std::string file =
      Format("%s/@iSCSITrg/iSCSI_%d_%s_%0*d", lun.rootpath, lun.lid, lun.name, lun.bkp_obj ? 5 : 3, piece);
  Put(file, text);
  CHECK(truncate(file.c_str(), static_cast<off_t>(size)) == 0);
}

// Ends the old session and iscsid first, because the daemon takes the initiator's name when it
// starts. The script closes with an echo, so a refused login doesn't make it fail; the exit code
// of iscsiadm comes back through /tmp/status.
void Login(const char *initiator, const char *password, bool comesIn) {
  Put("/tmp/login.sh", R"(#!/bin/bash
iqn=iqn.2000-01.net.example:disk
if pid=$(cat /run/iscsid.pid); then
  iscsiadm -m node -u; kill $pid
  for i in {1..50}; do grep -q . /proc/$pid/cmdline || break; sleep 0.1; done
fi
mkdir -p /run/lock/iscsi; echo "InitiatorName=$1" > /etc/iscsi/initiatorname.iscsi
iscsid; for i in {1..100}; do iscsiadm -m session; [ $? = 20 ] || break; sleep 0.1; done  # 20: it doesn't answer
iscsiadm -m discovery -t st -p 10.9.9.1
for setting in authmethod=CHAP username=anna "password=$2" username_in=nas password_in=secret-of-the-nas; do
  iscsiadm -m node -T $iqn -o update -n "node.session.auth.${setting%%=*}" -v "${setting#*=}"
done
iscsiadm -m node -T $iqn --login
echo $? > /tmp/status
)");
  Shell(Format("/tmp/login.sh %s %s > /tmp/login.log 2>&1", initiator, password));
  if ((Text("/tmp/status") == "0\n") != comesIn) TestFailed(__FILE__, __LINE__, initiator + Text("/tmp/login.log"));
}

// What the initiator sees: number, size in sectors, size of a block, whether it can only be read, and its first letters.
std::string Disks() {
  // The number of a LUN is the last part of its SCSI address: 2:0:0:3 gives 3 and the link
  // /dev/disk3, which a later dd writes to. Sizes in sysfs count 512 bytes whatever the block size
  // is.
  return Shell(std::string(kLookForDisks) +
               "for d in /sys/class/iscsi_session/session*/device/target*/*/"
               "block/*; do [ ! -e $d ] || { n=$(readlink -f $d/device); "
               "ln -sf ${d##*/} /dev/disk${n##*:}; echo ${n##*:} $(cat $d/size $d/queue/logical_block_size $d/ro) "
               "$(head -c 3 /dev/${d##*/} | tr -d '\\0'); }; done | sort");
}

std::string Serial(const ISCSI_LUN_STRUCT &lun) {
  char object[512];
  EQUAL(TEBOiSCSILIOLunHbaPath(&lun, object, sizeof object), 0);
  return Text(std::string(object) + "/wwn/vpd_unit_serial");
}

}  // namespace

KERNEL_TEST("the kernel serves each LUN whole, to those who may see it, and never an empty or a wrong disk") {
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  Put(kAclFile, "");
  CHECK(setns(Open("/run/machine-net", O_RDONLY).Get(), CLONE_NEWNET) == 0);  // no initiator works in another
  // Kept to show after the unloading that no loop or device mapper device of this test is left.
  const std::string others = Shell("modprobe loop; dmsetup ls; losetup");
  Shell(
      "modprobe -a iscsi_tcp dummy loop; ip link del eth0 2> /dev/null; ip link add eth0 type dummy; ip addr add "
      "10.9.9.1/24 dev eth0; ip link set "
      "eth0 "
      "up");
  ISCSI_LUN_STRUCT plain = ALun("plain"), missing = ALun("missing"), pieces = ALun("pieces", 3),
                   fixed = ALun("fixed", 4, "/volume2");
  plain.bytes = 64 << 20;
  plain.blocksize = 4096;
  MountMemory("/volume1");
  EQUAL(TEBOiSCSIConfLunAdd(&plain), 0);
  EQUAL(TEBOiSCSIConfLunAdd(&missing), 0);
  PutFile(plain, 0, "one", plain.bytes);
  pieces.bkp_obj = 1;
  // 4 GiB are 8388608 sectors and 8 MiB are 16384, which gives the 8404992 that Disks shows for
  // this LUN.
  pieces.bytes = (4ULL << 30) + (8 << 20);
  PutFile(pieces, 0, "two", 4ULL << 30);
  PutFile(pieces, 1, "end", 8 << 20);
  Shell("mkdir -p /volume2; mount -t tmpfs none /volume2");
  PutFile(fixed, 0, "six", fixed.bytes);
  Shell("mount -o remount,ro /volume2");

  ISCSI_TARGET_STRUCT target = ATarget("disk");
  target.authen = ISCSI_AUTHEN_MUTUAL;
  CopyText(target.username, sizeof target.username, "anna");
  CopyText(target.password, sizeof target.password, "secret-of-anna");
  CopyText(target.mutual_username, sizeof target.mutual_username, "nas");
  CopyText(target.mutual_password, sizeof target.mutual_password, "secret-of-the-nas");
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  EQUAL(TEBOiSCSIConfACLAdd(target.tid, kPc, ISCSI_TARGET_AUTH_RW), 0);
  // This LUN is in the settings without a file. The target has to open all the same and show
  // nothing at number 0; a new blank file would pass for the lost disk.
  EQUAL(TEBOiSCSIConfMappingAdd(target.tid, missing.lid, 0), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(target.tid, plain.lid, 1), 0);
  ISCSI_TARGET_MASKING masking{};
  EQUAL(TEBOiSCSITargetMaskingGet(target.tid, &masking), 0);

  EQUAL(TEBOiSCSILIOTargetEnable(&target, &masking), 0);
  EQUAL(target.enabled, 1);
  EQUAL(TEBOiSCSILIOLunStatusGet(plain.lid), 12);
  EQUAL(TEBOiSCSILIOLunStatusGet(missing.lid), 0);
  CHECK(access("/volume1/@iSCSITrg/iSCSI_2_missing_000", F_OK) != 0);
  ISCSI_LUN_STRUCT blank = ALun("blank", 6, "/volume3");  // in the folder alone, as its volume isn't mounted
  PutFile(blank, 0, "", blank.bytes);
  EQUAL(TEBOiSCSILIOLunLoad(&blank), -1);
  Login(kGuest, "secret-of-anna", false);
  Login(kPc, "wrong-password", false);
  Login(kPc, "secret-of-anna", true);
  EQUAL(Disks(), "1 131072 4096 0 one\n");

  // It sees what it is shown, and may write there once that is said.
  EQUAL(TEBOiSCSILIOTargetLunACLInitiatorRemove(target.iqn, 0, kPc, 1), 0);
  EQUAL(TEBOiSCSILIOTargetLunACLInitiatorAdd(target.iqn, 0, kPc, 1), 0);
  // kPc has capitals, while the folder of its entry in configfs is in lower case, hence pc in this
  // pattern and in the search for :pc below.
  const auto isProtected = [] {
    return Shell("cat /sys/kernel/config/target/iscsi/*:disk/tpgt_0/acls/*:pc/lun_1/write_protect");
  };
  EQUAL(isProtected(), "1\n");
  const ISCSI_ACL_STRUCT &first = *IscsiRing<ISCSI_ACL_STRUCT>(masking.acls).begin();
  EQUAL(TEBOiSCSILIOTargetLunInitiatorRW(target.iqn, 0, &first, 1), 0);
  EQUAL(isProtected(), "0\n");

  // More comes while it is connected; a number stays with its LUN. What was killed at it leaves no device behind.
  SpoilEachWrite(
      kKilled, [&] { return TEBOiSCSILIOLunLoad(&pieces) == 0; }, [](bool, bool) {}, 4);
  for (ISCSI_LUN_STRUCT *lun : {&pieces, &fixed}) {
    EQUAL(TEBOiSCSILIOLunLoad(lun), 0);
    // Number 1 belongs to plain and must not be taken over. With their own ids as numbers, 3 and
    // 4, both fit in.
    EQUAL(TEBOiSCSILIOMappingAdd(&target, lun, 1, &masking), -1);
    EQUAL(TEBOiSCSILIOMappingAdd(&target, lun, lun->lid, &masking), 0);
  }
  EQUAL(Disks(), "1 131072 4096 0 one\n3 8404992 512 0 two\n4 2048 512 1 six\n");
  Shell(
      "printf new | dd of=/dev/disk3 bs=1M seek=4096 oflag=seek_bytes conv=notrunc,fsync seek=$((4 << 30)) 2> "
      "/dev/null");
  // Byte 4 GiB of the disk is the first byte of the second file, so this shows where the pieces
  // are joined.
  EQUAL(Text("/volume1/@iSCSITrg/iSCSI_3_pieces_00001").substr(0, 3), "new");

  // A device that has become another space's isn't served.
  ISCSI_LUN_STRUCT block = ALun("db", 5, std::string(Trim(Shell("truncate -s 8M /tmp/db; losetup -f --show /tmp/db"))));
  // Names the device as the space of the given reference, then tells whether the LUN loads. It is
  // unloaded right after a success, so the next call finds the device free.
  const auto load = [&block](const char *reference) {
    Put("/tmp/space/space_mapping.xml",
        Format("<spaces><space path=\"%s\" reference=\"%s\"><device><raid path=\"%s\" uuid=\"e:1\" level=\"raid1\" "
               "version=\"1.2\"></raid></device></space></spaces>",
               block.rootpath, reference, block.rootpath));
    return TEBOiSCSILIOLunLoad(&block) == 0 && TEBOiSCSILIOLunUnload(&block) == 0;
  };
  CHECK(load("db") && !load("db-renamed") && !load("plain") && !load("/volume1"));
  EQUAL(TEBOiSCSIConfLunAdd(&block), 0);
  Shell("sed -i '/name=db$/a next_name=db-renamed' /usr/tebo/etc/iscsi_lun.conf");  // its own was being renamed
  // With next_name in its record both names count as the LUN's own, since a renaming that was cut
  // short may leave the space with either one.
  CHECK(load("db") && load("db-renamed") && !load("other"));
  Shell(Format("losetup -d %s", block.rootpath));

  // The same disks after a restart of the target.
  const std::string serial = Serial(plain);
  EQUAL(TEBOiSCSILIOTargetIQNRemove(target.iqn), 0);
  for (const ISCSI_LUN_STRUCT *lun : {&plain, &pieces, &fixed}) EQUAL(TEBOiSCSILIOLunUnload(lun), 0);
  Shell("for i in $(seq 100); do umount /volume2 && exit; sleep 0.1; done; exit 1");  // nothing holds it
  EQUAL(Shell("dmsetup ls; losetup"), others);
  // Two start it at the same time; then one shows nothing that the other takes away meanwhile.
  for (int round = 0; round < 4; round++) {
    const pid_t other = fork();
    // A result of -1 becomes exit code 1. _exit keeps the child from running the rest of the test.
    if (other == 0) _exit(-TEBOiSCSILIOTargetEnable(&target, &masking));
    // Round 0 has both processes enable the target. In later rounds the mapping goes while the
    // child enables it; whichever comes first, no LUN may remain, since missing has no file and
    // plain no mapping.
    EQUAL(round == 0 ? TEBOiSCSILIOTargetEnable(&target, &masking) : TEBOiSCSIMappingRemove(target.tid, plain.lid), 0);
    int status;
    CHECK(waitpid(other, &status, 0) == other && status == 0);
    if (round == 0) continue;
    EQUAL(Shell("ls /sys/kernel/config/target/iscsi/*:disk/tpgt_0/lun"), "");
    EQUAL(TEBOiSCSIMappingAdd(target.tid, plain.lid, 1), 0);
  }
  EQUAL(Serial(plain), serial);
  Login(kPc, "secret-of-anna", true);
  EQUAL(Disks(), "1 131072 4096 0 one\n");

  // Rights of all other initiators, which end at once, also when the process that ends them is killed.
  ISCSI_ACL_STRUCT all{};
  CopyText(all.initiator, sizeof all.initiator, kAll);
  const auto allow = [&](int authority) {
    all.authority = authority;
    return TEBOiSCSILIOTargetLunInitiatorRW(target.iqn, 0, &all, 1);
  };
  EQUAL(allow(ISCSI_TARGET_AUTH_RW), 0);
  Login(kGuest, "wrong-password", false);
  Login(kGuest, "secret-of-anna", true);
  EQUAL(Disks(), "1 131072 4096 0 one\n");
  SpoilEachWrite(
      kKilled, [&] { return allow(ISCSI_TARGET_AUTH_NONE) == 0; },
      [&](bool ended, bool) {
        EQUAL(allow(ISCSI_TARGET_AUTH_NONE), 0);
        EQUAL(TEBOiSCSITargetStatusGet(target.tid, &target), kIscsiLoaded | kIscsiOpen);
        EQUAL(Shell("cat /sys/kernel/config/target/iscsi/*:disk/tpgt_0/dynamic_sessions | tr -d '\\0'"), "");
        // At the end the right stays withdrawn, which the refused login below relies on. Before
        // another pass the guest gets in again, so that there is a session to end.
        if (ended) return;
        EQUAL(allow(ISCSI_TARGET_AUTH_RW), 0);
        Login(kGuest, "secret-of-anna", true);
      },
      1);
  Login(kGuest, "secret-of-anna", false);

  // Once it opens again, it is as the settings have it now.
  EQUAL(TEBOiSCSILIOTargetDisable(&target), 0);
  // The settings change while the target is closed, but masking still holds kPc from the start.
  // Number 1 goes from plain to pieces.
  EQUAL(TEBOiSCSIConfACLRemove(target.tid, kPc), 0);
  EQUAL(TEBOiSCSIConfACLAdd(target.tid, kGuest, ISCSI_TARGET_AUTH_RW), 0);
  EQUAL(TEBOiSCSIConfMappingRemove(target.tid, plain.lid), 0);
  EQUAL(TEBOiSCSIConfLunAdd(&pieces), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(target.tid, pieces.lid, 1), 0);
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(TEBOiSCSILIOTargetEnable(&target, &masking), 0);  // by a caller that still knows the old initiator
  CHECK(Shell("ls /sys/kernel/config/target/iscsi/*:disk/tpgt_0/acls").find(":pc") == std::string::npos);
  Login(kPc, "secret-of-anna", false);
  Login(kGuest, "secret-of-anna", true);
  EQUAL(Disks(), "1 8404992 512 0 two\n");
  Shell("iscsiadm -m node -u");

  EQUAL(TEBOiSCSILIOMappingRemove(&target, &plain, 1), -1);  // it isn't that LUN's number
  // Still shown at number 1, so it can't be unloaded; the mapping has to go first.
  EQUAL(TEBOiSCSILIOLunUnload(&pieces), -1);
  EQUAL(TEBOiSCSILIOMappingRemove(&target, &pieces, 1), 0);
  EQUAL(TEBOiSCSILIOLunUnload(&pieces), 0);
  EQUAL(TEBOiSCSILIOTargetUnload(&target), 0);
  EQUAL(target.enabled, 0);

  // All stops, also what has another name by now.
  EQUAL(TEBOiSCSILIOTargetAdd(&target), 0);
  // The kernel keeps the old name while the settings get the new one, so a stop that looked up
  // targets by the settings alone would miss it.
  CopyText(target.iqn, sizeof target.iqn, "iqn.2000-01.net.example:renamed");
  EQUAL(TEBOiSCSIConfTargetUpdate(&target), 0);
  EQUAL(TEBOiSCSIStopAll(), 0);
  CHECK(access("/sys/kernel/config/target/iscsi", F_OK) != 0);
  TEBOiSCSITargetMaskingFree(&masking);
}
