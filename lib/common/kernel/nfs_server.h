// The kernel's NFS server. It knows folders by their inodes, and serves on what it has looked up, whatever the name is by then.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

struct NfsExport {
  std::string path;
  bool isWritable;
};

// What its clients have used in the last half hour, and what they may use.
std::vector<NfsExport> ReadUsedExports();
std::vector<NfsExport> ReadExports();

// Has it look up anew what its clients want: they notice nothing, unless their folder has left its name.
void ForgetUsedExports();

// Whether clients have files of a file system open for writing; nothing where the kernel doesn't tell. Those of NFS 3 open none. One
// that has been gone for longer than it may be loses its files, and hears of that should it come back.
std::optional<bool> HasNfsWriters(dev_t device);
