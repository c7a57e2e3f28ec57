/*
 * Makes extent pools on loop-mounted volumes, reads their files back as raw numbers and hands them
 * to a kernel that is only a folder of plain files on a tmpfs. Creating a pool, creating the
 * journal and moving it are also repeated with their writes killed or refused, and after each
 * break the next call has to succeed. Steps within a case depend on those before them: a pool
 * needs its files before it can be enabled, and what is enabled is neither replaced nor moved.
 */
#include <tebosdk/iscsilun.h>
#include <tebosdk/iscsipool.h>

#include "tests/faults.h"
#include "tests/iscsi/records.h"

namespace {

constexpr char kPool[] = "/sys/kernel/config/pool";

void MountPoolVolume(const char *size) {
  // Blocks of 4096 bytes are asked for because EP_TBL is 4 TiB and 1 MiB long, past what ext4
  // allows a file with the 1 KiB blocks that mkfs may choose for a small volume.
  Shell(Format("mkdir -p /volume1; truncate -s %s /tmp/v; mkfs.ext4 -q -b 4096 /tmp/v; mount -o loop /tmp/v /volume1",
               size));
}

// Numbers at places of a file, in hexadecimal; the first of a block's is its checksum.
std::string Numbers(const std::string &file, std::initializer_list<int> places, int size = 4) {
  // od puts blanks before a number and a line end after it; with the line ends taken out, the
  // numbers stand in one row, each after a blank. They are read in the byte order of the machine.
  std::string numbers;
  for (const int place : places) numbers += Shell(Format("od -An -tx%d -j%d -N%d %s", size, place, size, file.c_str()));
  numbers.erase(std::remove(numbers.begin(), numbers.end(), '\n'), numbers.end());
  return numbers;
}

std::string Sizes() { return Shell("cd /volume1; stat -c %n=%s @EP/* | xargs"); }

// A block's checksum is that of the block with an empty one.
bool IsSealed(const std::string &file, uint64_t offset) {
  const File open(fopen(file.c_str(), "r"));
  uint8_t block[64];
  uint32_t stored, checksum;
  CHECK(TEBOiSCSIVAAIMetaFileRW(block, open.get(), offset, sizeof block, 0) == 0);
  memcpy(&stored, block, sizeof stored);
  memset(block, 0, sizeof stored);
  EQUAL(TEBOiSCSIVAAIChecksumCalculate(block, sizeof block, 1, &checksum), 0);
  return checksum == stored;
}

}  // namespace

TEST("checksums are those of iSCSI, also in pieces") {
  uint32_t checksum;
  EQUAL(TEBOiSCSIVAAIChecksumCalculate("123456789", 9, 1, &checksum), 0);
  // The well-known CRC-32C of these nine digits.
  EQUAL(checksum, 0xE3069283);
  // With 1 the calculation starts afresh, with 0 it goes on from the value in checksum.
  TEBOiSCSIVAAIChecksumCalculate("1234", 4, 1, &checksum);
  TEBOiSCSIVAAIChecksumCalculate("56789", 5, 0, &checksum);
  EQUAL(checksum, 0xE3069283);
}

