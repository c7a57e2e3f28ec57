// What lies on disks that no space has.
#include <tebosdk/lvm.h>

#include "tests/machine/disks.h"
#include "tests/space/marks.h"
#include "tests/spacechange/volumes.h"

KERNEL_TEST("groups on a PC's disks keep their names, and give back those of the machine's own volumes") {
  PrepareDisks();
  MakeSystemArrays();
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdb sdg"}), "/dev/vg1");
  MarkDisks("sdg", SPACE_REF_ISCSI);  // which its last space has left
  EQUAL(LVMLvCreate("/dev/vg1", "volume_1", 64), 0);
  MakeMirror("/dev/md5", "/dev/sde", 128);
  Shell(
      "vgchange -qan vg1 > /dev/null; for device in sdc md5; do "
      "only=\"--devices /dev/$device\"; vgcreate -q $only vg1 /dev/$device; "
      "lvcreate -qy -an -Wn -Zn -n volume_1 -L 64M $only vg1; done > /dev/null 2>&1; "
      "vgchange -qay --devices /dev/md5 vg1; ! vgchange -qay --devices /dev/md2 vg1 2> /dev/null");
  EQUAL(TEBOSpaceMapFileDump(), 1);
  EQUAL(Shell("ls /sys/block/$(basename $(realpath /dev/vg1/volume_1))/slaves"), "md2\n");
  EQUAL(LVMLvCreate("/dev/vg1", "volume_2", 64), 0);
  for (const char *device : {"sdc", "md5"})
    EQUAL(Trim(Shell(Format("vgs --devices /dev/%s --noheadings --separator : -o name,lv_count", device))), "vg1:1");

  // The nodes of its volumes go without those of others.
  Shell("lvcreate -qy -Wn -Zn -n theirs -L 16M --devices /dev/md5 vg1 > /dev/null 2>&1");
  EQUAL(LVMRemoveDev("/dev/vg1"), 0);
  EQUAL(Shell("ls /dev/mapper | grep vg1-"), "vg1-theirs\n");

  // Nor is a group broken by an array whose disks say nothing.
  MakeMirror("/dev/md6", "/dev/sdd", 128);
  EQUAL(LVMPvCreate("/dev/md6"), 0);
  EQUAL(LVMVgExpand("/dev/vg1", "/dev/md6"), 0);
  LVM_VG_SB *group = nullptr;
  EQUAL(LVMVgSBGet("/dev/vg1", &group), 1);
  EQUAL(group->pvs->count, 2);
  LVMVgSBFree(group);

  // The group of an expansion unit's disks is the machine's own, though nothing on them says so.
  MakeMirror("/dev/md101", "/dev/sdf", 128);
  EQUAL(LVMCreate(Words("/dev/md101"), "/dev/vg1001", "lv", nullptr, 0), 0);
  EQUAL(LVMLvExist("/dev/vg1001", "lv"), 0);
  Put("/tmp/hosts/host0/tebo_pm_info", "tebo_device_list=\"/dev/sdf\"\n");
  Shell("mount --bind /tmp/hosts /sys/class/scsi_host");
  EQUAL(LVMLvExist("/dev/vg1001", "lv"), 1);
}

