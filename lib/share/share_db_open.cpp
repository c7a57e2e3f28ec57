#include "common/common.h"

#include "base/deadline.h"
#include "share/share_internal.h"

// Whether a crash has emptied the list: without shares the next change would take those that there are from Samba.
static bool IsEmptied() {
  constexpr off_t kSmallest = 8192;  // of a database
  struct stat status;
  const auto isSmall = [&] { return stat(kShareDb, &status) == 0 && status.st_size < kSmallest; };
  if (!isSmall()) return false;
  const std::string conf = ReadFile(kSambaConf).value_or("");
  const auto places = SambaPlaces(conf);
  if (std::all_of(places.begin(), places.end(), [](const auto &each) { return ReservedSection(each.name.c_str()); }))
    return false;
  for (Deadline end(1); isSmall();)  // another process may be making it
    if (!end.Sleep()) return true;
  return false;
}

TEBOSHARE_DB *TEBOShareDBOpen() {
  const AsRoot root;
  // The kernel shuts the system's partition when its disks fail: shares are known all the same.
  const bool isReadOnly = euidaccess(kShareDb, W_OK) != 0 && errno == EROFS;
  const PTLIBCBDB shares = IsEmptied()
                               ? RECORD(kErrOpen)
                               : TLIBCBdbOpen(kShareDb, root && !isReadOnly ? TLIBC_BDB_CREATE : TLIBC_BDB_READ, 0);
  if (shares) return new TEBOSHARE_DB{shares};
  return FAILED_BY("TLIBCBdbOpen [%s] failed. If it is damaged, tebosdk/share.h says how it is made again", kShareDb);
}

void TEBOShareDBClose(TEBOSHARE_DB *db) {
  if (!db) return static_cast<void>(RECORD(kErrBadParameter));
  TLIBCBdbClose(db->shares);
  delete db;
}

TEBOSHARE_DB *OpenFinishedShares() {
  FinishLeftShares();
  return TEBOShareDBOpen();
}

std::optional<std::string> ShareKey(const char *name, Place caller) {
  char key[492];
  if (TLIBCUnicodeUTF8StrUpper(name, key, sizeof key) >= 0) return key;
  LogLine(LOG_ERR, caller.file, caller.line, "TLIBCUnicodeUTF8StrUpper [%s] failed.", name);
  return std::nullopt;
}
