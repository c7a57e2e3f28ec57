/*
 * Puts a volume group vg1 both into the first file of a LUN and onto the machine's own mirror,
 * loads the LUN, and checks that LVMVgSBEnum finds just the group on /dev/md2.
 */
#include <tebosdk/lvm.h>

#include "tests/iscsi/initiator.h"
#include "tests/machine/disks.h"
#include "tests/space/marks.h"
#include "tests/space/system_arrays.h"

KERNEL_TEST(
    "the group that an initiator has on a LUN of several files isn't taken for the machine's own of that name") {
  PrepareDisks();
  TLIBCSzListFree(MakePartitions("sdb", 64));
  MarkDisks("sdb");
  MakeMirror("/dev/md2", "/dev/sdb1", 32);
  StartMachine();
  Shell("echo 'supportraid=\"yes\"' >> /etc.defaults/teboinfo.conf");
  ISCSI_LUN_STRUCT lun = ALun("vm");
  lun.bytes = (1ULL << 40) + (1 << 20);
  EQUAL(TEBOiSCSILunCreate(&lun), 0);
  // The first vg1 is made through a loop device that is detached before the second one is made;
  // with both in sight LVM would refuse the name.
  Shell(
      "loop=$(losetup -f --show /volume1/@iSCSITrg/iSCSI_1_vm_000) && vgcreate vg1 $loop > /tmp/log 2>&1 && "
      "losetup -d $loop && udevadm settle && vgcreate vg1 /dev/md2 >> /tmp/log 2>&1");
  EQUAL(TEBOiSCSILunLoad(&lun), 0);
  LVM_VG_SB_LIST *groups = nullptr;
  const int count = LVMVgSBEnum(&groups);
  const std::string found = groups && groups->vg->pvs->count > 0 ? groups->vg->pvs->items[0] : "";
  LVMVgSBListFree(groups);
  StopMachine();
  Shell("vgremove -qy vg1 > /dev/null 2>&1");
  EQUAL(count, 1);
  EQUAL(found, "/dev/md2");
}
