// The last question before the old place of moved data is given up.
#pragma once

#include <string>

// Whether all that a folder holds is in its copy, on the disk and under its name there. It puts there what copies leave out;
// what was written while the copy was made is in the folder only: then it is false, logged. A copy that is nobody else's yet
// `renews` gets that, too.
bool CarryRest(const std::string &folder, const std::string &copy, bool renews = false);
