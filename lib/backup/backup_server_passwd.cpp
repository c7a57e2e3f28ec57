#include "common/common.h"

#include <tebosdk/backup.h>
#include <tebosdk/service.h>

#include "base/change.h"
#include "common/accounts/backup_accounts.h"
#include "common/accounts/colon_files.h"
#include "common/lines.h"
#include "common/together.h"

namespace {

constexpr char kConf[] = "/etc/rsyncd.conf", kSecrets[] = "/etc/rsyncd.secrets", kJournal[] = "/etc/.rsyncd.change";
constexpr char kUsersKey[] = "auth users", kSecretsLine[] = "secrets file = /etc/rsyncd.secrets";
constexpr char kNobody[] = "*:deny";  // an empty list would let everybody in

std::string_view RsyncName(const char *name) { return strcmp(name, "admin") == 0 ? "root" : name; }

bool IsSame(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// The list of users with the new name in the place of the old one; either may be empty. A list that doesn't `gain` anybody,
// as it is a module's own, knows the new name only if it knew the old one. A user's rights may follow his name: "ann:ro".
std::string ChangedUsers(std::string_view list, std::string_view oldName, std::string_view newName, bool gains) {
  const char *separators =
      Trim(list).starts_with(',') ? "," : ", \t";  // of names, which may have blanks in the first case
  std::vector<std::string> users;
  bool isKnown = false;
  for (const std::string_view part : Split(list, separators)) {
    const std::string_view each = Trim(part), name = Trim(each.substr(0, each.find(':')));
    if (each.empty() || each == kNobody) continue;
    const bool isHis = IsSame(name, oldName) || IsSame(name, newName);
    if (!isHis)
      users.emplace_back(each);
    else if (!isKnown && !newName.empty())
      users.emplace_back(newName).append(each.substr(name.size()));
    isKnown = isKnown || isHis;
  }
  if (gains && !isKnown && !newName.empty()) users.emplace_back(newName);
  std::string text;
  for (const std::string &user : users) text.append(text.empty() ? "" : ",").append(user);
  if (text.find_first_of(" \t") != std::string::npos) text.insert(0, ", ");
  return text.empty() ? kNobody : text;
}

// The daemon sees neither blanks nor the case of letters in its keys.
bool IsKeyLine(std::string_view line, std::string_view key) {
  const auto plain = [](std::string_view text) {
    std::string name(text);
    std::erase_if(name, [](char letter) { return letter == ' ' || letter == '\t'; });
    return name;
  };
  const size_t equals = line.find('=');
  return equals != std::string_view::npos && IsSame(plain(line.substr(0, equals)), plain(key));
}

// Where a line ends: it goes on behind a backslash, unless it is a comment.
size_t EndOfLine(std::string_view text) {
  size_t end = std::min(text.find('\n'), text.size());
  const std::string_view first = Trim(text.substr(0, end));
  const bool isComment = first.starts_with('#') || first.starts_with(';');
  while (!isComment && end < text.size() && Trim(text.substr(0, end)).ends_with('\\'))
    end = std::min(text.find('\n', end + 1), text.size());
  return end;
}

std::string InOneLine(std::string_view text) {
  std::string line(text);
  for (size_t end; (end = line.find('\n')) != std::string::npos;) {
    const size_t backslash = line.rfind('\\', end);
    line.erase(backslash, end + 1 - backslash);
  }
  return line;
}

// Changes each list of users, and puts what is missing where it counts for all modules.
std::string ChangedConf(std::string_view text, std::string_view oldName, std::string_view newName) {
  std::string changed;
  size_t modules = std::string::npos;
  bool hasUsers = false, hasSecrets = false;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, EndOfLine(text));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (modules == std::string::npos && Trim(line).starts_with('[')) modules = changed.size();
    hasSecrets = hasSecrets || Trim(line) == kSecretsLine;
    if (IsKeyLine(line, kUsersKey)) {
      const size_t value = line.find('=') + 1;
      changed.append(line.substr(0, value)).append(" ") +=
          ChangedUsers(InOneLine(line.substr(value)), oldName, newName, !std::exchange(hasUsers, true));
    } else {
      changed += line;
    }
    changed += '\n';
  }
  std::string missing;
  if (!hasUsers && !newName.empty()) missing.append(kUsersKey).append(" = ").append(newName) += '\n';
  if (!hasSecrets) missing.append(kSecretsLine) += '\n';
  return changed.insert(std::min(modules, changed.size()), missing);
}

// The account that a line of the secrets belongs to. The line of an account that is shut out begins with a "#", so that
// the daemon passes over it.
std::string_view OwnerOf(std::string_view line) {
  line.remove_prefix(line.starts_with('#'));
  const std::string_view name = AccountName(line);
  return name.size() < line.size() ? name : "";
}

