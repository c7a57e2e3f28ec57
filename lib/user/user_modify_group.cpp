#include "common/common.h"

#include <tebosdk/group.h>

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

int AddGroupFiles(std::vector<NewText> &texts, PTLIBSZHASH replacements, Place caller) {
  const struct {
    const char *path;
    size_t firstList;
    mode_t mode;
  } files[] = {{"/etc/gshadow", 2, 0640}, {"/etc/group", 3, 0644}};
  for (const auto &file : files) {
    auto text = ReadFile(file.path);
    if (!text && errno != ENOENT) return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", file.path);
    if (text && ReplaceMembers(*text, file.firstList, replacements)) texts.push_back({file.path, *text, file.mode});
  }
  return 0;
}

// The caches of the groups hold only members who are users, and those may have changed by now: so the files are what
// counts.
int TEBOUserModifyGroup(PTLIBSZHASH replacements) {
  if (INVALID(!replacements)) return -1;
  const AsRoot root;
  const AccountFilesLock lock;
  if (!lock) return -1;
  // What a killed change has left is completed first.
  const Owned<GROUP_DB, TEBOGroupDbClose> groups(TEBOGroupDbOpen());
  if (!groups) return RECORD(kErrOpen);
  std::vector<NewText> texts;
  if (AddGroupFiles(texts, replacements) < 0) return -1;
  if (texts.empty()) return 0;
  return ReplaceTogether(kUserCaches.journal, texts) == 0 ? TEBOGroupDbRebuild() : -1;
}
