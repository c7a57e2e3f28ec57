// What belongs to accounts beside their files, and goes by their names and numbers: a later account would have it. Whoever
// changes accounts holds the locks of all accounts and shares.
#pragma once

#include "common/chores.h"

inline constexpr char kAccountChores[] = "/etc/.tebouser.chores";

// A renamed account, or one that goes: then it has no new name. Names of groups stand behind an "@".
inline Chore AccountChore(const char *step, const std::string &oldName, const std::string &name, unsigned id = 0) {
  return {step, oldName, name, std::to_string(id)};
}

int FollowAccounts(Place caller = Here());  // does what is noted: 0, or -1 recorded

// Whether something is left of an older account of this name or number.
bool IsSomethingLeftOf(const std::string &name, unsigned id = UINT32_MAX);
