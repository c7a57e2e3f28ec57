#include "common/common.h"

#include <grp.h>
#include <pwd.h>

#include <unordered_map>
#include <unordered_set>

#include "common/accounts/name_service.h"
#include "common/samba/samba_names.h"
#include "common/turn.h"
#include "common/utf8.h"
#include "share/share_internal.h"

namespace {

// The users and groups that shares name, as Samba knows them.
class SambaAccounts {
 public:
  struct Account {
    std::string entry;  // of a list; empty when there is no such account
    bool isNamed;       // by its number otherwise: Samba would take its name for another
  };

  const Account &Find(std::string_view name) {
    const auto [found, isNew] = accounts_.try_emplace(std::string(name));
    if (isNew) found->second = Describe(found->first);
    return found->second;
  }

 private:
  Account Describe(const std::string &account) {
    const bool isGroup = account.starts_with('@');
    const std::string name = isGroup ? Spell(account.substr(1)) : account;
    if (IsNameForSamba(name)) return {SambaName(isGroup ? "@" + name : name), true};
    Heap<char> texts;
    passwd user;
    group group;
    if (isGroup && FindEntry(getgrnam_r, "getgrnam_r", name.c_str(), kErrNoSuchGroup, group, texts) == 0)
      return {Format("S-1-22-2-%u", group.gr_gid), false};
    if (!isGroup && FindEntry(getpwnam_r, "getpwnam_r", name.c_str(), kErrNoSuchUser, user, texts) == 0)
      return {Format("S-1-22-1-%u", user.pw_uid), false};
    return {};
  }

  // Shares may name a group in any case, Samba knows it in one only.
  std::string Spell(const std::string &group) {
    if (groups_.empty()) ReadGroups();
    const auto key = ShareKey(group.c_str());
    const auto found = key ? groups_.find(*key) : groups_.end();
    return found == groups_.end() ? group : found->second;
  }

  void ReadGroups() {  // not from the caches, whose lock others may hold while they wait for that of the shares
    const std::string text = ReadFile("/etc/group").value_or("");
    for (const std::string_view line : Split(text, "\n")) {
      const std::string name(line.substr(0, line.find(':')));
      if (const auto key = ShareKey(name.c_str())) groups_.emplace(*key, name);
    }
  }

  std::unordered_map<std::string, Account> accounts_;
  std::unordered_map<std::string, std::string> groups_;
};

using Names = std::vector<std::string_view>;

// An empty list of Samba's admits everybody, so each has somebody who may do nothing.
constexpr char kNobody[] = "nobody,nobody";

std::string Framed(std::string_view list) {
  return list.empty() ? kNobody : std::string("nobody,").append(list) + ",nobody";
}

std::string SambaList(const Names &names, SambaAccounts &accounts, bool admits = true) {
  std::string list = "nobody,";
  for (const std::string_view name : names) {
    if (admits && !IsNameForSamba(name.substr(name.starts_with('@'))))
      continue;  // only those who are denied go by number
    if (const std::string &entry = accounts.Find(name).entry; !entry.empty()) list.append(entry) += ',';
  }
  return list += "nobody";
}

// The names of two lists, each once.
Names Joined(Names names, const Names &others) {
  if (names.empty() || others.empty()) return names.empty() ? others : names;
  names.insert(names.end(), others.begin(), others.end());
  std::unordered_set<std::string_view> seen;
  std::erase_if(names, [&](std::string_view name) { return !seen.insert(name).second; });
  return names;
}

// What Samba reads of a share, but for its name, comment and path: before and behind these two.
struct Settings {
  std::string rights, others;
};

Settings Describe(const TEBOSHARE &share, SambaAccounts &accounts) {
  Settings settings;
  std::string *text = &settings.rights;
  const auto add = [&](std::string_view key, std::string_view value) {
    text->append("\t").append(key).append("=").append(value).append("\n");
  };
  const auto addFlag = [&](std::string_view key, bool value) { add(key, value ? "yes" : "no"); };
  const auto has = [&](uint32_t bit) { return (share.status & bit) != 0; };
  const Names denied = NamesIn(share.szDeny), readOnly = NamesIn(share.szReadOnly),
              readWrite = NamesIn(share.szReadWrite), valid = Joined(readOnly, readWrite);
  const auto areDenied = [&](const auto &test) {
    return std::all_of(denied.begin(), denied.end(), [&](std::string_view name) { return test(accounts.Find(name)); });
  };
  const bool isLocked = has(SHARE_ENCRYPTED) && has(SHARE_LOCKED);
  const bool isShut =
      has(SHARE_FORBIDDEN) || isLocked || !areDenied([](const auto &each) { return !each.entry.empty(); });

  if (has(SHARE_FORBIDDEN)) {
    add("forbidden", Framed(share.szDeny));
    add("invalid users", "nobody,@users,nobody");
  } else {
    add("invalid users", SambaList(denied, accounts, false));
    if (!areDenied([](const auto &each) { return each.isNamed; })) add(kDenyList, Framed(share.szDeny));
  }
  // What is stored in a locked share would lie in the clear. And where Samba has no name for a denied user, nobody gets
  // in: else that user would, too.
  add("valid users", isShut ? kNobody : SambaList(valid, accounts));

  text = &settings.others;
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
  if (has(SHARE_READ_ONLY)) {  // Samba lets users of the write list write, whatever else is said
    add("read list", SambaList(valid, accounts));
    add("write list", kNobody);
    add(kReadOnlyList, SambaList(readOnly, accounts));
    add(kReadWriteList, SambaList(readWrite, accounts));
  } else {
    add("read list", SambaList(readOnly, accounts));
    add("write list", SambaList(readWrite, accounts));
  }
  addFlag("writeable", !has(SHARE_READ_ONLY));
  return settings;
}

// Among thousands of shares there are few different settings.
class Sections {
 public:
  void Append(std::string &text, const TEBOSHARE &share) {
    std::string key = Format("%x %x %x %x\n", share.status, share.browseable, share.ftpLimits, share.keyLength);
    for (const char *list : {share.szDeny, share.szReadOnly, share.szReadWrite}) key.append(list) += '\n';
    const auto [found, isNew] = known_.try_emplace(std::move(key));
    if (isNew) found->second = Describe(share, accounts_);
    const auto &[rights, others] = found->second;
    text.append("[").append(SectionName(share.szName)).append("]\n").append(rights);
    text.append("\tcomment=\"")
        .append(ValidUtf8(share.szComment))
        .append("\"\n\tpath=")
        .append(share.szPath)
        .append("\n");
    text.append(others);
  }

