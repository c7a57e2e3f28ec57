/*
 * Runs the volume group calls against real LVM on arrays and disks of the emulated machine, and
 * against small scripts where a tool has to hang, fail or report a certain state. The kernel tests
 * build arrays first, then groups and volumes on them, and ask both the library and LVM's own
 * tools for the outcome. Much of it is about what must stay: data, volumes in use, and groups
 * whose names or devices merely resemble the one that is meant. Lists, groups and infos that the
 * library hands out are freed by the test.
 */
#include <tebosdk/lvm.h>
#include <tebosdk/raid.h>

#include "tests/machine/disks.h"
#include "tests/space/marks.h"

namespace {

// The caller frees the list.
PTLIBSZLIST List(std::initializer_list<const char *> items) {
  PTLIBSZLIST list = TLIBCSzListAlloc(4);
  for (const char *item : items) TLIBCSzListPush(&list, item);
  return list;
}

// Makes a RAID 0, which may consist of a single disk.
void CreateArray(const char *path, const std::string &disks) {
  PTLIBSZLIST devices = MakePartitions(disks, 128);
  MarkDisks(disks);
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
  // Without a volume name only the group is made. Its UUID is compared with the one read back
  // below.
  EQUAL(LVMCreate(pvs, "/dev/vg1", nullptr, uuid, sizeof uuid), 0);
  EQUAL(LVMLvCreate("/dev/vg1", "volume_10", 40), 0);
  // Device mapper doubles a hyphen within a name, so the path under /dev/mapper is not simply the
  // two names joined.
  EQUAL(LVMLvCreate("/dev/vg1", "my-lun", 40), 0);
  Shell("mkfs.ext4 -q /dev/vg1/volume_10 && mkdir /tmp/data && mount /dev/vg1/volume_10 /tmp/data");
  FillFolder("/tmp/data");
  EQUAL(LVMLvExist("/dev/vg1", "volume_10"), 1);
  // The beginning of an existing name must not match.
  EQUAL(LVMLvExist("/dev/vg1", "volume_1"), 0);

  EQUAL(LVMPvCreate("/dev/md3"), 0);
  EQUAL(LVMVgExpand("/dev/vg1", "/dev/md3"), 0);
  EQUAL(LVMVgReduce("/dev/vg1", "/dev/md3"), 0);
  EQUAL(Trim(Shell("pvs --noheadings -o vg_name /dev/md3")), "");
  EQUAL(LVMVgExpand("/dev/vg1", "/dev/md3"), 0);
  LVM_VG_SB *vg = nullptr;
  // 1 means found, 0 that there is no such group and -1 that it could not be asked.
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  EQUAL(vg->name, "vg1");
  EQUAL(vg->uuid, uuid);
  EQUAL(vg->pvs->count, 2);
  EQUAL(vg->extentSize, 4 << 20);
  // Volumes are made in mebibytes and reported in bytes.
  EQUAL(vg->lvs->size, 40 << 20);
  // The order of the volumes is not fixed. The check below allows two and no third, whichever
  // comes first.
  LVM_LV *lun = strcmp(vg->lvs->name, "my-lun") == 0 ? vg->lvs : vg->lvs->next;
  EQUAL(access(lun->mapperPath, F_OK), 0);
  EQUAL(lun->next && vg->lvs->next->next, false);
  LVM_VG_INFO *info = nullptr;
  EQUAL(LVMVgSB2Info(vg, &info), 0);
  EQUAL(info->pvCount, 2);
  LVMVgInfoFree(info);
  // The volume belongs to the group's record, which may be freed only after this.
  EQUAL(LVMLvUUIDGet(lun->path, uuid, sizeof uuid), 0);
  EQUAL(uuid, lun->uuid);
  LVMVgSBFree(vg);

  EQUAL(LVMLvExpand("/dev/vg1", "my-lun", 40), 0);  // it has the size
  EQUAL(LVMLvExpand("/dev/vg1", "my-lun", 20), -1);
  EQUAL(LVMLvExpand("/dev/vg1", "volume_10", 0), 0);  // all that is free
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  EQUAL(vg->freeSize, 0);
  LVMVgSBFree(vg);
  EQUAL(LVMLvExpand("/dev/vg1", "volume_10", 0), 0);  // nothing is left
  Shell("resize2fs /dev/vg1/volume_10 2>&1");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(LVMLvRename("/dev/vg1", "volume_10", "volume_2"), 0);
  EQUAL(LVMVgRename("/dev/vg1", nullptr, "vg5"), 0);
  EQUAL(LVMVgDeActivate("vg5"), 0);
  EQUAL(access("/dev/vg5/volume_2", F_OK), -1);
  EQUAL(LVMVgActivate("vg5"), 0);
  Shell("mount /dev/vg5/volume_2 /tmp/data");
  EQUAL(LVMRemove("/dev/vg5", pvs), -1);  // in use
  EQUAL(LVMVgRemove("/dev/vg5"), -1);
  // The refused removals must not have taken the idle volume either.
  EQUAL(LVMLvExist("/dev/vg5", "my-lun"), 1);
  EQUAL(LVMDeviceMapperClean(), 0);  // no space is recorded
  EQUAL(access("/dev/vg5/volume_2", F_OK), 0);
  CheckFolder("/tmp/data");
  // A process and the test itself work in the mounted folder. LVMPoweroff must free the volume all
  // the same, and its caller must live on to see it.
  Shell("cd /tmp/data && sleep 1000 > /dev/null 2>&1 &");
  EQUAL(chdir("/tmp/data"), 0);
  EQUAL(LVMPoweroff(), 0);
  EQUAL(access("/dev/vg5/volume_2", F_OK), -1);
  EQUAL(LVMRemove("/dev/vg5", pvs), 0);
  EQUAL(LVMVgSBGet("/dev/vg5", &vg), 0);
  // The array must no longer be marked as a physical volume.
  EQUAL(LVMIsDevPV("/dev/md2"), 0);
  TLIBCSzListFree(pvs);
}

KERNEL_TEST("a volume group grows with its array, and only what is free is taken away") {
  PrepareDisks();
  PTLIBSZLIST member = MakePartitions("sda", 128), pvs = List({"/dev/md2", "/dev/md3"}), other = List({"/dev/md4"});
  MarkDisks("sda");
  // One of two members is given, and less than its size is used, so that the array can grow below
  // without another disk.
  const RAID_CREATE_INFO half = {"/dev/md2", nullptr, RAID_1, 0, 2, 64 << 20, member, 0};
  EQUAL(RAIDCreate(&half), 0);
  CreateArray("/dev/md3", "sdb");
  CreateArray("/dev/md4", "sdc");
  EQUAL(LVMCreate(pvs, "/dev/vg1", "lv", nullptr, 0), 0);
  // The name begins with "vg1" and must survive the removal of that group.
  EQUAL(LVMCreate(other, "/dev/vg10", "lv", nullptr, 0), 0);

  uint64_t kibibytes;
  EQUAL(LVMPvExpansible("/dev/md2", &kibibytes), 0);
  Shell("mdadm -q --grow /dev/md2 -z max 2>&1");
  EQUAL(LVMPvExpansible("/dev/md2", &kibibytes), 1);
  // blockdev counts sectors of 512 bytes, two to a kibibyte.
  EQUAL(Format("%llu\n", 2ULL * kibibytes), Shell("blockdev --getsz /dev/md2"));
  LVM_VG_SB *vg = nullptr;
  LVM_VG_INFO *info = nullptr;
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  EQUAL(LVMVgSB2Info(vg, &info), 0);
  LVMVgSBFree(vg);
  PTLIBSZHASH sizes = TLIBCSzHashAlloc(0);
  // The sizes are stored under the path of the physical volume, as decimal text in kibibytes.
  // Where only the answer matters, null will do.
  EQUAL(LVMVgExpansible(info, &sizes), 1);
  EQUAL(TLIBCSzHashGetValue(sizes, "/dev/md2"), std::to_string(kibibytes).c_str());
  EQUAL(LVMPvExpand(info), 0);
  EQUAL(LVMVgExpansible(info, nullptr), 0);
  TLIBCSzHashFree(sizes);
  LVMVgInfoFree(info);

  // An open file keeps the volume in use, and a removal that fails must leave the node.
  Fd user = Open("/dev/vg1/lv", O_RDONLY);
  EQUAL(LVMRemoveDev("/dev/vg1"), -1);
  EQUAL(access("/dev/vg1/lv", F_OK), 0);
  user.Reset();
  EQUAL(LVMRemoveDev("/dev/vg1"), 0);
  EQUAL(Shell("ls -d /dev/mapper/vg* /dev/vg[0-9]*"), "/dev/mapper/vg10-lv\n/dev/vg10\n");

  // A pool that nobody uses is still somebody's data. An array that is made anew may bring an old one back.
  EQUAL(LVMPvCreate("/dev/md4"), -1);
  // A group that is switched off is still refused.
  EQUAL(LVMVgDeActivate("vg10"), 0);
  EQUAL(LVMPvCreate("/dev/md4"), -1);
  Shell("mdadm -qS /dev/md4 && mdadm --zero-superblock /dev/sdc1 && sleep 1");
  CreateArray("/dev/md4", "sdc");
  // Switches the old group on if its data shows through in the new array. What differs from the
  // refusals above is that the array was created again.
  Shell("vgchange -qay vg10");
  EQUAL(LVMPvCreate("/dev/md4"), 0);
  EQUAL(Trim(Shell("pvs --noheadings -o vg_name /dev/md4")), "");

  Shell("mdadm -qS /dev/md3");  // a physical volume is missing
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 1);
  // Only the physical volume that is present counts. Such a group can't be activated but must
  // still be removable, even with the lost device in the list.
  EQUAL(vg->pvs->count, 1);
  EQUAL(vg->lvs->name, "lv");
  LVMVgSBFree(vg);
  EQUAL(LVMVgActivate("vg1"), -1);
  EQUAL(LVMRemove("/dev/vg1", pvs), 0);
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), 0);
  for (PTLIBSZLIST list : {member, pvs, other}) TLIBCSzListFree(list);
}