KERNEL_TEST("another machine's system comes with the disks of a space, but is no part of it, nor in the way") {
  const auto dump = [] {
    EQUAL(TEBOSpaceMapFileDump(), 1);
    return Shell("grep -o 'path=./dev/md[0-9]*' /tmp/space/space_mapping.xml | cut -d/ -f3 | xargs");
  };
  const auto arrays = [] { return Shell("udevadm settle; ls /sys/block | grep ^md | xargs"); };
  const auto tryToUse = [](const char *disk) {
    const Request request({"", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, disk});
    char path[128];
    return TEBOSpaceCreate(&request.input, path, sizeof path) == 0 ? 0 : TLIBCErrGet();
  };
  PrepareDisks();
  MakeSystemArrays();
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdb sdc"}), "/dev/vg1");
  Shell(
      "while grep -q 'recovery\\|resync' /proc/mdstat; do sleep 0.2; done; mdadm -qS /dev/md0; "
      "mdadm --zero-superblock /dev/sdb1 /dev/sdc1; mdadm -qA --run /dev/md0 /dev/sda1");
  MakeMirror("/dev/md127", "/dev/sdb1 /dev/sdc1", 64);  // as the tool calls those of other machines
  Shell(
      "mkfs.ext4 -q /dev/md127; for member in md1:sdc2 md2:sdc3; do "
      "mdadm -q /dev/${member%:*} --fail /dev/${member#*:} --remove /dev/${member#*:}; done");
  MakeMirror("/dev/md126", "/dev/sdc2", 64);

  // The pool's own array gets the new disk, and the pool no other array.
  EQUAL(dump(), "md2\n");
  EQUAL(Ask("/dev/vg1", "/dev/sdd", TEBOSpaceRepair), 0);
  EQUAL(Ask("/dev/vg1", "", TEBOSpaceExpandUnalloc), 0);
  EQUAL(State("/dev/vg1"), "2 2/2 0");
  EQUAL(Trim(Shell("blkid -p -o value -s TYPE /dev/md127; pvs --noheadings -o name | xargs")), "ext4\n/dev/md2");

  // Unless it has one already: then there may be data on it.
  Shell("wipefs -qa /dev/md127; vgextend -qy vg1 /dev/md127 > /dev/null");
  EQUAL(dump(), "md2 md127\n");
  Shell("vgreduce -q vg1 /dev/md127 > /dev/null; pvremove -q /dev/md127 > /dev/null");
  EQUAL(dump(), "md2\n");

  // It outlives the space, and no other one takes its disks while somebody looks for his files there.
  Shell("mkfs.ext4 -q /dev/md127; mkdir -p /mnt/old; mount /dev/md127 /mnt/old");
  EQUAL(TEBOSpaceDelete("/dev/vg1"), 0);
  EQUAL(tryToUse("sdb"), kErrDiskInSpace);
  Shell("umount /mnt/old");
  EQUAL(arrays(), "md0 md1 md126 md127\n");

  AssembleArrays(true);
  EQUAL(Create({"the next one", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdb sdd"}), "/dev/vg1");
  EQUAL(Create({"on a disk of that system alone", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdc"}), "/dev/vg2");
  EQUAL(arrays(), "md0 md1 md2 md3\n");
  EQUAL(TEBOSpaceDelete("/dev/vg2"), 0);
  AssembleArrays(false);

  // A space that has grown over it keeps it when the other one of these disks is deleted.
  EQUAL(Create({"another pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sde"}), "/dev/vg2");
  Shell(
      "mdadm -qS /dev/md0; mdadm --zero-superblock /dev/sdb1 /dev/sde1; mdadm -qA --run /dev/md0 /dev/sda1; "
      "mdadm -q -C /dev/md127 -R -l1 -n2 -z 64M /dev/sdb1 /dev/sde1; vgextend -qy vg2 /dev/md127 > /dev/null");
  char uuid[64];
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sde", block), 1);
  EQUAL(RAIDUUIDGet("/dev/md127", uuid, sizeof uuid), 1);
  TLIBCSzListPush(&block->raidUuids, uuid);
  EQUAL(TEBOSpaceDiskBlockSet(Words("/dev/sde"), block), 0);
  TEBOSpaceBlockFree(block);
  EQUAL(TEBOSpaceMapFileDump(), 2);
  EQUAL(TEBOSpaceDelete("/dev/vg1"), 0);
  EQUAL(tryToUse("sdb"), kErrDiskInSpace);
  EQUAL(Shell("vgs --noheadings -o pv_count,vg_missing_pv_count vg2 | xargs"), "2 0\n");
}
