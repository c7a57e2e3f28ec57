#include <sys/wait.h>
#include <tebosdk/volume.h>

#include "tests/raid/arrays.h"

namespace {

// A space on a disk of its own with a volume on it, which has a file named after it; without a group it stays empty.
void MakeVolume(const char *disk, const char *mdPath, const char *vgPath, int type, int number) {
  const PTLIBSZLIST devices = MakePartitions(disk, 128);
  const Words disks(Format("/dev/%s", disk)), paths(mdPath);
  const std::string reference = Format("/volume%d", number);
  const bool isPool = type == SPACE_REF_POOL;
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_REQUEST;
  source.referenceType = type;
  source.cacheMode = 3;
  source.hasVg = source.pvCount = *vgPath != 0;
  source.disks = disks;
  source.mdPaths = paths;
  CopyText(source.reference, sizeof source.reference, isPool ? "@storage_pool" : reference);
  CopyText(source.vgPath, sizeof source.vgPath, vgPath);
  EQUAL(Create(mdPath, RAID_1, devices, 1), 0);
  if (*vgPath) EQUAL(LVMCreate(paths, vgPath, isPool ? nullptr : "lv", source.vgUuid, sizeof source.vgUuid), 0);
  char path[128];
  CopyText(path, sizeof path, Format("%s/lv", vgPath));
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  EQUAL(TEBOSpaceBlockInit(&source, block), 0);
  EQUAL(TEBOSpaceDiskBlockSet(disks, block), 0);
  TEBOSpaceBlockFree(block);
  const SPACE_POOL_LV_ADD_IN volume = {vgPath, reference.c_str(), "", 60, nullptr};
  if (isPool) CHECK(TEBOSpacePoolMetaCreate(vgPath) == 0 && TEBOSpacePoolLvAdd(&volume, path, sizeof path) == 0);
  TLIBCSzListFree(devices);
  if (!*vgPath) return;
  Shell(Format("mkfs.ext4 -q %s; mkdir -p /tmp/data; mount %s /tmp/data; touch /tmp/data/file-of-%d; umount /tmp/data",
               path, path, number));
}

// Gives a group, which doesn't run, the name that its own machine has given it, and the volume on it its place there.
void Rename(const char *disk, const char *mdPath, const char *from, const char *to, const char *reference = nullptr) {
  Shell(Format("vgrename -q --devices %s %s %s > /dev/null", mdPath, from, to));
  const Words disks(Format("/dev/%s", disk));
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  EQUAL(TEBOSpaceDiskBlockGet(Format("/dev/%s", disk).c_str(), block), 1);
  CopyText(block->vgPath, sizeof block->vgPath, Format("/dev/%s", to));
  if (reference) CopyText(block->reference, sizeof block->reference, reference);
  EQUAL(TEBOSpaceDiskBlockSet(disks, block), 0);
  TEBOSpaceBlockFree(block);
}

// The volumes and what they are on, as the machine finds them.
std::string FoundVolumes(int count = 6) {
  EQUAL(TEBOSpaceMapFileDump(), 6);
  SPACE_INFO *spaces = nullptr;
  EQUAL(TEBOSpaceInfoEnum(SPACE_REF_VOLUME, &spaces), count);
  std::string text;
  for (const SPACE_INFO *space = spaces; space; space = space->next)
    text += Format("%s%s ", space->path, TEBOSpaceIsCrashed(space) ? " has crashed" : "");
  TEBOSpaceInfoFree(spaces);
  return text;
}

// What becomes of a group that is to get a new name.
void PutRenaming(const char *commands) {
  Put("/sbin/lvm",
      Format("#!/bin/bash\n[ \"$1\" = vgrename ] || exec -a \"$0\" /opt/lvm \"$@\"\n%s; exit 5\n", commands));
}

std::string Files() {
  TEBOVolumeMountAll();
  return Shell("ls -d /volume?/file* | xargs; umount $(awk '$2 ~ /^.volume/ { print $2 }' /proc/mounts)");
}

}  // namespace

