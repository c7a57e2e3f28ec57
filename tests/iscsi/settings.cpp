/*
 * Writes targets, LUNs, mappings and initiators' rights through the TEBOiSCSIConf calls and reads
 * them back with IscsiConf queries. Some files are filled by hand first, so that the tests also
 * cover text that the calls didn't write. The lists come back in the order in which the records
 * were added, and the tests rely on that when they take the first record and follow its link to
 * the next.
 */
#include <sys/stat.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/faults.h"
#include "tests/iscsi/records.h"

namespace {

// What a query selects, as "T1 T2 L1 M1-3=0": targets, LUNs, and which target shows which LUN under which number.
std::string Selected(ISCSI_CONF_QUERY query) {
  IscsiConf conf(query);
  CHECK(conf);
  std::string text;
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) text += Format("T%d ", target.tid);
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns()) text += Format("L%d ", lun.lid);
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings()) {
    text += Format("M%d-%d=%d ", mapping.tid, mapping.lid, mapping.lun);
    // The record pointers are null when the LUN is gone or wasn't loaded, so they are compared
    // just when they are there.
    if (mapping.lun_record) EQUAL(mapping.lun_record->lid, mapping.lid);
    if (mapping.target_record) EQUAL(mapping.target_record->tid, mapping.tid);
  }
  return std::string(Trim(text));
}

}  // namespace

TEST("an iSCSI target keeps its settings, with its passwords enciphered in a file for root alone") {
  // The record is there before the update, with a line put in by hand that the update has to keep.
  Put(kTargetFile, "[iSCSI_T1]\n\ttid=1\n\tmade_by=hand\n");
  CHECK(chmod(kTargetFile, 0644) == 0);
  ISCSI_TARGET_STRUCT target = ATarget("disk", 1);
  target.enabled = target.hdr_chksum = 1;
  target.authen = ISCSI_AUTHEN_MUTUAL;
  CopyText(target.username, sizeof target.username, "anna");
  CopyText(target.password, sizeof target.password, "secret of anna");
  CopyText(target.mutual_username, sizeof target.mutual_username, "box");
  CopyText(target.mutual_password, sizeof target.mutual_password, "secret of box");
  EQUAL(TEBOiSCSIConfTargetUpdate(&target), 0);
  EQUAL(Shell("stat -c %a " + std::string(kTargetFile)), "600\n");
  Shell("chmod 644 " + std::string(kTargetFile));  // as older releases made it
  // Loading alone, without a write, has to take the rights of others away.
  CHECK(IscsiConf({.flags = ISCSI_LOAD_TARGETS}));
  EQUAL(Shell("stat -c %a " + std::string(kTargetFile)), "600\n");
  const std::string text = Text(kTargetFile);
  CHECK(text.find("secret") == std::string::npos);
  CHECK(text.find("\tmade_by=hand\n") != std::string::npos);

  // The next one has no password of its own, and gets none.
  ISCSI_TARGET_STRUCT open = ATarget("open");
  open.authen = ISCSI_AUTHEN_CHAP;
  EQUAL(TEBOiSCSIConfTargetAdd(&open), 0);
  EQUAL(open.tid, 2);

  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS});
  EQUAL(conf.target_count, 2);
  const ISCSI_TARGET_STRUCT &read = *conf.Target();
  EQUAL(read.name, "disk");
  EQUAL(read.iqn, "iqn.2000-01.net.example:disk");
  EQUAL(read.password, "secret of anna");
  EQUAL(read.mutual_username, "box");
  EQUAL(read.mutual_password, "secret of box");
  EQUAL(read.authen, ISCSI_AUTHEN_MUTUAL);
  CHECK(read.enabled && read.was_enabled && read.hdr_chksum && !read.data_chksum);
  EQUAL(read.recv_seg_bytes, 262144);
  EQUAL(read.max_sessions, 4);
  // Reading the second record must not carry over fields of the first: its password stays empty
  // though disk has one.
  const ISCSI_TARGET_STRUCT &second = *ISCSI_RECORD(read.link.next, ISCSI_TARGET_STRUCT);
  EQUAL(second.authen, ISCSI_AUTHEN_CHAP);
  EQUAL(second.password, "");
  EQUAL(second.mutual_username, "");
}

