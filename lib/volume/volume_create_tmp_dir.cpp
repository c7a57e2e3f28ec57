#include "common/common.h"

#include <tebosdk/volume.h>

int VolumeCreateTmpDir(const char *volumePath) {
  const AsRoot root;
  if (!volumePath) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string path = Format("%s/@tmp", volumePath);
  if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", path.c_str());
  const Fd folder = Open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);  // users of an external disk may link it
  if (!folder) return FAIL(kErrNotFolder, "Failed to mkdir : %s , errno=%m", path.c_str());
  if (fchown(folder.Get(), 0, 0) != 0) LOG(LOG_ERR, "Failed to chown %s (%m)", path.c_str());
  if (fchmod(folder.Get(), 01777) != 0) LOG(LOG_ERR, "Failed to chmod %s (%m)", path.c_str());
  return 0;
}