TEST("a volume has one extent pool, and each LUN in it a map") {
  MountPoolVolume("3G");
  // 12288 is no power of two and is refused; 65536 is tried later on a pool that has its size
  // already.
  const uint32_t odd = 12288, large = 65536;
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFilesEx("/volume1", &odd), -1);
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume2"), -1);
  // All eight have to succeed, those that come late as well: a result of -1 becomes exit status 1.
  // wait() fails once no child is left, which ends the loop.
  for (int i = 0; i < 8; i++)  // all at the same time
    if (fork() == 0) _exit(-TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"));
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
  // These are lengths, not space used: the volume has 3 GiB and EP_TBL alone 4 TiB and 1 MiB, so
  // the files are sparse.
  const std::string sizes =
      "@EP/EP_BUF=4467857822208 @EP/EP_DAT_00000=1048576 @EP/EP_FRI=4296015872 @EP/EP_ROD=4467857822208 "
      "@EP/EP_TBL=4398047559680\n";
  EQUAL(Sizes(), sizes);
  const std::string table = "/volume1/@EP/EP_TBL";
  // Offset 68 has the extent size, 0x2000 = 8192. Offset 16 tells the files apart: 1 here, 2 in
  // EP_FRI, 4 in EP_BUF and 5 in the journal.
  EQUAL(Numbers(table, {4, 8, 12, 16, 36, 68, 72, 80}),
        " 00010000 18140633 08862552 00000001 00100000 00002000 00000002 000001f8");
  EQUAL(Numbers("/volume1/@EP/EP_FRI", {16, 68, 72, 4104}), " 00000002 00000008 1f800000 000001f8");
  EQUAL(Numbers("/volume1/@EP/EP_BUF", {16, 72, 80}), " 00000004 00000200 00000080");
  // Bytes 20 to 35 are the pool's id, the same in EP_TBL, EP_FRI and EP_DAT_00000; EP_BUF has one
  // of its own.
  for (const int byte : {20, 28}) {
    EQUAL(Numbers("/volume1/@EP/EP_FRI", {byte}, 8), Numbers(table, {byte}, 8));
    EQUAL(Numbers("/volume1/@EP/EP_DAT_00000", {byte}, 8), Numbers(table, {byte}, 8));
  }
  CHECK(Numbers("/volume1/@EP/EP_BUF", {20}, 8) != Numbers(table, {20}, 8));
  EQUAL(Numbers(table, {34}, 2), " 0033");  // the version of the id, and its end
  for (const char *file : {"EP_TBL", "EP_FRI", "EP_DAT_00000", "EP_BUF", "EP_ROD"})
    for (const int block : {0, 64}) CHECK(IsSealed(std::string("/volume1/@EP/") + file, static_cast<uint64_t>(block)));

  // A pool keeps its extent size.
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFilesEx("/volume1", &large), 0);
  ISCSI_LUN_STRUCT lun = ALun("a", 5);
  lun.vaai = 1;
  lun.bytes = 8ULL << 30;
  uint64_t reached;
  const std::string map = "/volume1/@iSCSITrg/iSCSI_5_Extent_a_000";
  EQUAL(TEBOiSCSIMkdir("/volume1"), 0);
  EQUAL(TEBOiSCSIVAAIFileTrunc(map.c_str(), 0, &reached, &lun), 0);
  // 8 GiB / 8192 = 1048576 extents, the 0x100000 at offset 76; at 63 to a 512-byte block they take
  // 16644.06, so 16645 blocks. The pool still has its 8192, not the 65536 just asked for.
  EQUAL(reached, (1 << 20) + 512 * 16645);
  EQUAL(Numbers(map, {76}, 8), " 0000000000100000");
  const std::string id = Numbers(map, {20}, 8);
  // Byte 100 is in the sealed block from 64 to 127: growing has to keep these bytes and calculate
  // the checksum anew with them, as checked below.
  Shell("printf kept | dd of=" + map + " bs=1 seek=100 conv=notrunc 2> /dev/null");  // the kernel's
  // 512 bytes more don't fill an extent, yet they need one: 0x100001.
  lun.bytes += 512;                                                                  // a disk has its end
  EQUAL(TEBOiSCSIVAAIFileTrunc(map.c_str(), 0, &reached, &lun), 0);
  EQUAL(Numbers(map, {76}, 8), " 0000000000100001");
  lun.bytes = 16ULL << 30;
  EQUAL(TEBOiSCSIVAAIFileTrunc(map.c_str(), 0, &reached, &lun), 0);
  EQUAL(reached, (1 << 20) + 512 * 33289);
  EQUAL(Numbers(map, {76}, 8), " 0000000000200000");
  EQUAL(Numbers(map, {20}, 8), id);
  EQUAL(Shell("tail -c +101 " + map + " | head -c 4"), "kept");
  CHECK(IsSealed(map, 64));
  uint64_t bytes;
  EQUAL(TEBOiSCSILunSizeGet(&lun, &bytes), 0);
  EQUAL(bytes, lun.bytes);
  // Smaller by one extent and by half, both refused. The list is worked out before the loop
  // changes lun.bytes.
  for (const uint64_t smaller : {lun.bytes - 8192, lun.bytes / 2}) {
    lun.bytes = smaller;
    EQUAL(TEBOiSCSIVAAIFileTrunc(map.c_str(), 0, &reached, &lun), -1);
  }

  // Another disk's file is no map.
  Put("/volume1/@iSCSITrg/iSCSI_6_Extent_b_000", std::string(2 << 20, 'x'));
  EQUAL(TEBOiSCSIVAAIFileTrunc("/volume1/@iSCSITrg/iSCSI_6_Extent_b_000", 0, &reached, &lun), -1);
  Shell("umount /volume1");
}

