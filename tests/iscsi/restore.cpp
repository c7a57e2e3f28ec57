/*
 * Lets TEBOiSCSIConfRestoreFile and TEBOiSCSIConfRestoreBlock rebuild LUN records from what is on
 * a volume or a block device, then reads the records back through IscsiConf. The first test lays
 * out files whose names and contents carry the settings; the second attaches loop devices. Both
 * start from an empty LUN file, and records that are there already decide what the next restore
 * adds.
 */
#include <tebosdk/space.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/iscsi/records.h"

namespace {

// A sparse file of size bytes. With tableAt it gets the signature of a GPT header there; as that
// header sits in block 1, its offset is the block size: 4096 for LUN 3 below, 512 for LUN 4.
// Without one, 512 is expected.
void PutLun(const std::string &file, off_t size, off_t tableAt = 0) {
  Put("/volume1/@iSCSITrg/" + file, "");
  const Fd fd = Open(("/volume1/@iSCSITrg/" + file).c_str(), O_RDWR);
  CHECK(ftruncate(fd.Get(), size) == 0);
  if (tableAt) CHECK(pwrite(fd.Get(), "EFI PART", 8, tableAt) == 8);
}

}  // namespace

TEST("the settings of a volume's LUNs come back from their files") {
  Put(kLunFile, "");
  PutLun("iSCSI_1_blank_000", 1 << 20);  // in the folder alone
  EQUAL(TEBOiSCSIConfRestoreFile("/volume1"), 0);
  MountMemory("/volume1");
  EQUAL(TEBOiSCSIConfRestoreFile("/volume1"), 0);
  constexpr off_t kTera = 1LL << 40;
  PutLun("iSCSI_3_my_backup_1_000", 1 << 20, 4096);
  for (const char *name : {"a", "b", "c", "d"}) PutLun(Format("iSCSI_3_%s_000", name), 1 << 20);  // left of others
  Shell("touch -d yesterday /volume1/@iSCSITrg/iSCSI_3_?_000");
  // A piece that others follow counts as 1 TiB even if its file is longer: 2 * 1099511627776 +
  // 7340032 = 2199030595584, without the 5 bytes.
  PutLun("iSCSI_4_large_000", kTera + 5, 512);  // its first piece took data that belongs into the others
  PutLun("iSCSI_4_large_001", kTera);
  PutLun("iSCSI_4_large_002", 7 << 20);
  PutLun("iSCSI_5_Extent_plain_000", 3 << 20);
  PutLun("iSCSI_6_Extent_vm_000", 2 << 20);
  PutLun("iSCSI_7_known_000", 1 << 20);
  PutLun("iSCSI_8_rest_001", 1 << 20);
  PutLun("iSCSI_9_copy_00000", 1 << 20);
  PutLun("iSCSI_2000_far_000", 1 << 20);
  CHECK(symlink("/etc/passwd", "/volume1/@iSCSITrg/iSCSI_10_link_000") == 0);
  const Fd map = Open("/volume1/@iSCSITrg/iSCSI_6_Extent_vm_000", O_RDWR);
  CHECK(pwrite(map.Get(), "\x33\x06\x14\x18\x52\x25\x86\x08\x04", 9, 8) == 9);     // its mark
  // Little-endian 0x020001. With the extent size below that makes 131073 * 8192 = 1073750016
  // bytes, far more than the 2 MiB of the file.
  CHECK(pwrite(map.Get(), "\x01\x00\x02", 3, 76) == 3);                            // 131073 extents
  Put("/volume1/@EP/EP_TBL", std::string(69, '\0') + " " + std::string(2, '\0'));  // extents of 8 KiB
  ISCSI_LUN_STRUCT known = ALun("known", 7, "/volume2");
  EQUAL(TEBOiSCSIConfLunAdd(&known), 0);

  // These are LUNs 3 to 6. LUN 7 has a record, which stays as it is; 8 lacks its piece 000, 9 ends
  // in five digits, 2000 is too large a number and 10 is a link.
  EQUAL(TEBOiSCSIConfRestoreFile("/volume1"), 4);
  std::string luns;
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS});
  for (int lid = 1; lid < 11; lid++)
    for (const ISCSI_LUN_STRUCT &lun : conf.Luns())
      if (lun.lid == lid)
        luns += Format("%d %s %s %llu %d%d %d\n", lid, lun.name, lun.rootpath,
                       static_cast<unsigned long long>(lun.bytes), lun.pre_alloc, lun.vaai, lun.blocksize);
  EQUAL(luns,
        "3 my_backup_1 /volume1 1048576 10 4096\n"
        "4 large /volume1 2199030595584 10 512\n"
        "5 Extent_plain /volume1 3145728 10 512\n"
        "6 vm /volume1 1073750016 01 512\n"
        "7 known /volume2 1048576 00 512\n");
  EQUAL(TEBOiSCSIConfRestoreFile("/volume1"), 0);

  // A LUN that came from another machine bears a name that one of this machine has.
  MountMemory("/volume3");
  Shell("mkdir /volume3/@iSCSITrg; printf foreign > /volume3/@iSCSITrg/iSCSI_9_known_000");
  EQUAL(TEBOiSCSIConfRestoreFile("/volume3"), 1);
  IscsiConf foreign({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = 9});
  CHECK(foreign && foreign.Lun());
  // LUN 7 has the name, so the record and the file both change to known-1; the contents stay.
  EQUAL(foreign.Lun()->name, "known-1");
  EQUAL(Shell("cd /volume3/@iSCSITrg; ls; cat *"), "iSCSI_9_known-1_000\nforeign");
}

TEST("the settings of a LUN on a space of its own come back under a name that is free") {
  Put(kLunFile, "");
  Shell("truncate -s 8M /tmp/disk");
  ISCSI_LUN_STRUCT other = ALun("data", 1);
  EQUAL(TEBOiSCSIConfLunAdd(&other), 0);
  const std::string device(Trim(Shell("losetup -f --show /tmp/disk")));
  const std::string second(Trim(Shell("truncate -s 8M /tmp/second; losetup -f --show /tmp/second")));
  SPACE_INFO space{};
  CopyText(space.path, sizeof space.path, device);
  CopyText(space.reference, sizeof space.reference, "raw");
  // raw is free and becomes the LUN's name; the second call finds the device recorded and adds
  // nothing.
  const int first = TEBOiSCSIConfRestoreBlock(&space), again = TEBOiSCSIConfRestoreBlock(&space);
  CopyText(space.path, sizeof space.path, second);
  CopyText(space.reference, sizeof space.reference, "data");
  const int taken = TEBOiSCSIConfRestoreBlock(&space);
  Shell("losetup -d " + device + " " + second);
  EQUAL(first, 1);
  EQUAL(again, 0);
  EQUAL(taken, -1);  // the space can't take the new name: the LUN isn't left behind
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS});
  EQUAL(conf.lun_count, 2);
  // The last record of the list, thus the restored one; as LUN 1 was there, it got lid 2.
  const ISCSI_LUN_STRUCT &lun = *ISCSI_RECORD(conf.luns.prev, ISCSI_LUN_STRUCT);
  EQUAL(lun.name, "raw");
  EQUAL(lun.lid, 2);
  EQUAL(lun.type, ISCSI_LUN_BLOCK);
  EQUAL(lun.bytes, 8ULL << 20);
}
