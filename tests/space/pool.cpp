/*
 * Tests the store that maps the names of a pool's logical volumes to what users call them, and the
 * functions that add, grow and delete such volumes. Most tests need no LVM: PutStore lays a plain
 * file where the store's logical volume would be, and Records and Find read it back through the
 * library. One of them damages writes to see that a change is whole or absent. The last test
 * builds a real array and group, where the store has to be created before a volume can be added.
 */
#include <sys/wait.h>
#include <tebosdk/space.h>

#include "tests/faults.h"
#include "tests/machine/disks.h"
#include "tests/space/marks.h"

namespace {

constexpr char kStore[] = "/dev/vg1/tebo_vg_reserved_area";

// An empty store, on a file in the place of the logical volume. Behind the header lies what an old store may have there.
void PutStore(char filling) {
  // /dev/null is copied before the move, since the new tmpfs hides the old /dev and shell commands
  // still redirect to it.
  Shell("mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev");
  std::string header = "TEBOMARK_POOL_META_SUPER_BLOCK";
  // Pads the 30 characters with zeros, so that the numbers begin at byte 64.
  header.resize(64);
  // The length 8 is given because the literal holds zero bytes. 64 + 8 bytes of header and the
  // filling make 12 MiB in total.
  Put(kStore, header + std::string("\0\0\0\1\0\0\0\0", 8) + std::string((12 << 20) - 72, filling));
}

// The records, sorted: "iscsi_0=LUN-1 volume_1=Photos".
std::string Records() {
  PTLIBSZHASH records = TLIBCSzHashAlloc(0);
  PTLIBSZLIST keys = TLIBCSzListAlloc(0);
  EQUAL(TEBOSpacePoolMetaEnum("/dev/vg1", &records), 0);
  TLIBCSzHashEnumKey(records, &keys);
  // A hash has no order of its own; sorting lets the tests compare one fixed text.
  TLIBCSzListSortItems(keys, 1);
  std::string text;
  for (int i = 0; i < keys->count; i++)
    text += Format("%s%s=%s", i ? " " : "", keys->items[i], TLIBCSzHashGetValue(records, keys->items[i]));
  TLIBCSzListFree(keys);
  TLIBCSzHashFree(records);
  return text;
}

// Looks up by key or by value, the other being null. The buffer starts as "old", so an empty
// result proves that a miss succeeds and clears it.
std::string Find(const char *key, const char *value) {
  char found[1024] = "old";
  const SPACE_POOL_META_QUERY query = {key, value};
  EQUAL(TEBOSpacePoolMetaGet("/dev/vg1", &query, found, sizeof found), 0);
  return found;
}

}  // namespace

TEST("a pool's store keeps a value for each key, in slots that are used again") {
  PutStore('x');
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_1", "Photos"), 0);
  // The number at byte 68 has become 1, and the first record starts at byte 72 with its key, ended
  // by a zero. The 'x' filling behind the header was not taken for records.
  EQUAL(Text(kStore).substr(68, 13), std::string("\0\0\0\1volume_1\0", 13));
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "iscsi_0", "LUN-1"), 0);
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "iscsi_1", "LUN-2"), 0);
  EQUAL(TEBOSpacePoolMetaDelete("/dev/vg1", "volume_1"), 0);
  // An add has to look through the later slots too before it takes a free one, or iscsi_1 would be
  // there twice.
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "iscsi_1", "LUN-3"), -1);  // though a slot before it is free
  EQUAL(TLIBCErrGet(), kErrKeyExists);
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_2", "Music"), 0);
  // volume_2 lies at byte 72, where volume_1 was, and the number is 3, not 4.
  EQUAL(Text(kStore).substr(68, 13), std::string("\0\0\0\3volume_2\0", 13));
  EQUAL(TEBOSpacePoolMetaSet("/dev/vg1", "iscsi_0", "LUN-9"), 0);
  // Setting a key that is not there adds it; otherwise the deletion below would have nothing to
  // delete.
  EQUAL(TEBOSpacePoolMetaSet("/dev/vg1", "iscsi_7", "LUN-7"), 0);
  EQUAL(TEBOSpacePoolMetaDelete("/dev/vg1", "iscsi_7"), 0);
  EQUAL(Records(), "iscsi_0=LUN-9 iscsi_1=LUN-2 volume_2=Music");
  EQUAL(Find("volume_2", nullptr), "Music");
  // This word is reserved: it finds nothing even after a deletion, and it is refused as a key
  // below.
  EQUAL(Find("@deleted", nullptr), "");
  EQUAL(Find(nullptr, "LUN-2"), "iscsi_1");
  EQUAL(Find(nullptr, "Photos"), "");
  // An empty key, the reserved word and a key of 1024 characters are refused, as is a value of
  // 1024 characters.
  for (const std::string &key : {std::string(), std::string("@deleted"), std::string(1024, 'k')})
    EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", key.c_str(), "value"), -1);
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "key", std::string(1024, 'v').c_str()), -1);

  std::string newer = Text(kStore);
  // Raises the number in bytes 64 to 67 from 1 to 2. A store with a higher number must be left as
  // it is, byte for byte.
  newer[67] = 2;
  Put(kStore, newer);
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_3", ""), -1);
  EQUAL(Text(kStore), newer);
}