KERNEL_TEST("a pool is removed by its own array and no other") {
  PrepareDisks();
  // "/dev/md10" is the beginning of "/dev/md100", so comparing only the first characters would
  // find the wrong group.
  CreateArray("/dev/md100", "sda");
  CreateArray("/dev/md10", "sdb");
  PTLIBSZLIST longer = List({"/dev/md100"}), shorter = List({"/dev/md10"});
  EQUAL(LVMCreate(longer, "/dev/vg1", "lv", nullptr, 0), 0);
  char path[64];
  EQUAL(LVMGetLVPath("/dev/md10", path, sizeof path), -1);
  // Nothing to remove is a success.
  EQUAL(LVMRemoveLV("/dev/md10"), 0);
  EQUAL(LVMLvExist("/dev/vg1", "lv"), 1);
  EQUAL(LVMCreate(shorter, "/dev/vg2", "lv", nullptr, 0), 0);
  EQUAL(LVMGetLVPath("/dev/md10", path, sizeof path), 0);
  EQUAL(path, "/dev/vg2/lv");
  Shell("mkfs.ext4 -q /dev/vg2/lv && mkdir /tmp/data && mount /dev/vg2/lv /tmp/data");
  EQUAL(LVMRemoveLV("/dev/md10"), -1);  // in use
  Shell("umount /tmp/data");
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
  // Those on sdc and on the USB disk have the name of the appliance's own.
  Shell(
      "pvcreate -qy /dev/md2 /dev/sdb /dev/sdc /dev/sdf /dev/sdh && vgcreate -q vg1 /dev/sdc && vgcreate -q vg2 "
      "/dev/sdb && "
      "lvcreate -q -n lv -L 40M vg2");
  // The filter shows vgcreate a single device, or it would refuse a name that exists. After the
  // loop it still holds md2, so the volume is made on the array.
  Shell(
      "for device in sdh md2; do only=\"devices { global_filter = [ \\\"a|/dev/$device|\\\", \\\"r|.*|\\\" ] }\"; "
      "vgcreate -q --config \"$only\" vg1 /dev/$device; done && lvcreate -q --config \"$only\" -n lv -L 40M vg1");
  EQUAL(LVMCleanIllegal(), 0);
  // The groups on sdb and sdc are gone. On sdf the mark without a group stays.
  EQUAL(Shell("pvs --noheadings -o pv_name,vg_name --separator :"), "  /dev/md2:vg1\n  /dev/sdf:\n  /dev/sdh:vg1\n");
  EQUAL(LVMLvExist("/dev/vg1", "lv"), 1);
  // Two groups are still called vg1, and the call must reach the one on the array.
  EQUAL(LVMLvExpand("/dev/vg1", "lv", 60), 0);
  EQUAL(access("/dev/vg1/lv", F_OK), 0);
}

