// The ports of services that the settings of the machine decide on.
#include "common/common.h"

#include <tebosdk/firewall.h>
#include <tebosdk/sysevent.h>

#include "common/port_ranges.h"

namespace {

using Texts = std::vector<std::string>;

// Fills a list of its own first and hands it over at the end, so *ports is unchanged after a
// failure. The caller owns the list from then on. What *ports pointed to before is overwritten and
// not freed.
int GivePorts(const Texts &texts, PTLIBSZLIST *ports, Place caller = Here()) {
  if (!ports) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  StringList list;
  for (const std::string &text : texts)
    if (!list.Push(text)) return FAIL_AT(caller, kErrNoMemory, "Failed to allocate for ports number");
  *ports = std::exchange(list.get, nullptr);
  return 0;
}

// The port that a setting gives, or another one where it gives none.
std::string PortSetting(const char *key, const char *other) {
  // A missing key, a text that is no port and port 0 all lead to the other one. That is returned
  // unchecked, so callers pass "" to learn that nothing usable is set.
  const auto value = KeyValue(kSettings, key);
  const auto port = value ? ParsePort(Trim(*value)) : std::nullopt;
  return port && *port > 0 ? std::to_string(*port) : other;
}

}  // namespace

int TEBOFwIsSupportPortRange() { return 1; }

int TEBOServiceSSHPortGet(int *port) {
  const AsRoot root;
  if (INVALID(!port)) return -1;
  *port = ParseNumber(PortSetting("ssh_port", "22")).value_or(22);
  return 0;
}

int TEBOFwPortsSSH(PTLIBSZLIST *ports) {
  const AsRoot root;
  Texts texts;
  for (const char *key : {"ssh_port", "sftpPort", "rsync_sshd_port"}) {
    const std::string port = PortSetting(key, "22");
    // The same port is listed once, in the order of the keys: with none of the three set, the list
    // is just "22".
    if (std::find(texts.begin(), texts.end(), port) == texts.end()) texts.push_back(port);
  }
  return GivePorts(texts, ports);
}

int TEBOFwPortsPXMHttp(PTLIBSZLIST *ports) {
  const AsRoot root;
  return GivePorts({PortSetting("admin_port", "8000")}, ports);
}
int TEBOFwPortsPXMHttps(PTLIBSZLIST *ports) {
  const AsRoot root;
  return GivePorts({PortSetting("secure_admin_port", "8000")}, ports);
}
int TEBOFwPortsWebDAVHTTP(PTLIBSZLIST *ports) {
  const AsRoot root;
  return GivePorts({PortSetting("WebDavPort", "5005")}, ports);
}
int TEBOFwPortsWebDAVHTTPS(PTLIBSZLIST *ports) {
  const AsRoot root;
  return GivePorts({PortSetting("secure_WebDavPort", "5006")}, ports);
}

int TEBOFwPortsFTP(PTLIBSZLIST *ports) {
  const AsRoot root;
  Texts texts = {PortSetting("ftpport", "21")};
  const auto low = KeyValue(kSettings, "ftplowport"), high = KeyValue(kSettings, "ftphighport");
  // A passive range is added when both keys are there. 50000 and 50100 give "50000-50100"; if
  // either is no usable port, the default range steps in. Without one of the keys, or without a
  // default, the list has the first port alone.
  if (low && high) {
    int range[2];
    const std::string first = PortSetting("ftplowport", ""), last = PortSetting("ftphighport", "");
    if (!first.empty() && !last.empty())
      texts.push_back(first + '-' + last);
    else if (TEBOFTPDefaultPassivePortGet(range) == 0)
      texts.push_back(Format("%d-%d", range[0], range[1]));
  }
  return GivePorts(texts, ports);
}

int TEBOFwPortsSurveillanceCamSearch(PTLIBSZLIST *ports) { return GivePorts({"55900-55910"}, ports); }
int TEBOFwPortsMFP(PTLIBSZLIST *ports) { return GivePorts({"3240-3259"}, ports); }

int TEBOFwPortsHTTPExtra(PTLIBSZLIST *ports) {
  const AsRoot root;
  const std::string port = PortSetting("httpport", "");
  // No port, or "addport" not being "yes", is a success that leaves *ports as it was, so callers
  // must be ready for no list. A null ports skips this test and is reported by GivePorts.
  if (ports && (port.empty() || TLIBCFileCheckKeyValue(kSettings, "addport", "yes", 1) != 1)) return 0;
  return GivePorts({port}, ports);
}

int TEBOFwPortsHTTPSExtra(PTLIBSZLIST *ports) {
  const AsRoot root;
  const std::string port = PortSetting("httpsport", "");
  // As for HTTP, no port set means 0 and an untouched list, but here no "addport" is asked for.
  return ports && port.empty() ? 0 : GivePorts({port}, ports);
}

int TEBOFwPortsNFS(PTLIBSZLIST *ports) {
  const AsRoot root;
  constexpr char kNfs[] = "/etc/nfs/tebo_nfs_conf";
  Texts texts = {"111", "892", "2049"};
  // The two custom ports come on top of the fixed three. If either is missing or no port, the call
  // fails before GivePorts, so the caller doesn't get a list that lacks one.
  if (TLIBCFileCheckKeyValue(kNfs, "nfs_custom_port_enable", "yes", 1) == 1)
    for (const char *key : {"statd_port", "nlm_port"}) {
      const auto port = KeyValue(kNfs, key);
      if (!port || !ParsePort(*port)) return FAIL(kErrKeyAbsent, "Failed to get val of 'NFS %s'", key);
      texts.push_back(*port);
    }
  return GivePorts(texts, ports);
}