TEST("a pool that was never finished is made anew; one that lost a file is left alone") {
  MountPoolVolume("200M");
  // On 200M the pool comes without the EP_BUF and EP_ROD that it has on 3G.
  const std::string sizes = "@EP/EP_DAT_00000=1048576 @EP/EP_FRI=4296015872 @EP/EP_TBL=4398047559680\n";
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return TEBOiSCSIVAAICreateExtentPoolFiles("/volume1") == 0; },
        [&](bool, bool done) {
          uint32_t size, shift;
          // Once the extent size can be read, the pool counts as existing, so EP_FRI must have its
          // header by then.
          if (!done && TEBOiSCSIVAAIExtentSizeAndShiftGet("/volume1", &size, &shift) == 0)
            CHECK(Numbers("/volume1/@EP/EP_FRI", {16}) == " 00000002");
          EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
          EQUAL(TEBOiSCSIVAAIExtentSizeAndShiftGet("/volume1", &size, &shift), 0);
          EQUAL(Sizes(), sizes);
          EQUAL(Numbers("/volume1/@EP/EP_DAT_00000", {20}, 8), Numbers("/volume1/@EP/EP_TBL", {20}, 8));
          Shell("rm -r /volume1/@EP");
        });
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
  // With data in its table the pool is more than a half-made one: creation refuses, doesn't make
  // EP_FRI anew and leaves the data at 3 MiB as it was.
  Shell("cd /volume1/@EP; rm EP_FRI; printf extents | dd of=EP_TBL bs=1M seek=3 conv=notrunc 2> /dev/null");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), -1);
  EQUAL(Shell("cd /volume1/@EP; ls; tail -c +3145729 EP_TBL | head -c 7"), "EP_DAT_00000\nEP_TBL\nextents");

  // A LUN isn't led into a pool where others get its extents.
  Shell("rm -r /volume1/@EP");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
  uint64_t reached;
  EQUAL(TEBOiSCSIMkdir("/volume1"), 0);
  const char map[] = "/volume1/@iSCSITrg/iSCSI_1_Extent_a_000";
  EQUAL(TEBOiSCSIVAAIMAPFileTrunc(map, "/volume1", 8 << 20, &reached, 0), 0);
  // Data past the first 1 MiB of a map refers to the pool that is removed here. A new pool is
  // refused until the map lies in @EP_trash, which creation then deletes.
  Shell(Format("printf extents | dd of=%s bs=1M seek=1 conv=notrunc 2> /dev/null; rm -r /volume1/@EP", map));
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), -1);
  Shell(Format("mkdir /volume1/@EP_trash; mv %s /volume1/@EP_trash", map));
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
  CHECK(access("/volume1/@EP_trash", F_OK) != 0);
  Shell("umount /volume1");
}