TEST("iSCSI settings that could not be read back, or lead elsewhere, are refused and change nothing") {
  Put(kAclFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("disk", 1);
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  ISCSI_LUN_STRUCT lun = ALun("data", 1);
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1, 0), 0);
  EQUAL(TEBOiSCSIConfACLAdd(1, "iqn.2000-01.net.example:pc_1", 3), 0);
  const auto all = [] { return Text(kTargetFile) + Text(kLunFile) + Text(kMappingFile) + Text(kAclFile); };
  const std::string before = all();

  // The name becomes a folder in the kernel's tree and stands in the settings' text: a slash or ..
  // would lead to another folder, a line break would begin a new line, and ] would close a
  // section's heading.
  for (const char *iqn : {"", "..", "iqn.2000-01/../../core", "iqn.2000-01\nx", "iqn.2000-01]"}) {
    ISCSI_TARGET_STRUCT wrong = target;
    CopyText(wrong.iqn, sizeof wrong.iqn, iqn);
    EQUAL(TEBOiSCSIConfTargetAdd(&wrong), -1);
    EQUAL(TEBOiSCSIConfACLAdd(1, iqn, 3), -1);
  }
  ISCSI_TARGET_STRUCT longPassword = target;
  CopyText(longPassword.password, sizeof longPassword.password, std::string(46, 'x'));
  EQUAL(TEBOiSCSIConfTargetUpdate(&longPassword), -1);
  ISCSI_TARGET_STRUCT full = target;
  // No terminating zero is left in the field, so it has to be refused before it is read as a
  // string.
  memset(full.name, 'x', sizeof full.name);
  EQUAL(TEBOiSCSIConfTargetUpdate(&full), -1);
  ISCSI_TARGET_STRUCT unknown = ATarget("other", 7);
  EQUAL(TEBOiSCSIConfTargetUpdate(&unknown), -1);
  // The name with lid=9 in it would put a second lid line into the record, and a leading space
  // could be lost when the line is read.
  for (const char *name : {"", "a,b", "a/b", "..", "a\nlid=9", " a"})
    EQUAL(TEBOiSCSIConfLunAdd(&(lun = ALun(name, 1))), -1);
  // A place that is none would make the whole file unreadable; two LUNs of one name are one disk to initiators.
  EQUAL(TEBOiSCSIConfLunAdd(&(lun = ALun("data", 1, "/tmp"))), -1);
  EQUAL(TEBOiSCSIConfLunAdd(&(lun = ALun("data", 2))), -1);
  // A target id of 0, a LUN id of 1025 and a number of 256 are out of range. TEBOiSCSIMappingAdd
  // takes 300 as a wish for a free number; this call refuses such a value.
  EQUAL(TEBOiSCSIConfMappingAdd(0, 1, 0), -1);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1025, 0), -1);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1, 256), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(TEBOiSCSIConfACLAdd(1, "iqn.2000-01.net.example:pc_1", 4), -1);
  EQUAL(all(), before);
}

TEST("a LUN's settings: its type, its block size, and what a change asks for") {
  Put(kLunFile, "");
  ISCSI_LUN_STRUCT lun = ALun("data", 3);
  lun.blocksize = 4096;
  lun.bytes = 5ULL << 40;
  lun.pre_alloc = 1;
  EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  ISCSI_LUN_STRUCT block = ALun("raw", 0, "/dev/vg1/iscsi_0");
  EQUAL(TEBOiSCSIConfLunAdd(&block), 0);
  EQUAL(block.lid, 1);
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS});
  EQUAL(conf.lun_count, 2);
  const ISCSI_LUN_STRUCT &read = *conf.Lun();
  EQUAL(read.blocksize, 4096);
  EQUAL(read.bytes, 5ULL << 40);
  EQUAL(read.type, ISCSI_LUN_FILE);
  EQUAL(read.extent_size, -1);
  CHECK(read.pre_alloc && !read.vaai && !read.bkp_obj);
  const ISCSI_LUN_STRUCT &second = *ISCSI_RECORD(read.link.next, ISCSI_LUN_STRUCT);
  EQUAL(second.type, ISCSI_LUN_BLOCK);
  EQUAL(second.blocksize, 512);

  uint32_t changes = 0;
  ISCSI_LUN_STRUCT wanted = ALun("data", 3, "/volume2");
  wanted.bytes = lun.bytes + 1;
  EQUAL(TEBOiSCSIConfLunStatusCheck(&wanted, &lun, &changes), 0);
  EQUAL(changes, static_cast<uint32_t>(ISCSI_LUN_MOVED | ISCSI_LUN_GROWN));
  // One byte less is refused: shrinking would cut off data at the LUN's end.
  wanted.bytes = lun.bytes - 1;
  EQUAL(TEBOiSCSIConfLunStatusCheck(&wanted, &lun, &changes), -1);
  EQUAL(TLIBCErrGet(), kErrBufferTooSmall);
  changes = 0;
  // The path differs from that of block, too, but a block LUN isn't reported as moved for that;
  // the new name is what remains.
  wanted = ALun("new", 1, "/dev/vg1/other");
  EQUAL(TEBOiSCSIConfLunStatusCheck(&wanted, &block, &changes), 0);
  EQUAL(changes, static_cast<uint32_t>(ISCSI_LUN_RENAMED));
}

