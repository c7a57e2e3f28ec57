// What the operations on LUNs share.
#pragma once

#include <tebosdk/iscsilun.h>

#include "common/common.h"
#include "common/iscsi_conf.h"
#include "common/iscsi_lun_files.h"

// Whether a record tells of a LUN in files of its own: 0 or -1.
int IscsiLunCheckFiles(const ISCSI_LUN_STRUCT *lun, Place caller = Here());

// The type of the volume's file system. -1, recorded, when it can't hold files of that size, or nobody can tell.
int IscsiLunVolumeType(const ISCSI_LUN_STRUCT &lun, Place caller = Here());

// The pieces that are there, in order. Nothing, recorded, when nobody can tell.
std::optional<std::vector<int>> IscsiLunPieces(const ISCSI_LUN_STRUCT &lun, Place caller = Here());

// A copied file has a second, hidden name until the settings tell of it: by that the next try knows what an interrupted
// one left behind.
std::string IscsiLunCopyMark(const ISCSI_LUN_STRUCT &lun, int piece);

void IscsiLunCountAnew(uint64_t total);  // the bytes that this process writes
