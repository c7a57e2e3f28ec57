// Shares know accounts by their names, and their lists change after the account files. What is still to be done there
// stands in a file that changes together with those: who is killed before it is done, or can't do it, leaves it to the next
// one. Otherwise a later account would have the rights of an older one of its name.
#pragma once

#include "common/common.h"
#include "common/together.h"

// Adds that file to those that are replaced together: renamed and deleted accounts, by their old names in upper case, those
// of groups behind an "@", with the new names or "". 0, or -1 recorded.
int NoteForShares(std::vector<NewText> &texts, PTLIBSZHASH replacements, Place caller = Here());

// Changes the lists of shares. Who calls it holds the locks of all accounts and shares. 0, or -1 recorded.
int FollowInShares(Place caller = Here());

// Whether the lists of shares may still have an older account of this name.
bool IsLeftInShares(const std::string &name);
