/*
 * Works out what the two secrets files are to hold when a login is added, replaced or dropped, and
 * does the quoting for it. Nothing is written here: the texts go back to the caller, who puts them
 * in place together with a connection's other files. Texts does the work for each kind of change,
 * by leaving out the lines of some users and adding one line at the end. TakeWord reads back what
 * the two quoting functions write.
 */
#include "common/common.h"

#include "pppoe/pppoe_internal.h"

namespace {

constexpr const char *kSecrets[] = {"/etc/ppp/pap-secrets", "/etc/ppp/chap-secrets"};

// Backslashes are doubled before quoting, because pppd would take a single one away: a\b is
// written as 'a\\b'.
std::string QuoteForPppd(std::string_view text) {
  std::string doubled;
  for (const char each : text) doubled.append(each == '\\' ? 2 : 1, each);
  return QuoteForShell(doubled);
}

// Those for other servers are not of dialled connections, but of people who dial in, say.
struct Secret {
  std::string user, password;
};
std::optional<Secret> ParseSecret(std::string_view line) {
  // The three are initialised from left to right, and each call takes its word off the same line,
  // so their order is that of the columns.
  const auto user = TakeWord(&line, false), server = TakeWord(&line, false), password = TakeWord(&line, false);
  return user && server == "*" && password ? std::optional(Secret{*user, *password}) : std::nullopt;
}

// One file is enough here, as Texts puts the same line into both.
std::string StoredPassword(const std::string &user) {
  const std::string text = ReadFile(kSecrets[0]).value_or("");
  for (const std::string_view line : Split(std::string_view(text), "\n"))
    if (const auto secret = ParseSecret(line); secret && secret->user == user) return secret->password;
  return {};
}

AccountTexts Texts(const std::vector<std::string> &gone, const std::string &user, const std::string &password) {
  std::vector<NewText> texts;
  for (const char *path : kSecrets) {
    auto old = ReadFile(path);
    // An absent file counts as empty and gets created; any other read error stops the whole
    // change.
    if (!old && errno == ENOENT) old = "";
    if (!old) return FAIL(kErrRead, "Failed to open %s\n", path), std::nullopt;
    std::string now;
    for (const std::string_view line : Split(std::string_view(*old), "\n")) {
      const auto secret = ParseSecret(line);
      // Comments and lines for other servers don't parse as a Secret, so they stay as they are.
      if (!secret || std::find(gone.begin(), gone.end(), secret->user) == gone.end()) now.append(line).append("\n");
    }
    if (!user.empty()) now += QuoteForPppd(user) + "\t*\t" + QuoteForPppd(password) + "\n";
    texts.push_back({path, now, 0600});
  }
  return texts;
}

// The count includes the connection that is asked about. An unreadable index gives -1, an empty
// user 0.
int CountUsers(const std::string &user) {
  const auto ids = PppoeIds();
  if (!ids || user.empty()) return ids ? 0 : -1;
  return static_cast<int>(std::count_if(ids->begin(), ids->end(), [&](int id) { return PppoeUser(id) == user; }));
}

}  // namespace

// A single quote closes the text, stands in double quotes and opens it again: it's becomes
// 'it'"'"'s'.
std::string QuoteForShell(std::string_view text) {
  std::string quoted = "'";
  for (const char each : text)
    if (each == '\'')
      quoted += "'\"'\"'";
    else
      quoted += each;
  return quoted + "'";
}

// Adjoining quoted pieces make one word, so 'it'"'"'s' comes back as it's. A # starts a comment
// only where a word would begin.
std::optional<std::string> TakeWord(std::string_view *text, bool isShell) {
  constexpr std::string_view kBlanksAndEnd = " \t\r\n";
  const size_t start = text->find_first_not_of(kBlanksAndEnd);
  if (start == std::string_view::npos || (*text)[start] == '#') return std::nullopt;
  text->remove_prefix(start);
  std::string word;
  char quote = 0;
  size_t i = 0;
  for (; i < text->size(); i++) {
    const char each = (*text)[i];
    // A shell leaves backslashes in single quotes alone; one at the very end of the text is kept
    // too.
    if (each == '\\' && !(isShell && quote == '\'') && i + 1 < text->size())
      word += (*text)[++i];
    else if (quote ? each == quote : each == '\'' || each == '"')
      quote = quote ? 0 : each;
    else if (!quote && kBlanksAndEnd.find(each) != std::string_view::npos)
      break;
    else
      word += each;
  }
  text->remove_prefix(i);
  return word;
}

AccountTexts WithPppoeAccount(const std::string &user, const std::string &password) {
  // Naming the user as gone too replaces a line that is already there instead of adding a second.
  return user.empty() ? AccountTexts(std::in_place) : Texts({user}, user, password);
}

AccountTexts WithoutPppoeAccount(int id) {
  const std::string user = PppoeUser(id);
  const int count = CountUsers(user);
  if (count < 0) return std::nullopt;
  return count == 1 ? Texts({user}, "", "") : AccountTexts(std::in_place);
}

AccountTexts WithPppoeAccountOf(int id, const std::string &user, const std::string &password) {
  if (user.empty()) return WithoutPppoeAccount(id);
  // An empty password stands for the stored one.
  const std::string old = PppoeUser(id), stored = StoredPassword(old), now = password.empty() ? stored : password;
  if (user == old && now == stored) return AccountTexts(std::in_place);
  // When other connections still log in with the old name, its line has to stay, and just the new
  // user's line is replaced.
  const bool isOldShared = user != old && CountUsers(old) > 1;
  return Texts(isOldShared ? std::vector{user} : std::vector{user, old}, user, now);
}
