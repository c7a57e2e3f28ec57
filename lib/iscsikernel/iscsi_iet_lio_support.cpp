#include "common/common.h"

#include <tebosdk/iscsikernel.h>

// It is asked for each of many LUNs: the file is read again only when it has changed. While nobody can read it, the answer
// stays: without a kernel's target a LUN would be changed under those who use it.
int TEBOiSCSIIETLIOSupport() {
  const AsRoot root;
  static struct stat known {};
  static int type = ISCSI_NONE;
  struct stat now {};
  if (stat(kDefaults, &now) != 0) return errno == ENOENT ? ISCSI_NONE : type;
  if (now.st_ino == known.st_ino && now.st_dev == known.st_dev && now.st_size == known.st_size &&
      now.st_ctim.tv_sec == known.st_ctim.tv_sec && now.st_ctim.tv_nsec == known.st_ctim.tv_nsec)
    return type;
  if (!Open(kDefaults, O_RDONLY)) return type;
  const std::string name = KeyValue(kDefaults, "iscsi_target_type").value_or("");
  type = !TLIBCSupportGet("support_iscsi_target") ? ISCSI_NONE
         : name == "lio"                          ? ISCSI_LIO
         : name == "iet"                          ? ISCSI_IET
                                                  : ISCSI_NONE;
  known = now;
  return type;
}
