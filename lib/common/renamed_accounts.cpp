/*
 * Keeps a note of renamed accounts, one "old:new" per line, until the lists of shares have the new
 * names. NoteForShares adds the note's new text to those that its caller is to write,
 * FollowInShares carries it out and then removes it, and IsLeftInShares asks whether a name is
 * still waiting there.
 */
#include "common/renamed_accounts.h"

#include <tebosdk/user.h>

#include <map>

#include "common/account_cache.h"

namespace {

constexpr char kNoted[] = "/etc/.tebouser.renamed";

using Names = std::map<std::string, std::string>;

// Nothing when it can't be read.
std::optional<Names> Noted() {
  const auto text = ReadFile(kNoted);
  // A missing file means that nothing waits, and gives an empty map. Other errors must not look
  // like that, or names still in use would seem free.
  if (!text && errno != ENOENT) return std::nullopt;
  Names names;
  for (const std::string_view line : Split(text ? std::string_view(*text) : std::string_view(), "\n"))
    if (const size_t colon = line.find(':'); colon != std::string_view::npos)
      names.emplace(line.substr(0, colon), line.substr(colon + 1));
  return names;
}

}  // namespace

int NoteForShares(std::vector<NewText> &texts, PTLIBSZHASH replacements, Place caller) {
  StringList keys;
  auto names = Noted();
  if (!names || TLIBCSzHashEnumKey(replacements, &keys.get) < 0)
    return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", kNoted);
  // With "anna:berta" noted, renaming berta to clara makes this "anna:clara", and the loop below
  // adds "berta:clara": both old names lead straight to the last one.
  for (auto &[old, name] : *names) {  // who is renamed again
    const auto key = AccountKey(name, caller);
    const char *now = key ? TLIBCSzHashGetValue(replacements, key->c_str()) : nullptr;
    if (now) name = now;
  }
  // emplace leaves an old name that is noted already as it is.
  for (const char *key : keys) names->emplace(key, TLIBCSzHashGetValue(replacements, key));
  std::string text;
  for (const auto &[old, name] : *names) text.append(old).append(":").append(name).append("\n");
  texts.push_back({kNoted, text, 0600});
  return 0;
}

int FollowInShares(Place caller) {
  if (FinishAccountFiles(caller) < 0) return -1;
  const auto names = Noted();
  if (!names) return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", kNoted);
  if (names->empty()) return 0;
  StringHash replacements;
  for (const auto &[old, name] : *names)
    if (!replacements.Set(old, name)) return -1;
  if (TEBOUserModifySmbConf(replacements.get) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "The lists of shares have accounts by their old names");
    return -1;
  }
  // Removed only after the change has succeeded: when that fails or the process is killed, the
  // note is still there for the next call.
  return unlink(kNoted) == 0 ? 0 : FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", kNoted);
}

bool IsLeftInShares(const std::string &name) {
  const auto names = Noted();
  if (names && names->empty()) return false;
  const auto key = AccountKey(name);
  // In doubt the name counts as left: when the note can't be read or the name gives no key.
  return !names || !key || names->contains(*key);
}
