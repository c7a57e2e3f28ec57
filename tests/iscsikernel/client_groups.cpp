// Starts of a machine whose clients have groups and arrays of their own on their LUNs.
#include <tebosdk/iscsikernel.h>
#include <tebosdk/lvm.h>
#include <tebosdk/vspace.h>

#include "tests/iscsi/records.h"
#include "tests/machine/disks.h"
#include "tests/served_disk.h"
#include "tests/space/requests.h"

namespace {

// A LUN on an array of its own, with a client who has no other disk.
struct Lun {
  // The reference of the space is the record's name, so the record has to be there before the
  // request is filled. The create must return the very array that the caller names, so LUNs are
  // made in the order in which arrays get their numbers: /dev/md2, then /dev/md3.
  Lun(int lid, const char *disk, const char *array) : record(ALun(Format("LUN-%d", lid), lid, array)) {
    Request request({"a LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, disk});
    CopyText(request.input.reference, sizeof request.input.reference, record.name);
    char path[128];
    EQUAL(TEBOSpaceCreate(&request.input, path, sizeof path), 0);
    EQUAL(path, array);
  }
  // Serves the LUN through the kernel's target, runs the work with $disk as the client's disk and
  // returns its trimmed output. $alone keeps the LVM tools to the first partition of that disk,
  // away from the machine's own groups. The inner block makes the served object go before the LUN
  // is unloaded.
  std::string AsClient(const std::string &work) const {
    char object[PATH_MAX];
    EQUAL(TEBOiSCSILIOLuniBlockCreateVirtdev(&record), 0);
    EQUAL(TEBOiSCSILIOLunHbaPath(&record, object, sizeof object), 0);
    std::string text;
    {
      const ServedObject client(object);
      text = Shell(Format("disk=%s; alone=\"--devices ${disk}1\"; ", client.path.c_str()) + work);
    }
    EQUAL(TEBOiSCSILIOLunUnload(&record), 0);
    return std::string(Trim(text));
  }
  // The volume is made inactive and without wiping or zeroing, as those would need it active.
  void MakeGroup() const {
    AsClient(
        "printf 'label: gpt\\n,,V\\n' | sfdisk -q $disk; udevadm settle; vgcreate -q $alone vg1 ${disk}1 > /dev/null; "
        "lvcreate -qy -an -Wn -Zn -n volume_1 -L 64M $alone vg1 > /dev/null 2>&1");
  }
  std::string Group() const { return AsClient("vgs --noheadings -o name $alone"); }
  const ISCSI_LUN_STRUCT record;
};

void Prepare() {
  PrepareDisks();
  MakeSystemArrays();
  Shell(
      "mkdir -p /usr/tebo/etc; modprobe target_core_mod; mountpoint -q /sys/kernel/config || "
      "mount -t configfs none /sys/kernel/config");
}

}  // namespace

KERNEL_TEST("after a start clients find their groups as they were, and the machine has its own of the same name") {
  Prepare();
  const Lun first(1, "sdb", "/dev/md2"), second(2, "sdc", "/dev/md3");
  first.MakeGroup();
  second.MakeGroup();
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd"}), "/dev/vg1");
  EQUAL(LVMLvCreate("/dev/vg1", "volume_1", 64), 0);
  // The kernel finds the partitions on an array when that starts, and the firmware activates all groups that it sees.
  Shell(
      "vgchange -qan > /dev/null 2>&1; mdadm -qS /dev/md[234]; "
      "for array in '2 /dev/sdb3' '3 /dev/sdc3' '4 /dev/sdd3'; do set -- $array; "
      "mdadm -q -A --run /dev/md$1 $2; udevadm settle; vgchange -qay > /dev/null 2>&1; done; rm -r /tmp/space");
  // Three groups are called vg1 now. Array 2 was started first, so the name leads to the first
  // client's volume, on the partition md2p1; after the dump it leads to the pool on md4.
  EQUAL(Shell("ls /sys/block/$(basename $(realpath /dev/vg1/volume_1))/slaves"), "md2p1\n");
  EQUAL(TEBOSpaceMapFileDump(), 3);
  EQUAL(Shell("ls /sys/block/$(basename $(realpath /dev/vg1/volume_1))/slaves"), "md4\n");
  EQUAL(first.Group(), "vg1");
  Shell("vgchange -qay --devices /dev/md3p1 vg1 > /dev/null 2>&1 || true");  // the device manager looks at any time
  EQUAL(second.Group(), "vg1");
}

KERNEL_TEST("mirrors that clients have on their LUNs, and that a start has assembled, let go of them") {
  Prepare();
  EQUAL(Create({"a LUN", SPACE_DEV_RAID, SPACE_REF_ISCSI, RAID_1, 0, "sdb"}), "/dev/md2");
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdc"}), "/dev/vg1");
  EQUAL(LVMLvCreate("/dev/vg1", "iscsi_0", 128), 0);
  MakeMirror("/dev/md126", "/dev/vg1/iscsi_0", 64);
  MakeMirror("/dev/md127", "/dev/md2", 64);
  {
    // The exclusive open keeps md127 from being stopped, so this dump can take away only md126.
    const Fd user = Open("/dev/md127", O_RDONLY | O_EXCL);
    CHECK(TEBOSpaceMapFileDump() >= 2);
    EQUAL(Shell("ls /sys/block | grep md12"), "md127\n");
  }
  EQUAL(TEBOSpaceMapFileDump(), 2);
  // An exclusive open fails while a mirror has the device as its member, so this shows that both
  // LUNs are free again.
  for (const char *lun : {"/dev/md2", "/dev/vg1/iscsi_0"}) CHECK(Open(lun, O_RDONLY | O_EXCL));
  // The mirror comes back so that the deletion finds the array in use.
  Shell("mdadm -q -A --run /dev/md127 /dev/md2");
  EQUAL(TEBOSpaceDelete("/dev/md2"), 0);
}
