// The place that a share, or the data of a service, moves to. What lies there is a user's data, unless an earlier try
// has left it.
#pragma once

#include <tebosdk/ea.h>

#include <string>

#include "base/system.h"
#include "common/failure.h"

// Metadata goes along with a folder that gets another name for a while: no index hears of that.
inline constexpr TEBO_EA_INDEX kNoIndex = {};

// What a path names on a volume: the open folder above it, and its name. Nothing where "..", a link or a mere beginning leads
// elsewhere; and no link that takes the place of a folder later does.
struct PlaceOnVolume {
  explicit PlaceOnVolume(std::string path);
  explicit operator bool() const { return static_cast<bool>(folder); }
  Fd folder;
  std::string name;
};

// The one spelling of a path by which shares are known: no "..", "." or "//", nor a link above its last name.
std::string PlainPath(std::string path);

// Refuses, recorded, where another share lies in the place or in the folder itself, whose path would lead nowhere then; and to move
// an encrypted share: what is seen of that is nothing, or its data in the clear. 0 or -1.
int JudgeMove(const std::string &folder, const std::string &place, Place caller = Here());

// Refuses, recorded, to move a folder in which something else is mounted: that would be copied, and stay where it is. 0 or -1.
int JudgeMounts(const std::string &folder, Place caller = Here());

// A folder's inode, and when it was made: no other one is ever the same, also when it gets the number of one that was deleted.
std::string IdentityOf(const std::string &folder);

// Tells of a copy that what it was made from is still there. Retire, or FinishCopy, takes that back when the copy counts.
void MarkCopy(const std::string &copy, const std::string &folder);
void FinishCopy(const std::string &copy);
bool HasCopyMark(const std::string &copy);
bool IsUnfinishedCopy(const std::string &place, const std::string &folder);
// Takes an unfinished copy of the folder out of its place; nobody waits until it is deleted.
void DiscardCopy(const std::string &place, const std::string &folder);

// Gives a folder a free name such as "/volume1/homes.1734562000" for /volume1/homes, which is where it stood as a rule: there
// people see it. The name; "" with errno.
std::string SetAside(const std::string &folder, const std::string &path);

// Makes way for a copy of the folder: an unfinished one is deleted, anything else gets a name like "homes.1734562000" beside its
// place, which is written to *aside. 0, also when nothing was there; or -1, recorded.
int MakeWay(const std::string &place, const std::string &folder, std::string *aside, Place caller = Here());
