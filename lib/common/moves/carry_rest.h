// What comes to a folder while it moves to another file system comes into its copy, too.
#pragma once

#include <sys/types.h>
#include <tebosdk/copy.h>

#include <optional>
#include <string>

#include "common/moves/copy_clock.h"

// How what clients do meanwhile comes into a copy.
struct Rest {
  std::optional<CopyClock> clock = {};    // since the copy was begun; else its note tells
  const TEBOCopyArgs *options = nullptr;  // of the copy: who owns the files. Without, all is as it is
  std::optional<mode_t> mode;             // of the copy, when it is opened; else the folder's own
  bool hasLists = true;                   // whether it gets the folder's access-control lists then, too
  bool isLast = false;                    // clients are out of the folder's way: nothing more will come
  std::optional<CopyClock> others = {};   // since they use the copy: what they have changed there stays
  bool keepsNames = false;                // it fails where theirs has a name; else what comes gets another one
};

// Whether all that a folder holds is in its copy, on the disk and under its name there; false is logged. What is missing, as copies
// leave some out, comes there now. Nothing in the copy is replaced.
bool IsWhole(const std::string &folder, const std::string &copy);

// Copies again what has changed in the folder since the copy was begun, with its rights; then the copy is whole. What is gone from
// the folder goes from a closed copy, too.
bool CarryRest(const std::string &folder, const std::string &copy, Rest &rest);

// Whether anything in a folder of metadata has changed since. Also in the folders that other programs have there, one for each
// file: they write to what is in them.
bool HasNewMetadata(int above, const std::string &name, const CopyClock &clock, int depth = 0);
