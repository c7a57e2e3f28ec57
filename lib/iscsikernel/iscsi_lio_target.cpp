// Targets of the kernel: their folder, their addresses, their settings, and whether they are open.
#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/net.h>

#include "common/iscsi/iscsi_lun_files.h"
#include "common/iscsi/iscsi_targets.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr int kGroup = 0;

bool IsValid(const ISCSI_TARGET_STRUCT *target) { return target && IsLioGroup(target->iqn, kGroup); }

int State(const ISCSI_TARGET_STRUCT &target) {
  const std::string group = LioGroup(target.iqn, kGroup);
  int open = 0;
  if (!TEBOiSCSIIsDirectory(group.c_str(), nullptr)) return 0;
  return TEBOiSCSIStatusFileReadChar((group + "/enable").c_str(), &open) == 0 && open == 1 ? 3 : 1;
}

int SetOpen(const ISCSI_TARGET_STRUCT &target, bool open, Place caller = Here()) {
  const int state = State(target);
  if ((state == 3) == open || (state == 0 && !open)) return 0;
  return LioWrite(LioGroup(target.iqn, kGroup) + "/enable", open ? "1\n" : "0\n", caller);
}

// The record never claims what the settings don't have.
int StoreEnabled(ISCSI_TARGET_STRUCT &target, int enabled, Place caller = Here()) {
  if ((target.enabled != 0) == (enabled != 0)) return 0;
  if (StoreIscsiTargetEnabled(target.tid, enabled != 0, caller) < 0) return -1;
  target.enabled = enabled;
  return 0;
}

int SetSwitch(const char *iqn, int group, const char *value, Place caller) {
  if (!IsLioGroup(iqn, group)) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  return LioWrite(LioGroup(iqn, group) + "/attrib/authentication", value, caller);
}

int SetAuthentication(const ISCSI_TARGET_STRUCT &target, Place caller) {
  const char *iqn = target.iqn;
  switch (target.authen) {
    case ISCSI_AUTHEN_NONE:
      return SetSwitch(iqn, kGroup, "0\n", caller);
    case ISCSI_AUTHEN_CHAP:
    case ISCSI_AUTHEN_MUTUAL: {
      const bool mutual = target.authen == ISCSI_AUTHEN_MUTUAL;
      // The switch first: with a name or password missing the target refuses all.
      if (SetSwitch(iqn, kGroup, "1\n", caller) < 0 ||
          TEBOiSCSILIOTargetChapAuthAdd(ISCSI_AUTHEN_CHAP, iqn, kGroup, target.username, target.password) < 0 ||
          TEBOiSCSILIOTargetChapAuthAdd(ISCSI_AUTHEN_MUTUAL, iqn, kGroup, mutual ? target.mutual_username : "",
                                        mutual ? target.mutual_password : "") < 0)
        return -1;
      return TEBOiSCSILIOTargetMaskingsChapAuthAdd(&target, kGroup);
    }
    default:
      return FAIL_AT(caller, kErrMalformed,
                     "Failed to set CHAP for iSCSI Target Portal Group: %s %d, Un-supported CHAP type %x", iqn, kGroup,
                     static_cast<unsigned int>(target.authen));
  }
}

int SetParameters(const ISCSI_TARGET_STRUCT &target, Place caller) {
  const std::string group = LioGroup(target.iqn, kGroup);
  const auto digest = [](int wanted) { return wanted ? "CRC32C\n" : "CRC32C,None\n"; };
  if (LioWrite(group + "/param/DataDigest", digest(target.data_chksum), caller) < 0 ||
      LioWrite(group + "/param/HeaderDigest", digest(target.hdr_chksum), caller) < 0 ||
      LioWrite(group + "/param/MaxRecvDataSegmentLength", Format("%d\n", target.recv_seg_bytes), caller) < 0)
    return -1;
  const std::string sessions = group + "/MaxSessions";  // the appliance's kernel alone can limit them
  return access(sessions.c_str(), F_OK) != 0
             ? 0
             : LioWrite(sessions, Format("%d\n", target.max_sessions ? target.max_sessions : 65535), caller);
}

