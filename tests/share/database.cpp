#include "tests/faults.h"
#include "tests/share/shares.h"

namespace {

TEBOSHARE Photos() {
  return {.szName = "Photos",
          .szComment = "Our pictures",
          .szPath = "/volume1/Photos",
          .szDeny = "eve",
          .szReadWrite = "ann,@my team",
          .szReadOnly = "bob",
          .browseable = 1,
          .ftpLimits = 5,
          .status = SHARE_FILE_INDEX | SHARE_READ_ONLY,
          .keyLength = 32};
}

std::string Names(int (*list)(PTLIBSZLIST *)) {
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  std::string text;
  const int count = list(&names);
  for (int i = 0; i < names->count; i++) text.append(i ? "," : "") += TLIBCSzListGet(names, i);
  if (count != names->count) text += " and " + std::to_string(count);
  TLIBCSzListFree(names);
  return text;
}

}  // namespace

TEST("a share is read back as it was stored, under its name in any case") {
  const TEBOSHARE photos = Photos();
  EQUAL(StoreShare(photos), 0);
  EQUAL(StoreShare("photos", "/volume1/other"), -1);
  EQUAL(TLIBCErrGet(), kErrShareExists);
  const TestShare share = ReadShare("PHOTOS");
  CHECK(share && TLIBShareIsEqual(share.get(), &photos));
  EQUAL(StoreShare("Größe", "/volume1/b"), 0);
  EQUAL(std::string(ReadShare("GRÖßE")->szReadOnly), "");
  int exists = -1;
  EQUAL(TLIBShareIsExist("GRÖßE", &exists), 0);
  EQUAL(exists, 1);
  EQUAL(TLIBShareIsExist("grosse", &exists), 0);
  EQUAL(exists, 0);
  CHECK(!ReadShare("grosse"));
  EQUAL(TLIBCErrGet(), kErrNoSuchShare);
}

TEST("the stored length counts its own digits") {
  for (size_t length = 30; length < 60; length++) {
    const std::string path = "/" + std::string(length, 'x');
    TEBOSHARE values = {};
    values.szName = "a", values.szPath = path.c_str(), values.keyLength = 16;
    const TestShare share(TEBOShareAlloc(&values));
    const std::unique_ptr<char, decltype(&free)> packed(static_cast<char *>(TEBOShareDBPack(share.get())), free);
    size_t end = 0;
    for (int field = 0; field < 13; field++) end += strlen(packed.get() + end) + 1;
    EQUAL(share->cbPacked, end);
    TEBOSHARE *copy = nullptr;
    EQUAL(TEBOShareDBUnpack(packed.get(), &copy), 0);
    CHECK(TestShare(copy)->keyLength == 16);
  }
}

TEST("what would break the file server's configuration is no share") {
  const struct {
    const char *name, *path, *list;
    int code;
  } cases[] = {{"a", "volume1/a", "", kErrBadPath},
               {"a", "/volume1/a\nroot preexec=x", "", kErrBadPath},
               {"a", "/volume1/a\"", "", kErrBadPath},  // it would be served from the path without the quote
               {"a", "/volume1/a", "eve\n\troot preexec=x", kErrBadParameter},
               {"a/b", "/volume1/a", "", kErrBadShareName},
               {"a@b", "/volume1/a", "", kErrBadShareName},
               {"-a", "/volume1/a", "", kErrBadShareName},
               {"a ", "/volume1/a", "", kErrBadShareName},
               {"a\n[b]", "/volume1/a", "", kErrBadShareName},
               {"a23456789012345678901234567890123", "/volume1/a", "", kErrBadShareName}};
  for (const auto &[name, path, list, code] : cases) {
    TEBOSHARE share = Photos();
    share.szName = name, share.szPath = path, share.szDeny = list;
    EQUAL(StoreShare(share), -1);
    EQUAL(TLIBCErrGet(), code);
  }
  TEBOSHARE share = Photos();
  share.szComment = "one\n\troot preexec=x";
  EQUAL(StoreShare(share), 0);
  EQUAL(std::string(ReadShare("Photos")->szComment), "one  root preexec=x");
}

TEST("a share keeps its rights while it is stored and renamed, whatever interrupts") {
  const TEBOSHARE photos = Photos();
  TEBOSHARE renamed = photos;
  renamed.szName = "Pictures";
  const auto start = [&] {
    ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDelete(db, "Pictures"); });
    EQUAL(StoreShare(photos, "Photos"), 0);
  };
  for (const Fault fault : {kKilled, kRefused}) {
    start();
    SpoilEachWrite(
        fault, [&] { return StoreShare(renamed, "Photos") == 0; },
        [&](bool ended, bool worked) {
          const TestShare old = ReadShare("Photos"), now = ReadShare("Pictures");
          CHECK(old || now);
          if (old) CHECK(TLIBShareIsEqual(old.get(), &photos));
          if (now) CHECK(TLIBShareIsEqual(now.get(), &renamed));
          if (ended && worked) CHECK(now && !old);
          start();
        });
  }
  renamed.szName = "a/b";
  EQUAL(StoreShare(renamed, "Photos"), -1);
  CHECK(ReadShare("Photos"));
}

