/*
 * Checks how the settings of targets, LUNs and mappings reach the older target, which is played by
 * files under /tmp/net and a shell script in place of its tool. The script writes down its calls
 * and edits the list of volumes, and the library reads that list back to tell what is alive. Most
 * cases therefore start with PlayTarget and an empty file of access rules, add records to the
 * settings and then compare these with what the target shows. Further cases kill a change halfway,
 * rename a LUN on a device and play the name server's client.
 */
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <tebosdk/error.h>
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "tests/iscsilun/volumes.h"

namespace {

// /proc/self belongs to the process that looks, so this covers only the caller's own view of
// /proc/net. A forked child has to call it again to see the played files.
void ShowTarget() { CHECK(mount("/tmp/net", "/proc/self/net", nullptr, MS_BIND, nullptr) == 0); }

// The older target's files in /proc, and a tool that changes them as the kernel would.
void PlayTarget() {
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"iet\"\n");
  // The target's process has to be one that lives, so the test gives its own id.
  Put("/var/run/iscsi_trgt.pid", std::to_string(getpid()));
  Put("/tmp/net/iet/volume", "");
  Put("/tmp/net/iet/session", "");
  ShowTarget();
  // The log leaves out the first argument. For "new --tid=1 --lun=4" the script takes 1 as the
  // target and puts a line for LUN 4 below the line "tid:1"; a plain delete drops the target's
  // line and all below it up to the next target. The change is made before the wait for /tmp/hang,
  // so a hanging call has already taken effect.
  Put("/usr/sbin/ietadm", R"(#!/bin/bash
echo "${@:2}" >> /tmp/calls
tid=${3#--tid=} volume=/tmp/net/iet/volume
case "$2 $4" in
  "new --params") echo "tid:$tid name:${5#Name=}" >> $volume ;;
  "new --lun="*) sed -i "/^tid:$tid /a\\\\tlun:${4#--lun=} state:0" $volume ;;
  "delete --lun="*) sed -i "/^\tlun:${4#--lun=} /d" $volume ;;
  "delete ") awk -v t=tid:$tid '/^tid:/ { gone = $1 == t } !gone' $volume > /tmp/rest; cp /tmp/rest $volume ;;
  "access ") echo 0 ;;
esac
while [ -e /tmp/hang ]; do sleep 0.1; done
)");
}

// Empties the log after reading it, so each check sees only the calls since the one before.
std::string Calls() {
  const std::string calls = Text("/tmp/calls");
  Put("/tmp/calls", "");
  return calls;
}

}  // namespace

