#include "common/common.h"

#include <arpa/inet.h>
#include <inttypes.h>
#include <tebosdk/net.h>
#include <tebosdk/user.h>
#include <utmp.h>

#include <array>

#include "common/json.h"
#include "common/kernel/sockets.h"
#include "common/processes.h"
#include "curconn/curconn_internal.h"

namespace {

using Process = Heap<TLIBCPROC>;
using Builder = int(const char *line, char *out, int size);

// One that says too little is left out; false: memory ran out.
bool Add(StringList &lines, const std::string &line, Builder build) {
  char built[4096];
  return build(line.c_str(), built, sizeof built) < 0 || lines.Push(built);
}

bool AddLog(StringList &lines, const char *path, Builder build) {
  const KeepRecord keep;
  const std::string text = ReadLog(path).value_or("");
  for (const std::string_view line : Split(std::string_view(text), "\n"))
    if (!Add(lines, std::string(Trim(line)), build)) return false;
  return true;
}

json_object *Member(json_object *object, const char *key) {
  json_object *value = nullptr;
  json_object_object_get_ex(object, key, &value);
  return value;
}
std::string MemberText(json_object *object, const char *key) {
  const char *text = json_object_get_string(Member(object, key));
  return text && *text ? text : "-";
}

// "2026-12-24T09:11:23.852258-15:00" in seconds. The clock is the local one; its distance from UTC, at the end, is wrong while
// the two have different dates.
std::string Seconds(const std::string &time) {
  struct tm parts = {};
  parts.tm_isdst = -1;
  return strptime(time.c_str(), "%Y-%m-%dT%H:%M:%S", &parts) ? std::to_string(mktime(&parts)) : "";
}

// Samba's own list: shares, joined with the sessions that have them open.
bool AddSmb(StringList &lines) {
  const KeepRecord keep;
  if (!TLIBCBlProcessIsAlive("smbd")) return true;
  const ToolOutput output = RunForOutput({"/usr/bin/smbstatus", "--json"});
  const Json all(output.status == 0 ? json_tokener_parse(output.text.c_str()) : nullptr);
  json_object *sessions = Member(all.get(), "sessions"), *shares = Member(all.get(), "tcons");
  if (!json_object_is_type(shares, json_type_object)) return true;
  json_object_object_foreach(shares, id, share) {
    static_cast<void>(id);
    json_object *session = Member(sessions, MemberText(share, "session_id").c_str());
    const std::string line = MemberText(Member(share, "server_id"), "pid") + '\t' +
                             Seconds(MemberText(share, "connected_at")) + '\t' + MemberText(session, "username") +
                             '\t' + MemberText(share, "machine") + '\t' + MemberText(share, "service");
    if (!Add(lines, line, TEBOCurConnProcSmb)) return false;
  }
  return true;
}

// An IPv4 client at a socket for both kinds of addresses.
std::string ClientAddress(std::string_view address) {
  constexpr std::string_view kMapped = "::ffff:";
  const bool isMapped = address.starts_with(kMapped) && address.find('.') != std::string_view::npos;
  return std::string(address.substr(isMapped ? kMapped.size() : 0));
}

// A field behind the session's number. The records have times of 32 bits on all machines, whatever the header says.
template <class Field>
Field FieldOf(const utmp &login, size_t offset) {
  Field field;
  memcpy(&field, reinterpret_cast<const char *>(&login.ut_session) + offset, sizeof field);
  return field;
}

std::string AddressOf(const utmp &login) {
  std::string host(login.ut_host, strnlen(login.ut_host, sizeof login.ut_host));
  host.resize(std::min(host.size(), host.find('%')));
  unsigned part[4];
  if (sscanf(host.c_str(), "%u.%u.%u.%u", part, part + 1, part + 2, part + 3) == 4)
    return Format("%u.%u.%u.%u", part[0], part[1], part[2], part[3]);
  // telnetd writes the client's name, and its address beside it.
  const auto address = FieldOf<std::array<int32_t, 4>>(login, 12);
  char text[INET6_ADDRSTRLEN];
  const bool isV6 = address[1] || address[2] || address[3];
  return address[0] || isV6 ? ClientAddress(inet_ntop(isV6 ? AF_INET6 : AF_INET, address.data(), text, sizeof text))
                            : host;
}

// False when memory ran out.
bool AddLogin(StringList &lines, const utmp &login) {
  const Process process(login.ut_pid > 0 ? TLIBCProcGetByPid(login.ut_pid) : nullptr);
  const Process parent(process && process->parent > 0 ? TLIBCProcGetByPid(process->parent) : nullptr);
  if (!parent) return true;
  const std::string_view starter = parent->name;
  // "login" has a host only where telnetd called it.
  const int type = starter == "sshd"                            ? CURCONN_SSH
                   : starter == "telnetd" || starter == "login" ? CURCONN_TELNET
                                                                : CURCONN_LOGIN;
  const pid_t pid = std::string_view(process->name) == "sshd" ? process->pid : parent->pid;
  char time[20];
  if (TEBOCurConnCovertTimeFmt(FieldOf<int32_t>(login, 4), time, sizeof time) < 0) return true;
  const std::string user(login.ut_user, strnlen(login.ut_user, sizeof login.ut_user));
  return lines.Push(Format("%d\t%s\t%s\t%s\t-\t%d", pid, time, AddressOf(login).c_str(),
                           user == "root" ? "admin" : user.c_str(), type));
}

bool AddLogins(StringList &lines) {
  bool ok = true;
  setutent();
  while (const utmp *login = ok ? getutent() : nullptr)
    if (login->ut_type == USER_PROCESS && *login->ut_host) ok = AddLogin(lines, *login);
  endutent();
  return ok;
}

bool AddSftp(StringList &lines) {
  if (TEBOCurConnRefresh(kSftpLog) < 0) return true;
  const FileLock lock(kSftpLock | TLIBC_LOCK_SHARED, 5);
  return lock && AddLog(lines, kSftpLog, TEBOCurConnProcSFTP);
}

// Who is at the other end of a process's connection.
std::string PeerOf(pid_t pid) {
  std::string peer;
  for (const std::string &fd : Glob(Format("/proc/%d/fd/*", pid)).value_or(std::vector<std::string>())) {
    char link[64] = "";
    uint64_t inode;
    if (readlink(fd.c_str(), link, sizeof link - 1) < 0 || sscanf(link, "socket:[%" SCNu64 "]", &inode) != 1) continue;
    for (const char *table : {"/proc/net/tcp", "/proc/net/tcp6"})
      ForEachSocket(table, [&](const SocketEntry &socket) {
        if (socket.inode == inode && socket.state == kEstablished) peer = ClientAddress(SocketAddress(socket.peer));
      });
  }
  return peer;
}

// In seconds since 1970.
time_t StartOf(pid_t pid) {
  const std::string system = ReadFile("/proc/stat").value_or(""), own = StartOfProcess(pid);
  const size_t boot = system.find("btime ");
  if (boot == std::string::npos || own.empty()) return 0;
  return strtoll(system.c_str() + boot + 6, nullptr, 10) + ParseNumber<time_t>(own).value_or(0) / sysconf(_SC_CLK_TCK);
}

// The server of files is the session's child, or that of a shell between them.
bool ServesFiles(pid_t session) {
  pid_t servers[256];
  const int count = TLIBCPs("sftp-server", servers, std::size(servers));
  for (int i = 0; i < count; i++) {
    const Process server(TLIBCProcGetByPid(servers[i])), parent(server ? TLIBCProcGetByPid(server->parent) : nullptr);
    if (parent && (parent->pid == session || parent->parent == session)) return true;
  }
  return false;
}

// Adds a process that serves a client; false when memory ran out.
bool AddServer(StringList &lines, pid_t pid, const std::string &user, const char *service, int type) {
  const std::string peer = PeerOf(pid);
  char time[20];
  return peer.empty() || TEBOCurConnCovertTimeFmt(StartOf(pid), time, sizeof time) < 0 ||
         lines.Push(Format("%d\t%s\t%s\t%s\t%s\t%d", pid, time, peer.c_str(), user.c_str(), service, type));
}

// The user that a process runs as: a server that is root becomes its client's user after the login.
std::optional<uid_t> EffectiveUser(pid_t pid) {
  const std::string status = ReadFile(Format("/proc/%d/status", pid)).value_or("");
  const size_t at = status.find("\nUid:");
  uid_t uid;
  return at != std::string::npos && sscanf(status.c_str() + at, " Uid: %*u %u", &uid) == 1 ? std::optional(uid)
                                                                                           : std::nullopt;
}

bool AddAfp(StringList &lines) {
  const KeepRecord keep;
  return TEBOCurConnCheckLog(kAfpLog, nullptr) != 1 || AddLog(lines, kAfpLog, TEBOCurConnProcApp);
}

// Not every FTP server keeps the log.
bool AddFtp(StringList &lines) {
  const KeepRecord keep;
  const bool isLogged = TEBOCurConnCheckLog(kFtpLog, nullptr) == 1;
  if (isLogged && !AddLog(lines, kFtpLog, TEBOCurConnProcFTP)) return false;
  const std::string log = '\n' + (isLogged ? ReadLog(kFtpLog).value_or("") : "");
  pid_t servers[256];
  const int count = TLIBCPs("ftpd", servers, std::size(servers));
  for (int i = 0; i < count; i++) {
    const auto uid = EffectiveUser(servers[i]);
    Owned<TEBOUSER, TEBOUserFree> user;
    if (uid.value_or(0) == 0 || log.find(Format("\n%d\t", servers[i])) != std::string::npos ||
        TEBOUserGetByUID(*uid, Out(user)) < 0)
      continue;
    if (!AddServer(lines, servers[i], user->szName, "FTP Service", CURCONN_FTP)) return false;
  }
  return true;
}

// SSH without a terminal leaves no login record, but the process is called "sshd: ann@notty", or "sshd: ann" when it only
// carries a tunnel.
bool AddSessions(StringList &lines) {
  const KeepRecord keep;
  pid_t servers[256];
  const int count = TLIBCPs("sshd", servers, std::size(servers));
  for (int i = 0; i < count; i++) {
    const std::string title = ReadFile(Format("/proc/%d/cmdline", servers[i])).value_or("").c_str();
    const bool isOther = title.find_first_of("[/") != std::string::npos;  // "ann [priv]", "ann@pts/0"
    if (isOther || !title.starts_with("sshd: ")) continue;
    const size_t end = std::min({title.find("@notty"), title.find("@internal-sftp"), title.size()});
    const bool isSftp = title.compare(end, 14, "@internal-sftp") == 0 || ServesFiles(servers[i]);
    if (isSftp && access(kSftpLog, F_OK) == 0) continue;  // its server tells more
    if (!AddServer(lines, servers[i], title.substr(6, end - 6), isSftp ? "SFTP Service" : "-",
                   isSftp ? CURCONN_SFTP : CURCONN_SSH))
      return false;
  }
  return true;
}

// The records, and behind them their texts.
TEBO_CURCONN *Pack(const StringList &lines) {
  size_t size = sizeof(TEBO_CURCONN) * std::max(lines.size(), 1);
  for (const char *line : lines) size += strlen(line) + 1;
  auto *const records = static_cast<TEBO_CURCONN *>(malloc(size));
  if (!records) return nullptr;
  char *text = reinterpret_cast<char *>(records + lines.size());
  for (int i = 0; i < lines.size(); i++) {
    const size_t length = strlen(lines[i]) + 1;
    memcpy(text, lines[i], length);
    char *fields[6], *rest = text;
    for (char *&field : fields) field = strsep(&rest, "\t");
    if (strcmp(fields[3], "-") == 0) fields[3][0] = '\0';
    records[i] = {atoi(fields[0]), fields[1], fields[2], fields[3], fields[4], atoi(fields[5])};
    text += length;
  }
  return records;
}

}  // namespace

