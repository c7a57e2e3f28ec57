// The end of a move to another file system: the old place is given up.
#pragma once

#include <string>

// Whether all that a folder holds is in its copy, on the disk and under its name there. It puts there what copies leave out;
// what was written while the copy was made is in the folder only: then it is false, logged. A copy that is nobody else's yet
// `renews` gets that, too.
bool CarryRest(const std::string &folder, const std::string &copy, bool renews = false);

// Removes a folder whose copy is in use, with what clients have written there until it was out of their way. It leaves its name
// before it is deleted: whoever repeats the move after a process was killed must not take what is left of it for all. 0; -1,
// recorded, and the folder is back, for its copy is not whole.
int Retire(const std::string &folder, const std::string &copy);

// Where a folder is missing: whether somebody was cut off in between, when the copy had not all of it yet. Then Retire brings the
// rest along. TakeBack gives the folder its name again, where the copy doesn't count.
bool IsRetiring(const std::string &folder, const std::string &copy);
void TakeBack(const std::string &folder);

// Gives a folder that was set aside its name again.
void PutBack(const std::string &aside, const std::string &path);