TEST("the older target gets targets with their users and LUNs, and tells who is connected") {
  PlayTarget();
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT one = ATarget("one"), two = ATarget("two");
  one.authen = ISCSI_AUTHEN_CHAP;
  CopyText(one.username, sizeof one.username, "anna");
  CopyText(one.password, sizeof one.password, "secret-of-anna");
  one.enabled = two.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&one), 0);
  EQUAL(TEBOiSCSIConfTargetAdd(&two), 0);
  ISCSI_LUN_STRUCT disk = ALun("disk"), missing = ALun("missing");
  EQUAL(TEBOiSCSIConfLunAdd(&disk), 0);
  EQUAL(TEBOiSCSIConfLunAdd(&missing), 0);
  MountMemory("/volume1");
  // Only this LUN gets a file. The start must still succeed, and the calls below must have nothing
  // for the missing one, mapped as number 5.
  Put("/volume1/@iSCSITrg/iSCSI_1_disk_000", "data");
  EQUAL(TEBOiSCSIConfMappingAdd(1, disk.lid, 4), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, missing.lid, 5), 0);

  EQUAL(TEBOiSCSIStartAll(), 0);
  EQUAL(Calls(),
        "new --tid=1 --params Name=iqn.2000-01.net.example:one\n"
        "new --tid=1 --user --params=IncomingUser=anna,Password=secret-of-anna\n"
        "update --tid=1 --params=HeaderDigest=None,DataDigest=None,MaxRecvDataSegmentLength=262144,"
        "MaxXmitDataSegmentLength=262144\n"
        "update --tid=1 --maxsessions=4\n"
        "new --tid=1 --lun=4 --params Path=/volume1/@iSCSITrg/iSCSI_1_disk_000,Type=fileio,IOMode=wb\n"
        "new --tid=2 --params Name=iqn.2000-01.net.example:two\n"
        "update --tid=2 --params=HeaderDigest=None,DataDigest=None,MaxRecvDataSegmentLength=262144,"
        "MaxXmitDataSegmentLength=262144\n"
        "update --tid=2 --maxsessions=4\n");
  EQUAL(TEBOiSCSIIETIsLunAlive(1, 4), 1);
  EQUAL(TEBOiSCSIIETIsLunAlive(1, 5), 0);
  // The same number on the other target must not count: a LUN belongs to the target whose line
  // stands above it.
  EQUAL(TEBOiSCSIIETIsLunAlive(2, 4), 0);
  EQUAL(TEBOiSCSIMappingStatusGet(1, disk.lid, nullptr), 0x30);

  // A comma would cut the password short. The target serves on.
  ISCSI_TARGET_STRUCT cut = one;
  CopyText(cut.password, sizeof cut.password, "secret,of-anna");
  // The user and the password go to the tool as one list split by commas, so such a password is
  // refused before any call is made, as the empty log shows.
  EQUAL(TEBOiSCSIIETTargetAdd(&cut), -1);
  EQUAL(TEBOiSCSIIsTargetAlive(1), 1);
  EQUAL(Calls(), "");

  // Target 1 has one session with two connections, and target 10 has none. The id 10 also begins
  // with the digit 1, so a careless comparison would mix up the two.
  Put("/tmp/net/iet/session",
      "tid:1 name:iqn.2000-01.net.example:one\n"
      "\tsid:562949 initiator:iqn.2000-01.net.example:pc\n"
      "\t\tcid:0 ip:10.0.0.5 state:active hd:none dd:none\n"
      "\t\tcid:1 ip:10.0.0.6 state:active hd:none dd:none\n"
      "tid:2 name:iqn.2000-01.net.example:two\n"
      "\tsid:77 initiator:iqn.2000-01.net.example:guest\n"
      "tid:10 name:iqn.2000-01.net.example:ten\n");
  ISCSI_SESSION_LIST sessions;
  // Two connections are still one session, and the record keeps the address and the id of the
  // later one.
  EQUAL(TEBOiSCSISessionStateListGet(1, &sessions), 1);
  const ISCSI_SESSION &session = *ISCSI_RECORD(sessions.sessions.next, ISCSI_SESSION);
  EQUAL(session.sid, "562949");
  EQUAL(session.initiator, "iqn.2000-01.net.example:pc");
  EQUAL(session.ip, "10.0.0.6");
  EQUAL(session.cid, 1);
  EQUAL(TEBOiSCSISessionStateListFree(&sessions), 0);
  EQUAL(sessions.count, 0);
  EQUAL(TEBOiSCSISessionStateListGet(10, &sessions), 0);

  // Off for now, off for good, and all at once.
  EQUAL(TEBOiSCSITargetUnload(&one), 0);
  // An unload ends the sessions and takes the target out of the kernel but leaves the settings
  // alone: two targets stay enabled and one is alive. Disabling, below, changes both.
  EQUAL(Calls(), "logout --tid=1\naccess --tid=1\ndelete --tid=1\n");
  EQUAL(TEBOiSCSIEnabledTargetCount(), 2);
  EQUAL(TEBOiSCSIAliveTargetCount(), 1);
  Put("/tmp/net/iet/session", "");
  EQUAL(TEBOiSCSITargetDisable(&two), 0);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 1);
  // The unloaded target comes back because its settings still enable it; the disabled one stays
  // away.
  EQUAL(TEBOiSCSIStartAll(), 0);
  EQUAL(TEBOiSCSIAliveTargetCount(), 1);
  EQUAL(TEBOiSCSIStopAll(), 0);
  EQUAL(TEBOiSCSIAliveTargetCount(), 0);
  EQUAL(TEBOiSCSIIETLunMappingAdd(&two, &disk, 0), 0);  // for now only, as it is off
  EQUAL(TEBOiSCSIIETIsLunAlive(2, 0), 1);
  EQUAL(TEBOiSCSIEnabledTargetCount(), 1);
}

