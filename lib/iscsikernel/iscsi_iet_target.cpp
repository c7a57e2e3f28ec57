// The older target of the kernel: its tool changes it, and its files in /proc tell what it has.
#include "common/common.h"

#include <sys/statvfs.h>
#include <tebosdk/service.h>

#include "common/iscsi/iscsi_lun_files.h"
#include "common/iscsi/iscsi_targets.h"
#include "common/spaces/foreign_groups.h"
#include "common/spaces/space_records.h"
#include "common/tmp_files.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr char kIetDaemon[] = "/var/run/iscsi_trgt.pid", kIetVolumes[] = "/proc/net/iet/volume";

bool IsIetTarget(const ISCSI_TARGET_STRUCT *target) {
  return target && target->tid >= 1 && target->tid <= ISCSI_MAX_TID && IsIscsiName(target->iqn) &&
         !strchr(target->iqn, ',');
}

// The numbers under which a target shows its LUNs; nothing when the kernel doesn't have it.
std::optional<std::vector<int>> IetLuns(int tid) {
  const AsRoot root;
  const std::string text = ReadFile(kIetVolumes).value_or("");
  std::optional<std::vector<int>> luns;
  for (std::string_view line : Split(text, "\n")) {
    line = line.substr(0, line.find(' '));
    if (line.starts_with("tid:")) {
      if (luns) break;
      if (ParseNumber(line.substr(4)) == tid) luns.emplace();
    } else if (luns && line.starts_with("\tlun:")) {
      luns->push_back(ParseNumber(line.substr(5)).value_or(-1));
    }
  }
  return luns;
}

int StartIet(Place caller = Here()) {
  const AsRoot root;
  if (TLIBCProcAliveByPidFile(kIetDaemon) == 1) return 0;
  return Run({"/sbin/initctl", "start", "iscsitrg_insmod"}, caller) < 0 ? -1 : 0;
}

int AddUser(int tid, const char *kind, const char *user, const char *password, Place caller) {
  // A comma would end the password there.
  if (strchr(user, ',') || strchr(password, ','))
    return FAIL_AT(caller, kErrBadParameter, "A name or password of tid:%d has a comma", tid);
  return IetDo("new", tid, {"--user", Format("--params=%s=%s,Password=%s", kind, user, password)}, caller);
}

int AddUsers(const ISCSI_TARGET_STRUCT &target, Place caller) {
  if (target.authen == ISCSI_AUTHEN_MUTUAL &&
      AddUser(target.tid, "OutgoingUser", target.mutual_username, target.mutual_password, caller) < 0)
    return -1;
  return target.authen == ISCSI_AUTHEN_NONE
             ? 0
             : AddUser(target.tid, "IncomingUser", target.username, target.password, caller);
}

int SetIetParameters(const ISCSI_TARGET_STRUCT &target, Place caller) {
  const auto digest = [](int wanted) { return wanted ? "CRC32C" : "None"; };
  const std::string parameters =
      Format("--params=HeaderDigest=%s,DataDigest=%s,MaxRecvDataSegmentLength=%d,MaxXmitDataSegmentLength=%d",
             digest(target.hdr_chksum), digest(target.data_chksum), target.recv_seg_bytes, target.send_seg_bytes);
  if (IetDo("update", target.tid, {parameters}, caller) < 0) return -1;
  return IetDo("update", target.tid, {Format("--maxsessions=%d", target.max_sessions)}, caller);
}

int NewTarget(const ISCSI_TARGET_STRUCT &target, Place caller) {
  return IetDo("new", target.tid, {"--params", Format("Name=%s", target.iqn)}, caller);
}

