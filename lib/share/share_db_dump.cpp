#include <unordered_map>
#include <unordered_set>

#include "base/change.h"
#include "share/share_internal.h"

namespace {

// The groups as they are spelled: shares may name them in any case, Samba knows them in one only.
class GroupNames {
 public:
  std::string Spell(const std::string &name) {
    if (!read_) Read();
    const auto key = ShareKey(name.c_str());
    const auto found = key ? names_.find(*key) : names_.end();
    return found == names_.end() ? name : found->second;
  }

 private:
  void Read() {  // not from the caches, whose lock others may hold while they wait for that of the shares
    read_ = true;
    const std::string text = ReadFile("/etc/group").value_or("");
    for (const std::string_view line : Split(text, "\n")) {
      const std::string name(line.substr(0, line.find(':')));
      if (const auto key = ShareKey(name.c_str())) names_.emplace(*key, name);
    }
  }

  std::unordered_map<std::string, std::string> names_;
  bool read_ = false;
};

// An empty list of Samba's admits everybody, so each has somebody who may do nothing.
constexpr char kNobody[] = "nobody,nobody";

std::string SambaList(std::string_view list, GroupNames &groups, bool admits = true) {
  std::string names = "nobody,";
  for (const std::string_view each : NamesIn(list)) {
    if (admits && each.find('%') != std::string_view::npos) continue;  // "%U" would be everybody
    std::string name(each);
    if (name.starts_with('@')) name = "@" + groups.Spell(name.substr(1));
    const bool isSplit = name.find_first_of(" ;") != std::string::npos;  // unless it is quoted
    names += isSplit ? '"' + name + "\"," : name + ",";
  }
  return names + "nobody";
}

// The names of two lists, each once.
std::string Joined(const char *first, const char *second) {
  std::string list;
  std::unordered_set<std::string_view> seen;
  for (const char *each : {first, second})
    for (const std::string_view name : NamesIn(each))
      if (seen.insert(name).second) list.append(list.empty() ? "" : ",").append(name);
  return list;
}

void AppendSection(std::string &text, const TEBOSHARE &share, GroupNames &groups) {
  const auto add = [&](const char *key, std::string_view value) {
    text.append("\t").append(key).append("=").append(value).append("\n");
  };
  const auto addFlag = [&](const char *key, bool value) { add(key, value ? "yes" : "no"); };
  const auto has = [&](uint32_t bit) { return (share.status & bit) != 0; };
  const bool isLocked = has(SHARE_ENCRYPTED) && has(SHARE_LOCKED);
  const std::string valid = Joined(share.szReadOnly, share.szReadWrite);

  text.append("[").append(SectionName(share.szName)).append("]\n");
  add(has(SHARE_FORBIDDEN) ? "forbidden" : "invalid users", SambaList(share.szDeny, groups, false));
  if (has(SHARE_FORBIDDEN)) add("invalid users", "nobody,@users,nobody");
  // What is stored in a locked share would lie in the clear.
  add("valid users", has(SHARE_FORBIDDEN) || isLocked ? kNobody : SambaList(valid, groups));
  add("comment", '"' + std::string(share.szComment) + '"');
  add("path", share.szPath);
  add("guest ok", "yes");
  addFlag("browseable", share.browseable && !isLocked);
  if (has(SHARE_ENCRYPTED)) {
    add("encryption", isLocked ? share.browseable ? "show" : "no" : share.browseable ? "yes" : "hide");
    if (has(SHARE_AUTO_DECRYPT)) add("autodecrypt", "yes");
    add("lenEncKey", share.keyLength == 16 ? "16" : "32");
  }
  addFlag("fileindex", has(SHARE_FILE_INDEX));
  addFlag("mediaindex", has(SHARE_MEDIA_INDEX));
  addFlag("edit teboacl", has(SHARE_ACL));
  addFlag("win share", has(SHARE_WINDOWS));
  addFlag("skip smb perm", has(SHARE_SKIP_LISTS));
  addFlag("enable recycle bin", has(SHARE_RECYCLE_BIN));
  addFlag("recycle bin admin only", has(SHARE_RECYCLE_ADMIN_ONLY));
  addFlag("hide unreadable", has(SHARE_HIDE_UNREADABLE));
  addFlag("ftp disable list", share.ftpLimits & 1);
  addFlag("ftp disable modify", share.ftpLimits & 2);
  addFlag("ftp disable download", share.ftpLimits & 4);
  if (has(SHARE_READ_ONLY)) {  // whoever is in the write list writes, whatever else is said
    add("read list", SambaList(valid, groups));
    add("write list", kNobody);
    add(kReadOnlyList, SambaList(share.szReadOnly, groups));
    add(kReadWriteList, SambaList(share.szReadWrite, groups));
  } else {
    add("read list", SambaList(share.szReadOnly, groups));
    add("write list", SambaList(share.szReadWrite, groups));
  }
  addFlag("writeable", !has(SHARE_READ_ONLY));
}

// The reserved sections as they are; nothing when the text has no section at all.
std::optional<std::string> ReservedSections(std::string_view text) {
  std::string reserved;
  bool any = false, keep = false;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    if (Trim(line).starts_with('[')) {
      char name[493];
      any = true;
      keep = ShareParseSectionName(std::string(Trim(line)).c_str(), name, sizeof name) == 0 && ReservedSection(name);
    }
    if (keep) reserved += line;
  }
  if (!any) return std::nullopt;
  if (!reserved.empty() && !reserved.ends_with('\n')) reserved += '\n';
  return reserved;
}

}  // namespace

int TEBOShareDBDump(TEBOSHARE_DB *db) {
  if (!db) return RECORD(kErrBadParameter);
  const AsRoot root;
  const ChangeLock lock(kSambaConf, 30);
  if (lock.Code()) return FAIL(lock.Code(), "%s is locked, errno=%m", kSambaConf);
  const auto old = ReadFile(kSambaConf);
  if (!old) return FAIL(kErrOpen, "Failed to read %s, errno=%m", kSambaConf);
  auto text = ReservedSections(*old);
  if (!text) return FAIL(kErrSectionAbsent, "%s has no sections", kSambaConf);
  text->reserve(old->size() + 4096);
  TLIBCBdbCursorSetType(db->shares, TLIBC_BDB_FIRST);
  GroupNames groups;
  Share share;
  while (TEBOShareDBCursorGet(db, Out(share)) == 0) {
    if (ReservedSection(share->szName) || IsGlobalSection(share->szName) || !IsPathForSamba(share->szPath))
      LOG(LOG_ERR, "Samba can't serve the share %s at %s", share->szName, share->szPath);
    else
      AppendSection(*text, *share, groups);
  }
  if (TLIBCErrGet() != kErrNoMoreRecords) return FAILED_BY("Failed to read the shares");
  if (const int code = ReplaceFile(kSambaConf, *text)) return FAIL(code, "Failed to write %s, errno=%m", kSambaConf);
  return 0;
}