TEST("a target is switched off by its id, never by the name of one that is gone; an interrupted mapping is finished") {
  PlayTarget();
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("one");
  target.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  MountMemory("/volume1");
  ISCSI_LUN_STRUCT disk = ALun("disk"), empty = ALun("empty");
  for (ISCSI_LUN_STRUCT *lun : {&disk, &empty}) EQUAL(TEBOiSCSIConfLunAdd(lun), 0);
  Put("/volume1/@iSCSITrg/iSCSI_1_disk_000", "data");
  Put("/volume1/@iSCSITrg/iSCSI_2_empty_000", "");  // it had data
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, disk.lid, 4), 0);  // as a killed process leaves it
  // The mapping is in the settings but not in the target, so this call completes it and returns 0.
  // Once it is in both places, the same call fails with kErrExists.
  EQUAL(TEBOiSCSIMappingAdd(1, disk.lid, 4), 0);
  EQUAL(TEBOiSCSIIETIsLunAlive(1, 4), 1);
  EQUAL(TEBOiSCSIMappingAdd(1, disk.lid, 4), -1);
  EQUAL(TLIBCErrGet(), kErrExists);
  EQUAL(TEBOiSCSIMappingAdd(1, empty.lid, 5), -1);

  // The first record has a name that no target here has, the second only the id. The first must be
  // refused without touching target 1, while the id alone is enough.
  ISCSI_TARGET_STRUCT other = ATarget("other", 1), byId{};
  byId.tid = 1;
  // The removal has to come last, since the target is enabled again after the other two and could
  // not be after this one.
  for (const auto off : {TEBOiSCSITargetDisable, TEBOiSCSITargetUnload, TEBOiSCSITargetRemove}) {
    EQUAL(off(&other), -1);
    EQUAL(TEBOiSCSIIETIsTargetAlive(1), 1);
    EQUAL(off(&byId), 0);
    EQUAL(TEBOiSCSIIETIsTargetAlive(1), 0);
    if (off != TEBOiSCSITargetRemove) EQUAL(TEBOiSCSITargetEnable(&byId), 0);
  }
  EQUAL(TEBOiSCSIIsTargetNameExist("one"), 0);
}

TEST("a target that a killed change of a LUN has left closed opens with the next change, unless all were stopped") {
  MountVolumes("20M");
  PlayTarget();
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("one");
  target.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  ISCSI_LUN_STRUCT lun = ALun("vm"), other = ALun("other");
  for (ISCSI_LUN_STRUCT *each : {&lun, &other}) EQUAL(TEBOiSCSILunCreate(each), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, lun.lid, 4), 0);
  for (const bool isStopped : {false, true}) {
    EQUAL(TEBOiSCSITargetEnable(&target), 0);
    CopyText(lun.name, sizeof lun.name, isStopped ? "last" : "next");
    // The played tool makes its change and then waits while this file exists, so the child gets
    // stuck with the target already closed.
    Put("/tmp/hang", "");
    // The new process namespace holds only for children made after this, so the next fork becomes
    // its first process.
    CHECK(unshare(CLONE_NEWPID) == 0);  // with its first process all others go, too
    const pid_t changer = fork();
    // The child changes the LUN's name, as the parent has set it in the record just before, and
    // needs its own view of the played files.
    if (changer == 0) ShowTarget(), _exit(TEBOiSCSILunUpdate(&lun));
    while (TEBOiSCSIIETIsTargetAlive(1)) usleep(1000);
    kill(changer, SIGKILL);
    waitpid(changer, nullptr, 0);
    // A namespace whose first process has died takes no new ones, so without the way back every
    // later fork, and with it every shell command, would fail. /proc/self/ns/pid still names the
    // old one, as the parent itself never left it.
    CHECK(setns(Open("/proc/self/ns/pid", O_RDONLY).Get(), CLONE_NEWPID) == 0);
    Shell("rm /tmp/hang");
    if (isStopped) EQUAL(TEBOiSCSIStopAll(), 0);
    // The other LUN is not mapped to the target, so its growth has no need to close or open it;
    // only the repair can bring the target back.
    other.bytes += 1 << 20;
    EQUAL(TEBOiSCSILunUpdate(&other), 0);
    // The change opens the target again in the first round. In the second all targets were stopped
    // in between, and it must stay closed.
    EQUAL(TEBOiSCSIIETIsLunAlive(1, 4), !isStopped);
  }
  Shell("umount /volume1 /volume2");
}

