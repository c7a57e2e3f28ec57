/*
 * Checks how a service's firewall ports follow from the settings, and how the texts that name
 * ports in a rule are handled. The first test sends its rows through PortsOf, which writes the
 * settings, calls the getter and hands the list to Joined. The second empties the settings before
 * it enumerates the services, because its expectations of ssh and ftp rest on their default ports.
 * That one list serves several calls and is freed at the very end.
 */
#include <tebosdk/firewall.h>
#include <tebosdk/steps/firewall.h>

#include "tests/test.h"

namespace {

// Takes the list over and frees it, so the caller's pointer is dead afterwards. A null list gives
// an empty text.
std::string Joined(PTLIBSZLIST list) {
  std::string text;
  for (int i = 0; list && i < list->count; i++) text.append(i ? "," : "").append(list->items[i]);
  TLIBCSzListFree(list);
  return text;
}

// A negative result becomes "?", which no row expects, so a failing getter can't pass for one that
// found no ports.
std::string PortsOf(int (*get)(PTLIBSZLIST *), const std::string &settings) {
  Put("/etc/teboinfo.conf", settings);
  PTLIBSZLIST ports = nullptr;
  return get(&ports) < 0 ? "?" : Joined(ports);
}

}  // namespace

TEST("a service's ports follow the settings, and nonsense there closes none") {
  // A port set for ssh stands before 22, which stays; one set for FTP replaces 21, and its low and
  // high ports become one range. Values such as abc, 70000 and 0 are dropped.
  const struct {
    int (*get)(PTLIBSZLIST *);
    const char *settings, *ports;
  } cases[] = {{TEBOFwPortsSSH, "", "22"},
               {TEBOFwPortsSSH, "ssh_port=\"2222\"\n", "2222,22"},
               {TEBOFwPortsSSH, "ssh_port=\"abc\"\nsftpPort=\"70000\"\nrsync_sshd_port=\"873\"\n", "22,873"},
               {TEBOFwPortsPXMHttp, "", "8000"},
               {TEBOFwPortsWebDAVHTTPS, "secure_WebDavPort=\"443\"\n", "443"},
               {TEBOFwPortsFTP, "", "21"},
               {TEBOFwPortsFTP, "ftpport=\"2121\"\nftplowport=\"5000\"\nftphighport=\"5010\"\n", "2121,5000-5010"},
               {TEBOFwPortsHTTPExtra, "httpport=\"81\"\n", ""},
               {TEBOFwPortsHTTPExtra, "httpport=\"81\"\naddport=\"yes\"\n", "81"},
               {TEBOFwPortsHTTPSExtra, "httpsport=\"0\"\n", ""},
               {TEBOFwPortsNFS, "", "111,892,2049"}};
  for (const auto &each : cases) EQUAL(PortsOf(each.get, each.settings), each.ports);
  // Written before the loop, this file would add 4000 and 4001 to the NFS row above.
  Put("/etc/nfs/tebo_nfs_conf", "nfs_custom_port_enable=\"yes\"\nstatd_port=\"4000\"\nnlm_port=\"4001\"\n");
  EQUAL(PortsOf(TEBOFwPortsNFS, ""), "111,892,2049,4000,4001");
}

TEST("a rule's ports are read, changed and compared as texts") {
  Put("/etc/teboinfo.conf", "");
  TEBO_FW_SERVICE *services = nullptr;
  CHECK(TEBOFwServiceEnum(&services) >= 16);
  // Unknown service names go, a direction such as :src stays. SYS:foo has no name left and gives
  // null, while a bare RESERVED: is kept.
  const struct {
    const char *before, *after;
  } known[] = {{"SYS:foo,ssh", "SYS:ssh"},
               {"SYS:ssh:src", "SYS:ssh:src"},
               {"SELF:80,100-200:dst", "SELF:80,100-200:dst"},
               {"ALL", "ALL"},
               {"RESERVED:", "RESERVED:"},
               {"SYS:foo", nullptr}};
  for (const auto &each : known) {
    char *after = RemoveUnusedPorts(each.before, services);
    EQUAL(static_cast<const char *>(after), each.after);
    free(after);
  }
  for (const auto &[before, after] :
       {std::pair("SYS:ssh,ftp,ssh", "SYS:ftp"), std::pair("RESERVED:ssh", "RESERVED:")}) {
    std::string ports = before;
    EQUAL(removeServInRule(ports.data(), "ssh"), 0);
    // The text was shortened in place and the string still has its old length, so the comparison
    // goes up to the terminator.
    EQUAL(ports.c_str(), after);
  }
  // From the heap, because the call has to enlarge it from 5 bytes to 13: twelve characters and
  // the terminator.
  auto *composed = static_cast<char *>(calloc(1, 5));
  int size = 5, protocol = 0;
  EQUAL(TEBOFwRulePortsComposeSys(&composed, &size, "ssh", 4, &protocol, FW_PORTS_RESERVED), 0);
  EQUAL(Format("%s %d %d", composed, size, protocol), "RESERVED:ssh 13 1");
  EQUAL(TEBOFwRulePortsComposeSys(&composed, &size, "ssh, ftp", 9, &protocol, FW_PORTS_RESERVED), -1);
  free(composed);

  // The ends of 100-90 come back in ascending order; 0 and 65536 lie just outside the valid ports.
  const struct {
    const char *text;
    int kind, first, last;  // kind -1: refused
  } ports[] = {{"80", 0, 80, 80}, {"100-90", 1, 90, 100}, {"0", -1, 0, 0}, {"0-5", -1, 0, 0}, {"65536", -1, 0, 0}};
  for (const auto &each : ports) {
    TEBO_SERVICE_CONF_PORT port = {};
    std::string text = each.text;
    EQUAL(ConvertStrToPorts(text.data(), &port), each.kind < 0 ? -1 : 0);
    if (each.kind >= 0)
      EQUAL(Format("%u %u %u", port.kind, port.begin, port.end), Format("%d %d %d", each.kind, each.first, each.last));
  }
  TEBO_SERVICE_CONF_PORT asked = {};
  asked.protocol = 1;
  asked.begin = asked.end = 8005;
  // 8005 lies within 8000-8010, but a match also needs the same protocol and the direction dst. A
  // missing direction or an unknown prefix gives -1, not 0.
  const struct {
    const char *ports;
    unsigned protocol;
    int isMatch;
  } rules[] = {{"SELF:8000-8010:dst", 1, 1},
               {"SELF:8000-8010:dst", 2, 0},
               {"SELF:8005:src", 1, 0},
               {"SELF:8005", 1, -1},
               {"ALL", 1, 1},
               {"SYS:ssh,ftp", 1, 0},
               {"QMX:1", 1, -1}};
  for (const auto &each : rules) {
    std::string text = each.ports;
    TEBO_FW_RULES rule = {};
    rule.ports = text.data();
    EQUAL(RulePortIsMatch(&rule, each.protocol, &asked, services), each.isMatch);
  }
  TEBOFwServiceFree(services);
}