TEST("queries select iSCSI targets, LUNs and mappings") {
  Put(kAclFile, "");
  for (const int tid : {1, 2, 4}) {
    ISCSI_TARGET_STRUCT target = ATarget(tid == 4 ? "disk-2" : "disk-1", tid);
    EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  }
  for (const int lid : {1, 2, 3, 5}) {
    ISCSI_LUN_STRUCT lun = ALun(lid == 3   ? "data-1"
                                : lid == 5 ? "far"
                                           : "data",
                                lid, lid == 5 ? "/volume2" : "/volume1");
    // LUN 2 bears the name of LUN 1, which is refused for two plain LUNs; marked as bkp_obj it is
    // taken.
    lun.bkp_obj = lid == 2;
    EQUAL(TEBOiSCSIConfLunAdd(&lun), 0);
  }
  EQUAL(TEBOiSCSIConfMappingAdd(1, 1, 0), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 3, 1), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(4, 1, 3), 0);
  EQUAL(TEBOiSCSIConfMappingAdd(1, 9, 3), 0);  // of a LUN that is gone

  const int32_t tids[] = {2, 4}, lids[] = {3, 5};
  // 0x7000 loads targets, LUNs and mappings but leaves out LUN 2, the one with bkp_obj; 0x7400
  // shows it, and so does asking for its name. With 0x200 a record has to be joined by a mapping:
  // target 2 has none, so 0x7201 selects nothing, though 0x1001 finds T2. A LUN that meets one of
  // two conditions is enough: none is in /none, yet lids 3 and 5 are selected.
  const struct {
    ISCSI_CONF_QUERY query;
    const char *selected;
  } cases[] = {
      {{.flags = 0x7000}, "T1 T2 T4 L1 L3 L5 M1-1=0 M1-3=1 M4-1=3 M1-9=3"},
      {{.flags = 0x7400}, "T1 T2 T4 L1 L2 L3 L5 M1-1=0 M1-3=1 M4-1=3 M1-9=3"},
      {{.flags = 0x1001, .tid = 2}, "T2"},
      {{.flags = 0x1004, .target_name = "disk-1"}, "T1 T2"},
      {{.flags = 0x1008, .iqn = "iqn.2000-01.net.example:disk-2"}, "T4"},
      {{.flags = 0x1100, .tids = tids, .tid_count = 2}, "T2 T4"},
      {{.flags = 0x2002, .rootpath = "/volume2"}, "L5"},
      {{.flags = 0x2010, .lun_name = "data"}, "L1 L2"},
      {{.flags = 0x2082, .rootpath = "/none", .lids = lids, .lid_count = 2}, "L3 L5"},
      {{.flags = 0x1200}, ""},
      {{.flags = 0x7201, .tid = 1}, "T1 L1 L3 M1-1=0 M1-3=1"},
      {{.flags = 0x7201, .tid = 2}, ""},
      {{.flags = 0x7220, .lid = 1}, "T1 T4 L1 M1-1=0 M4-1=3"},
      {{.flags = 0x7421, .tid = 4, .lid = 3}, "T4 L3"},
      {{.flags = 0x7300, .tids = tids, .tid_count = 2}, "T4 L1 L3 M4-1=3"},
      {{.flags = 0x4040, .lun = 3}, "M4-1=3 M1-9=3"},
  };
  for (const auto &[query, selected] : cases) EQUAL(Selected(query), selected);

  // The lowest gaps: 3 between the tids 2 and 4, and 4 between the lids 3 and 5. Target 1 uses the
  // numbers 0, 1 and 3, so its next is 2; target 2 shows nothing and starts at 0.
  EQUAL(TEBOiSCSIUnusedTIDFind(), 3);
  EQUAL(TEBOiSCSIUnusedLIDFind(), 4);
  EQUAL(TEBOiSCSIUnMappedLun(1), 2);
  EQUAL(TEBOiSCSIUnMappedLun(2), 0);
  EQUAL(TEBOiSCSIIsTargetLunMapped(1, 3), 1);
  EQUAL(TEBOiSCSIIsTargetLunMapped(1, 2), 0);
  char name[256];
  // A number is appended although disk itself is free: 1 and 2 are taken, so it is 3.
  EQUAL(TEBOiSCSIUnusedNameFind("disk", name, sizeof name), 0);
  EQUAL(name, "disk-3");
  EQUAL(TEBOiSCSIUnusedLunNameFind("data", name, sizeof name), 0);
  EQUAL(name, "data-2");

  // Nobody can tell what a damaged file says: a free number would be somebody's.
  Put(kLunFile, Text(kLunFile) + "[iSCSI_L4]\n\tname=x\n");
  EQUAL(TEBOiSCSIUnusedLIDFind(), -1);
  ISCSI_TARGET all{};
  const ISCSI_CONF_QUERY luns = {.flags = 0x2000};
  // A failed load hands out an empty list, not the records that came before the damage.
  EQUAL(TEBOiSCSIConfGet(&luns, &all), -1);
  EQUAL(all.lun_count, 0);
}

