// Folders that leave their names, on their way to another file system (common/moves/retire.h). What is known of one after its mover
// was killed is its new name, which only root makes and no share can have:
//
//   @leaving_web.COPY.MODE                  the folder "web", which has all
//   @leaving_web.COPY.MODE.recorded.TIME    its copy has all, too, since then: the one to which the record leads counts
//   @leaving_web.COPY.MODE.carried.TIME     the copy counts: the folder may be half deleted
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "common/moves/copy_clock.h"

inline constexpr char kLeaving[] = "@leaving_";
inline constexpr char kLate[] = ".late";  // behind the name: what came to it since its copy is in use

struct Leaving {
  bool HasLeft() const { return path != folder; }
  std::string folder, path;  // its own name, and the one that it has now
  std::string copy;          // COPY and MODE
  mode_t mode;
  std::optional<CopyClock> carried = {};  // TIME
  bool isRecorded = false;                // a record tells which of them counts
};

Leaving BeforeLeaving(const std::string &folder, const std::string &copy, mode_t mode);
// Gives it the name that tells all this, on the disk. False, logged, when it can't get that, as on a disk that can only be read.
bool NoteInName(Leaving *leaving);
std::vector<Leaving> FindLeaving(const std::string &folder);
std::vector<Leaving> FindUncopied(const std::string &volume);  // all on it whose copies weren't whole yet

bool IsCopyOf(const Leaving &leaving, const std::string &copy);
// FAT gives folders other inodes after each start: nobody knows a copy there.
bool IsOnFat(const std::string &copy);
