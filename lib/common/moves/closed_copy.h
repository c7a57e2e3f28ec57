// A copy that doesn't count yet, and when it does.
#pragma once

#include "common/moves/carry_rest.h"

// A copy is closed, so that only root gets in, until it counts: all in it is there by the move.
void CloseCopy(const std::string &copy);
bool IsClosed(const std::string &copy);

// Opens a copy that was closed, with the rights of its folder, on the disk.
void GiveRights(const std::string &folder, const std::string &copy, const Rest &rest);
// The same, and from now on it counts.
void OpenCopy(const std::string &folder, const std::string &copy, const Rest &rest);

// Gives an open folder the owner, lists and mode of another one.
void CopyRights(int from, int to, mode_t mode, bool keepsOwner, bool hasLists = true);
