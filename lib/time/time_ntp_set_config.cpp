#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/time.h>

#include "base/change.h"
#include "common/lines.h"
#include "time/time_ntp_internal.h"

namespace {

// Public time services, for which the system image may have an include file that is named after them.
constexpr const char *kPublicServices[] = {"pool.ntp.org", "time.nist.gov"};

// A host name or an address: anything else could bring further words or lines into the configuration.
bool IsServer(const std::string &server) {
  in6_addr address;
  return inet_pton(AF_INET6, server.c_str(), &address) == 1 ||
         (!server.starts_with('-') &&
          server.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.-_") ==
              std::string::npos);
}

std::string Source(const NtpSettings &ntp) {
  if (ntp.isClient) {
    for (const char *service : kPublicServices) {
      const std::string path = Format("/usr/share/ntp/%s.conf", service);
      if (strncasecmp(ntp.server.c_str(), service, strlen(service)) == 0 && TLIBCFileExist(path.c_str()))
        return "includefile " + path;
    }
  }
  constexpr char kLocalClock[] = "127.127.1.0";
  return Format("server %s minpoll 6 maxpoll 10 iburst prefer", ntp.isClient ? ntp.server.c_str() : kLocalClock);
}

}  // namespace

int WriteNtpConf(const NtpSettings &wanted) {
  if (INVALID(!IsServer(wanted.server) || !IsServer(wanted.backupServer) || (wanted.isClient && wanted.server.empty())))
    return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock), -4;
  if (SetSetting("ntpdate_server", wanted.server) < 0 || SetSetting("ntpdate_server_backup", wanted.backupServer) < 0)
    return -1;
  const auto change = [&wanted](std::string &text) {
    text = Source(wanted) + "\n" +
           Format("includefile /usr/share/ntp/ntp-restrict-server%s.conf\n", wanted.isServer ? "on" : "off") +
           "includefile /usr/share/ntp/ntp-common.conf\n"
           "includefile /etc/ntp.conf.user\n"
           "interface listen all\n"
           "interface ignore 4in6-MapE\n"
           "dscp 0\n";
    return true;
  };
  const int code = ChangeFile(kNtpConf, change, {.create = true});
  return code ? FAIL(code, "Failed to fopen %s, errno=%m", kNtpConf) : 0;
}

int TEBONtpSetConfig(const TEBONTP *ntp) {
  const AsRoot root;
  if (!ntp) return WriteNtpConf({});
  if (INVALID(!IsText(ntp->server) || !IsText(ntp->backupServer))) return -1;
  return WriteNtpConf({ntp->clientEnabled != 0, ntp->serverEnabled != 0, {}, ntp->server, ntp->backupServer});
}

int TEBOUpdateNTPConf(const char *text, const char *line) {
  const AsRoot root;
  if (INVALID(!text || Trim(text).empty() || strchr(text, '\n') || (line && strchr(line, '\n')))) return -1;
  // Whole words: "server" is not part of "ntp-restrict-serveron.conf".
  const auto matches = [text](std::string_view old) {
    return !old.starts_with('#') && TLIBCILineMatch(std::string(old).c_str(), text, TLIBC_LINE_WORD) == 1;
  };
  const auto change = [&](std::string &conf) {
    const std::string old = conf;
    conf = line ? WithLine(old, OnlyFirst(matches), line) : WithLine(old, matches, line);
    return conf != old;
  };
  if (const int code = ChangeFile(kNtpConf, change, {.create = line != nullptr}))
    return FAIL(code, "Failed to %s line in ntp.conf (0x%x)", line ? "set" : "remove", code);
  return 0;
}
