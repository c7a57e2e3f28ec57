#include "common/common.h"

#include "common/chores.h"

#include <functional>
#include <unordered_set>

#include "common/accounts/account_cache.h"

// A word of a chore, where it has one, as the keys of accounts spell it.
static std::string NameIn(const Chore &chore, size_t word) {
  const KeepRecord keep;
  const std::string name = word < chore.size() ? chore[word] : "";
  return AccountKey(name).value_or(name);
}

static std::string Written(const Chores &chores) {
  std::string text;
  for (const Chore &chore : chores)
    for (const std::string &word : chore) text.append(word) += &word == &chore.back() ? '\n' : '\t';
  return text;
}

std::optional<Chores> NotedChores(const std::string &note, Place caller) {
  const AsRoot root;
  const auto text = ReadFile(note);
  if (!text && errno != ENOENT) return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", note.c_str());
  Chores chores;
  for (std::string_view line : Split(text ? std::string_view(*text) : std::string_view(), "\n")) {
    Chore &chore = chores.emplace_back();
    for (size_t tab; (tab = line.find('\t')) != std::string_view::npos; line.remove_prefix(tab + 1))
      chore.emplace_back(line.substr(0, tab));
    chore.emplace_back(line);
  }
  return chores;
}

int NoteChores(std::vector<NewText> &texts, const std::string &note, const Chores &more, Place caller) {
  auto chores = more.empty() ? Chores() : NotedChores(note, caller);
  if (!chores) return -1;
  chores->insert(chores->end(), more.begin(), more.end());
  if (!chores->empty()) texts.push_back({note, Written(*chores), 0600});
  return 0;
}

int NoteChores(const std::string &note, const Chores &more, Place caller) {
  const AsRoot root;
  std::vector<NewText> texts;
  if (NoteChores(texts, note, more, caller) < 0) return -1;
  for (const NewText &text : texts)
    if (const int code = ReplaceFile(note, text.text, text.mode))
      return FAIL_AT(caller, code, "Failed to write %s, errno=%m", note.c_str());
  return 0;
}

namespace {

Chores TakeThoseOf(const ChoreStep &step, Chores &noted) {
  const auto own =
      std::stable_partition(noted.begin(), noted.end(), [&step](const Chore &chore) { return chore[0] != step.name; });
  Chores taken(std::make_move_iterator(own), std::make_move_iterator(noted.end()));
  noted.erase(own, noted.end());
  return taken;
}

// What can be done now, behind the first ones, which were tried in vain: all but what has a name in common with an earlier
// chore that is still noted, and what would give somebody a name that a repeated chore takes for the old one.
Chores TakeReady(Chores &own, size_t triedInVain, const std::unordered_set<std::string> &mayBeRepeated) {
  std::unordered_set<std::string> oldNames = mayBeRepeated, newNames;
  Chores ready, waiting;
  for (Chore &chore : own) {
    const std::string from = NameIn(chore, 1), to = NameIn(chore, 2);
    const bool waits = (!to.empty() && oldNames.contains(to)) || (!from.empty() && newNames.contains(from));
    oldNames.insert(from);
    newNames.insert(to);
    (waits || waiting.size() < triedInVain ? waiting : ready).push_back(std::move(chore));
  }
  own = std::move(waiting);
  return ready;
}

// Does what can be done of one step, and leaves the rest in its list. False when the note can't be saved.
bool DoStep(const ChoreStep &step, Chores &own, const std::function<bool()> &save, int *result) {
  size_t triedInVain = 0;
  std::unordered_set<std::string> mayBeRepeated;  // the old names of what was tried since the note was saved
  while (triedInVain < own.size()) {
    Chores ready = TakeReady(own, triedInVain, mayBeRepeated);
    if (ready.empty()) {
      if (mayBeRepeated.empty()) return true;  // the rest waits for what can't be done
      if (!save()) return false;
      mayBeRepeated.clear();
      continue;
    }
    for (const Chore &chore : ready) mayBeRepeated.insert(NameIn(chore, 1));
    if (step.run(ready) < 0) *result = -1;
    own.insert(own.begin() + static_cast<ptrdiff_t>(triedInVain), ready.begin(), ready.end());
    triedInVain += ready.size();
  }
  return true;
}

}  // namespace

int DoChores(const std::string &note, std::span<const ChoreStep> steps, Place caller) {
  const AsRoot root;
  const auto noted = NotedChores(note, caller);
  if (!noted || noted->empty()) return noted ? 0 : -1;
  Chores others = *noted, own;  // own are those of the step at hand
  size_t saved = noted->size();
  const auto save = [&] {
    Chores left = others;
    left.insert(left.end(), own.begin(), own.end());
    if (left.size() == std::exchange(saved, left.size())) return true;
    return (left.empty() ? unlink(note.c_str()) : ReplaceFile(note, Written(left), 0600)) == 0;
  };

  int result = 0;
  bool isSaved = true;
  for (const ChoreStep &step : steps) {
    own = TakeThoseOf(step, others);
    isSaved = isSaved && DoStep(step, own, save, &result);
    others.insert(others.end(), std::make_move_iterator(own.begin()), std::make_move_iterator(own.end()));
    own.clear();
  }
  isSaved = isSaved && save();
  for (const Chore &chore : others) {
    LogLine(LOG_ERR, caller.file, caller.line, "Left for later: %s", Written({chore}).c_str());
    const auto isOfChore = [&chore](const ChoreStep &step) { return chore[0] == step.name; };
    if (std::none_of(steps.begin(), steps.end(), isOfChore))  // a newer library has noted it
      result = FAIL_AT(caller, kErrNotSupported, "Nothing here knows how to do %s", chore[0].c_str());
  }
  // If this process is killed before the note changes, the next one does all of it once more.
  return isSaved ? result : FAIL_AT(caller, kErrWrite, "Failed to write %s, errno=%m", note.c_str());
}
