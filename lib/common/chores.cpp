#include "common/common.h"

#include "common/chores.h"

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
  const auto chores = NotedChores(note, caller);
  if (!chores || chores->empty()) return chores ? 0 : -1;
  Chores left;
  int result = 0;
  for (const ChoreStep &step : steps) {
    Chores own;
    std::copy_if(chores->begin(), chores->end(), std::back_inserter(own),
                 [&step](const Chore &chore) { return chore[0] == step.name; });
    if (!own.empty() && step.run(own) < 0) result = -1;
    left.insert(left.end(), own.begin(), own.end());
  }
  for (const Chore &chore : left)
    LogLine(LOG_ERR, caller.file, caller.line, "Left for later: %s of %s", chore[0].c_str(), chore[1].c_str());
  // If this process is killed before the note changes, the next one does all of it once more.
  if (left.empty() ? unlink(note.c_str()) == 0
                   : left.size() == chores->size() || ReplaceFile(note, Written(left), 0600) == 0)
    return result;
  return FAIL_AT(caller, kErrWrite, "Failed to write %s, errno=%m", note.c_str());
}