// What the tool is to serve; nothing, recorded, when that would be another disk than the LUN.
std::optional<std::string> Backing(const ISCSI_LUN_STRUCT &lun, Place caller) {
  if (lun.vaai)
    return FAIL_AT(caller, kErrNotSupported, "IET target map to VAAI luns, but can't load it"), std::nullopt;
  const bool isBlock = lun.type == ISCSI_LUN_BLOCK;
  const std::string path = isBlock ? lun.rootpath : IscsiLunFile(lun);
  if ((!isBlock && !IsIscsiLunName(lun.name)) || path.find(',') != std::string::npos)
    return FAIL_AT(caller, kErrBadParameter, "No path for a LUN: %s", path.c_str()), std::nullopt;
  struct stat file;
  if (stat(path.c_str(), &file) != 0)
    return FAIL_AT(caller, kErrNotFound, "Failed to find %s, errno=%m", path.c_str()), std::nullopt;
  SpaceInfo space;
  if (isBlock && TEBOSpaceInfoGet(lun.rootpath, Out(space)) != 1)  // another LUN's, perhaps
    return FAIL_AT(caller, kErrNotFound, "get space from %s failed", lun.rootpath), std::nullopt;
  if (isBlock && IscsiCheckSpace(lun, *space, caller) < 0) return std::nullopt;
  if (isBlock) {
    StopClientsOf(path);
    return Format("Path=%s,Type=blockio", path.c_str());
  }
  if (!IsIscsiVolumeMounted(lun.rootpath))
    return FAIL_AT(caller, kErrNotFound, "%s isn't mounted", lun.rootpath), std::nullopt;
  if (file.st_size == 0) return FAIL_AT(caller, kErrMalformed, "%s has lost its data", path.c_str()), std::nullopt;
  const uint64_t piece = uint64_t{1} << IscsiPieceShift(lun);
  if (lun.bytes > piece && static_cast<uint64_t>(file.st_size) <= piece)
    return FAIL_AT(caller, kErrNotSupported, "IET can't join the files of LUN %s", lun.name), std::nullopt;
  struct statvfs volume {};
  if (statvfs(lun.rootpath, &volume) != 0) LOG(LOG_ERR, "Failed to stat the path of lun, errno=%d", errno);
  return Format("Path=%s,Type=fileio,IOMode=%s", path.c_str(), volume.f_flag & ST_RDONLY ? "ro" : "wb");
}

// Initiators come back at once unless the target goes while they wait.
void LogOutAll(int tid, Place caller) {
  const std::string marker = Format("/tmp/iscsitrg.disconnecting.%d", tid);
  if (!MakeOwnFile(marker.c_str())) LOG(LOG_ERR, "failed to fopen %s", marker.c_str());
  const ToolOutput access = RunForOutput({"/usr/sbin/ietadm", "--op", "access", Format("--tid=%d", tid)}, caller);
  Pause(access.text.starts_with('0') ? 3'000'000 : 20'000'000);
  if (unlink(marker.c_str()) != 0) LOG(LOG_ERR, "failed to unlink %s", marker.c_str());
}

}  // namespace

int IetDo(const char *operation, int tid, const Arguments &options, Place caller) {
  Arguments command = {"/usr/sbin/ietadm", "--op", operation, Format("--tid=%d", tid)};
  command.insert(command.end(), options.begin(), options.end());
  const AsRoot root;
  return Run(command, caller) == 0
             ? 0
             : FAIL_AT(caller, kErrCommand, "Failed to do command '%s' of tid:%d", operation, tid);
}

int TEBOiSCSIIETIsTargetAlive(int tid) { return IetLuns(tid).has_value(); }

int TEBOiSCSIIETIsLunAlive(int tid, int number) {
  const auto luns = IetLuns(tid);
  return luns && std::find(luns->begin(), luns->end(), number) != luns->end();
}

int TEBOiSCSIIETTargetAdd(ISCSI_TARGET_STRUCT *target) {
  if (!IsIetTarget(target)) return FAIL(kErrBadParameter, "Bad parameters");
  if (StartIet() < 0) return -1;
  const bool wasThere = TEBOiSCSIIETIsTargetAlive(target->tid);
  if (!wasThere && NewTarget(*target, Here()) < 0) return -1;
  if (AddUsers(*target, Here()) == 0 && SetIetParameters(*target, Here()) == 0) {
    if (wasThere || target->enabled) return 0;
    if (StoreIscsiTargetEnabled(target->tid, true) == 0) return target->enabled = 1, 0;
  }
  // One that served before goes on, and the settings don't forget that this one is to.
  const KeepRecord record;
  if (!wasThere) IetDo("delete", target->tid);
  return -1;
}