KERNEL_TEST("spaces from another machine are told from the own ones, whose groups and volumes have the same names") {
  constexpr char kAll[] = "/volume1/file-of-1 /volume2/file-of-2 /volume3/file-of-3 /volume4/file-of-4\n";
  PrepareDisks();
  MakeVolume("sda", "/dev/md4", "/dev/vg1000", SPACE_REF_VOLUME, 1);
  MakeVolume("sdb", "/dev/md5", "/dev/vg1", SPACE_REF_POOL, 2);
  MakeVolume("sde", "/dev/md7", "", SPACE_REF_VOLUME, 5);
  // Lists from a time when the clock was years ahead.
  Shell(
      "mkdir -p /etc/space; for i in $(seq 100 250); do echo '<spaces></spaces>' > "
      "/etc/space/space_history_20990101_000$i.xml; done");
  EQUAL(TEBOSpaceMapFileDump(), 3);
  MakeVolume("sdc", "/dev/md2", "/dev/vg1001", SPACE_REF_VOLUME, 3);  // on the other machine
  MakeVolume("sdd", "/dev/md3", "/dev/vg2", SPACE_REF_POOL, 4);
  MakeVolume("sdg", "/dev/md6", "", SPACE_REF_VOLUME, 5);
  const auto mix = [](const char *reference) {
    Shell("vgchange -qan > /dev/null; rm -r /tmp/space");
    Rename("sdc", "/dev/md2", "vg1001", "vg1000", reference);
    Rename("sdd", "/dev/md3", "vg2", "vg1");
  };

  // None runs: those that were here before keep their names, and their places, also at the next start.
  mix("/volume1");
  Shell("cp /sbin/lvm /opt/");
  PutRenaming("/opt/lvm \"$@\"; kill -9 $(cat /tmp/worker)");
  const pid_t worker = fork();
  if (worker == 0) {
    Put("/tmp/worker", std::to_string(getpid()));
    _exit(TEBOSpaceMapFileDump() < 0);
  }
  int status;
  CHECK(waitpid(worker, &status, 0) == worker && WIFSIGNALED(status));
  PutRenaming("false");
  EQUAL(FoundVolumes(5), "/dev/vg1000/lv /dev/vg1001/lv /dev/vg1/volume_2 /dev/md7 /dev/md6 ");
  Shell("mv /opt/lvm /sbin/lvm; rm -r /tmp/space");
  for (int start = 0; start < 2; start++) {
    EQUAL(FoundVolumes(), "/dev/vg1000/lv /dev/vg1001/lv /dev/vg2/volume_4 /dev/vg1/volume_2 /dev/md7 /dev/md6 ");
    EQUAL(Files(), "/volume1/file-of-1 /volume2/file-of-2 /volume4/file-of-4\n");
    Shell("vgchange -qan > /dev/null; rm -r /tmp/space; vgchange -qay > /dev/null");
  }
  EQUAL(TEBOSpaceMapFileDump(), 6);
  Shell("vgchange -qan vg1000 > /dev/null");
  EQUAL(Files(), "/volume2/file-of-2 /volume4/file-of-4\n");  // the place of one that is missing stays free
  Shell("vgchange -qay vg1000 > /dev/null");
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet("/dev/vg1001/lv", &space), 1);
  EQUAL(TEBOSpaceReferencePathChg(space, "/volume3", 1), 0);
  TEBOSpaceInfoFree(space);
  EQUAL(Files(), kAll);
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sdc", block), 1);
  EQUAL(block->vgPath, "/dev/vg1001");
  TEBOSpaceBlockFree(block);

  // At a start some volumes of each run already.
  mix(nullptr);
  Shell("for d in 5 2; do vgchange -qay --devices /dev/md$d > /dev/null; done; vgchange -qay > /dev/null 2>&1 || true");
  EQUAL(FoundVolumes(), "/dev/vg1000/lv /dev/vg2/volume_4 /dev/vg1001/lv /dev/vg1/volume_2 /dev/md7 /dev/md6 ");
  EQUAL(Files(), kAll);

  // What has the name of a volume's device since the list was made isn't that volume.
  Shell(
      "for names in 'vg1000 vg9' 'vg1001 vg1000' 'vg9 vg1001'; do vgrename -q $names > /dev/null; done; udevadm "
      "settle");
  EQUAL(Files(), "/volume2/file-of-2 /volume4/file-of-4\n");
}

TEST("however many look at once, each group from another machine gets one new name") {
  const std::string own = "Ownown-0000-0000-0000-0000-0000-000000", other = "Others-0000-0000-0000-0000-0000-000000";
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  Put("/tmp/groups", Format("vg1000|%s|8|4|4|/dev/md2\nvg1000|%s|8|4|4|/dev/md3\n"
                            "data|one|8|4|4|/dev/md4\ndata|two|8|4|4|/dev/md5\n",
                            own.c_str(), other.c_str()));
  for (const std::string *group : {&other, &own})  // one was here long ago
    Put(Format("/etc/space/space_history_%d.xml", group == &own), Format(R"(<?xml version="1.0" encoding="UTF-8"?>
<spaces>
  <space path="/dev/vg1000/lv" reference="/volume1" >
    <device><lvm path="/dev/vg1000" uuid="%s" designed_pv_counts="1" status="normal" total_size="8" free_size="4" pe_size="4">
      <raids><raid path="/dev/md2" uuid="a:b" level="raid1" version="1.2"></raid></raids>
    </lvm></device>
    <reference><volume path="/volume1" dev_path="/dev/vg1000/lv"></volume></reference>
  </space>
</spaces>
)",
                                                                         group->c_str()));
  // The first one renames when the second one has seen two groups of one name, too. Volumes of the other are in the way of
  // the own ones until then.
  Put("/sbin/lvm", R"(#!/bin/sh
case "$0 $*" in
  *vgs*lv_name*) echo >> /tmp/looks ;;
  *vgs*) cat /tmp/groups ;;
  *vgchange*) echo "start ${3%--config}${2#--select}" >> /tmp/changes; exit 5 ;;
  *vgrename*)
    echo "rename $2 $3" >> /tmp/changes
    for i in $(seq 100); do [ $(wc -l < /tmp/looks) -lt 4 ] || break; sleep 0.05; done
    sed -i "s/.*|$2|/$3|$2|/" /tmp/groups ;;
esac
)");
  pid_t workers[2];
  for (pid_t &worker : workers) {
    worker = fork();
    if (worker == 0) _exit(TEBOSpaceMapFileDump() < 0);
  }
  for (const pid_t worker : workers) {
    int status;
    CHECK(waitpid(worker, &status, 0) == worker && status == 0);
  }
  EQUAL(Text("/tmp/changes"), "start vg_uuid=" + own + "\nrename " + other + " vg1001\nstart vg1000\n");
}
