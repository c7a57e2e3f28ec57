// The end of a folder whose copy is in use, while somebody may still stand in it, as a job does that began with "cd".
#pragma once

#include <string>

#include "common/moves/copy_clock.h"

// Removes a folder from below, each one in it as soon as it is empty: whoever works there hears that it is gone. What has changed in it
// since its copy was made goes, by the ways that it had, to the folder `late`, which is made for it: there nobody stands. False
// when something can't be removed.
bool TakeApart(const std::string &folder, const std::string &late, const std::string &copy, const CopyClock &copied);
