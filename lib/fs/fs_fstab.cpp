/*
 * Adds and removes lines of /etc/fstab, with the folder as their key. Both ways build the key
 * first and then take the exclusive lock, under which the file is changed. Key and line go through
 * the same escaping: otherwise the line of a folder with a blank in its name wouldn't match its
 * key.
 */
#include "common/common.h"

#include <tebosdk/fs.h>

namespace {

constexpr char kFstab[] = "/etc/fstab";

// Blanks separate the fields, so that one inside is written as "\040".
std::string Field(std::string_view text) {
  // The backslash is escaped, too, or a name that holds "\040" itself would be read back as a
  // blank. "/my disk" becomes "/my\040disk".
  std::string field;
  for (const char character : text)
    field += strchr(" \t\n\\", character) ? Format("\\%03o", character) : std::string(1, character);
  return field;
}

// A line belongs to the folder in its second field.
struct LineOf : StringList {
  explicit LineOf(const char *folder) { ok = Push("") && Push(Field(folder)); }
  bool ok;
};

}  // namespace

int TEBOFstabAddWithOpts(const char *device, const char *folder, const char *type, const char *options) {
  const AsRoot root;
  if (!device || !folder || !type) return RECORD(kErrBadParameter);
  const LineOf line(folder);
  if (!line.ok) return RECORD(kErrNoMemory);
  const FileLock lock(LOCK_FSTAB | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  // Without options, /dev/md2 on /volume1 as ext4 gives "/dev/md2 /volume1 ext4 defaults 0 0". An
  // empty text counts as none, since an empty field would shift those behind it.
  const std::string text = Field(device) + ' ' + Field(folder) + ' ' + Field(type) + ' ' +
                           Field(options && *options ? options : "defaults") + " 0 0\n";
  return TLIBCFileAddLineByKey(kFstab, line.get, " ", text.c_str()) < 0 ? RECORD(kErrWrite) : 0;
}

int TEBOFstabAdd(const char *device, const char *folder, const char *type) {
  return TEBOFstabAddWithOpts(device, folder, type, nullptr);
}

int TEBOFstabRemove(const char *folder) {
  const AsRoot root;
  if (!folder) return RECORD(kErrBadParameter);
  const LineOf line(folder);
  if (!line.ok) return RECORD(kErrNoMemory);
  const FileLock lock(LOCK_FSTAB | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  return TLIBCFileSetLineByKey(kFstab, line.get, " ", nullptr) < 0 ? RECORD(kErrWrite) : 0;
}
