// What happens to an appliance in years: its volumes and LUNs get other names, it starts again, gets the disks of another
// machine, and a disk dies while others have sectors that they can't read. Every file and the LUN are compared after each step.
//
// Each start is an emulated machine of its own, which gets the disks of the one before. "make test-journey" plays it.
#include <sys/wait.h>

#include "tests/emulated.h"
#include "tests/iscsi/initiator.h"
#include "tests/spacechange/volumes.h"

namespace {

constexpr char kJourney[] =
    "a pool and a flexible space keep every file through new names, a restart, disks from elsewhere and unreadable "
    "sectors";
constexpr char kFolder[] = "/tmp/journey";  // which all machines see

// The system is on sda, the pool on sdb to sdd, the flexible space on sde and sdf. sdg and sdh are new; sdi and sdj come from
// the other machine, where they are sdb and sdc.
constexpr char kPool[] = "/dev/vg1", kFlexible[] = "/dev/vg1000/lv";
constexpr char kPoolMark[] = "marked-in-pool", kFlexibleMark[] = "marked-in-flexible-space";

std::string Kept(const char *name) { return Format("%s/%s", kFolder, name); }

void DescribeBays() {
  DescribeMachine();
  Put("/etc.defaults/teboinfo.conf",
      "supportraid=\"yes\"\ninternalportcfg=\"0x3ff\"\nusbportcfg=\"0x400\"\nmaxdisks=\"10\"\n"
      "support_iscsi_target=\"yes\"\niscsi_target_type=\"lio\"\n");
  Shell("touch /run/machine-net && mount --bind /proc/1/ns/net /run/machine-net; busybox syslogd -O /tmp/log");
}

// ---- What is on the spaces ----

// A file in whose middle a disk will have a sector that it can't read: nothing else on the disks has its mark.
void PutMarked(const char *volume, const char *mark) {
  Shell(Format("{ head -c 600000 /dev/urandom; printf %s; head -c 600000 /dev/urandom; } > %s; cp %s %s/marked; sync",
               mark, Kept(mark).c_str(), Kept(mark).c_str(), volume));
}

void CheckVolumes(const char *volumes) {
  for (const std::string_view volume : Split(volumes)) CheckFolder(std::string(volume));
}

void CheckMarked() {
  Shell(
      Format("cmp /volume3/marked %s && cmp /volume1/marked %s", Kept(kPoolMark).c_str(), Kept(kFlexibleMark).c_str()));
}

std::string Mounted() { return Shell("awk '$2 ~ /^.volume/ { print $2 \"=\" $1 }' /proc/mounts | sort | xargs"); }

// The sums of all LUNs, as an initiator reads them, by their numbers.
std::string Luns() {
  EQUAL(Login(kPc, "iqn.2000-01.net.example:disks"), "0");
  return Shell(
      "udevadm settle; for disk in $(ls -d /sys/class/iscsi_session/session*/device/target*/*/block/* | sort -t: "
      "-k6n); do "
      "sha256sum < /dev/${disk##*/}; done; iscsiadm -m node -u > /dev/null");
}

// ---- Machines ----

std::string CreateAt(const char *reference, SPACE_CREATE_INPUT request) {
  CopyText(request.reference, sizeof request.reference, reference);
  char path[128];
  EQUAL(TEBOSpaceCreate(&request, path, sizeof path), 0);
  if (request.referenceType != SPACE_REF_VOLUME) return path;
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOVolumeCreate(space, FS_EXT4), 0);
  TEBOSpaceInfoFree(space);
  FillFolder(reference);
  return path;
}

std::string CreateInPool(int type, const char *reference, int mebibytes) {
  SPACE_CREATE_INPUT request = {type};
  CopyText(request.poolPath, sizeof request.poolPath, kPool);
  request.mebibytes = mebibytes;
  return CreateAt(reference, request);
}

// /volume1 and a LUN in a pool, and /volume2 on a flexible space, as every machine calls its first ones.
void MakeSpaces(const char *poolDisks, int level, const char *flexibleDisk, const char *lunName) {
  DescribeBays();
  MakeSystemArrays();
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, level, 0, poolDisks}), kPool);
  CreateInPool(SPACE_REF_VOLUME, "/volume1", 100);
  ISCSI_LUN_STRUCT lun = ALun(lunName, 0, CreateInPool(SPACE_REF_ISCSI, lunName, 16));
  const Request flexible({"a flexible space", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, flexibleDisk});
  EQUAL(CreateAt("/volume2", flexible.input), kFlexible);

  Put(kAclFile, "");
  StartInitiator();
  lun.bytes = 16 << 20;
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  ISCSI_TARGET_STRUCT target = ATarget("disks");
  target.enabled = 1;
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  ISCSI_ACL_STRUCT acl = AnAcl(target.tid, kPc, ISCSI_TARGET_AUTH_RW);
  EQUAL(TEBOiSCSIMaskingCreate(&acl), 0);
  EQUAL(TEBOiSCSIMappingAdd(target.tid, lun.lid, lun.lid), 0);
  EQUAL(Login(kPc, target.iqn), "0");
  Shell(
      "udevadm settle; dd if=/dev/urandom of=/dev/$(basename "
      "/sys/class/iscsi_session/session*/device/target*/*/block/*) "
      "bs=1M count=16 conv=fsync 2> /dev/null");
}

