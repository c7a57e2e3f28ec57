#include <tebosdk/lvm.h>
#include <tebosdk/raid.h>

#include "tests/machine/disks.h"

namespace {

PTLIBSZLIST List(std::initializer_list<const char *> items) {
  PTLIBSZLIST list = TLIBCSzListAlloc(4);
  for (const char *item : items) TLIBCSzListPush(&list, item);
  return list;
}

void CreateArray(const char *path, const std::string &disks) {
  PTLIBSZLIST devices = MakePartitions(disks, 128);
  const RAID_CREATE_INFO request = {path, nullptr, RAID_0, 0, devices->count, 0, devices, 0};
  EQUAL(RAIDCreate(&request), 0);
  TLIBCSzListFree(devices);
}

}  // namespace

KERNEL_TEST("a volume group lives over arrays: its volumes are created, grown, renamed and removed") {
  PrepareDisks();
  CreateArray("/dev/md2", "sda sdb");
  CreateArray("/dev/md3", "sdc");
  PTLIBSZLIST pvs = List({"/dev/md2"});
  char uuid[64];
  EQUAL(LVMCreate(pvs, "/dev/vg1", nullptr, uuid, sizeof uuid), 0);
  EQUAL(LVMLvCreate("/dev/vg1", "volume_10", 40), 0);
  EQUAL(LVMLvCreate("/dev/vg1", "my-lun", 40), 0);
  Shell("mkfs.ext4 -q /dev/vg1/volume_10 && mkdir /tmp/data && mount /dev/vg1/volume_10 /tmp/data");
  FillFolder("/tmp/data");
  EQUAL(LVMLvExist("/dev/vg1", "volume_10"), 1);
  EQUAL(LVMLvExist("/dev/vg1", "volume_1"), 0);

  EQUAL(LVMPvCreate("/dev/md3"), 0);
  EQUAL(LVMVgExpand("/dev/vg1", "/dev/md3"), 0);
  LVM_VG_SB *vg = nullptr;
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  EQUAL(vg->name, "vg1");
  EQUAL(vg->uuid, uuid);
  EQUAL(vg->pvs->count, 2);
  EQUAL(vg->extentSize, 4 << 20);
  EQUAL(vg->lvs->size, 40 << 20);
  LVM_LV *lun = strcmp(vg->lvs->name, "my-lun") == 0 ? vg->lvs : vg->lvs->next;
  EQUAL(access(lun->mapperPath, F_OK), 0);
  EQUAL(lun->next && vg->lvs->next->next, false);
  LVM_VG_INFO *info = nullptr;
  EQUAL(LVMVgSB2Info(vg, &info), 0);
  EQUAL(info->pvCount, 2);
  LVMVgInfoFree(info);
  LVMVgSBFree(vg);

  EQUAL(LVMLvExpand("/dev/vg1", "volume_10", 0), 0);  // all that is free
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  EQUAL(vg->freeSize, 0);
  LVMVgSBFree(vg);
  Shell("resize2fs /dev/vg1/volume_10 2>&1");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(LVMLvRename("/dev/vg1", "volume_10", "volume_2"), 0);
  EQUAL(LVMVgRename("/dev/vg1", nullptr, "vg5"), 0);
  EQUAL(LVMVgDeActivate("vg5"), 0);
  EQUAL(access("/dev/vg5/volume_2", F_OK), -1);
  EQUAL(LVMVgActivate("vg5"), 0);
  Shell("mount /dev/vg5/volume_2 /tmp/data");
  CheckFolder("/tmp/data");
  EQUAL(LVMPoweroff(), 0);
  EQUAL(access("/dev/vg5/volume_2", F_OK), -1);
  EQUAL(LVMRemove("/dev/vg5", pvs), 0);
  EQUAL(LVMVgSBGet("/dev/vg5", &vg), 0);
  EQUAL(LVMIsDevPV("/dev/md2"), 0);
  TLIBCSzListFree(pvs);
}

KERNEL_TEST("a pool is removed by its own array and no other") {
  PrepareDisks();
  CreateArray("/dev/md101", "sda");
  CreateArray("/dev/md10", "sdb");
  PTLIBSZLIST longer = List({"/dev/md101"}), shorter = List({"/dev/md10"});
  EQUAL(LVMCreate(longer, "/dev/vg1", "lv", nullptr, 0), 0);
  char path[64];
  EQUAL(LVMGetLVPath("/dev/md10", path, sizeof path), -1);
  EQUAL(LVMRemoveLV("/dev/md10"), 0);
  EQUAL(LVMLvExist("/dev/vg1", "lv"), 1);
  EQUAL(LVMCreate(shorter, "/dev/vg2", "lv", nullptr, 0), 0);
  EQUAL(LVMGetLVPath("/dev/md10", path, sizeof path), 0);
  EQUAL(path, "/dev/vg2/lv");
  EQUAL(LVMRemoveLV("/dev/md10"), 0);
  LVM_VG_SB_LIST *list = nullptr;
  EQUAL(LVMVgSBEnum(&list), 1);
  EQUAL(list->vg->path, "/dev/vg1");
  LVMVgSBListFree(list);
  TLIBCSzListFree(longer);
  TLIBCSzListFree(shorter);
}

KERNEL_TEST("groups on the appliance's plain disks are cleared, those on foreign disks and arrays stay") {
  PrepareDisks();
  CreateArray("/dev/md2", "sda");
  Shell(
      "pvcreate -qy /dev/md2 /dev/sdb /dev/sdf /dev/sdh && vgcreate -q vg1 /dev/md2 && vgcreate -q vg2 /dev/sdb && "
      "vgcreate -q vg3 /dev/sdh && lvcreate -q -n lv -L 40M vg2 && lvcreate -q -n lv -L 40M vg3");
  EQUAL(LVMCleanIllegal(), 0);
  EQUAL(Shell("pvs --noheadings -o pv_name,vg_name --separator :").substr(0),
        "  /dev/md2:vg1\n  /dev/sdf:\n  /dev/sdh:vg3\n");
}

TEST("the path of a volume group or volume is taken apart") {
  LVM_PATH path;
  EQUAL(LVMPathParse("/dev/vg3/volume_2", &path), 0);
  EQUAL(path.number, 3);
  EQUAL(path.vgPath, "/dev/vg3");
  EQUAL(path.lvName, "volume_2");
  EQUAL(LVMPathParse("/dev/vg3", &path), 0);
  EQUAL(path.lvName, "");
  for (const char *bad : {"/dev/md3", "/dev/vg", "vg3", "/dev/vg3x", "/dev/vg3/a/b"})
    CHECK(LVMPathParse(bad, &path) < 0);
}

TEST("nodes of groups that no space accounts for are removed") {
  Shell("mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev");
  for (const char *node : {"/dev/vg1/a", "/dev/vg2/b", "/dev/mapper/vg1-a", "/dev/mapper/vg2-b", "/dev/mapper/other"})
    Put(node, "");
  Put("/tmp/space/space_mapping.xml", "<spaces>\n\t\t\t<lvm path=\"/dev/vg1\" uuid=\"x\" >\n</spaces>\n");
  Put("/sbin/dmsetup", "#!/bin/sh\ncase $2 in *vg1-a) echo 0 1 linear;; esac\n");
  EQUAL(LVMDeviceMapperClean(), 0);
  EQUAL(Shell("cd /dev && echo vg* mapper/*"), "vg1 mapper/other mapper/vg1-a\n");
}