TEST("a volume's pool is handed to the kernel once, with a journal that is whole") {
  MountPoolVolume("3G");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), 0);
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), -1);  // the kernel knows none
  EQUAL(TLIBCErrGet(), kErrNotInKernel);

  // A kernel to play with: its folders come with their attributes.
  Shell(
      Format("mount -t tmpfs none /sys/kernel; mkdir -p %s/EP_1; cd %s; echo 0 | tee ext_jnl_enable EP_1/enable "
             "EP_1/unmap_enable EP_1/rod_enable; touch ext_jnl_path; cd EP_1; touch ext_tbl_path ext_fri_path "
             "ext_dat_path vol_num unmap_path rod_path",
             kPool, kPool));
  Put("/etc.defaults/teboinfo.conf", "vaai_journal_size_in_megabyte=\"0\"\n");
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), -1);
  EQUAL(Shell("ls -A /var/db/iscsi"), "");
  Put("/etc.defaults/teboinfo.conf", "vaai_journal_size_in_megabyte=\"2\"\n");

  // The kernel would make files that are missing; and another pool's don't belong there.
  Shell("cp -r --sparse=always /volume1/@EP /volume1/kept");
  // Offset 28 lies within the id, so EP_FRI then seems to be of another pool. Both files are put
  // back from kept after a round, and kept gets new copies for the next one.
  for (const char *spoil :
       {"rm EP_DAT_00000", "printf another | dd of=EP_FRI bs=1 seek=28 conv=notrunc 2> /dev/null"}) {
    Shell(Format("cd /volume1/@EP; %s; echo 0 > %s/EP_1/enable", spoil, kPool));
    EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), -1);
    EQUAL(Text(std::string(kPool) + "/EP_1/enable"), "0\n");
    Shell("cd /volume1; mv kept/EP_DAT_00000 kept/EP_FRI @EP; cp --sparse=always @EP/EP_DAT_00000 @EP/EP_FRI kept");
  }
  Shell("rm -r /volume1/kept");
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), 0);
  EQUAL(Shell(Format("cd %s; head ext_jnl* EP_1/* | grep .", kPool)),
        "==> ext_jnl_enable <==\n1\n==> ext_jnl_path <==\n/var/db/iscsi/EP_JNL\n"
        "==> EP_1/enable <==\n1\n==> EP_1/ext_dat_path <==\n/volume1/@EP/EP_DAT\n"
        "==> EP_1/ext_fri_path <==\n/volume1/@EP/EP_FRI\n==> EP_1/ext_tbl_path <==\n/volume1/@EP/EP_TBL\n"
        "==> EP_1/rod_enable <==\n0\n==> EP_1/rod_path <==\n/volume1/@EP/EP_ROD\n"
        "==> EP_1/unmap_enable <==\n0\n==> EP_1/unmap_path <==\n/volume1/@EP/EP_BUF\n==> EP_1/vol_num <==\n1\n");
  // 2 MiB and the first 1 MiB; the 0x1000 at offset 68 is 2 MiB / 512 = 4096 blocks.
  EQUAL(Shell("stat -c %s /var/db/iscsi/EP_JNL"), "3145728\n");
  EQUAL(Numbers("/var/db/iscsi/EP_JNL", {16, 68, 72}), " 00000005 00001000 00000000");
  CHECK(IsSealed("/var/db/iscsi/EP_JNL", 4160));

  Shell(Format("mkdir -p /volume2; cd %s; cp -r EP_1 EP_2; echo 0 > EP_2/enable", kPool));
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume2"), -1);
  EQUAL(Text(std::string(kPool) + "/EP_2/enable"), "0\n");

  // By the number of an external disk it would take another volume's.
  Shell("mkdir /volumeX1; mount --bind /volume1 /volumeX1");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volumeX1"), -1);
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volumeX1"), -1);
  Shell("umount /volumeX1");

  // Nor would it learn of a new pool.
  Shell("mv /volume1/@EP /volume1/old");
  EQUAL(TEBOiSCSIVAAICreateExtentPoolFiles("/volume1"), -1);
  // The refused creation leaves an empty @EP, which has to go first: mv would put old inside it.
  Shell("rmdir /volume1/@EP; mv /volume1/old /volume1/@EP");

  // What the kernel has it isn't given again; and its journal stays where it is.
  Shell(Format("cd %s/EP_1; echo 1 > unmap_enable; echo 1 > rod_enable; truncate -s 0 *_path", kPool));
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), 0);
  EQUAL(Shell(Format("cat %s/EP_1/*_path", kPool)), "");
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange("/volume1/journal"), -1);

  // One that was never finished is no journal; one that is there is checked before it is used.
  const std::string command = CaseCommand(), program = command.substr(command.rfind(' ') + 1),
                    build(Trim(Shell("realpath $(dirname " + program + ")/..")));
  // The folder above that of the test program is taken as the build's; the script runs epck from
  // there with its libraries, under an emulator if EMULATOR is set.
  Put("/usr/tebo/sbin/epck",
      Format("#!/bin/sh\nLD_LIBRARY_PATH=%s/lib exec ${EMULATOR-} %s/platform/tools/epck \"$@\"\n", build.c_str(),
             build.c_str()));
  for (const Fault fault : {kKilled, kRefused}) {
    Shell(Format("echo 0 > %s/ext_jnl_enable", kPool));
    SpoilEachWrite(
        fault, [] { return TEBOiSCSIVAAIJournalFileCreate(nullptr) == 0; },
        [&](bool, bool) {
          EQUAL(TEBOiSCSIVAAIJournalFileCreate(nullptr), 0);
          EQUAL(Shell("stat -c %s /var/db/iscsi/EP_JNL"), "3145728\n");
          Shell(Format("echo 0 > %s/ext_jnl_enable; rm /var/db/iscsi/EP_JNL", kPool));
        });
  }
  EQUAL(TEBOiSCSIVAAIJournalFileCreate(nullptr), 0);
  // Offset 4200 is in the sealed block from 4160 to 4223, so x breaks its checksum and a zero byte
  // mends it. The journal is switched off as well, or the next call would take it as in use and
  // not check the file.
  const auto damage = [](const char *byte) {
    Shell(
        Format("printf '%s' | dd of=/var/db/iscsi/EP_JNL bs=1 seek=4200 conv=notrunc 2> /dev/null; echo 0 > "
               "%s/ext_jnl_enable",
               byte, kPool));
  };
  damage("x");
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), -1);
  CHECK(access("/var/db/iscsi/EP_JNL", F_OK) == 0);
  damage("\\0");
  EQUAL(TEBOiSCSIVolumeVAAIEnable("/volume1"), 0);
  EQUAL(TEBOiSCSIJournalEnabled(), 1);

  EQUAL(TEBOiSCSIVolumeHasUnmappedBuffer("/volume1"), 0);
  Shell("printf '\\3' | dd of=/volume1/@EP/EP_BUF bs=1 seek=4101 conv=notrunc 2> /dev/null");
  EQUAL(TEBOiSCSIVolumeHasUnmappedBuffer("/volume1"), 1);
  EQUAL(TEBOiSCSIVolumeHasUnmappedBuffer("/volume2"), 0);
  Shell("umount /volume1 /sys/kernel");
}

