/*
 * Stores shares, writes them to smb.conf and has ShareMapSet copy their sections into a map, from
 * which ShareMapGet gives them back when their disk returns. The order counts: ShareMapSet reads
 * smb.conf, so WriteSamba has to run after StoreShare and before it. In the map a section is named
 * by the disk's identifier and not by the share, which is how a renamed share replaces its former
 * entry.
 */
#include "tests/meanwhile.h"
#include "tests/share/shares.h"

namespace {

constexpr char kMap[] = "/usr/tebo/etc/share_right.map";

int WriteSamba() {
  return ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); });
}

// ShareMapGet answers 2 while a share of that name exists, 1 when just the map knows it and 0 when
// nothing is found; then the pointer stays null and the result is empty.
TestShare Mapped(const char *name, int expected) {
  TEBOSHARE *share = nullptr;
  EQUAL(ShareMapGet(name, &share), expected);
  return TestShare(share);
}

// Prints the names of the map's sections in sorted order, each with a space behind it.
std::string Sections() {
  return Shell("sed -n 's/^\\[\\(.*\\)]/\\1/p' /usr/tebo/etc/share_right.map | sort | tr '\\n' ' '");
}

void MakeAccounts() {
  Put("/etc/passwd", "root:x:0:0::/:/bin/sh\nann:x:1026:100::/:/bin/sh\nbob smith:x:1027:100::/:/bin/sh\n");
  Put("/etc/group", "users:x:100:\n");
  for (const char *file : {"/etc/tebouser.conf", "/etc/group_desc", "/usr/tebo/etc/private/smbpasswd"}) Put(file, "");
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
}

}  // namespace

TEST("a share comes back with its disk as it was, also renamed, forbidden and read-only") {
  MakeAccounts();
  TEBOSHARE share = {.szName = "docs",
                     .szComment = "\"old\" ones",
                     .szPath = "/volumeSATA1/satashare",
                     .szDeny = "ann",
                     .szReadWrite = "bob smith",
                     .szReadOnly = "",
                     .status = SHARE_FORBIDDEN | SHARE_READ_ONLY | SHARE_MEDIA_INDEX,
                     .keyLength = 32};
  EQUAL(StoreShare(share), 0);
  // The share is stored but not yet written to smb.conf, so there is no section to copy.
  EQUAL(ShareMapSet("docs", nullptr, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);
  EQUAL(WriteSamba(), 0);
  EQUAL(ShareMapSet("docs", &share, "disk|1"), 0);
  EQUAL(Sections(), "disk|1 docs ");
  CHECK(TLIBShareIsEqual(Mapped("docs", 2).get(), &share));
  EQUAL(TLIBCErrGet(), kErrShareExists);

  // The media index is switched off here, yet the map keeps "indexed=yes" from the first time, as
  // is checked below.
  share.szName = "papers", share.status = SHARE_FORBIDDEN | SHARE_READ_ONLY;
  EQUAL(StoreShare(share, "docs"), 0);
  EQUAL(WriteSamba(), 0);
  EQUAL(ShareMapSet("docs", &share, nullptr), 0);
  EQUAL(Sections(), "disk|1 papers ");
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDelete(db, "papers"); }), 0);
  CHECK(TLIBShareIsEqual(Mapped("disk|1", 1).get(), &share));
  CHECK(Text(kMap).find("indexed=yes") != std::string::npos);  // it has been, once
  CHECK(!Mapped("docs", 0));
  EQUAL(ShareMapRemove("papers"), 1);
  CHECK(!Mapped("papers", 0));
}

TEST("shares that can't leave are not kept apart; those in the folder of a disk are, by its identifier") {
  MakeAccounts();
  StoreShare("fixed", "/volume1/fixed");
  StoreShare("below", "/volumeUSB1/usbshare1/@sharebin/below");
  EQUAL(WriteSamba(), 0);
  // A share on a fixed volume is no error, but the map isn't even created for it.
  EQUAL(ShareMapSet("fixed", nullptr, nullptr), 0);
  EQUAL(access(kMap, F_OK), -1);
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  Shell("mkdir -p /volumeUSB1/usbshare1");
  EQUAL(ShareMapSet("below", nullptr, nullptr), -1);  // the disk has no identifier yet
  Put("/usr/tebo/etc/volume_uuid.map", "/volumeUSB1/usbshare1=\"1-2\"\n");
  EQUAL(ShareMapSet("below", nullptr, nullptr), 0);
  // The disk's identifier alone would not do, as several shares can lie in one folder of a disk;
  // so the share's name is added to it.
  EQUAL(Sections(), "1-2|below below ");
  const TestShare below = Mapped("below", 2);
  EQUAL(std::string(below->szPath), "/volumeUSB1/usbshare1/@sharebin/below");
  below->szName = const_cast<char *>("under");
  EQUAL(StoreShare(*below, "below"), 0);
  EQUAL(WriteSamba(), 0);
  EQUAL(ShareMapSet("below", below.get(), nullptr), 0);
  EQUAL(Sections(), "1-2|under under ");
}

TEST("a share is remembered as it is now, whoever notes it at the same moment") {
  MakeAccounts();
  EQUAL(StoreShare("docs", "/volumeSATA1/satashare"), 0);
  EQUAL(WriteSamba(), 0);
  // Both sides read the section and then write it. If that were not one step, the other one could
  // read comment 4, wait, and put it back over comment 5; the pause below gives it the time for
  // that.
  const Meanwhile others([] { ShareMapSet("docs", nullptr, "disk|1"); });
  for (int i = 0; i < 60; i++) {
    const std::string comment = std::to_string(i);
    CHECK(TLIBCFileSetSectionValue("/usr/tebo/etc/smb.conf", "docs", "comment", comment.c_str(), "\t%s=%s\n") >= 0);
    EQUAL(ShareMapSet("docs", nullptr, "disk|1"), 0);
    usleep(3000);
    char stored[8];
    EQUAL(TLIBCFileGetSectionValue(kMap, "disk|1", "comment", stored, sizeof stored), 0);
    EQUAL(stored, comment);
  }
}
