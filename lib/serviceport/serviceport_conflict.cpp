// Whether other services use ports that one is to get.
#include "common/common.h"

#include <tebosdk/firewall.h>
#include <tebosdk/net.h>
#include <tebosdk/service.h>
#include <tebosdk/vhost.h>

#include "serviceport/serviceport_internal.h"

namespace {

using Names = std::vector<std::string>;

// One request as all the comparisons see it: names to pass over, ranges asked about and a mask of
// protocols. The mask counts for firewall services, web sites and open ports; router rules and
// settings are compared by number alone.
struct Question {
  Names skip;
  PortRanges ports;
  uint32_t protocols;
  bool Skips(std::string_view service) const { return std::find(skip.begin(), skip.end(), service) != skip.end(); }
};

constexpr char kRouterRules[] = "/etc/portforward/rule.conf";

// What the ports of others, "80,5000-5010", have in common with ours goes to `common`. False when they are malformed.
bool Compare(const Question &question, const char *others, PortRanges *common) {
  const auto ranges = ParsePortRanges(others, '-');
  if (!ranges) return FAIL(kErrMalformed, "illegal ports number, port=%s", others), false;
  const PortRanges found = CommonPorts(question.ports, *ranges);
  // Appended, so the hits of several calls add up until TLIBIsPortConflict joins them.
  common->insert(common->end(), found.begin(), found.end());
  return true;
}

bool CompareRouter(const Question &question, PortRanges *common) {
  StringList rules;
  // No rule file means no rules and so no conflict. Any other trouble with the file shows up in
  // the next call.
  if (access(kRouterRules, F_OK) != 0 && errno == ENOENT) return true;
  if (TLIBCFileEnumSection(kRouterRules, &rules.get) < 0) return FAILED_BY("Failed to TLIBCFileEnumSection"), false;
  for (const char *name : rules) {
    StringHash rule;
    if (TLIBCFileGetSection(kRouterRules, name, &rule.get) < 1)
      return FAILED_BY("Section not found or failed to get section(%s) from %s", name, kRouterRules), false;
    // A rule without a service_id belongs to nobody who could be left out, so it is compared in
    // any case.
    if (rule["service_id"] && question.Skips(rule["service_id"])) continue;
    // Both ports of a rule are compared: one with s_port 8080 and r_port 80 is in the way of a
    // request for either number.
    for (const char *key : {"s_port", "r_port"})
      if (!rule["protocol name"] || !rule[key])
        return FAIL(kErrMalformed, "A rule of %s lacks its %s", kRouterRules, key), false;
      else if (!Compare(question, rule[key], common))
        return false;
  }
  return true;
}

using Services = Owned<TEBO_FW_SERVICE, TEBOFwServiceFree>;

bool CompareServices(const Question &question, const Services &services, PortRanges *common) {
  for (const TEBO_FW_SERVICE *service = services.get(); service; service = service->next) {
    // The masks must share a bit: a service on TCP alone doesn't hinder a request for UDP alone.
    if (question.Skips(service->name) || !(service->dstProtocol & question.protocols) || !service->dstPorts) continue;
    for (int i = 0; i < service->dstPorts->count; i++)
      if (!Compare(question, service->dstPorts->items[i], common)) return false;
  }
  return true;
}

// The ports of the system's own services that a setting decides on.
bool CompareSettings(const Question &question, PortRanges *common) {
  // A row has up to two service names, the key of the port and, for a range, the key of its end.
  // With ftplowport 5000 and ftphighport 5010 the text compared is "5000-5010"; a row without
  // `last` and with port 21 gives "21-21".
  constexpr struct {
    const char *service, *also, *key, *last;
  } kKeys[] = {{"ftp", "", "ftpport", nullptr},
               {"ftp", "", "ftplowport", "ftphighport"},
               {"http_extra", "http", "httpport", nullptr},
               {"qmx", "", "admin_port", nullptr},
               {"qmx_https", "", "secure_admin_port", nullptr},
               {"webdav_http", "", "WebDavPort", nullptr},
               {"webdavs_https", "", "secure_WebDavPort", nullptr},
               {"syslog_server", "", "syslogport", nullptr}};
  StringHash settings;
  // A failure counts only when the file is there; without settings there is nothing to compare.
  if (TLIBCFileGetKeys(kSettings, nullptr, &settings.get, "=") < 0 && access(kSettings, F_OK) == 0)
    return FAILED_BY("Failed to get the ports from [%s].", kSettings), false;
  for (const auto &row : kKeys) {
    const char *first = settings[row.key], *last = row.last ? settings[row.last] : first;
    // A port that isn't set, or a range that lacks one of its ends, is passed over and is no
    // error.
    if (question.Skips(row.service) || question.Skips(row.also) || !first || !*first || !last || !*last) continue;
    if (!Compare(question, Format("%s-%s", first, last).c_str(), common))
      return FAILED("Failed to get the port of service [%s]", row.key), false;
  }
  return true;
}

// The web sites of users have ports of their own in two files.
std::optional<std::vector<int>> SitePorts(const char *path) {
  const auto setting = KeyValue(kSettings, "maxvhost");
  // Without the setting the limit is 30. A setting that ParseNumber can't take becomes 0 and is
  // refused below, just as 101 is.
  const int most = setting ? ParseNumber(*setting).value_or(0) : 30;
  if (most < 1 || most > 100) return FAIL(kErrBadParameter, "wrong max vhost num: %d", most);
  // The buffer has room for as many ports as the call is told, and is then cut to the count that
  // it returns.
  std::vector<int> ports(static_cast<size_t>(most));
  const int count = TEBOVHostPortGet(path, ports.data(), most);
  if (count < 0) return FAIL(kErrCommand, "TEBOVHostPortGet() failed!! file[%s]", path);
  ports.resize(static_cast<size_t>(count));
  return ports;
}

constexpr uint32_t kProtocols[] = {SERVICE_PORT_TCP, SERVICE_PORT_UDP};

// The open ports that are no hindrance, since the services that are left out have them. By protocol.
struct OwnPorts {
  PortRanges ranges[2];
  // The protocol serves as an index, so it must be a single bit: 1 gives ranges[0] and 2 gives
  // ranges[1]. A mask of both, 3, would point past the array.
  PortRanges &Of(uint32_t protocol) { return ranges[protocol - 1]; }
  bool Have(uint32_t protocol, int port) {
    const auto has = [&](const PortRange &range) { return range.Has(static_cast<uint32_t>(port)); };
    return std::any_of(Of(protocol).begin(), Of(protocol).end(), has);
  }
};

// Whether the web sites of users have a port of ours: 1, 0 or -1. Those of a web server that is left out are its own.
int IsUsedBySites(const Question &question, OwnPorts *own) {
  // A web server is left out when either of its names is. The one for https has a single name, so
  // it stands there twice.
  constexpr struct {
    const char *path, *service, *also;
  } kSites[] = {{"/etc/httpd/sites-enabled-user/httpd-vhost.conf-user", "http", "http_extra"},
                {"/etc/httpd/sites-enabled-user/httpd-ssl-vhost.conf-user", "https", "https"}};
  for (const auto &file : kSites) {
    const auto ports = SitePorts(file.path);
    if (!ports) return -1;
    const bool isOwn = question.Skips(file.service) || question.Skips(file.also);
    for (const int port : *ports) {
      const PortRange range{static_cast<uint32_t>(port), static_cast<uint32_t>(port)};
      // Own ports are collected for IsOpen, which would otherwise take the listening web server
      // for a stranger. A port of other sites settles the question at once, but only when TCP is
      // asked about.
      if (isOwn)
        own->Of(SERVICE_PORT_TCP).push_back(range);
      else if (question.protocols & SERVICE_PORT_TCP && !CommonPorts(question.ports, {range}).empty())
        return 1;
    }
  }
  return 0;
}

// Services that aren't skipped end the inner loop before its first round. A port served by TCP and
// UDP goes into both lists. Texts that can't be parsed add nothing here, while in Compare they are
// a failure.
void AddPortsOfSkipped(const Question &question, const Services &services, OwnPorts *own) {
  for (const TEBO_FW_SERVICE *service = services.get(); service; service = service->next)
    for (int i = 0; question.Skips(service->name) && service->dstPorts && i < service->dstPorts->count; i++)
      for (const PortRange &range : ParsePortRanges(service->dstPorts->items[i], '-').value_or(PortRanges()))
        for (const uint32_t protocol : kProtocols)
          if (service->dstProtocol & protocol) own->Of(protocol).push_back(range);
}

// Whether a program listens on one of the ports, which isn't among the own ones: 1, 0 or -1.
int IsOpen(const PortRange &ports, uint32_t protocol, OwnPorts *own) {
  std::vector<int> used(ports.last - ports.first + 1);
  // Goes in as the room in the buffer, 11 for 5000-5010, and comes back as the number of ports
  // found, which bounds the loop below.
  int count = static_cast<int>(used.size());
  if (TEBONetGetPortUsedInRange(used.data(), &count, static_cast<int>(ports.first), static_cast<int>(ports.last),
                                static_cast<int>(protocol)) < 0)
    return -1;
  // One foreign port is enough: with 80 and 81 open and only 80 among the own ones, 81 decides.
  for (int i = 0; i < count; i++)
    if (!own->Have(protocol, used[i])) return 1;
  return 0;
}

// Whether a port of ours is open, and by no service that is left out: 1, 0 or -1.
int IsInUse(const Question &question, const Services &services) {
  OwnPorts own;
  // Both 1 and -1 end the check here. This call has to come before IsOpen, because it also fills
  // `own` with the sites' ports.
  if (const int isUsed = IsUsedBySites(question, &own)) return isUsed;
  AddPortsOfSkipped(question, services, &own);
  for (const uint32_t protocol : kProtocols)
    for (const PortRange &ports : question.ports)
      if (const int isOpen = question.protocols & protocol ? IsOpen(ports, protocol, &own) : 0) return isOpen;
  return 0;
}

}  // namespace