// An initiator that the settings have no more would still get in. They had all that the kernel has before it did, so they
// are read after it.
int ForgetInitiators(const ISCSI_TARGET_STRUCT &target, Place caller) {
  const auto names = LioFolders(LioGroup(target.iqn, kGroup) + "/acls", caller);
  IscsiMasking masking(target.tid);
  if (!names || !masking) return -1;
  for (const std::string &name : *names) {
    bool isKnown = false;
    for (const ISCSI_ACL_STRUCT &acl : IscsiRing<ISCSI_ACL_STRUCT>(masking.get.acls))
      isKnown = isKnown || strcasecmp(acl.initiator, name.c_str()) == 0;
    if (isKnown) continue;
    const std::string node = LioNode(target.iqn, kGroup, name.c_str());
    if ((IsLioEverybody(name) ? TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(node.c_str())
                              : TEBOiSCSILIOTargetNodeACLRemove(target.iqn, kGroup, name.c_str())) < 0)
      return -1;
  }
  return 0;
}

// Nor does a closed target keep a LUN that the settings don't have there: its number may be another one's.
int ForgetLuns(const ISCSI_TARGET_STRUCT &target, IscsiConf &conf, Place caller) {
  const std::string group = LioGroup(target.iqn, kGroup);
  const auto numbers = LioLuns(group + "/lun", caller);
  if (!numbers) return -1;
  for (const int number : *numbers) {
    const std::string shown = LioLinked(LioLun(group + "/lun", number));
    bool isKnown = false;
    for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
      isKnown = isKnown || (mapping.lun == number && BaseName(shown) == LioObjectName(mapping.lun_record->name));
    if (!isKnown && (TEBOiSCSILIOTargetLunACLInitiatorsRemove(target.iqn, kGroup, number) < 0 ||
                     TEBOiSCSILIOTargetPortRemove(target.iqn, kGroup, number) < 0))
      return -1;
  }
  return 0;
}

// Each step finds what an interrupted one left. Only a target that wasn't there goes when one fails.
int Build(const ISCSI_TARGET_STRUCT &target, bool withParameters, Place caller) {
  if (LioStart(caller) < 0) return -1;
  const std::string group = LioGroup(target.iqn, kGroup);
  const LioLock lock(target.iqn, caller);
  if (!lock) return -1;
  const bool wasThere = TEBOiSCSIIsDirectory(group.c_str(), nullptr);
  if (LioMake(group, caller) == 0 &&
      // An initiator may write to a disk only once that is said, not from its first moment on.
      LioWrite(group + "/attrib/prod_mode_write_protect", "1\n", caller) == 0 &&
      ForgetInitiators(target, caller) == 0 && TEBOiSCSILIOTargetACLAdd(&target) == 0 &&
      SetAuthentication(target, caller) == 0 && (!withParameters || SetParameters(target, caller) == 0) &&
      TEBOiSCSILIOTargetNetworkPortalSetAdd(target.iqn, kGroup) == 0)
    return 0;
  const KeepRecord record;
  if (!wasThere) TEBOiSCSILIOTargetIQNRemove(target.iqn);
  return -1;
}

}  // namespace

int TEBOiSCSIStatusFileReadChar(const char *path, int *value) {
  if (!path || !value) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const auto text = ReadFile(path);
  if (!text) return FAIL(kErrOpen, "Failed to popen '%s', errno=%m", path);
  if (text->empty()) return 0;
  const auto number = ParseNumber(std::string_view(*text).substr(0, text->find('\n')));
  if (!number) return RECORD(kErrMalformed);
  *value = *number;
  return 0;
}

int TEBOiSCSILIOIsTargetAlive(const char *iqn, int group, int *exists) {
  if (!IsLioGroup(iqn, group)) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  return TEBOiSCSIIsDirectory(LioGroup(iqn, group).c_str(), exists);
}

