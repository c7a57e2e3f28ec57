#pragma once

#include <tebosdk/servicedata.h>
#include <tebosdk/share.h>

#include <string>

#include "common/folders.h"
#include "common/owned.h"
#include "common/turn.h"

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using Volumes = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

constexpr int kFirstService = SERVICE_DATA_WEB, kLastService = SERVICE_DATA_PGSQL;

// Held from the look at where a service's data lies until it has its place.
struct DataLock : Turn {
  explicit DataLock(int id, Place caller = Here()) : Turn(Format("/run/servicedata.%d", id), 30, caller) {}
};

// The folder that the data of services has on a volume; it may be missing.
std::string FolderOfVolume(const std::string &volume, int type);