void Stop() {
  Shell("iscsiadm -m node -u > /dev/null 2>&1; kill $(cat /run/iscsid.pid)");
  EQUAL(TEBOiSCSIStopAll(), 0);
  TEBOVolumeUnmountAll();
  EQUAL(Mounted(), "\n");
  Shell(
      Format("tar -C / -cf %s etc/space usr/tebo/etc; vgchange -qan > /dev/null; for md in /dev/md?*; do "
             "[ ! -b $md ] || mdadm -qS $md; done",
             Kept("settings").c_str()));
}

// What the appliance does with disks that it finds. An array whose number is taken gets the next one.
void Assemble() {
  Shell(
      "udevadm settle; mdadm --examine --scan | sed -n 's/^ARRAY .*UUID=\\([^ ]*\\).*name=[^ ]*:\\([0-9]*\\).*/\\2 "
      "\\1/p' | "
      "while read -r number uuid; do ! mdadm --detail --scan | grep -q $uuid || continue; "
      "while [ -e /sys/block/md$number ]; do number=$((number + 1)); done; mdadm -q -A /dev/md$number --run -u $uuid; "
      "done; "
      "vgchange -qay > /dev/null 2>&1; udevadm settle");
}

void StartAgain(int spaces) {
  EQUAL(TEBOSpaceMapFileDump(), spaces);
  TEBOVolumeMountAll();
  StartInitiator();
  EQUAL(TEBOiSCSIStartAll(), 0);
}

void Rename(const char *path, const char *reference) {
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOSpaceReferencePathChg(space, reference, 1), 0);
  TEBOSpaceInfoFree(space);
}

// ---- What happens to them ----

void OtherMachine() {
  MakeSpaces("sdb", RAID_1, "sdc", "files");
  Put(Kept("other-luns"), Luns());
  Stop();
}

void NewNames() {
  MakeSpaces("sdb sdc sdd", RAID_5, "sde", "disk");
  EQUAL(Ask(kFlexible, "/dev/sdf", TEBOSpaceExpand), 0);
  PutMarked("/volume1", kPoolMark);
  PutMarked("/volume2", kFlexibleMark);
  Put(Kept("luns"), Luns());

  for (const char *volume : {"/volume1", "/volume2"}) EQUAL(VolumeUnmount(volume), 0);
  Rename("/dev/vg1/volume_1", "/volume3");
  Rename(kFlexible, "/volume1");
  TEBOVolumeMountAll();
  ISCSI_LUN_STRUCT lun = *IscsiConf({.flags = ISCSI_LOAD_LUNS}).Luns().begin();
  CopyText(lun.name, sizeof lun.name, "files");
  EQUAL(TEBOiSCSILunUpdate(&lun), 0);
  CheckVolumes("/volume1 /volume3");
  CheckMarked();
  EQUAL(Luns(), Text(Kept("luns")));
  Stop();
}

void OthersDisks() {
  Shell("for disk in sdi sdj; do echo 1 > /sys/block/$disk/device/delete; done");
  Assemble();
  StartAgain(2);
  CheckVolumes("/volume1 /volume3");
  CheckMarked();
  EQUAL(Luns(), Text(Kept("luns")));

  GiveBack("sdi sdj");
  Assemble();
  EQUAL(TEBOSpaceMapFileDump(), 4);
  TEBOVolumeMountAll();
  constexpr char kOwn[] =
      "/volume1=/dev/mapper/vg1000-lv /volume2=/dev/mapper/vg1001-lv /volume3=/dev/mapper/vg1-volume_3";
  EQUAL(Mounted(), Format("%s\n", kOwn));  // their /volume1 has no place yet
  Rename("/dev/vg2/volume_1", "/volume4");
  TEBOVolumeMountAll();
  EQUAL(Mounted(), Format("%s /volume4=/dev/mapper/vg2-volume_4\n", kOwn));
  EQUAL(TEBOiSCSIRepair(), 1);  // their LUN is found
  EQUAL(TEBOiSCSIMappingAdd(1, 2, 2), 0);
  CheckVolumes("/volume1 /volume2 /volume3 /volume4");
  CheckMarked();
  EQUAL(Luns(), Text(Kept("luns")) + Text(Kept("other-luns")));
  Stop();
}

