// What the tests of arrays share.
#pragma once

#include <tebosdk/raid.h>

#include "tests/machine/disks.h"

// A list of the words of a text.
class Words {
 public:
  explicit Words(std::string_view text) : list_(TLIBCSzListAlloc(8)) {
    for (std::string_view word : Split(text)) TLIBCSzListPush(&list_, std::string(word).c_str());
  }
  ~Words() { TLIBCSzListFree(list_); }
  Words(const Words &) = delete;
  Words &operator=(const Words &) = delete;
  operator PTLIBSZLIST() const { return list_; }

 private:
  PTLIBSZLIST list_;
};

inline int Create(const char *path, int level, PTLIBSZLIST devices, int count, int spares = 0, int resync = 0) {
  const RAID_CREATE_INFO request = {path, nullptr, level, spares, count, 0, devices, resync};
  return RAIDCreate(&request);
}

// The array's record, which the case keeps until it ends.
inline RAID_INFO *Read(const char *path) {
  RAID_INFO *info = nullptr;
  if (RAIDInfoGet(path, &info) != 1) TestFailed(__FILE__, __LINE__, Format("%s does not run", path));
  return info;
}

inline int StatusOf(const char *path) {
  RAID_INFO *info = Read(path);
  const int status = info->status;
  RAIDInfoFree(info);
  return status;
}

// As the tool gives it to large arrays, with blocks of that size.
inline void GiveBitmap(const char *path, const char *blocks) {
  Shell(
      Format("grep -q none /sys/block/%s/md/bitmap/location || mdadm -q --grow --bitmap=none %s; "
             "mdadm -q --grow --bitmap=internal --bitmap-chunk=%s %s",
             path + strlen("/dev/"), path, blocks, path));
}

// Gives each disk the partitions 1, 2 and 3, of 64 MiB.
inline void MakeThreePartitions(const char *disks) {
  Shell(
      Format("for d in %s; do printf '2048,64M,fd\\n,64M,fd\\n,64M,fd\\n' | sfdisk -q --wipe always -X dos /dev/$d; "
             "done; udevadm settle",
             disks));
}
