#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "iscsi/iscsi_internal.h"

std::string IscsiLower(std::string name) {
  for (char &letter : name)
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
  return name;
}

int TEBOiSCSITargetStatusGet(int tid, const ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  switch (TEBOiSCSIIETLIOSupport()) {
    case ISCSI_IET:
      return TEBOiSCSIIETIsTargetAlive(tid) == 1 ? kIscsiLoaded | kIscsiOpen : 0;
    case ISCSI_LIO: {
      if (!target) {
        IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid});
        if (!conf) return FAILED("Failed to get config"), 0;
        return conf.Target() ? TEBOiSCSITargetStatusGet(tid, conf.Target())
                             : (FAIL(kErrNotFound, "Failed, get zero target"), 0);
      }
      const std::string group = IscsiGroup(target->iqn);
      if (access(group.c_str(), F_OK) != 0) return 0;
      return ParseNumber(ReadFirstLine(group + "/enable").value_or("")) == 1 ? kIscsiLoaded | kIscsiOpen : kIscsiLoaded;
    }
    default:
      return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  }
}

int TEBOiSCSITargetConnectionStatusGet(int tid, ISCSI_CONNECTION_STATUS *status) {
  if (!IsIscsiTid(tid) || !status) return FAIL(kErrBadParameter, "Bad parameters");
  *status = {};
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid});
  if (!conf) return FAILED("Failed to get config");
  if (!conf.Target() || !(TEBOiSCSITargetStatusGet(tid, conf.Target()) & kIscsiOpen)) {
    status->status = ISCSI_CONNECTION_OFFLINE;
    return 0;
  }
  ISCSI_SESSION_LIST sessions{};
  const int count = TEBOiSCSISessionStateListGet(tid, &sessions);
  if (count < 0) return FAILED("Failed to get session of tid: %d", tid);
  TEBOiSCSISessionStateListFree(&sessions);
  status->status = count > 0 ? ISCSI_CONNECTION_OPEN : ISCSI_CONNECTION_NONE;
  return 0;
}

int TEBOiSCSIEnabledTargetCount() {
  IscsiConf conf({.flags = ISCSI_LOAD_ALL});
  if (!conf) return FAILED("Failed to get config");
  int count = 0;
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) count += target.enabled != 0;
  return count;
}

int TEBOiSCSIAliveTargetCount() {
  IscsiConf conf({.flags = ISCSI_LOAD_ALL});
  if (!conf) return FAILED("Failed to get config");
  int count = 0;
  for (const ISCSI_TARGET_STRUCT &target : conf.Targets()) count += TEBOiSCSITargetStatusGet(target.tid, &target) != 0;
  return count;
}

int TEBOiSCSITotalSizeGet(const ISCSI_CONF_QUERY *query, uint64_t *bytes) {
  if (!query || !bytes) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiConf conf(*query);
  if (!conf) return FAILED("Failed to get iSCSI Target: type=%u", query->flags);
  *bytes = 0;
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns()) *bytes += lun.bytes;
  return 0;
}