// The file can't be read where a stripe is lost. The rest of it is as it was.
void CheckLost(const char *volume, const char *mark) {
  EQUAL(Shell(Format("cat %s/marked > /dev/null 2>&1 || echo lost", volume)), "lost\n");
  const std::string blocks = Shell(Format(
      "dd if=%s/marked of=/tmp/rest bs=4096 conv=noerror,sync 2> /dev/null; cmp -l -n $(stat -c %%s %s) /tmp/rest "
      "%s | awk '{ blocks[int(($1 - 1) / 4096)] } END { print length(blocks) }'",
      volume, Kept(mark).c_str(), Kept(mark).c_str()));
  CHECK(blocks == "1\n" || blocks == "2\n");
}

void UnreadableSectors(const char *poolDisk) {
  Assemble();
  StartAgain(4);
  const struct {
    const char *path, *dead, *newDisk, *state, *array;
  } repairs[] = {{kPool, poolDisk, "/dev/sdg", "4 3/3 0", "md2"}, {kFlexible, "sdf", "/dev/sdh", "2 2/2 0", "md3"}};
  for (const auto &repair : repairs) {
    Shell(
        Format("echo 1 > /sys/block/%s/device/delete; touch /volume1/now /volume3/now; sync; "
               "until [ $(cat /sys/block/%s/md/degraded) = 1 ]; do sleep 0.1; done",
               repair.dead, repair.array));
    EQUAL(Ask(repair.path, repair.newDisk, TEBOSpaceRepair), -1);
    EQUAL(TLIBCErrGet(), kErrLostBlocks);
    EQUAL(State(repair.path), repair.state);
    Shell(Format("grep -q '/dev/%s has lost 4 KiB' /tmp/log", repair.array));
  }
  CheckVolumes("/volume1 /volume2 /volume3 /volume4");
  CheckLost("/volume3", kPoolMark);
  CheckLost("/volume1", kFlexibleMark);
  EQUAL(Luns(), Text(Kept("luns")) + Text(Kept("other-luns")));
}

void Play(const char *part) {
  if (strcmp(part, "other machine") == 0) return OtherMachine();
  if (strcmp(part, "new names") == 0) return NewNames();
  DescribeBays();
  Shell(Format("tar -C / -xf %s", Kept("settings").c_str()));
  strcmp(part, "others' disks") == 0 ? OthersDisks() : UnreadableSectors(part);
}

// ---- Outside of the machines ----

void Run(const char *part, const char *disks, int count, const std::string &options = "") {
  std::string sizes;
  for (int i = 0; i < count; i++) sizes += "4900M ";
  const std::string console = Format("/tmp/console-%s", disks);
  const int status =
      system(Format("mkdir -p %s/%s; tests/machine/kernel -t 1800 -k %s/%s -r %s %s -d '%s' env JOURNEY=\"%s\" "
                    "%s 'spacechange/journey: %s' > %s 2>&1",
                    kFolder, disks, kFolder, disks, kFolder, options.c_str(), sizes.c_str(), part,
                    CaseCommand().c_str(), kJourney, console.c_str())
                 .c_str());
  if (status != 0) TestFailed(__FILE__, __LINE__, Format("%s:\n%s", part, Text(console).c_str()));
  printf("%s: done\n", part);
}

// The sector of a disk that has the mark, or 0.
long SectorOf(int disk, const char *mark) {
  constexpr long kData = 4608L << 20;  // the system's partitions are before it
  const std::string found =
      Shell(Format("tail -c +%ld %s/own/DISK%d | grep -obUaF %s | cut -d: -f1", kData + 1, kFolder, disk, mark));
  return found.empty() ? 0 : (kData + atol(found.c_str())) / 512;
}

}  // namespace

TEST(kJourney) {
  const char *part = getenv("JOURNEY");
  if (!part || IsEmulated() || getenv("NO_KERNEL")) TestSkipped("\"make test-journey\" plays it");
  if (strcmp(part, "whole") != 0) return Play(part);
  Run("other machine", "other", 3);
  Run("new names", "own", 8);
  Shell(Format("cd %s; mv other/DISK1 own/DISK8; mv other/DISK2 own/DISK9", kFolder));
  Run("others' disks", "own", 10);
  int disk = 1;
  while (disk <= 3 && SectorOf(disk, kPoolMark) == 0) disk++;
  CHECK(disk <= 3);
  const std::string dead = Format("sd%c", 'b' + disk % 3);  // another one of the pool
  Run(dead.c_str(), "own", 10,
      Format("-b 'DISK%d %ld' -b 'DISK4 %ld'", disk, SectorOf(disk, kPoolMark), SectorOf(4, kFlexibleMark)));
}