int TEBOCurConnNFS4CurConGet(PTLIBSZLIST *lines) {
  const AsRoot root;
  if (INVALID(!lines || !*lines)) return -1;
  StringList peers;
  if (!peers || TEBONetGetTCPConByPort(&peers.get, 2049, 1, 1) < 0) return FAILED("TEBONetGetTCPConByPort Failed");
  const auto log = ReadLog(kNfsLog);
  if (!log && errno != ENOENT) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kNfsLog);
  char now[20];
  if (TEBOCurConnCovertTimeFmt(time(nullptr), now, sizeof now) < 0) return FAILED("TEBOCurConnCovertTimeFmt Failed");
  std::vector<std::string_view> logged;
  for (const std::string_view line : Split(log ? std::string_view(*log) : std::string_view(), "\n"))
    if (const auto words = Split(line); !words.empty()) logged.push_back(words[0]);
  for (const char *entry : peers) {
    const std::string peer = ClientAddress(entry);
    if (std::find(logged.begin(), logged.end(), peer) != logged.end()) continue;
    if (TLIBCSzListPush(lines, Format("0\t%s\t%s\t-\t-\t%d", now, peer.c_str(), CURCONN_NFS).c_str()) < 0)
      return RECORD(kErrNoMemory);
  }
  return 0;
}

int TEBOCurConnGet(TEBO_CURCONN **connections) {
  const AsRoot root;
  if (INVALID(!connections)) return -1;
  StringList lines;
  if (!lines || !AddSmb(lines) || !AddLog(lines, kNfsLog, TEBOCurConnProcNfs) ||
      TEBOCurConnNFS4CurConGet(&lines.get) < 0 || !AddAfp(lines) || !AddFtp(lines) || !AddSftp(lines) ||
      !AddSessions(lines) || !AddLogins(lines))
    return -1;
  TEBO_CURCONN *const records = Pack(lines);
  if (!records) return FAIL(kErrNoMemory, "malloc error");
  *connections = records;
  return lines.size();
}
