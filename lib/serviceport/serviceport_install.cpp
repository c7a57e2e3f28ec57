/*
 * Checks whether a file of port definitions could be added to a folder, and copies such a file
 * into the folder of the system or of packages, replacing one of the same name, before the ports
 * are put in force.
 */
#include "common/common.h"

#include <tebosdk/fs.h>

#include "common/services/ports_in_force.h"
#include "serviceport/serviceport_internal.h"

int TEBOServiceConfFileVerify(const char *path, const char *folder) {
  if (INVALID(!path || !folder)) return -1;
  if (access(path, F_OK) != 0) return RECORD(kErrVanished);
  return access(Format("%s/%s", folder, BaseName(path)).c_str(), F_OK) == 0 ? int{RECORD(kErrLayerPresent)} : 0;
}

int TEBOServiceConfInstall(const char *path, int where) {
  if (INVALID(!path || !IsFileName(BaseName(path)) || (where != SERVICE_PORT_SYSTEM && where != SERVICE_PORT_PACKAGES)))
    return -1;
  const char *folder = PortFolder(where);
  const auto text = ReadFile(path);
  if (!text && errno == ENOENT) return FAIL(kErrVanished, "Source configure file does not exist (%s)", path);
  if (!text) return FAIL(kErrRead, "install configue file fail! (%s), errno=%m", path);
  const AsRoot root;
  if (TEBOFSMkdirP(folder, nullptr, 0, 0, 0, 0755) < 0) return FAIL(kErrMakeFolder, "mkdir fail for path %s", folder);
  {
    // Held just for the replacement and given back before the ports are put in force.
    const PortsLock lock;
    if (!lock) return -1;
    if (ReplaceFile(Format("%s/%s", folder, BaseName(path)), *text) != 0)
      return FAIL(kErrCopy, "install configue file fail! (%s), errno=%m", path);
  }
  const KeepRecord record;
  // Its result isn't passed on: once the file is in place, the call succeeds.
  PutPortsInForce();
  return 0;
}