TEST("a target's initiators go with it, and no others") {
  Put(kTargetFile, "");
  ISCSI_TARGET_STRUCT target = ATarget("disk", 1);
  EQUAL(TEBOiSCSIConfTargetAdd(&target), 0);
  EQUAL(TEBOiSCSIConfACLAdd(1, "iqn.2000-01.net.example:my_pc", ISCSI_TARGET_AUTH_RW), 0);
  EQUAL(TEBOiSCSIConfACLAdd(1, "iqn.2000-01.net.example:b", ISCSI_TARGET_AUTH_READ), 0);
  // 11 begins with 1: a search for the digits alone would take this target's initiator along when
  // target 1 goes.
  EQUAL(TEBOiSCSIConfACLAdd(11, "iqn.2000-01.net.example:b", ISCSI_TARGET_AUTH_READ), 0);
  EQUAL(TEBOiSCSIConfACLUpdate(1, "iqn.2000-01.net.example:b", ISCSI_TARGET_AUTH_NONE), 0);

  // The load fills a list that TEBOiSCSITargetMaskingFree has to free; first and second point into
  // it, so they are used before that.
  ISCSI_TARGET_MASKING masking{};
  EQUAL(TEBOiSCSIConfACLLoad(1, &masking), 0);
  EQUAL(masking.count, 2);
  const ISCSI_ACL_STRUCT *first = ISCSI_RECORD(masking.acls.next, ISCSI_ACL_STRUCT);
  const ISCSI_ACL_STRUCT *second = ISCSI_RECORD(masking.acls.prev, ISCSI_ACL_STRUCT);
  EQUAL(first->initiator, "iqn.2000-01.net.example:my_pc");
  EQUAL(first->authority, ISCSI_TARGET_AUTH_RW);
  EQUAL(second->authority, ISCSI_TARGET_AUTH_NONE);
  EQUAL(TEBOiSCSIACLIsIncluded(&masking, first), 1);
  TEBOiSCSITargetMaskingFree(&masking);

  EQUAL(TEBOiSCSIConfTargetRemove(&target), 0);
  EQUAL(TEBOiSCSIConfACLIsExist(1, "iqn.2000-01.net.example:b"), 0);
  EQUAL(TEBOiSCSIConfACLIsExist(11, "iqn.2000-01.net.example:b"), 1);
  // Removing what is already gone counts as success.
  EQUAL(TEBOiSCSIConfTargetRemove(&target), 0);
}
