/*
 * Reads the configured LUNs from their settings file and keeps there, in a LUN's own section, the
 * names it may also go by during a change. One key serves both uses: a single next name while a
 * space is renamed, or a list joined by "/" for a LUN in files. Announcing replaces the value,
 * noting merges with what is there and then announces the result, and forgetting deletes the key's
 * line.
 */
#include "common/common.h"

#include "common/iscsi/iscsi_luns.h"

#include "base/change.h"
#include "common/sections.h"

namespace {

constexpr char kLuns[] = "/usr/tebo/etc/iscsi_lun.conf", kNextName[] = "next_name";

bool HasLunName(std::string_view name) {
  const auto luns = ReadLuns();
  // Settings that can't be read count as having the name, so IsIscsiLunNextName then refuses it.
  return !luns || std::any_of(luns->begin(), luns->end(), [name](const IscsiLun &lun) { return lun.name == name; });
}

}  // namespace

int AnnounceIscsiLunName(int lid, const char *name) {
  const AsRoot root;
  return TLIBCFileSetSectionValue(kLuns, Format("iSCSI_L%d", lid).c_str(), kNextName, name, nullptr) >= 0
             ? 0
             : FAILED_BY("Failed to announce the name %s of lid:%d", name, lid);
}

bool IsIscsiLunNextName(int lid, std::string_view name) {
  char next[256] = "";
  const KeepRecord record;
  const AsRoot root;
  return TLIBCFileGetSectionValue(kLuns, Format("iSCSI_L%d", lid).c_str(), kNextName, next, sizeof next) == 0 &&
         name == next && !HasLunName(name);
}

void ForgetIscsiLunNextName(int lid) {
  const KeepRecord record;
  const AsRoot root;
  const std::string name = Format("iSCSI_L%d", lid);
  const int code = ChangeFile(kLuns, [&name](std::string &text) {
    for (const Section &section : SectionsOf(text)) {
      const std::string_view *value = section.name == name ? section.Find(kNextName) : nullptr;
      if (!value) continue;
      // The value is a view into the text itself, so the distance between the two pointers is its
      // offset. The line starts behind the line end before it.
      const size_t start = text.rfind('\n', static_cast<size_t>(value->data() - text.data())) + 1;
      // A last line without a line end goes as well, because erase stops at the end of the text.
      text.erase(start, text.find('\n', start) - start + 1);
      // The erasure moves the text under the sections' views, so none of them may be used
      // afterwards.
      return true;
    }
    return false;
  });
  if (code) FAIL(code, "Failed to forget the next name of lid:%d, errno=%m", lid);
}

std::vector<std::string> NotedIscsiLunNames(int lid) {
  const AsRoot root;
  const std::string text = ReadFile(kLuns).value_or(""), name = Format("iSCSI_L%d", lid);
  std::vector<std::string> names;
  for (const Section &section : SectionsOf(text))
    if (const std::string_view *noted = section.name == name ? section.Find(kNextName) : nullptr)
      for (const std::string_view each : Split(*noted, "/")) names.emplace_back(each);
  return names;
}

int NoteIscsiLunNames(int lid, std::vector<std::string> names) {
  std::string text;
  // Earlier names are kept behind the new ones, without duplicates: "a/b" noted before and {c, a}
  // given now are stored as "c/a/b".
  for (const std::string &name : NotedIscsiLunNames(lid))
    if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
  for (const std::string &name : names) text += (text.empty() ? "" : "/") + name;  // which no name has
  return AnnounceIscsiLunName(lid, text.c_str());
}

std::optional<std::vector<IscsiLun>> ReadLuns() {
  std::vector<IscsiLun> luns;
  // Only a missing file means that there are no LUNs. After another error the reading below goes
  // on and decides.
  if (access(kLuns, F_OK) != 0 && errno == ENOENT) return luns;
  StringList sections;
  if (!sections || TLIBCFileEnumSection(kLuns, &sections.get) < 0) return RECORD(kErrRead), std::nullopt;
  for (const char *section : sections) {
    StringHash keys;
    if (!keys || TLIBCFileGetSection(kLuns, section, &keys.get) < 0) return RECORD(kErrRead), std::nullopt;
    const auto text = [&keys](const char *key) { return std::string(keys[key] ? keys[key] : ""); };
    // A section without a usable lid still gives an entry, with number 0, so its name and place
    // aren't lost to the searches.
    luns.push_back({ParseNumber(text("lid")).value_or(0), text("name"), text("rootpath")});
  }
  return luns;
}

std::optional<bool> HasLuns(std::string_view place) {
  const auto luns = ReadLuns();
  if (!luns) return std::nullopt;
  return std::any_of(luns->begin(), luns->end(), [place](const IscsiLun &lun) { return lun.place == place; });
}
