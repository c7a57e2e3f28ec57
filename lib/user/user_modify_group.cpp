#include <tebosdk/group.h>

#include "base/change.h"
#include "user/user_internal.h"

namespace {

// Replaces names in the lists that end each line, from a field on. Every other line stays as it is.
bool ReplaceMembers(std::string &text, size_t firstList, PTLIBSZHASH replacements) {
  LineChanges changes;
  for (const std::string_view line : Split(std::string_view(text), "\n")) {
    const auto fields = ColonFields(line);
    if (line.starts_with('#') || fields.size() != 4) continue;
    int replaced = 0;
    std::string changed(line.substr(0, static_cast<size_t>(fields[firstList].data() - line.data())));
    for (size_t i = firstList; i < fields.size(); i++)
      changed.append(i > firstList ? ":" : "").append(ReplaceAccounts(fields[i], replacements, &replaced));
    if (replaced > 0) changes.Set(fields[0], changed);
  }
  if (changes.IsEmpty()) return false;
  text = changes.Apply(text);
  return true;
}

}  // namespace

// The caches of the groups hold only members who are users, and those have changed by now: so the files are what counts.
int TEBOUserModifyGroup(PTLIBSZHASH replacements) {
  if (INVALID(!replacements)) return -1;
  const AsRoot root;
  const AccountFilesLock lock;
  if (!lock) return -1;
  // What a killed change has left is completed first.
  const Owned<GROUP_DB, TEBOGroupDbClose> groups(TEBOGroupDbOpen());
  if (!groups) return RECORD(kErrOpen);
  bool changed = false;
  const auto change = [&](const char *path, size_t firstList) {
    return ChangeFile(path, [&](std::string &text) {
      const bool now = ReplaceMembers(text, firstList, replacements);
      changed |= now;
      return now;
    });
  };
  if (const int code = change("/etc/gshadow", 2); code && errno != ENOENT)
    return FAIL(code, "Failed to change /etc/gshadow, errno=%m");
  if (const int code = change("/etc/group", 3)) return FAIL(code, "Failed to change /etc/group, errno=%m");
  return changed ? TEBOGroupDbRebuild() : 0;
}
