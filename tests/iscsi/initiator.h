// An initiator in the emulated machine, and the LUNs that it finds there.
#pragma once

#include <sched.h>
#include <sys/wait.h>
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>

#include "base/change.h"
#include "common/iscsi/iscsi_conf.h"
#include "tests/iscsi/records.h"

inline constexpr char kPc[] = "iqn.2000-01.net.example:pc", kGuest[] = "iqn.2000-01.net.example:guest";

// A network of its own, with a kernel that serves, and an initiator.
inline void StartInitiator() {
  CHECK(setns(Open("/run/machine-net", O_RDONLY).Get(), CLONE_NEWNET) == 0);
  Shell(
      "modprobe -a target_core_mod iscsi_tcp dummy loop; mountpoint -q /sys/kernel/config || mount -t configfs none "
      "/sys/kernel/config; mkdir -p /var/target/pr; ip link del eth0 2> /dev/null; ip link add eth0 type dummy; ip "
      "addr add 10.9.9.1/24 dev eth0; ip link set eth0 up; mkdir -p /run/lock/iscsi; rm -rf /etc/iscsi/nodes "
      "/etc/iscsi/send_targets; echo InitiatorName=iqn.2000-01.net.example:nobody > /etc/iscsi/initiatorname.iscsi; "
      "iscsid");
}

inline void StartMachine() {
  Put("/etc.defaults/teboinfo.conf", "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  Put(kAclFile, "");
  StartInitiator();
  Shell(
      "mkdir -p /volume1 /run/tebostorage; truncate -s 200M /tmp/volume1; mkfs.ext4 -q /tmp/volume1; mount -o loop "
      "/tmp/volume1 /volume1; awk '$2 ~ /^.volume/ { print $1, $2, \"normal not-building loc-internal cnr-internal\" "
      "}' /proc/mounts > /run/tebostorage/volumetab");
}

inline void StopMachine() {
  Shell("iscsiadm -m node -u > /dev/null 2>&1; kill $(cat /run/iscsid.pid); true");
  TEBOiSCSIStopAll();
  Shell("ip link del eth0; for i in $(seq 50); do umount /volume1 && exit; sleep 0.1; done; true");
}

inline ISCSI_LUN_STRUCT MakeLun(const char *name, const char *text) {
  ISCSI_LUN_STRUCT lun = ALun(name);
  lun.bytes = 16 << 20;
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  Shell(Format("printf %s | dd of=/volume1/@iSCSITrg/iSCSI_%d_%s_000 conv=notrunc 2> /dev/null", text, lun.lid, name));
  return lun;
}

inline ISCSI_ACL_STRUCT AnAcl(int tid, const char *initiator, int authority) {
  ISCSI_ACL_STRUCT acl{};
  acl.tid = tid;
  acl.authority = authority;
  CopyText(acl.initiator, sizeof acl.initiator, initiator);
  return acl;
}

// Logs an initiator in to a target; without a password it doesn't prove itself. The exit status of the login.
inline std::string Login(const char *initiator, const char *iqn, const char *password = "") {
  Put("/tmp/login.sh", R"(#!/bin/bash
name=${1##*:}
iscsiadm -m node -u
iscsiadm -m node -o delete
iscsiadm -m iface -I $name -o new
iscsiadm -m iface -I $name -o update -n iface.initiatorname -v $1
iscsiadm -m discovery -t st -p 10.9.9.1 -I $name
iscsiadm -m node -T $2 -o update -n node.session.initial_login_retry_max -v 1
if [ "$3" ]; then
  for setting in authmethod=CHAP username=anna "password=$3"; do
    iscsiadm -m node -T $2 -o update -n "node.session.auth.${setting%%=*}" -v "${setting#*=}"
  done
fi
iscsiadm -m node -T $2 --login
echo $? > /tmp/status
)");
  Shell(Format("/tmp/login.sh %s %s '%s' > /tmp/login.log 2>&1", initiator, iqn, password));
  return std::string(Trim(Text("/tmp/status")));
}

// The disks that the initiator sees, by their number, with the first letters on them: "0=data 1=more".
inline std::string Disks() {
  return std::string(Trim(
      Shell(std::string(kLookForDisks) +
            "for d in /sys/class/iscsi_session/session*/device/target*/*/block/*; do [ ! -e $d ] || "
            "echo \"$(basename $(readlink -f $d/device) | cut -d: -f4)=$(head -c 4 /dev/${d##*/} 2> /dev/null | tr -d "
            "'\\0')\"; done | sort | xargs")));
}

// Another operation has the LUN for so long, as a move would.
class Busy {
 public:
  explicit Busy(int lid) {
    lock_.emplace(IscsiLunLock(lid), 5);
    CHECK(lock_->Code() == 0);
  }
  void End() { lock_.reset(); }

 private:
  std::optional<ChangeLock> lock_;
};

template <class Work>
pid_t Start(const Work &work) {
  const pid_t child = fork();
  if (child == 0) _exit(work() == 0 ? 0 : 1);
  sleep(2);
  return child;
}
inline int End(pid_t child) {
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}