// Each account has one line: with a second one its old password would stay valid.
std::string ChangedSecrets(std::string_view text, std::string_view oldName, std::string_view newName,
                           const char *password, bool isShutOut = false) {
  const std::string line =
      password ? std::string(isShutOut ? "#" : "").append(newName).append(":").append(password) : "";
  const auto isOf = [&](std::string_view other) {
    const std::string_view name = OwnerOf(other);
    return !name.empty() && (name == oldName || name == newName);
  };
  return WithLine(text, isOf, password ? line.c_str() : nullptr);
}

// Not what rsync takes for a group, a comment, two names or a pattern, nor a line that it would read as two.
bool CanBeStored(const char *name, const char *password) {
  constexpr size_t kLongestLine = 1022;
  return RsyncName(name).size() + 1 + strlen(password) <= kLongestLine && *name && *password && !strchr("@#", *name) &&
         IsFieldText(name, " :,*?[\\%") && IsFieldText(password, "");
}

}  // namespace

std::optional<BackupAccount> FindBackupAccount(const char *name) {
  const AsRoot root;
  const std::string text = ReadFile(kSecrets).value_or("");
  for (const std::string_view line : Split(text, "\r\n"))
    if (const std::string_view owner = OwnerOf(line); owner == RsyncName(name))
      return BackupAccount{std::string(line.substr(line.find(':') + 1)), line.starts_with('#')};
  return std::nullopt;
}

int ChangeBackupAccount(const char *oldName, const char *newName, const char *password, int mode, bool isShutOut) {
  enum { kAdd = 1, kChange, kRemove };
  const bool hasNew = newName && password && CanBeStored(newName, password);
  if (!(mode == kAdd ? hasNew : mode == kChange ? hasNew && oldName : mode == kRemove && oldName))
    return FAIL(kErrBadParameter, "bad parameters");
  const std::string_view old = mode == kAdd ? "" : RsyncName(oldName), now = mode == kRemove ? "" : RsyncName(newName);

  const AsRoot root;
  const TogetherLock both(kJournal);
  if (!both) return -1;
  FileChange secrets(kSecrets, {.create = mode != kRemove}), conf(kConf);
  if (!conf || !secrets)
    return FAIL(conf ? secrets.Code() : conf.Code(), "Failed to read %s, errno=%m", conf ? kSecrets : kConf);
  return ReplaceTogether(
      kJournal,
      {{kSecrets, ChangedSecrets(secrets.text, old, now, mode == kRemove ? nullptr : password, isShutOut), 0600},
       {kConf, ChangedConf(conf.text, old, now), 0644}});
}

// It starts nothing that is off.
void CloseBackupConnections() {
  const AsRoot root;
  const auto restarts = KeyValue(kSettings, "use_rsyncd_conf");
  if (restarts && strcasecmp(restarts->c_str(), "yes") == 0 && TLIBServiceRestart("rsyncd") < 0)
    LOG(LOG_ERR, "failed to start rsyncd.");
}

int TEBONetBackupSetServerPasswd(const char *oldName, const char *newName, const char *password, int mode) {
  if (ChangeBackupAccount(oldName, newName, password, mode) < 0) return -1;
  CloseBackupConnections();
  return 0;
}

int TEBONetBackupGetServerPasswd(const char *name, char *buffer, int size) {
  if (!name || !buffer || size < 0) return RECORD(kErrBadParameter);
  if (const auto account = FindBackupAccount(name); account && !account->isShutOut)
    return CopyText(buffer, static_cast<size_t>(size), account->password), 0;
  return FAIL(kErrNoSuchUser, "can not get rsync server password! ");
}

int NetBackupSetRsyncdSecrets(const char *oldName, const char *newName, const char *password) {
  if (!newName || !password || !CanBeStored(newName, password)) return FAIL(kErrBadParameter, "bad argument");
  const AsRoot root;
  const TogetherLock both(kJournal);
  if (!both) return -1;
  const auto change = [&](std::string &text) {
    text = ChangedSecrets(text, RsyncName(oldName ? oldName : newName), RsyncName(newName), password);
    return true;
  };
  const int code = ChangeFile(kSecrets, change, {.create = true, .mode = 0600});
  return code ? FAIL(code, "can not set %s's password, errno=%m", newName) : 0;
}

int NetBackupDelSecret(const char *name) {
  if (!name) return RECORD(kErrBadParameter);
  const AsRoot root;
  const TogetherLock both(kJournal);
  if (!both) return -1;
  const auto change = [&](std::string &text) {
    text = ChangedSecrets(text, RsyncName(name), RsyncName(name), nullptr);
    return true;
  };
  const int code = ChangeFile(kSecrets, change);
  return code ? FAIL(code, "Failed to remove %s from %s, errno=%m", name, kSecrets) : 0;
}