TEST("the LUNs of a crashed volume leave the older target") {
  PlayTarget();
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("one");
  target.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  MountMemory("/volume1");
  ISCSI_LUN_STRUCT disk = ALun("disk");
  EQUAL(TEBOiSCSIConfLunAdd(&disk), 0);
  Put("/volume1/@iSCSITrg/iSCSI_1_disk_000", "data");
  EQUAL(TEBOiSCSIConfMappingAdd(1, disk.lid, 4), 0);
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  SPACE_INFO space{};
  space.referenceType = SPACE_REF_VOLUME;
  CopyText(space.reference, sizeof space.reference, "/volume1");
  // The LUN's file is still there and can be read, so it is the handler that takes the LUN away
  // and not a failed access.
  EQUAL(TEBOiSCSICrashHandler(&space), 0);
  EQUAL(TEBOiSCSIIETIsLunAlive(1, 4), 0);
}

TEST("a LUN shows a device that is known to be its own, also after a failed renaming") {
  PlayTarget();
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("one");
  target.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  const std::string one(Trim(Shell("truncate -s 8M /tmp/d1 /tmp/d2; losetup -f --show /tmp/d1"))),
      two(Trim(Shell("losetup -f --show /tmp/d2")));
  // Writes which name each of the two devices is known to belong to; map("a", "other") gives the
  // first device to LUN a.
  const auto map = [&](const char *first, const char *second) {
    std::string text = "<spaces>";
    for (const auto &[device, reference] : {std::pair(one.c_str(), first), std::pair(two.c_str(), second)})
      text += Format(
          "<space path=\"%s\" reference=\"%s\"><device><raid path=\"%s\" uuid=\"%s\" level=\"raid1\" "
          "version=\"1.2\"></raid></device></space>",
          device, reference, device, device);
    Put("/tmp/space/space_mapping.xml", text + "</spaces>");
  };
  map("a", "other");
  ISCSI_LUN_STRUCT a = ALun("a", 0, one), b = ALun("b", 0, two);
  EQUAL(TEBOiSCSILunCreate(&a), 0);
  ISCSI_LUN_STRUCT renamed = a;
  CopyText(renamed.name, sizeof renamed.name, "b");
  // The bind mount of the directory on itself makes it a mount of its own, so only this path
  // becomes read-only. The mapping can't be rewritten then, and the renaming has to fail.
  Shell("mount --bind /tmp/space /tmp/space; mount -o remount,ro,bind /tmp/space");
  EQUAL(TEBOiSCSILunUpdate(&renamed), -1);
  Shell("umount /tmp/space");
  CHECK(Text(kLunFile).find("next_name") == std::string::npos);
  // A killed renaming leaves the LUN's next name, which may become another LUN's.
  Shell(Format("sed -i '/name=a$/a next_name=b' %s", kLunFile));
  // Tries to show LUN a on the target and takes it off again whatever came out, so that each try
  // starts from the same state.
  const auto show = [&] {
    const int result = TEBOiSCSIIETLunMappingAdd(&target, &a, 0);
    TEBOiSCSIIETLunMappingRemove(&target, &a, 0);
    return result;
  };
  map("b", "other");
  // The mapping gives the device to b, which is only LUN a's next name. That is enough while no
  // other LUN is called b.
  const int own = show();
  EQUAL(TEBOiSCSILunCreate(&b), 0);
  const int others = show();
  // A device that the mapping doesn't list is refused as well.
  Put("/tmp/space/space_mapping.xml", "<spaces></spaces>");
  const int unknown = show();
  Shell("losetup -d " + one + " " + two);
  EQUAL(Format("%d %d %d", own, others, unknown), "0 -1 -1");
}

