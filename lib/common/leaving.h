// Folders that have left their names, on their way to another file system (common/retire.h). What is known of one after its mover
// was killed is its name, which only root makes and no share can have:
//
//   @leaving_web.COPY.MODE                  all of the folder "web"
//   @leaving_web.COPY.MODE.recorded.TIME    its copy has all, too, since then. It may be deleted once the record leads to that
//   @leaving_web.COPY.MODE.carried.TIME     the same without a record: it may be half deleted
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "common/copy_clock.h"

inline constexpr char kLeaving[] = "@leaving_";
inline constexpr char kLate[] = ".late";  // behind the name: what came to it since its copy is in use

struct Leaving {
  std::string path, copy;
  mode_t mode;
  std::optional<CopyClock> carried = {};
  bool isRecorded = false;
};

std::vector<Leaving> FindLeaving(const std::string &folder);

// Has the folder leave its name; nothing when it can't get another one, as on a disk that can only be read.
std::optional<Leaving> Leave(const std::string &folder, const std::string &copy, mode_t mode);
// From now on its name tells that the copy has all. 0; -1, recorded.
int NoteCarried(Leaving *leaving, int64_t since, bool isRecorded);

bool IsCopyOf(const Leaving &leaving, const std::string &copy);
// FAT gives folders other inodes after each start: nobody knows a copy there.
bool IsOnFat(const std::string &copy);
