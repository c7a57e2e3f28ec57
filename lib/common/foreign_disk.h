// Disks that people bring are mounted without devices and without programs that act for their owners. What comes from there
// is neither anywhere else.
#pragma once

#include <sys/stat.h>
#include <sys/statvfs.h>

// Whether the file system that an open file is on was mounted without something: ST_NODEV or ST_NOSUID.
inline bool IsMountedWithout(int file, unsigned long right) {
  struct statvfs status;
  return fstatvfs(file, &status) != 0 || (status.f_flag & right) != 0;
}

// Whether a file of an open folder is a device that opens nothing there.
inline bool IsDeadDevice(int folder, const struct stat &file) {
  return (S_ISBLK(file.st_mode) || S_ISCHR(file.st_mode)) && IsMountedWithout(folder, ST_NODEV);
}