TEST("processes that change a pool's store at the same time lose nothing") {
  PutStore('x');
  constexpr int kProcesses = 4, kRecords = 20;
  for (int process = 0; process < kProcesses; process++) {
    // The parent goes on to start the next process; the child stays in this round and adds its
    // records.
    if (fork() != 0) continue;
    for (int i = 0; i < kRecords; i++) {
      // Each process has keys of its own: process 2 uses volume_40 to volume_59. What they contend
      // for is the slots and the header.
      const std::string key = Format("volume_%d", process * kRecords + i);
      CHECK(TEBOSpacePoolMetaAdd("/dev/vg1", key.c_str(), "x") == 0);
      if (i % 2) CHECK(TEBOSpacePoolMetaDelete("/dev/vg1", key.c_str()) == 0);
    }
    // Leaves the child here, so that it neither forks further nor runs the rest of the test.
    _exit(0);
  }
  for (int i = 0, status; i < kProcesses; i++) CHECK(wait(&status) > 0 && status == 0);
  // Odd records were deleted again, so 10 of 20 stay for each process, 40 altogether.
  EQUAL(Split(std::string_view(Records())).size(), kProcesses * kRecords / 2U);
}

TEST("a change of a pool's store that is cut off has happened or not") {
  PutStore('x');
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_1", "one"), 0);
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_2", "two"), 0);
  const std::string before = Text(kStore);
  // The store before the changes and after each of the four: nothing else may ever be read from
  // it.
  const char *const states[] = {"volume_1=one volume_2=two", "volume_1=one volume_2=two volume_3=new",
                                "volume_2=two volume_3=new", "volume_2=two volume_3=new volume_4=newer",
                                "volume_2=two volume_3=new volume_4=newer volume_5=newest"};
  const auto change = [] {
    return TEBOSpacePoolMetaAdd("/dev/vg1", "volume_3", "new") == 0 &&
           TEBOSpacePoolMetaDelete("/dev/vg1", "volume_1") == 0 &&
           TEBOSpacePoolMetaAdd("/dev/vg1", "volume_4", "newer") == 0 &&
           TEBOSpacePoolMetaAdd("/dev/vg1", "volume_5", "newest") == 0;
  };
  setenv("EVERY_FAULT", "1", 1);
  for (const Fault fault : {kKilled, kRefused}) {
    // Kept outside the callback, so it can only rise from one spoiled write to the next: a later
    // fault must not leave less done than an earlier one.
    size_t state = 0;
    SpoilEachWrite(fault, change, [&](bool, bool isDone) {
      const std::string records = Records();
      while (state < std::size(states) && records != states[state]) state++;
      CHECK(state < std::size(states));
      // A run that reports success must have made all four changes.
      CHECK(!isDone || state == std::size(states) - 1);
      // It goes on being used.
      EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_9", "last"), 0);
      EQUAL(Records(), Format("%s volume_9=last", states[state]));
      // The next round starts from the same two records, without volume_9.
      Put(kStore, before);
    });
    // Shows that the rounds went as far as a complete run and did not stop early.
    EQUAL(state, std::size(states) - 1);
  }
}

TEST("a LUN that is called like the only volume of a group is told from it") {
  PutStore('\0');
  const struct {
    SPACE_POOL_LV_NAME_IN request;
    const char *name;
  } cases[] = {{{"lv", "/dev/vg999", "iscsi_3"}, "iscsi_3"},
               {{"lv", "/dev/vg1000", nullptr}, "lv"},
               {{"lv", nullptr, nullptr}, "lv"}};
  char text[128];
  for (const auto &each : cases) {
    // In /dev/vg999 the name "lv" gives way to iscsi_3, while in /dev/vg1000, or without a group,
    // it stays.
    EQUAL(TEBOSpacePoolLvNameGet(&each.request, text, sizeof text), 0);
    EQUAL(text, each.name);
  }
  // Pools had such volumes once.
  TEBO_BLOCK *block = TEBOSpaceBlockAlloc();
  // In a group whose block says pool, a volume named "lv" is reported as a LUN under that same
  // name.
  block->referenceType = SPACE_REF_POOL;
  CopyText(block->reference, sizeof block->reference, "@storage_pool");
  const LVM_LV lv = {"lv"};
  const SPACE_POOL_LV_PARSE_IN inPool = {block, &lv, "/dev/vg1"};
  int type = 0;
  EQUAL(TEBOSpacePoolLvNameParse(&inPool, text, sizeof text, &type), 0);
  EQUAL(text, "lv");
  EQUAL(type, SPACE_REF_ISCSI);
  TEBOSpaceBlockFree(block);
}