int TEBOiSCSILIOTargetLoad(ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  return Build(*target, true, Here()) < 0 ? -1 : StoreEnabled(*target, 1);
}

int TEBOiSCSILIOTargetAdd(ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  return Build(*target, false, Here()) < 0 ? -1 : SetOpen(*target, true);
}

int TEBOiSCSILIOTargetUpdate(ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  if (!State(*target))
    return FAIL(kErrNotReady, "Failed to Update target status of LIO, tid:%d NOT online", target->tid);
  return SetAuthentication(*target, Here()) < 0 ? -1 : SetParameters(*target, Here());
}

int TEBOiSCSILIOTargetEnable(ISCSI_TARGET_STRUCT *target, ISCSI_TARGET_MASKING *masking) {
  const AsRoot root;
  if (!IsValid(target) || !masking) return FAIL(kErrBadParameter, "Bad parameters");
  if (!IscsiHeldTarget::IsAny()) LoadIscsiLunsOf(target->tid);  // else the caller has done so
  const LioLock lock(target->iqn);
  // One that is open is brought up to date. LUNs that other processes map or change from here on are shown by those.
  if (!lock || Build(*target, true, Here()) < 0) return -1;
  LoadIscsiLunsOf(target->tid, false);
  IscsiConf conf({.flags = ISCSI_LOAD_ALL | ISCSI_ONLY_MAPPED | ISCSI_BY_TID, .tid = target->tid});
  if (!conf) return FAILED("Failed to get config");
  if (ForgetLuns(*target, conf, Here()) < 0) return -1;
  // The caller's list of initiators may have grown old while LUNs were waited for.
  IscsiMasking now(target->tid);
  if (!now) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings())
    if (TEBOiSCSILIOLunIsLoad(mapping.lun_record) &&
        TEBOiSCSILIOMappingAdd(target, mapping.lun_record, mapping.lun, &now.get) < 0)
      LOG(LOG_ERR, "Failed to add mapping into target of lio, tid: %d lid: %d", target->tid, mapping.lid);
  if (SetOpen(*target, true) < 0) return FAILED("Failed to Enable LIO target, tid:%d", target->tid);
  return StoreEnabled(*target, 1);
}

int TEBOiSCSILIOTargetDisable(ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  if (SetOpen(*target, false) < 0) return FAILED("Failed to Disable LIO target, tid:%d", target->tid);
  return StoreEnabled(*target, 0);
}

int TEBOiSCSILIOTargetAllow(const ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  return SetOpen(*target, true);
}

int TEBOiSCSILIOTargetDisallow(const ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  return SetOpen(*target, false);
}

int TEBOiSCSILIOTargetRemove(ISCSI_TARGET_STRUCT *target) {
  if (!IsValid(target)) return FAIL(kErrBadParameter, "Bad parameters");
  return TEBOiSCSILIOTargetIQNRemove(target->iqn) < 0 ? -1 : StoreEnabled(*target, 0);
}

int TEBOiSCSILIOTargetUnload(ISCSI_TARGET_STRUCT *target) { return TEBOiSCSILIOTargetRemove(target); }

