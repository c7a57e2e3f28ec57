#include "common/common.h"

#include "common/chores.h"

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

int DoChores(const std::string &note, std::span<const ChoreStep> steps, Place caller) {
  const AsRoot root;
  const auto noted = NotedChores(note, caller);
  if (!noted || noted->empty()) return noted ? 0 : -1;
  std::vector<Chores> todo;  // of each step
  for (const ChoreStep &step : steps)
    std::copy_if(noted->begin(), noted->end(), std::back_inserter(todo.emplace_back()),
                 [&step](const Chore &chore) { return chore[0] == step.name; });
  size_t count = noted->size();
  const auto save = [&] {
    Chores left;
    for (const Chores &own : todo) left.insert(left.end(), own.begin(), own.end());
    if (left.size() == std::exchange(count, left.size())) return true;
    return (left.empty() ? unlink(note.c_str()) : ReplaceFile(note, Written(left), 0600)) == 0;
  };

  int result = 0;
  bool isSaved = true;
  for (size_t i = 0; i < todo.size(); i++) {
    Chores &own = todo[i];
    size_t triedInVain = 0;                // at the beginning of the list
    std::unordered_set<std::string> done;  // old names of what is still noted: that can be done again
    while (isSaved && triedInVain < own.size()) {
      std::unordered_set<std::string> left = done, taken;
      Chores now, later;
      for (Chore &chore : own) {
        const std::string from = NameIn(chore, 1), to = NameIn(chore, 2);
        const bool waits = (!to.empty() && left.contains(to)) || (!from.empty() && taken.contains(from));
        left.insert(from);
        taken.insert(to);
        (waits || later.size() < triedInVain ? later : now).push_back(std::move(chore));
      }
      own = std::move(later);
      if (now.empty()) {
        if (done.empty()) break;  // they wait for what can't be done
        isSaved = save();
        done.clear();
        continue;
      }
      for (const Chore &chore : now) done.insert(NameIn(chore, 1));
      if (steps[i].run(now) < 0) result = -1;
      own.insert(own.begin() + static_cast<ptrdiff_t>(triedInVain), now.begin(), now.end());
      triedInVain += now.size();
    }
  }
  isSaved = isSaved && save();
  for (const Chores &own : todo)
    for (const Chore &chore : own)
      LogLine(LOG_ERR, caller.file, caller.line, "Left for later: %s of %s", chore[0].c_str(), chore[1].c_str());
  // If this process is killed before the note changes, the next one does all of it once more.
  return isSaved ? result : FAIL_AT(caller, kErrWrite, "Failed to write %s, errno=%m", note.c_str());
}