KERNEL_TEST("volumes and LUNs live in a pool") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb", 128), pvs = TLIBCSzListAlloc(1);
  const RAID_CREATE_INFO array = {"/dev/md2", nullptr, RAID_0, 0, 2, 0, devices, 0};
  EQUAL(RAIDCreate(&array), 0);
  TLIBCSzListPush(&pvs, "/dev/md2");
  MarkDisks("sda sdb");
  EQUAL(LVMCreate(pvs, "/dev/vg1", nullptr, nullptr, 0), 0);
  EQUAL(TEBOSpacePoolMetaCreate("/dev/vg1"), 0);
  EQUAL(Records(), "");

  char path[128];
  const SPACE_POOL_LV_ADD_IN volume = {"/dev/vg1", "/volume1", "Photos", 40, nullptr},
                             lun = {"/dev/vg1", "LUN-1", nullptr, 20, nullptr},
                             second = {"/dev/vg1", "LUN-2", nullptr, 20, nullptr},
                             named = {"/dev/vg1", "LUN-3", nullptr, 20, "iscsi_7"},
                             odd = {"/dev/vg1", "LUN-4", nullptr, 20, "other"},
                             outside = {"/dev/vg1", "/volume/../../sda", "", 20, nullptr};
  EQUAL(TEBOSpacePoolLvAdd(&volume, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1/volume_1");
  EQUAL(TEBOSpacePoolLvAdd(&volume, path, sizeof path), -1);
  EQUAL(TEBOSpacePoolLvAdd(&lun, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1/iscsi_0");
  EQUAL(TEBOSpacePoolLvAdd(&second, path, sizeof path), 0);
  // A volume may be given by its full path, as here, or by its bare name, as further below.
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "/dev/vg1/iscsi_0"), 0);
  EQUAL(TEBOSpacePoolLvAdd(&named, path, sizeof path), 0);
  // The lowest free number is taken: iscsi_0 is free again, though iscsi_1 and iscsi_7 exist.
  EQUAL(TEBOSpacePoolLvAdd(&lun, path, sizeof path), 0);
  EQUAL(path, "/dev/vg1/iscsi_0");
  // A name asked for must have the form of a LUN's, and a volume's path must not lead out of the
  // group's folder. Neither attempt leaves a record.
  EQUAL(TEBOSpacePoolLvAdd(&odd, path, sizeof path), -1);
  EQUAL(TEBOSpacePoolLvAdd(&outside, path, sizeof path), -1);
  EQUAL(Records(), "iscsi_0=LUN-1 iscsi_1=LUN-2 iscsi_7=LUN-3 volume_1=Photos");

  Shell("mkfs.ext4 -q /dev/vg1/volume_1 && mkdir -p /tmp/data && mount /dev/vg1/volume_1 /tmp/data");
  FillFolder("/tmp/data");
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "volume_1"), -1);  // in use
  // Without a volume's name just the group would be left, and lvremove given a group removes all
  // volumes in it.
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", ""), -1);
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "/dev/vg1/"), -1);
  EQUAL(Find("volume_1", nullptr), "Photos");
  // The volume grows while it is mounted; resize2fs then grows the file system, and the files must
  // be unchanged.
  EQUAL(TEBOSpacePoolLvExpand("/dev/vg1", "/dev/vg1/volume_1", 60), 0);
  Shell("resize2fs /dev/vg1/volume_1 2>&1");
  CheckFolder("/tmp/data");
  // Unmounted first, so that the next deletion fails because of lvremove and not because the
  // volume is in use.
  Shell("umount /tmp/data; mv /sbin/lvremove /tmp/; ln -s /bin/false /sbin/lvremove");
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "volume_1"), -1);  // it is still there, and keeps its device and its name
  EQUAL(Shell("ls /dev/mapper/vg1-volume_1"), "/dev/mapper/vg1-volume_1\n");
  EQUAL(Find("volume_1", nullptr), "Photos");
  Shell("mv -f /tmp/lvremove /sbin/");
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "volume_1"), 0);

  // A LUN whose name can't be kept would be nobody's: it is not made.
  Shell("lvremove -qfy vg1/tebo_vg_reserved_area");
  const SPACE_POOL_LV_ADD_IN third = {"/dev/vg1", "LUN-5", nullptr, 20, nullptr};
  EQUAL(TEBOSpacePoolLvAdd(&third, path, sizeof path), -1);
  // The next free name would have been iscsi_2; no such volume is left behind.
  EQUAL(Shell("ls /dev/vg1"), "iscsi_0\niscsi_1\niscsi_7\n");

  const LVM_LV lv = {"iscsi_7"}, other = {"volume_X2"};
  const SPACE_POOL_LV_PARSE_IN unread = {nullptr, &lv, "/dev/vg1"}, known = {nullptr, &other, "/dev/vg1"};
  int type = 0;
  // A LUN's name is known to the store alone, which is gone, so this fails. A volume's path
  // follows from its device name: volume_X2 gives /volumeX2.
  EQUAL(TEBOSpacePoolLvNameParse(&unread, path, sizeof path, &type), -1);
  EQUAL(TEBOSpacePoolLvNameParse(&known, path, sizeof path, &type), 0);
  EQUAL(path, "/volumeX2");
  EQUAL(type, SPACE_REF_VOLUME);
  TLIBCSzListFree(devices);
  TLIBCSzListFree(pvs);
}
