// The end of a move to another file system: the old place is given up.
#pragma once

#include <string>

// Whether all that a folder holds is in its copy, on the disk and under its name there. It puts there what copies leave
// out; what was written while the copy was made is in the folder only: then it is false, logged. With `renews` the copy
// gets that, too: only while nobody else changes it.
bool CarryRest(const std::string &folder, const std::string &copy, bool renews = false);

// Removes a folder whose copy is in use, with what clients have written there until it was out of their way. It leaves
// its name before it is deleted: when a killed move is repeated, what is left of the folder must not be taken for all
// of it. 0; -1, recorded, and the folder is back, for its copy is not whole.
int Retire(const std::string &folder, const std::string &copy);

// Where a folder is missing: whether a process was killed in Retire, when the copy had not all of it yet. Then Retire
// brings the rest along. TakeBack gives the folder its name again, where the copy doesn't count.
bool IsRetiring(const std::string &folder, const std::string &copy);
void TakeBack(const std::string &folder);

// Gives a folder that was set aside its name again.
void PutBack(const std::string &aside, const std::string &path);
