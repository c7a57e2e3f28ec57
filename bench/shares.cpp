// One share and what a user may do there against testparm; a change against reading and writing the files that it is in.
// It runs in a throw-away copy.
#include <tebosdk/share.h>

#include "base/replace.h"
#include "bench/measure.h"

namespace {

// Fills the share database up to 10, 200 and 2000 shares, and at each size times finding a user's
// rights in share7 and storing that share again. StoreShares does both the filling and the timed
// change. The user and his group are written first, as his right to write comes only through the
// group.
constexpr char kConf[] = "/usr/tebo/etc/smb.conf", kDatabase[] = "/usr/tebo/etc/teboshare.db";

void PutFile(const std::string &path, std::string_view text) { Require(ReplaceFile(path, text) == 0, path.c_str()); }

// Stops at the first share that fails and then writes nothing. The database is closed either way.
int StoreShares(int from, int to, bool write) {
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  int result = db ? 0 : -1;
  for (int number = from; number <= to && result == 0; number++) {
    const std::string name = Format("share%d", number), path = "/volume1/" + name;
    TEBOSHARE share = {};
    // The share points into name and path, which live only for this pass.
    share.szName = name.c_str(), share.szPath = path.c_str(), share.szReadWrite = "ann,@pupils", share.browseable = 1;
    result = TEBOShareDBSet(db, name.c_str(), &share);
  }
  if (result == 0 && write) result = TEBOShareDBDump(db);
  TEBOShareDBClose(db);
  return result;
}

// Reads both files whole and writes them to copies beside them, so the originals stay as they are
// for the next round.
bool ReadAndWrite(int) {
  for (const char *path : {kDatabase, kConf}) {
    const auto text = ReadFile(path);
    if (!text || ReplaceFile(std::string(path) + ".copy", *text) != 0) return false;
  }
  return true;
}

}  // namespace

int main() {
  for (const char *folder : {"/usr/tebo", "/usr/tebo/etc", "/usr/tebo/etc/private"}) mkdir(folder, 0755);
  PutFile(kConf, "[global]\n");
  // The new line is added to what is there; a file that can't be read counts as empty.
  PutFile("/etc/passwd", ReadFile("/etc/passwd").value_or("") + "bob:x:1026:100::/:/bin/sh\n");
  PutFile("/etc/shadow", ReadFile("/etc/shadow").value_or("") + "bob:*:19000:0:99999:7:::\n");
  PutFile("/etc/group", ReadFile("/etc/group").value_or("") + "pupils:x:65536:bob\n");
  for (const char *file : {"/etc/tebouser.conf", "/etc/group_desc", "/usr/tebo/etc/private/smbpasswd"})
    PutFile(file, "");
  // Only what is lacking is added: shares 1 to 10, then 11 to 200, then 201 to 2000.
  int stored = 0;
  for (const int count : {10, 200, 2000}) {
    Require(StoreShares(stored + 1, count, true) == 0, "store");
    stored = count;
    const auto ours = [](int) {
      TEBOSHARE *share = nullptr;
      // bob isn't named in the share: "@pupils" gives him the right, so the group has to be looked
      // up as well.
      const bool known = TEBOShareGet("share7", &share) == 0 && TEBOShareUserPrivGet("bob", share) == SHARE_PRIV_WRITE;
      TEBOShareFree(share);
      return known;
    };
    Compare(29, Format("rights in 1 of %d shares", count).c_str(), "testparm", ours,
            [](int) { return TLIBCExec("/usr/bin/testparm", "-s", "--section-name", "share7", kConf, nullptr) == 0; });
    // share7 exists already, so the number of shares stays the same through all rounds.
    Compare(
        9, Format("change of 1 of %d shares", count).c_str(), "read and write",
        [](int) { return StoreShares(7, 7, true) == 0; }, ReadAndWrite);
  }
}