int TEBOiSCSIIETTargetUpdate(const ISCSI_TARGET_STRUCT *target, const ISCSI_TARGET_STRUCT *old) {
  if (!IsIetTarget(target) || !old) return FAIL(kErrBadParameter, "Bad parameters");
  const int tid = target->tid;
  if (TLIBCProcAliveByPidFile(kIetDaemon) != 1)
    return FAIL(kErrNotReady, "Failed to Update target status of IET, ietd daemon NOT online");
  if (!TEBOiSCSIIETIsTargetAlive(tid))
    return FAIL(kErrNotReady, "Failed to Update target status of IET, tid:%d NOT online pls check %s", tid,
                kIetVolumes);
  if (old->authen == ISCSI_AUTHEN_MUTUAL &&
      IetDo("delete", tid, {"--user", Format("--params=OutgoingUser=%s", old->mutual_username)}) < 0)
    return -1;
  if (old->authen != ISCSI_AUTHEN_NONE &&
      IetDo("delete", tid, {"--user", Format("--params=IncomingUser=%s", old->username)}) < 0)
    return -1;
  return AddUsers(*target, Here()) < 0 ? -1 : SetIetParameters(*target, Here());
}

int TEBOiSCSIIETTargetEnable(ISCSI_TARGET_STRUCT *target) {
  if (!IsIetTarget(target)) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiConf conf({.flags = ISCSI_LOAD_ALL | ISCSI_ONLY_MAPPED | ISCSI_BY_TID, .tid = target->tid});
  if (!conf) return FAILED("Failed to get config");
  const int before = target->enabled;
  if (!TEBOiSCSIIETIsTargetAlive(target->tid) && TEBOiSCSIIETTargetAdd(target) < 0)
    return FAILED("Failed to add target of ietd, tid: %d", target->tid);
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    if (!TEBOiSCSIIETIsLunAlive(target->tid, mapping.lun) &&
        TEBOiSCSIIETLunMappingAdd(target, mapping.lun_record, mapping.lun) < 0)
      LOG(LOG_ERR, "Failed to add lun into target of ietd, tid: %d lid: %d", target->tid, mapping.lid);
  target->was_enabled = before;
  target->enabled = 1;
  return 0;
}

int TEBOiSCSIIETTargetDisable(ISCSI_TARGET_STRUCT *target) {
  if (!IsIetTarget(target)) return FAIL(kErrBadParameter, "Bad parameters");
  const int tid = target->tid, before = target->enabled;
  ISCSI_SESSION_LIST sessions;
  const int count = TEBOiSCSISessionStateListGet(tid, &sessions);
  if (count < 0) return FAILED("Failed to get session of %d", tid);
  TEBOiSCSIStateListFree(&sessions);
  const AsRoot root;
  if (count > 0) {
    if (IetDo("logout", tid) < 0) return -1;
    LogOutAll(tid, Here());
  }
  if (TEBOiSCSIIETIsTargetAlive(tid) && IetDo("delete", tid) < 0) return -1;
  if (before && StoreIscsiTargetEnabled(tid, false) < 0) return -1;
  target->enabled = 0;
  target->was_enabled = before;
  if (!ReadFirstLine(kIetVolumes).value_or("").starts_with("tid:") && TLIBServiceStop("iscsitrg", 0) < 0)
    LOG(LOG_ERR, "Failed to stop iscsitrg daemon");
  return 0;
}

int TEBOiSCSIIETLunMappingAdd(ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number) {
  if (!IsIetTarget(target) || !lun || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const auto backing = Backing(*lun, Here());
  if (!backing || StartIet() < 0) return -1;
  // Never without its users: it would be open to everybody.
  const bool wasThere = TEBOiSCSIIETIsTargetAlive(target->tid);
  ISCSI_TARGET_STRUCT copy = *target;
  copy.enabled = 1;  // as the kernel will have it: the settings stay
  if (!wasThere && TEBOiSCSIIETTargetAdd(&copy) < 0) return -1;
  if (IetDo("new", target->tid, {Format("--lun=%d", number), "--params", *backing}) == 0) return 0;
  const KeepRecord record;
  if (!wasThere) IetDo("delete", target->tid);
  return -1;
}

int TEBOiSCSIIETLunMappingRemove(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number) {
  if (!IsIetTarget(target) || !lun || !IsLunNumber(number)) return FAIL(kErrBadParameter, "Bad parameters");
  return IetDo("delete", target->tid, {Format("--lun=%d", number)});
}
