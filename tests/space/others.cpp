// What lies on disks that no space has.
#include <tebosdk/lvm.h>

#include "tests/machine/disks.h"
#include "tests/space/marks.h"
#include "tests/space/requests.h"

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