int TEBOiSCSILIOTargetIQNRemove(const char *iqn) {
  const AsRoot root;
  if (!IsLioGroup(iqn, 0)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string folder = LioTarget(iqn);
  const LioLock lock(iqn);
  if (!lock) return -1;
  if (!TEBOiSCSIIsDirectory(folder.c_str(), nullptr))
    return FAIL(kErrNotFound, "Unable to locate iSCSI Target IQN: %s", iqn);
  const auto names = LioFolders(folder);
  if (!names) return -1;
  for (const std::string_view name : *names)
    if (name.starts_with("tpgt_"))
      if (const auto group = ParseNumber(name.substr(5)))
        if (TEBOiSCSILIOTargetPortalGroupRemove(iqn, *group) < 0) return -1;
  return LioRemove(folder);
}

int TEBOiSCSILIOTargetPortalGroupAdd(const char *iqn, int group) {
  if (!IsLioGroup(iqn, group)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string folder = LioGroup(iqn, group);
  if (TEBOiSCSIIsDirectory(folder.c_str(), nullptr))
    return FAIL(kErrExists, "iSCSI Target Portal Group directory already exists, %s %d", iqn, group);
  return LioMake(folder);
}

// Addresses and rights go first, then what links to something else.
int TEBOiSCSILIOTargetPortalGroupRemove(const char *iqn, int group) {
  if (!IsLioGroup(iqn, group)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string folder = LioGroup(iqn, group);
  LioWrite(folder + "/enable", "0\n");
  const auto portals = LioFolders(folder + "/np"), nodes = LioFolders(folder + "/acls");
  const auto luns = LioLuns(folder + "/lun");
  if (!portals || !nodes || !luns) return -1;
  for (const std::string &portal : *portals) TEBOiSCSILIOTargetNetworkPortalRemove(iqn, group, portal.c_str());
  for (const std::string &node : *nodes) TEBOiSCSILIOTargetNodeACLRemove(iqn, group, node.c_str());
  for (const int lun : *luns) TEBOiSCSILIOTargetPortRemove(iqn, group, lun);
  return LioRemove(folder);
}

int TEBOiSCSILIOTargetNetworkPortalAdd(const char *iqn, int group, const char *address) {
  if (!IsLioGroup(iqn, group) || !address || strchr(address, '/')) return FAIL(kErrBadParameter, "Bad parameters");
  return LioMake(Format("%s/np/%s:3260", LioGroup(iqn, group).c_str(), address));
}

int TEBOiSCSILIOTargetNetworkPortalRemove(const char *iqn, int group, const char *portal) {
  if (!IsLioGroup(iqn, group) || !portal || !*portal || strchr(portal, '/'))
    return FAIL(kErrBadParameter, "Bad parameters");
  return LioRemove(LioGroup(iqn, group) + "/np/" + portal);
}

int TEBOiSCSILIOTargetNetworkPortalSetAdd(const char *iqn, int group) {
  if (!IsLioGroup(iqn, group)) return FAIL(kErrBadParameter, "Bad parameters");
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count =
      TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_LINKS | NET_KIND_HA_ADDRESS);
  if (count < 1) return FAIL(kErrNoInterface, "No net interface found.");
  interfaces.resize(static_cast<size_t>(std::min<int>(count, NET_INTERFACES_MAX)));
  for (const NET_INTERFACE_INFO &interface : interfaces) {
    const std::string_view ip = interface.ip;
    if (!ip.empty() && ip != "0.0.0.0" && TEBOiSCSILIOTargetNetworkPortalAdd(iqn, group, interface.ip) < 0) continue;
    std::vector<NET_V6_ADDR_INFO> addresses(128);
    const int found = TEBOLnxV6IPGet(interface.name, addresses.data(), static_cast<int>(addresses.size()));
    if (found < 0) LOG(LOG_ERR, "%s get IPv6 failed.", interface.name);
    for (int place = 0; place < std::min<int>(found, static_cast<int>(addresses.size())); place++) {
      in6_addr address;
      const char *text = addresses[static_cast<size_t>(place)].address;
      if (inet_pton(AF_INET6, text, &address) == 1 && !IN6_IS_ADDR_LINKLOCAL(&address))
        TEBOiSCSILIOTargetNetworkPortalAdd(iqn, group, Format("[%s]", text).c_str());
    }
  }
  return 0;
}

int TEBOiSCSILIOTargetAuthEnable(const char *iqn, int group) { return SetSwitch(iqn, group, "1\n", Here()); }
int TEBOiSCSILIOTargetAuthDisable(const char *iqn, int group) { return SetSwitch(iqn, group, "0\n", Here()); }
