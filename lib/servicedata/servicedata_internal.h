#pragma once

#include <tebosdk/servicedata.h>
#include <tebosdk/share.h>

#include <string>

#include "base/change.h"
#include "common/failure.h"
#include "common/folders.h"
#include "common/owned.h"

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using Volumes = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

constexpr int kFirstService = SERVICE_DATA_WEB, kLastService = SERVICE_DATA_PGSQL;

// Held from the look at where a service's data lies until it has its place.
struct DataLock : ChangeLock {
  explicit DataLock(int id) : ChangeLock(Format("/run/servicedata.%d", id), 30) {}
};

// The folder that the data of services has on a volume; it may be missing.
std::string FolderOfVolume(const std::string &volume, int type);
