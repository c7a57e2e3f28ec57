// All targets at once, as the machine starts and stops.
#include "common/common.h"

#include <tebosdk/iscsipool.h>
#include <tebosdk/volume.h>

#include "common/iscsi/iscsi_targets.h"
#include "common/spaces/space_records.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

using VolumeList = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

int StopIet() {
  const AsRoot root;
  for (const std::string &note : Glob(Format("%s*", kIscsiClosedTargets)).value_or(std::vector<std::string>()))
    unlink(note.c_str());  // nobody opens them again
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS});
  if (!conf) return FAILED("Failed to get config");
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) {
    const int tid = target.tid;
    if (!TEBOiSCSIIETIsTargetAlive(tid)) continue;
    ISCSI_SESSION_LIST sessions;
    const int count = TEBOiSCSISessionStateListGet(tid, &sessions);
    if (count < 0) return FAILED("Failed to get session of %d", tid);
    TEBOiSCSIStateListFree(&sessions);
    if (count > 0 && (IetDo("logout", tid) < 0 || IetDo("access", tid) < 0)) return -1;
    if (TEBOiSCSIIETIsTargetAlive(tid) && IetDo("delete", tid) < 0) return -1;
  }
  return 0;
}

// Also what the settings no longer know, or have under another name.
int StopLio() {
  auto targets = LioFolders(kLioTargets);
  if (!targets) return -1;
  std::erase(*targets, "discovery_auth");  // the kernel's own
  // All are closed first: no initiator comes back to a target that has lost some of its disks.
  for (const std::string &iqn : *targets) LioWrite(LioGroup(iqn.c_str(), 0) + "/enable", "0\n");
  for (const std::string &iqn : *targets)
    if (TEBOiSCSILIOTargetIQNRemove(iqn.c_str()) < 0) return FAILED("Fail to remove IQN:%s", iqn.c_str());
  if (LioRemove(kLioTargets) < 0) return -1;
  for (const char *kind : {"fileio_0", "fileio_1", "iblock_0"}) {
    const std::string folder = std::string(kLioObjects) + "/" + kind;
    const auto objects = LioFolders(folder);
    if (!objects) return -1;
    for (const std::string &object : *objects) LioRemove(Format("%s/%s", folder.c_str(), object.c_str()));
    if (LioRemove(folder) < 0) return -1;
  }
  return 0;
}

}  // namespace

int TEBOiSCSIIsTargetAlive(int tid) {
  switch (TEBOiSCSIIETLIOSupport()) {
    case ISCSI_IET:
      return TEBOiSCSIIETIsTargetAlive(tid);
    case ISCSI_LIO: {
      IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid});
      if (!conf) return FAILED("Failed to get config"), 0;
      if (!conf.Target()) return FAIL(kErrNotFound, "Failed, get zero target"), 0;
      return TEBOiSCSILIOIsTargetAlive(conf.Target()->iqn, 0, nullptr);
    }
    default:
      return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  }
}

int TEBOiSCSIStartAll() {
  if (!TEBOiSCSIiSNSIsConnected()) TEBOiSCSIiSNSConnect();
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS});
  if (!conf) return FAILED("Failed to get config");
  int result = 0;
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) {
    if (!target.enabled) continue;
    LoadIscsiLunsOf(target.tid);
    IscsiHeldTarget now(target.tid);  // it may have been switched off or removed meanwhile
    if (!now.IsRead() || (now.Get() && now.Get()->enabled && TEBOiSCSITargetEnable(now.Get()) < 0))
      result = FAILED("Failed to Enable target tid:%d name:%s", target.tid, target.name);
  }
  // The kernel goes on freeing what LUNs with storage offload have given back.
  const KeepRecord record;
  const VolumeList volumes(TEBOMountVolInfoEnum(0, 1));
  for (const MOUNT_VOL_INFO &volume : Each(volumes))
    if (TEBOiSCSIVolumeHasUnmappedBuffer(volume.path) && TEBOiSCSIVolumeVAAIEnable(volume.path) < 0)
      LOG(LOG_ERR, "Fail to enable vaai on this volume (%s)", volume.path);
  return result;
}

int TEBOiSCSIStopAll() {
  const int type = TEBOiSCSIIETLIOSupport();
  if (type == ISCSI_NONE) return FAIL(kErrNotSupported, "None-Supported type %d", type);
  if ((type == ISCSI_IET ? StopIet() : StopLio()) < 0) return -1;
  TEBOiSCSIiSNSDisconnect();
  return 0;
}