TEST("the name server's client runs while it is wanted, and learns of the targets that serve") {
  constexpr char kSettingsFile[] = "/usr/tebo/etc/isns.conf";
  // The played client writes down its arguments. With -c it also leaves a sleeping process behind,
  // whose id stands for the running client.
  Put("/usr/tebo/sbin/devovivu", R"(#!/bin/bash
echo "$@" >> /tmp/calls
[ "$1" != -c ] || { sleep 60 & echo $! > /var/run/devovivu.pid; }
)");
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT on = ATarget("on"), off = ATarget("off");
  on.enabled = 1;
  EQUAL(TEBOiSCSIConfTargetAdd(&on), 0);
  EQUAL(TEBOiSCSIConfTargetAdd(&off), 0);
  ISCSI_ISNS_CONF conf{}, read{};
  EQUAL(TEBOiSCSIiSNSConfGet(&read), 0);
  EQUAL(TEBOiSCSIiSNSConnect(), -1);
  conf.enabled = 1;
  // Written as it is, this address would close its quotes and add a second line for "enabled". The
  // call must refuse it and write no file.
  CopyText(conf.address, sizeof conf.address, "x\"\nenabled=\"no");
  EQUAL(TEBOiSCSIiSNSConfSet(&conf), -1);
  CHECK(access(kSettingsFile, F_OK) != 0);
  CopyText(conf.address, sizeof conf.address, "10.0.0.9");
  EQUAL(TEBOiSCSIiSNSConfSet(&conf), 0);
  // Only the enabled target is made known to the name server, after the client has been started.
  EQUAL(Calls(), "-c 10.0.0.9\n-r iqn.2000-01.net.example:on\n");
  EQUAL(Text(kSettingsFile), "enabled=\"yes\"\naddress=\"10.0.0.9\"\n");
  EQUAL(TEBOiSCSIiSNSConfGet(&read), 1);
  EQUAL(read.enabled, 1);
  EQUAL(read.address, "10.0.0.9");
  EQUAL(TEBOiSCSIiSNSIsConnected(), 1);
  // With an address like this the call still returns 0, but the client of the former address has
  // to end and no new connection can be made.
  CopyText(conf.address, sizeof conf.address, "-no server");
  EQUAL(TEBOiSCSIiSNSConfSet(&conf), 0);
  // Waits up to 50 times 0.1 seconds. A process that has ended but was not waited for has an empty
  // command line, so it counts as gone.
  Shell(
      "for i in $(seq 50); do grep -q . /proc/$(cat /var/run/devovivu.pid)/cmdline || exit 0; sleep 0.1; done; exit 1");
  EQUAL(TEBOiSCSIiSNSConnect(), -1);
}

TEST("a target is switched on and off though the name server never answers") {
  PlayTarget();
  Put(kAclFile, "");
  Put("/usr/tebo/sbin/devovivu", "#!/bin/sh\nexec sleep 1000\n");
  Shell("mv /usr/bin/timeout /tmp");
  // Drops the two arguments that come before the command and sets its own limit: a signal to end
  // after one second and a kill one second later. The real tool has to be moved away first, as
  // this takes its place.
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /tmp/timeout -k 1 1 \"$@\"\n");  // less patient
  ISCSI_TARGET_STRUCT target = ATarget("one");
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  EQUAL(TEBOiSCSITargetEnable(&target), 0);
  EQUAL(TEBOiSCSITargetDisable(&target), 0);
}
