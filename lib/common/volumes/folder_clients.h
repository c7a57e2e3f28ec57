// Who goes on changing what a folder holds while it moves.
#pragma once

#include <string>

#include "common/failure.h"

// Refuses, recorded, to begin the move of a folder whose users won't end soon: it is mounted elsewhere, too, or a file in it serves
// as a disk. 0 or -1.
int RefuseUsedFolder(const std::string &folder, Place caller = Here());

// Whoever has a file open goes on writing to it, also in a folder that has got another name. This cuts off the clients of shares
// that are known to lie in the folder, and gives others 10 seconds; false is logged, with who still uses it.
bool EndClients(const std::string &folder, const std::string &now);
