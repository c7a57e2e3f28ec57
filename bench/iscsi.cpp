// What 256 LUNs of 32 targets are doing against "targetcli ls", and reading from a LUN against one that targetcli has set
// up. It runs in the emulated machine.
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "bench/measure.h"
#include "common/iscsi/iscsi_conf.h"

namespace {

// Sets up one target with the library and one with targetcli, logs in to both and times direct
// reads; then it adds the other 31 targets and times asking for the state of everything. The
// kernel modules, the address and the volume must be there before the first target, and each
// target before its login. Sh ends the program when a step fails.
constexpr int kTargets = 32, kLunsOfEach = 8;
constexpr char kInitiator[] = "iqn.2000-01.net.example:pc";

void Sh(const std::string &command) { Require(system(command.c_str()) == 0, command.c_str()); }

// The tid and lid used here come from the create calls, as nothing else sets them; so creating
// precedes access rights and mappings. The target is enabled last, with its LUNs in place.
void AddTarget(int number) {
  ISCSI_TARGET_STRUCT target{};
  CopyText(target.name, sizeof target.name, Format("target%d", number));
  CopyText(target.iqn, sizeof target.iqn, Format("iqn.2000-01.net.example:%d", number));
  target.recv_seg_bytes = target.send_seg_bytes = 262144;
  Require(TEBOiSCSITargetCreate(&target) == 0 && TEBOiSCSIConfACLAdd(target.tid, kInitiator, ISCSI_TARGET_AUTH_RW) == 0,
          "target");
  for (int i = 0; i < kLunsOfEach; i++) {
    ISCSI_LUN_STRUCT lun{};
    lun.type = ISCSI_LUN_FILE;
    // 64 MiB, the size of the rival's LUN too and the range that Read covers.
    lun.bytes = 64 << 20;
    CopyText(lun.name, sizeof lun.name, Format("lun%d-%d", number, i));
    CopyText(lun.rootpath, sizeof lun.rootpath, "/volume1");
    Require(TEBOiSCSILunCreate(&lun) == 0 && TEBOiSCSIConfMappingAdd(target.tid, lun.lid, i) == 0, "LUN");
  }
  Require(TEBOiSCSITargetEnable(&target) == 0, "enable");
}

// Counts one for each target whose status is 3, and one for each mapping for which both the
// mapping and its LUN give a status other than 0. All is well at 32 + 32 * 8 = 288.
bool AreAllServed() {
  IscsiConf conf({.flags = ISCSI_LOAD_ALL});
  int served = 0;
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) served += TEBOiSCSITargetStatusGet(target.tid, &target) == 3;
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    served += TEBOiSCSIMappingStatusGet(mapping.tid, mapping.lid, &mapping) != 0 &&
              TEBOiSCSILunStatusGet(mapping.tid, mapping.lid, mapping.lun_record) != 0;
  return served == kTargets + kTargets * kLunsOfEach;
}

// Waits until the portal answers, logs in, then waits for the link that udev makes for LUN 0.
Fd LogIn(const std::string &address, const std::string &iqn) {
  Sh("until iscsiadm -m discovery -t st -p " + address + " > /dev/null 2>&1; do sleep 0.2; done; iscsiadm -m node -T " +
     iqn + " -p " + address + " --login > /dev/null && udevadm settle");
  const std::string disk = "/dev/disk/by-path/ip-" + address + ":3260-iscsi-" + iqn + "-lun-0";
  Sh("until [ -e " + disk + " ]; do sleep 0.1; done");
  // O_DIRECT passes the page cache by, so that reads reach the LUN.
  return Open(disk.c_str(), O_RDONLY | O_DIRECT);
}

bool Read(const Fd &disk, int round) {
  constexpr size_t kBlock = 4096;
  // Direct reads need an aligned buffer, and an aligned offset and length as well.
  alignas(kBlock) static char block[kBlock];
  // Blocks are read in scattered order: after block 0 come 7919, 15838 and 7373, which is 23757 -
  // 16384. As 7919 is odd and 21 rounds make 10,500 reads, fewer than 16,384, no block comes
  // twice.
  for (int i = 0; i < 500; i++)
    if (pread(disk.Get(), block, kBlock, static_cast<off_t>((round * 500 + i) * 7919 % 16384 * kBlock)) != kBlock)
      return false;
  return true;
}

}  // namespace

int main() {
  Sh("modprobe -a loop target_core_mod iscsi_tcp dummy; mountpoint -q /sys/kernel/config || mount -t configfs none "
     "/sys/kernel/config; ip link del eth0 2> /dev/null; ip link add eth0 type dummy; ip addr add 10.9.9.1/24 dev "
     "eth0; "
     "ip link set eth0 up; mkdir -p /etc.defaults /usr/tebo/etc /run/lock/iscsi /volume1; truncate -s 1G /tmp/volume; "
     "mkfs.ext4 -q /tmp/volume; mount -o loop /tmp/volume /volume1; mkdir -p /run/dbus; dbus-daemon --system --fork");
  Sh("echo 'iscsi_target_type=\"lio\"\nsupport_iscsi_target=\"yes\"' >> /etc.defaults/teboinfo.conf");

  // Each start of targetcli takes seconds, more with each LUN: one sets up all, before there are many.
  AddTarget(0);
  const std::string theirs = "iqn.2000-01.net.example:theirs", group = "/iscsi/" + theirs + "/tpg1";
  Sh("targetcli > /dev/null 2>&1 << END\nset global auto_add_default_portal=false\n"
     "/backstores/fileio create theirs /volume1/theirs 64M\n/iscsi create " +
     theirs + "\n" + group + "/portals create 127.0.0.1\n" + group + "/luns create /backstores/fileio/theirs\n" +
     group + "/acls create " + kInitiator + "\nEND");
  // Both targets admit this name only, and iscsid reads it when it starts.
  Sh(std::string("echo InitiatorName=") + kInitiator + " > /etc/iscsi/initiatorname.iscsi; iscsid");
  const Fd our = LogIn("10.9.9.1", "iqn.2000-01.net.example:0"), their = LogIn("127.0.0.1", theirs);
  Compare(
      21, "500 reads from a LUN", "of targetcli", [&our](int round) { return Read(our, round); },
      [&their](int round) { return Read(their, round); });

  // Target 0 exists already.
  for (int number = 1; number < kTargets; number++) AddTarget(number);
  Compare(
      3, "state of 256 LUNs", "targetcli ls", [](int) { return AreAllServed(); },
      [](int) { return system("targetcli ls > /dev/null 2>&1") == 0; });
}