TEST("the journal moves as a whole, or stays where it is") {
  const auto folder = [] {
    char path[256];
    EQUAL(TEBOiSCSIConfJournalRootPathGet(path, sizeof path, 0), 0);
    return std::string(path);
  };
  Put("/etc/teboinfo.conf", "vaai_journal_rootpath=\"x\"\n");
  EQUAL(folder(), "/var/db/iscsi");
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange("/new/place"), 0);
  EQUAL(folder(), "/new/place");
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange(nullptr), 0);
  EQUAL(Text("/etc/teboinfo.conf"), "vaai_journal_rootpath=\"\"\n");
  // A quote would end the quoted value in teboinfo.conf early, and /etc/passwd is a file, not a
  // folder.
  for (const char *bad : {"", "/", "place", "/a\"b", "/etc/passwd"}) EQUAL(TEBOiSCSIVAAIJournalRootPathChange(bad), -1);

  Put("/var/db/iscsi/EP_JNL", "entries");
  // The same folder by another name: a move that copied the file and then removed the old one
  // would lose it.
  Shell("ln -s /var/db/iscsi /same");
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange("/same"), 0);
  EQUAL(Text("/var/db/iscsi/EP_JNL"), "entries");
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [] { return TEBOiSCSIVAAIJournalRootPathChange("/new/place") == 0; },
        [&](bool, bool) {
          EQUAL(Text(folder() + "/EP_JNL"), "entries");
          // Goes back to the start for the next round, whether the move came through or not.
          EQUAL(TEBOiSCSIVAAIJournalRootPathChange("/same"), 0);
          EQUAL(Text("/var/db/iscsi/EP_JNL"), "entries");
        });

  // Where its volume is merely not mounted, it isn't missing.
  Put("/etc/teboinfo.conf", "vaai_journal_rootpath=\"/volume1/journal\"\n");
  Put("/tmp/space/space_mapping.xml",
      "<spaces><space path=\"/dev/md1\" reference=\"/volume1\"><device><raid path=\"/dev/md1\" uuid=\"e:1\" "
      "level=\"raid1\" version=\"1.2\"></raid></device></space></spaces>");
  // The list of spaces still names /volume1, so the journal may be there with entries: neither a
  // new one nor a return to the default is allowed, and no folder is made on the bare mount point.
  EQUAL(TEBOiSCSIVAAIJournalFileCreate(nullptr), -1);
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange(nullptr), -1);
  CHECK(access("/volume1/journal", F_OK) != 0);
  Put("/tmp/space/space_mapping.xml", "<spaces></spaces>");
  // With the space gone the default can be taken up again, but a volume that isn't mounted is
  // still refused.
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange("/volume1/other"), -1);
  EQUAL(TEBOiSCSIVAAIJournalRootPathChange(nullptr), 0);
  EQUAL(folder(), "/var/db/iscsi");
}
