// The end of a move to another file system: the old place is given up.
#pragma once

#include <optional>
#include <string>

#include "common/carry_rest.h"

// Removes a folder whose copy is in use, with what clients have done there until it was out of their way. It leaves its
// name before it is deleted: when a killed move is repeated, what is left of the folder must not be taken for all
// of it. 0; -1, recorded, and the folder is back, for its copy is not whole.
int Retire(const std::string &folder, const std::string &copy, const Rest &rest = {});

// What a process has left that was killed in Retire. Where that was for this copy, it is finished, with the result of Retire. Else
// the folder has its name again, and there is none. What somebody has made in its place meanwhile gets another name.
std::optional<int> FinishRetiring(const std::string &folder, const std::string &copy, const Rest &rest);

// The last step of Retire: removes a folder that is out of its clients' way, and whose copy they use. It had all until
// rest.clock: what somebody who stands there has stored since follows. Where that can't be, it gets a name beside `place` that
// people see.
void RemoveCopied(const std::string &folder, mode_t mode, const std::string &place, const std::string &copy,
                  const Rest &rest);

// Gives a folder that was set aside its name again. Whoever has made another one there finds that beside it.
void PutBack(const std::string &aside, const std::string &path);
