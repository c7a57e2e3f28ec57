// Who is connected to a target.
#include "common/common.h"

#include "iscsikernel/iscsikernel_internal.h"

namespace {

int Append(ISCSI_SESSION_LIST &list, std::string_view sid, std::string_view initiator, int cid, std::string_view ip,
           Place caller = Here()) {
  auto *session = static_cast<ISCSI_SESSION *>(calloc(1, sizeof(ISCSI_SESSION)));
  if (!session) return FAIL_AT(caller, kErrNoMemory, "Failed to alloc session info.");
  session->state = 1;
  session->cid = cid;
  CopyText(session->sid, sizeof session->sid, sid);
  CopyText(session->initiator, sizeof session->initiator, initiator);
  CopyText(session->ip, sizeof session->ip, ip);
  IscsiRingAppend(list.sessions, session->link);
  list.count++;
  return 0;
}

// The word that follows a name, "initiator:" or "Address ".
std::string_view WordAfter(std::string_view line, std::string_view name) {
  const size_t start = line.find(name);
  if (start == std::string_view::npos) return {};
  line.remove_prefix(start + name.size());
  return line.substr(0, line.find_first_of(" \t"));
}

int ReadIet(int tid, ISCSI_SESSION_LIST &list) {
  constexpr char kSessions[] = "/proc/net/iet/session";
  const AsRoot root;
  const auto text = ReadFile(kSessions);
  if (!text) return errno == ENOENT ? 0 : FAIL(kErrOpen, "Failed to open %s, errno = %m", kSessions);
  bool isWanted = false;
  for (const std::string_view line : Split(*text, "\n")) {
    if (line.starts_with("tid:")) {
      isWanted = ParseNumber(WordAfter(line, "tid:")) == tid;
    } else if (isWanted && line.starts_with("\tsid:")) {
      if (Append(list, WordAfter(line, "sid:"), WordAfter(line, " initiator:"), 0, "") < 0) return -1;
    } else if (isWanted && list.count > 0 && line.starts_with("\t\tcid:")) {
      ISCSI_SESSION &last = *ISCSI_RECORD(list.sessions.prev, ISCSI_SESSION);
      last.cid = ParseNumber(WordAfter(line, "cid:")).value_or(0);
      CopyText(last.ip, sizeof last.ip, WordAfter(line, " ip:"));
    }
  }
  return 0;
}

// The appliance's kernel has all connections in one file.
int ReadConnections(const std::string &text, ISCSI_SESSION_LIST &list) {
  for (const std::string_view line : Split(text, "\n")) {
    const std::vector<std::string_view> parts = Split(line, ",");
    if (parts.size() != 3 || !parts[0].starts_with("IQN=") || !parts[1].starts_with("IP=") ||
        !parts[2].starts_with("CID="))
      continue;
    const auto cid = ParseNumber(parts[2].substr(4));
    if (cid && Append(list, std::to_string(list.count), parts[0].substr(4), *cid, parts[1].substr(3)) < 0) return -1;
  }
  return 0;
}

// Others tell them initiator by initiator, and of those without a folder only the name.
int ReadInitiators(const std::string &group, ISCSI_SESSION_LIST &list) {
  const auto nodes = LioFolders(group + "/acls");
  if (!nodes) return -1;
  for (const std::string &node : *nodes) {
    const std::string path = Format("%s/acls/%s/info", group.c_str(), node.c_str());
    const auto info = ReadFile(path);
    if (!info && errno == ENOENT) continue;
    if (!info) return FAIL(kErrOpen, "Failed to open %s, errno = %m", path.c_str());
    std::string_view initiator;
    int cid = 0;
    for (const std::string_view line : Split(*info, "\n")) {
      if (line.starts_with("InitiatorName: ")) initiator = WordAfter(line, "InitiatorName: ");
      if (line.starts_with("CID: ")) cid = ParseNumber(WordAfter(line, "CID: ")).value_or(0);
      const std::string_view ip = WordAfter(line, " Address ");
      if (!ip.empty() && Append(list, std::to_string(list.count), initiator, cid, ip) < 0) return -1;
    }
  }
  const std::string others = ReadFile(group + "/dynamic_sessions").value_or("");
  for (const std::string_view name : Split(others, std::string_view("\n\0", 2)))
    if (Append(list, std::to_string(list.count), name, 0, "") < 0) return -1;
  return 0;
}

int ReadLio(int tid, ISCSI_SESSION_LIST &list) {
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = tid});
  if (!conf) return FAILED("Failed to get config");
  if (!conf.Target()) return FAIL(kErrNotFound, "Failed to zero target_cnt %d", conf.target_count);
  const std::string group = LioGroup(conf.Target()->iqn, 0), connections = group + "/conn";
  const AsRoot root;
  if (const auto text = ReadFile(connections)) return ReadConnections(*text, list);
  if (errno != ENOENT) return FAIL(kErrOpen, "Failed to open %s, errno = %m", connections.c_str());
  return ReadInitiators(group, list);
}

}  // namespace

int TEBOiSCSISessionStateListGet(int tid, ISCSI_SESSION_LIST *list) {
  const AsRoot root;
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  *list = {};
  list->sessions.next = list->sessions.prev = &list->sessions;
  if (tid < 1 || tid > ISCSI_MAX_TID) return FAIL(kErrBadParameter, "Bad parameters");
  const int type = TEBOiSCSIIETLIOSupport();
  if (type == ISCSI_NONE) return FAIL(kErrNotSupported, "NONE-Supported type %d", type);
  if ((type == ISCSI_IET ? ReadIet(tid, *list) : ReadLio(tid, *list)) == 0) return list->count;
  const KeepRecord record;
  TEBOiSCSIStateListFree(list);
  return FAILED("Failed to Get Session of tid:%d, %s", tid, type == ISCSI_IET ? "IET" : "LIO");
}

void TEBOiSCSIStateListFree(ISCSI_SESSION_LIST *list) {
  if (!list) return;
  for (ISCSI_SESSION &session : IscsiRing<ISCSI_SESSION>(list->sessions)) IscsiRingFree(session);
  list->count = 0;
}

int TEBOiSCSISessionStateListFree(ISCSI_SESSION_LIST *list) {
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  TEBOiSCSIStateListFree(list);
  return 0;
}
