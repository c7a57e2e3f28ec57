// What is still to be done of a change after its first step, such as the home that goes with a renamed user. It is
// noted in a file that changes in one with that step, or is written before it; so it isn't lost when the process is
// killed:
//
//   constexpr ChoreStep kSteps[] = {{"home", MoveHomes}, {"rights", DeleteRights}};
//   ... the lock of all that ...
//   DoChores(kNote, kSteps);                                // what others have left
//   NoteChores(texts, kNote, {{"home", "bob", "rob"}});
//   if (ReplaceTogether(journal, texts) < 0) return -1;     // the first step
//   return DoChores(kNote, kSteps);
#pragma once

#include <optional>
#include <span>

#include "common/together.h"

// The name of its step, and what that has to know: texts without tabs and line ends. Where something is renamed, first its
// old name and then the new one: no other thing gets an old name before that chore is off the note, as it may be done twice.
using Chore = std::vector<std::string>;
using Chores = std::vector<Chore>;

struct ChoreStep {
  const char *name;
  // Does what is in the list, and leaves there what can't be done now. It may have been done before. Of two with a name in common,
  // as when a renamed user is renamed again, the later one comes once the first is done. 0; or -1, recorded, when the caller should
  // be told.
  int (*run)(Chores &chores);
};

// Adds the note, with more in it, to files that are replaced together. 0, or -1 recorded.
int NoteChores(std::vector<NewText> &texts, const std::string &note, const Chores &more, Place caller = Here());

// The same at once, before a first step that replaces no files.
int NoteChores(const std::string &note, const Chores &more, Place caller = Here());

// What is noted; nothing, recorded, when that can't be read.
std::optional<Chores> NotedChores(const std::string &note, Place caller = Here());

// Does it, in the order of the steps. What is left is tried again by the next one. 0; or -1, recorded.
int DoChores(const std::string &note, std::span<const ChoreStep> steps, Place caller = Here());