TEST("a tool that hangs is ended, and has failed") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  Shell("rm /sbin/vgs /sbin/lvcreate /sbin/vgchange && mv /usr/bin/timeout /usr/bin/patience");
  Put("/sbin/vgs", "#!/bin/sh\necho '  vg1|uuid|1|1|1|'\n");
  // The tools ignore the first signal, so they must be killed to end.
  for (const char *tool : {"/sbin/lvcreate", "/sbin/vgchange"}) Put(tool, "#!/bin/sh\ntrap '' TERM\nsleep 1000\n");
  // Drops the caller's two leading arguments and sets a tenth of a second until the first signal
  // and another until the kill, so the test need not wait for the real limits.
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /usr/bin/patience -k 0.1 0.1 \"$@\"\n");
  EQUAL(LVMLvCreate("/dev/vg1", "lv", 0), -1);
  EQUAL(LVMVgActivate("vg1"), -1);
}

TEST("what can't be asked is no answer, and a group in use is left alone") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  for (const char *tool : {"/sbin/pvs", "/sbin/vgs", "/sbin/lvs"}) {
    unlink(tool);
    Put(tool, "#!/bin/sh\necho '  /run/lock/lvm: Read-only file system' >&2; exit 5\n");
  }
  unlink("/sbin/pvremove");
  // Leaves a trace if it is called at all.
  Put("/sbin/pvremove", "#!/bin/sh\ntouch /tmp/harmed\n");
  LVM_VG_SB *vg;
  LVM_PV_SB *pv;
  LVM_VG_SB_LIST *groups;
  char text[64];
  EQUAL(LVMVgSBGet("/dev/vg1", &vg), -1);
  EQUAL(LVMVgSBEnum(&groups), -1);
  EQUAL(LVMPvSBGet("/dev/md2", &pv), -1);
  // In doubt a device counts as a physical volume, so that nothing is written over it.
  EQUAL(LVMIsDevPV("/dev/md2"), 1);
  EQUAL(LVMPvCreate("/dev/md2"), -1);
  EQUAL(LVMLvExist("/dev/vg1", "lv"), -1);
  EQUAL(LVMLvUUIDGet("/dev/vg1/lv", text, sizeof text), -1);
  EQUAL(LVMRemoveLV("/dev/md2"), -1);
  PTLIBSZLIST pvs = List({"/dev/md2"});
  EQUAL(LVMRemove("/dev/vg1", pvs), -1);
  EQUAL(std::string(TLIBCErrorGetFile()), "lvm_remove.cpp");
  // Now lvs answers, and the second volume is open. One is enough to protect the whole group,
  // though the first is idle.
  Put("/sbin/lvs", "#!/bin/sh\necho '  vg1|idle|'; echo '  vg1|lv|open'\n");
  EQUAL(LVMRemove("/dev/vg1", pvs), -1);
  TLIBCSzListFree(pvs);
  EQUAL(access("/tmp/harmed", F_OK), -1);
}