 private:
  SambaAccounts accounts_;
  std::unordered_map<std::string, Settings> known_;
};

// Comments and empty lines right above a section.
std::string_view CommentsAbove(std::string_view text, size_t section) {
  size_t start = section;
  while (start > 0) {
    const size_t line = start > 1 ? text.rfind('\n', start - 2) + 1 : 0;
    const std::string_view words = Trim(text.substr(line, start - line));
    if (!words.empty() && !words.starts_with('#') && !words.starts_with(';')) break;
    start = line;
  }
  return text.substr(start, section - start);
}

// The reserved sections as they are, with the comments above them and above the first section, and room for the shares;
// nothing, recorded, when the file has no section at all.
std::optional<std::string> ReservedSections(Place caller = Here()) {
  const auto text = ReadFile(kSambaConf);
  if (!text) return FAIL_AT(caller, kErrOpen, "Failed to read %s, errno=%m", kSambaConf), std::nullopt;
  const auto places = SambaPlaces(*text);
  if (places.empty()) return FAIL_AT(caller, kErrSectionAbsent, "%s has no sections", kSambaConf), std::nullopt;
  std::string reserved;
  reserved.reserve(text->size() + 4096);
  reserved.append(*text, 0, places.front().start);
  bool isBehindShare = false;
  for (const SambaPlace &place : places) {
    const bool isReserved = ReservedSection(place.name.c_str());
    if (isReserved && isBehindShare) reserved.append(CommentsAbove(*text, place.start));
    if (isReserved) reserved.append(*text, place.start, place.end - place.start);
    isBehindShare = !isReserved;
  }
  EndSambaLine(reserved, reserved.size());
  return reserved;
}

}  // namespace

int TEBOShareDBDump(TEBOSHARE_DB *db) {
  if (!db) return RECORD(kErrBadParameter);
  const AsRoot root;
  const Turn lock(kSambaConf, 30);
  if (!lock) return -1;
  auto text = ReservedSections();
  if (!text) return -1;
  TLIBCBdbCursorSetType(db->shares, TLIBC_BDB_FIRST);
  Sections sections;
  Share share;
  while (TEBOShareDBCursorGet(db, Out(share)) == 0) {
    // One text that isn't UTF-8 empties the list of shares that clients get.
    if (ReservedSection(share->szName) || !IsPathForSamba(share->szPath) || ValidUtf8(share->szName) != share->szName)
      LOG(LOG_ERR, "Samba can't serve the share %s at %s", share->szName, share->szPath);
    else
      sections.Append(*text, *share);
  }
  if (TLIBCErrGet() != kErrNoMoreRecords) return FAILED_BY("Failed to read the shares");
  if (const int code = ReplaceFile(kSambaConf, *text)) return FAIL(code, "Failed to write %s, errno=%m", kSambaConf);
  UnmarkSharesChanged();
  return 0;
}
