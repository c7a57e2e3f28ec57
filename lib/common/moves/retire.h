// The end of a move to another file system: the old folder is given up. There is always one that has all:
//
//   1. The copy is in its place, whole but for what clients still do, and closed to them.
//   2. The folder leaves its name (common/moves/leaving.h), out of its clients' way, and the copy gets the rest.
//   3. The copy is opened, and the record, such as that of a share, leads there from now on.
//   4. The folder is deleted. What somebody who stands in it has stored since then follows.
//
// When a process is killed, the next one gives the folder its name again as long as that is surely whole: before the end of 2, or
// while a record leads there. Else the copy is all that counts: 4 is done, and waits while a disk is away.
#pragma once

#include <functional>
#include <string>

#include "common/moves/closed_copy.h"

// What leads people to the folder. Both functions tell whether it leads to the copy: 1 or 0; -1: that can't be found out.
struct Record {
  std::function<int()> leadsToCopy;
  std::function<int()> change;  // from now on it is to lead there
  bool leadsToName = false;     // nobody else knows of the folder: it keeps its name until the end of 3
};

// Does it from 2 on. 0; -1, recorded: the folder has its name again, unless the record may have changed.
int Retire(const std::string &folder, const std::string &copy, Rest rest, const Record *record = nullptr);

// Puts in order what a killed process has left of a folder. True: it had moved to this copy, and that is done now.
bool FinishRetiring(const std::string &folder, const std::string &copy, const Rest &rest,
                    const Record *record = nullptr);
bool IsLeaving(const std::string &folder);  // whether anything is left, and waits

// For a volume that was just mounted: folders whose moves a power cut has ended before their copies were whole get their names again,
// where these are free.
void GiveNamesBack(const std::string &volume);

// Gives a folder that was set aside its name again. Whoever has made another one there finds that beside it.
void PutBack(const std::string &aside, const std::string &path);