// The text is a constant of the program, so callers must not free it. WholeOrNot uses it to save
// and restore the rules.
const char *TLIBServiceRouterBasepathGet() { return kRouterRules; }

// Gives 1 for a conflict, 0 for none and -1 on failure. Each bit of `compareWith` picks one
// comparison. The list gets the ports found in rules, services and settings; a reserved or open
// port gives 1 without adding a record.
int TLIBIsPortConflict(const char *skip, const char *ports, const char *protocols, int compareWith,
                       TEBO_SERVICE_CONF_PORT **conflicts) {
  const AsRoot root;
  if (INVALID(!skip || !ports || !protocols || !conflicts || compareWith < 1 || compareWith > 31)) return -1;
  const auto ranges = ParsePortRanges(ports);
  // A copy, since the parser takes a text that isn't const. An empty one stands for both
  // protocols.
  std::string protocolText = protocols;
  const int mask = TLIBServiceConfProtocolParse(protocolText.data());
  // A range that ends at 0 is port 0 alone. It is refused only where open ports are to be looked
  // at.
  const auto isNone = [](const PortRange &range) { return range.last == 0; };
  if (!ranges || (compareWith & SERVICE_PORT_IN_USE && std::any_of(ranges->begin(), ranges->end(), isNone)))
    return FAIL(kErrBadParameter, "illegal ports number, port=%s", ports);
  if (mask < 0) return -1;
  Question question{{}, *ranges, static_cast<uint32_t>(mask)};
  for (const std::string_view name : Split(std::string_view(skip), ", \t")) question.skip.emplace_back(name);

  // Matches just the single port 412; a wider range such as 400-420 isn't caught by this test.
  constexpr PortRange kReserved{412, 412};
  bool isTaken = std::any_of(ranges->begin(), ranges->end(), [&](const PortRange &range) {
    return range.first == kReserved.first && range.last == kReserved.last;
  });
  PortRanges common;
  Services services;
  // Needed for two purposes: to compare with the services' ports, and to know which open ports
  // belong to skipped services.
  if (compareWith & (SERVICE_PORT_FILE | SERVICE_PORT_IN_USE) && TEBOFwServiceEnum(Out(services)) < 0) return -1;
  // A failure in one comparison gives -1 even if an earlier one has found common ports.
  if ((compareWith & SERVICE_PORT_ROUTER && !CompareRouter(question, &common)) ||
      (compareWith & SERVICE_PORT_FILE && !CompareServices(question, services, &common)) ||
      (compareWith & SERVICE_PORT_SETTINGS && !CompareSettings(question, &common)))
    return -1;
  isTaken = isTaken || !common.empty();
  // Open ports are looked at only while nothing else has settled the question.
  if (compareWith & SERVICE_PORT_IN_USE && !isTaken) {
    const int used = IsInUse(question, services);
    if (used < 0) return -1;
    isTaken = used == 1;
  }
  common = JoinPorts(std::move(common));
  // PutPorts puts each record first, so the ranges go in backwards: 443 and then 80 make a list of
  // 80, 443.
  std::reverse(common.begin(), common.end());
  // The records are put before whatever *conflicts holds, so it must be null or a list. They name
  // both protocols, whatever was asked.
  if (PutPorts(common, SERVICE_PORT_SOURCE, SERVICE_PORT_TCP | SERVICE_PORT_UDP, conflicts) < 0) return -1;
  return isTaken;
}