TEST("shares are listed by kind, mount path and prefix") {
  StoreShare("Photo", "/volume1/Photo");
  StoreShare("PHOTOS", "/volume10/PHOTOS", SHARE_ENCRYPTED);
  StoreShare("secret", "/volume1/secret", SHARE_ENCRYPTED | SHARE_LOCKED);
  StoreShare("usbshare1", "/volumeUSB1/usbshare1");
  StoreShare("below", "/volumeUSB1/usbshare1/below");
  StoreShare("satashare", "/volumeSATA/satashare");
  StoreShare("cluster", "/volumeGluster1/cluster");
  ChangeShares([](TEBOSHARE_DB *db) { return TLIBCBdbSet(db->shares, "#note", 6, "x", 2); });
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnum(names, 0x30F); }),
        "below,cluster,Photo,PHOTOS,satashare,secret,usbshare1");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnum(names, SHARE_TYPE_INTERNAL); }), "below,Photo");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnum(names, SHARE_TYPE_USB | SHARE_TYPE_GLUSTER); }),
        "cluster,usbshare1");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnum(names, SHARE_TYPE_SATA | SHARE_TYPE_LOCKED); }),
        "satashare,secret");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnum(names, 0x310); }), "");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnumByMntPath(names, "/volume1//"); }), "Photo,secret");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnumByMntPath(names, "/"); }), " and -1");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnumByPrefix(names, 0x30F, "ph", 1); }), "Photo,PHOTOS");
  EQUAL(Names([](PTLIBSZLIST *names) { return TEBOShareEnumByPrefix(names, 0x30F, "ph", 0); }), "");
  EQUAL(Names([](PTLIBSZLIST *names) {
          int third = 0;
          const auto choose = [](const TEBOSHARE *, void *count) -> int {
            return ++*static_cast<int *>(count) == 3 ? SHARE_STOP : SHARE_TAKE;
          };
          const TEBOSHARE_FILTER filter = {choose, &third};
          return TLIBShareEnum(names, &filter);
        }),
        "below,cluster");
  EQUAL(TLIBShareIsAccessible("PHOTOS"), 1);
  EQUAL(TLIBShareIsAccessible("secret"), 0);
}

TEST("a denial of a domain's user or of his group counts more than what the other lists allow") {
  PTLIBSZLIST groups = TLIBCSzListAlloc(0);
  CHECK(TLIBCSzListPush(&groups, "CORP\\Interns") == 0 && TLIBCSzListPush(&groups, "CORP\\Sales") == 0);
  const struct {
    const char *deny, *readWrite, *readOnly, *privilege;  // by name, by group, and the result
  } cases[] = {{"@CORP\\interns", "CORP\\ann", "", "2 4 4"},
               {"corp\\ann", "@CORP\\Sales", "", "4 2 4"},
               {"", "@CORP\\Sales", "CORP\\ann", "1 2 2"},
               {"@CORP\\ann,CORP\\Sales", "", "@CORP\\Sales", "0 1 1"},
               {"", "CORP\\bob", "", "0 0 0"}};
  for (const auto &each : cases) {
    TEBOSHARE share = Photos();
    share.szDeny = each.deny, share.szReadWrite = each.readWrite, share.szReadOnly = each.readOnly, share.status = 0;
    SHARE_PRIVILEGE found;
    EQUAL(TEBOShareUGPrivGet("CORP\\ann", &share, groups, &found), 0);
    EQUAL(Format("%d %d %d", found.byName, found.byGroup, found.result), each.privilege);
  }
  TLIBCSzListFree(groups);
}

TEST("single settings of a record") {
  TEBOSHARE share = {};
  int value = -1;
  EQUAL(TLIBShareIsEncryptedSet(&share, 1), -1);
  EQUAL(TLIBCErrGet(), kErrNotEncrypted);
  EQUAL(TLIBShareIsEncryptionSet(&share, 1), 0);
  EQUAL(TLIBShareIsEncryptedSet(&share, 1), 0);
  EQUAL(share.status, 3);
  EQUAL(TLIBShareIsEncryptionSet(&share, 0), 0);
  EQUAL(TLIBShareIsEncryptedGet(&share, &value), 0);
  EQUAL(value, 0);
  EQUAL(TLIBShareIsForbiddenSet(&share, 1), 0);
  EQUAL(TLIBShareIsReadOnlySet(&share, 2), 0);
  EQUAL(share.status, 0x4009);
  EQUAL(TLIBShareIsForbiddenSet(&share, 2), 0);
  EQUAL(share.status, 0x4001);
  EQUAL(TLIBShareAdvancePrivSet(&share, 8), -1);
  std::string comment;
  for (int i = 0; i < 64; i++) comment += "ö";
  EQUAL(TLIBShareDescriptionSet(&share, comment.c_str()), 0);
  EQUAL(TLIBShareDescriptionSet(&share, (comment + "o").c_str()), -1);
  EQUAL(TLIBCErrGet(), kErrCommentTooLong);
  EQUAL(TLIBShareDescriptionGet(&share), comment);
}
