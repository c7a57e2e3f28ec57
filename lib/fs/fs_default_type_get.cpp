/*
 * Uses the key defaultfs to tell which file system is the default, ext4 if the key is missing, and
 * how large one may be.
 */
#include "common/common.h"

#include <sys/utsname.h>
#include <tebosdk/fs.h>

int TEBOFSDefaultTypeGet() {
  const AsRoot root;
  const auto name = KeyValue(kDefaults, "defaultfs");
  return name ? TEBOFSGetFSIdByName(name->c_str()) : FS_EXT4;
}

int TEBOFSGetFSSizeLimit(uint64_t *limit) {
  const AsRoot root;
  // 16 TiB less 4 MiB, and 108 TiB, which takes both x86_64 and ext4, btrfs or zfs.
  constexpr uint64_t kSmall = (16ULL << 40) - (4 << 20), kLarge = 108ULL << 40;
  if (!limit) return RECORD(kErrBadParameter);
  const std::string type = KeyValue(kDefaults, "defaultfs").value_or("");
  utsname machine;
  const bool isLarge = (type == "ext4" || type == "btrfs" || type == "zfs") && uname(&machine) == 0 &&
                       strcmp(machine.machine, "x86_64") == 0;
  *limit = isLarge ? kLarge : kSmall;
  return 0;
}
