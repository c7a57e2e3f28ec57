#pragma once

#include <tebosdk/servicedata.h>
#include <tebosdk/share.h>

#include <string>

#include "common/failure.h"
#include "common/folders.h"
#include "common/owned.h"

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using Volumes = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

constexpr int kFirstService = SERVICE_DATA_WEB, kLastService = SERVICE_DATA_PGSQL;

// The folder that the data of services has on a volume; it may be missing.
std::string FolderOfVolume(const std::string &volume, int type);
