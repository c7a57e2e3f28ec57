#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/time.h>

#include "time/time_ntp_internal.h"

namespace {

// Public time services with an include file of their own, which is named after them.
constexpr const char *kPublicServices[] = {"pool.ntp.org", "time.nist.gov"};

// A host name or an address: anything else could bring further words or lines into the configuration.
bool IsServer(const char *server) {
  in6_addr address;
  return inet_pton(AF_INET6, server, &address) == 1 ||
         (*server != '-' &&
          server[strspn(server, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.-_")] == '\0');
}

std::string Source(const TEBONTP &ntp) {
  if (ntp.clientEnabled) {
    for (const char *service : kPublicServices)
      if (strncasecmp(ntp.server, service, strlen(service)) == 0)
        return Format("includefile /usr/share/ntp/%s.conf", service);
  }
  constexpr char kLocalClock[] = "127.127.1.0";
  return Format("server %s minpoll 6 maxpoll 10 iburst prefer", ntp.clientEnabled ? ntp.server : kLocalClock);
}

}  // namespace

int TEBONtpSetConfig(const TEBONTP *wanted) {
  const TEBONTP ntp = wanted ? *wanted : TEBONTP{};
  if (INVALID(!IsServer(ntp.server) || !IsServer(ntp.backupServer) || (ntp.clientEnabled && !*ntp.server))) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock), -4;
  TLIBCFileSetKeyValue(kSettings, "ntpdate_server", ntp.server, "%s=\"%s\"\n");
  TLIBCFileSetKeyValue(kSettings, "ntpdate_server_backup", ntp.backupServer, "%s=\"%s\"\n");
  const std::string text =
      Source(ntp) + "\n" +
      Format("includefile /usr/share/ntp/ntp-restrict-server%s.conf\n", ntp.serverEnabled ? "on" : "off") +
      "includefile /usr/share/ntp/ntp-common.conf\n"
      "includefile /etc/ntp.conf.user\n"
      "interface listen all\n"
      "interface ignore 4in6-MapE\n"
      "dscp 0\n";
  if (const int code = ReplaceFile(kNtpConf, text)) return FAIL(code, "Failed to fopen %s, errno=%m", kNtpConf);
  return 0;
}

int TEBOUpdateNTPConf(const char *text, const char *line) {
  if (INVALID(!text || !*text || (line && strchr(line, '\n')))) return -1;
  char old[128];
  const int found = TLIBCFileGetLine(kNtpConf, text, old, sizeof old, TLIBC_LINE_CONTAINS);
  if (found < 0) return FAILED("Failed to get line in ntp.conf (0x%x)", TLIBCErrGet());
  if (line && found == 0) {
    return TLIBCFileAddLine(kNtpConf, line, 0x200) < 0 ? FAILED("Failed to add line in ntp.conf (0x%x)", TLIBCErrGet())
                                                       : 0;
  }
  if (TLIBCFileSetLine(kNtpConf, text, line, TLIBC_LINE_CONTAINS) < 0)
    return FAILED("Failed to %s line in ntp.conf (0x%x)", line ? "set" : "remove", TLIBCErrGet());
  return 0;
}