TEST("the path of a volume group or volume is taken apart") {
  LVM_PATH path;
  EQUAL(LVMPathParse("/dev/vg3/volume_2", &path), 0);
  EQUAL(path.number, 3);
  EQUAL(path.vgPath, "/dev/vg3");
  EQUAL(path.lvName, "volume_2");
  EQUAL(LVMPathParse("/dev/vg3", &path), 0);
  EQUAL(path.lvName, "");
  // A leading zero, a space, anything after the number and a third part are refused, so that a
  // group has one spelling.
  for (const char *bad : {"/dev/md3", "/dev/vg", "vg3", "/dev/vg3x", "/dev/vg03", "/dev/vg 3", "/dev/vg3/a/b"})
    CHECK(LVMPathParse(bad, &path) < 0);
}

TEST("nodes of groups that no space accounts for are removed") {
  // An own /dev lets the test make and remove nodes freely. The null device is copied because
  // programs need it.
  Shell("mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev");
  for (const char *node : {"/dev/vg1/a", "/dev/vg2/b", "/dev/mapper/vg1-a", "/dev/mapper/vg2-b", "/dev/mapper/other"})
    Put(node, "");
  Put("/tmp/space/space_mapping.xml",
      "<spaces><space path='/dev/vg1/lv' reference='/volume1'><device><lvm path='/dev/vg1' uuid='x'/></device></space>"
      "</spaces>");
  // Gives a table for vg1-a and nothing for the others.
  Put("/sbin/dmsetup", "#!/bin/sh\ncase $2 in *vg1-a) echo 0 1 linear;; esac\n");
  EQUAL(LVMDeviceMapperClean(), 0);
  // The folder and the node of vg2 are gone. "other" does not look like a volume of a group and
  // stays.
  EQUAL(Shell("cd /dev && echo vg* mapper/*"), "vg1 mapper/other mapper/vg1-a\n");
}
