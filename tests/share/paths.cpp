#include "tests/share/shares.h"

namespace {

std::string Relative(const char *path) {
  char text[4096];
  return TLIBShareRelativePathGet(path, text, sizeof text) == 0 ? text : "";
}

}  // namespace

TEST("the share of a path is found, also from below the folder of an encrypted one") {
  StoreShare("public", "/volume1/public");
  StoreShare("Secret", "/volume1/secret", SHARE_ENCRYPTED);
  StoreShare("usbshare1", "/volumeUSB1/usbshare1");
  const struct {
    const char *path, *relative;
  } cases[] = {{"/volume1/public", "public"},
               {"/volume1/public/", "public"},
               {"/volume1/public/a/b", "public/a/b"},
               {"/volume1/@secret@/a", "Secret/a"},
               {"/volume1/@secret@", "Secret"},
               {"/volumeUSB1/usbshare1/a", "usbshare1/a"},
               {"/volume1/public2/a", ""},
               {"/volume1/public/../secret", ""},
               {"/volume1/public/..", ""},
               {"/volume1", ""},
               {"/etc", ""}};
  for (const auto &[path, relative] : cases) EQUAL(Relative(path), relative);
  char name[493], folder[4096];
  EQUAL(TEBOShareNamePathGet("/volume1/@secret@/a", name, sizeof name, folder, sizeof folder), 0);
  EQUAL(std::string(name) + " " + folder, "Secret /volume1/secret");
  EQUAL(TEBOShareNamePathGet("/volume1/public/..", name, sizeof name, folder, sizeof folder), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

TEST("a machine that lives on external disks has its shares in a folder of theirs") {
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  Shell("mkdir -p /volumeUSB1/usbshare1");
  char path[256];
  EQUAL(TEBOShareTmpPathGet("/volumeUSB1/usbshare1/x", path, sizeof path), 0);
  EQUAL(path, "/volumeUSB1/usbshare1/@sharebin/@tmp");
  EQUAL(Shell("stat -c %a " + std::string(path)), "1777\n");
  Shell("cd /volumeUSB1/usbshare1 && rm -r @sharebin && ln -s /etc @sharebin");
  EQUAL(TEBOShareTmpPathGet("/volumeUSB1/usbshare1/x", path, sizeof path), -1);
  EQUAL(TEBOShareTmpPathGet("/volume7/x", path, sizeof path), -1);
  EQUAL(TLIBCErrGet(), kErrNoVolume);
}

TEST("recycle bins are at the top of a share, and in each home folder") {
  StoreShare("homes", "/volume1/homes");
  StoreShare("data", "/volume1/data");
  StoreShare("away", "/volume1/away");
  Put("/etc/teboinfo.conf", "remote_userhome=\"away\"\n");
  const struct {
    const char *path;
    int isRecycled;
  } cases[] = {{"/volume1/data/#recycle", 1},
               {"/volume1/data/#recycle/x", 1},
               {"/volume1/data/#recycled/x", 0},
               {"/volume1/data/sub/#recycle/x", 0},
               {"/volume1/homes/alice/#recycle/x", 1},
               {"/volume1/homes/alice/#recyclex", 0},
               {"/volume1/homes/@DH-DOM/0/alice-1/#recycle", 1},
               {"/volume1/homes/@DH-DOM/#recycle", 0},
               {"/volume1/away/alice/#recycle", 1},
               {"/volume1/data", 0},
               {"/volume1/homes", 0},
               {"/volume2/#recycle", 0}};
  for (const auto &[path, isRecycled] : cases)
    EQUAL(path + std::to_string(TEBOShareIsShareRecycle(path)), path + std::to_string(isRecycled));
}

TEST("names that mean something") {
  const struct {
    const char *name;
    int isShare, check, isService;
  } cases[] = {{"public", 1, 0, 0},   {"Photo", 1, 1, 1},       {"NETBACKUP", 1, 1, 1},
               {"backup", 1, 0, 0},   {"usbshare1", 1, 0xA, 0}, {"satashare", 1, 0x12, 0},
               {"@secret@", 0, 0, 0}, {"a@b", 0, 2, 0},         {"home", 0, 2, 0},
               {"Global", 0, 0, 0},   {"glo bals", 0, 0, 0},    {"lost+found", 0, 2, 0},
               {".", 0, 2, 0},        {"..", 0, 2, 0}};
  for (const auto &each : cases) {
    const auto text = [&](int a, int b, int c) { return Format("%s %d %d %d", each.name, a, b, c); };
    EQUAL(text(TLIBShareIsShareName(each.name), ShareNameCheck(each.name), TLIBShareIsServiceShareName(each.name)),
          text(each.isShare, each.check, each.isService));
  }
  char path[18];
  EQUAL(TLIBShareEncryptPathGet("/volume1/secret", path, 17), -1);
  EQUAL(TLIBCErrGet(), kErrFailure);
  EQUAL(TLIBShareEncryptPathGet("/volume1/secret", path, 18), 0);
  EQUAL(path, "/volume1/@secret@");
}
