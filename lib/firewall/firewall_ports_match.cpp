// Whether the rules let a service's ports in, and whether this machine is a router, where rules count at all.
#include "common/common.h"

#include <tebosdk/steps/firewall.h>

#include "common/config_text.h"
#include "common/port_ranges.h"
#include "firewall/firewall_internal.h"

namespace {

using ServicePorts = Owned<TEBO_SERVICE_CONF_PORT, TEBOServiceConfPortsFree>;

constexpr const char *kBridges[] = {"lbr0", "gbr0"};  // to the networks behind a router

// The end counts for a range alone; a single port ends where it begins.
uint32_t Last(const TEBO_SERVICE_CONF_PORT &port) { return port.kind ? port.end : port.begin; }

// 1 when the service may be reached, 0 when not, -1.
int IsLetIn(const char *service, Place caller = Here()) {
  const FwServices services = EnumFwServices(caller);
  ServicePorts ports;
  if (!services) return -1;
  // convertServToPorts gives 0 and no list for a name it doesn't find, so the pointer has to be
  // tested as well as the result.
  if (convertServToPorts(service, services.get(), Out(ports)) < 0 || !ports)
    return FAIL_AT(caller, kErrNotFound, "Failed to convertServToPorts()");
  FwAdapterRules rules;
  if (TEBOFwRuleGetByAdapter(kFirewall, "global", Out(rules)) < 0) return -1;
  for (TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next) {
    if (!rule->enabled) continue;
    const int isMatch = RulePortIsMatch(rule, static_cast<unsigned>(rule->protocol), ports.get(), services.get());
    if (isMatch < 0) return FAIL_AT(caller, kErrMalformed, "Failed to check port match");
    // Sharing one port with the rule is enough: a service with several ports is judged by the
    // first rule that touches any of them.
    if (isMatch) return rule->allow != FW_RULE_KEEPS_OUT;
  }
  return rules->policy != 1;
}

}  // namespace

int ConvertStrToPorts(char *text, TEBO_SERVICE_CONF_PORT *port) {
  if (!text || !port) return FAIL(kErrBadParameter, "Bad parameters");
  const auto ranges = ParsePortRanges(text, '-');
  // Port 0 and lists such as "80,443" are refused, and port is left as it was.
  if (!ranges || ranges->size() != 1 || ranges->front().first == 0) return FAIL(kErrBadParameter, "Bad parameters");
  // The dash decides the kind, not the numbers: "80" is a single port, "80-80" a range from 80 to
  // 80. Protocol, direction and next are not set here; they stay what the caller made them.
  port->kind = strchr(text, '-') != nullptr;
  port->begin = ranges->front().first;
  port->end = ranges->front().last;
  return 0;
}

// Both ends belong to a range: 80-90 and 90-100 meet at 90 and give 1, while 80-90 and 91-100 give
// 0.
int RangePortComp(int first1, int last1, int first2, int last2) { return first2 <= last1 && first1 <= last2; }

int PortsComp(PTLIBSZLIST texts, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports) {
  if (!texts || !ports) return FAIL(kErrBadParameter, "Bad parameters");
  for (int i = 0; i < texts->count; i++) {
    TEBO_SERVICE_CONF_PORT own = {};
    if (ConvertStrToPorts(texts->items[i], &own) < 0) continue;  // it is in no rule that is in force, either
    // Protocols are bits, so one in common is enough. Every port of the service is compared with
    // this text, and the first overlap ends the search.
    for (const TEBO_SERVICE_CONF_PORT *port = ports; port; port = port->next)
      if (port->protocol & protocol && own.begin <= Last(*port) && port->begin <= own.end) return 1;
  }
  return 0;
}

int SysPortIsMatch(const char *names, const TEBO_SERVICE_CONF_PORT *ports, TEBO_FW_SERVICE *services) {
  if (!names || !ports || !services) return FAIL(kErrBadParameter, "Bad parameters");
  for (const std::string_view name : Split(std::string_view(names), ",")) {
    const TEBO_FW_SERVICE *service = TEBOFWServiceFind(services, std::string(name).c_str());
    // A name that isn't known, or has no destination ports, is passed over; the other names of the
    // rule can still match.
    if (!service || !service->dstPorts) continue;
    // The protocol comes from the service that is named, not from the rule. Anything but 0 is
    // handed on at once, an error of -1 included.
    if (const int isMatch = PortsComp(service->dstPorts, service->dstProtocol, ports)) return isMatch;
  }
  return 0;
}

int CustomPortIsMatch(char *text, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports) {
  // Of "80,443:dst" the part before the colon is compared. A text without a colon is malformed.
  const char *end = text ? strchr(text, ':') : nullptr;
  if (!end) return FAIL(kErrMalformed, "format error: ()");
  if (!end[1] || strcasecmp(end + 1, "src") == 0) return 0;  // a service is known by where it is reached
  StringList texts;
  // The ports are split from a copy, so the rule's own text keeps its colon.
  if (TLIBCStrTok(std::string(text, static_cast<size_t>(end - text)).c_str(), ",", &texts.get) < 0)
    return FAILED("TLIBCStrTok fail for (%s)", text);
  const int isMatch = PortsComp(texts.get, protocol, ports);
  return isMatch < 0 ? FAILED_BY("Fail to compare ports") : isMatch;
}

int RulePortIsMatch(TEBO_FW_RULES *rule, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports,
                    TEBO_FW_SERVICE *services) {
  if (!rule || !rule->ports || !ports) return FAIL(kErrBadParameter, "Bad parameters");
  // Each kind but the first is compared by what follows the first colon of the text. A rule for
  // all ports matches without a look at the protocol.
  switch (ParseRulePorts(rule->ports).kind) {
    case FW_PORTS_ALL:
      return 1;
    case FW_PORTS_CUSTOM:
      return CustomPortIsMatch(strchr(rule->ports, ':') + 1, protocol, ports);
    case FW_PORTS_SERVICE:
    case FW_PORTS_RESERVED:
      return SysPortIsMatch(strchr(rule->ports, ':') + 1, ports, services);
    default:
      return FAIL(kErrBadParameter, "Bad parameters: %s", rule->ports);
  }
}

int convertServToPorts(const char *name, TEBO_FW_SERVICE *services, TEBO_SERVICE_CONF_PORT **out) {
  if (INVALID(!name || !out)) return -1;
  const TEBO_FW_SERVICE *service = TEBOFWServiceFind(services, name);
  // An unknown service is no error, but *out is not set. Callers must start with a null one and
  // test it afterwards.
  if (!service) return 0;
  if (!service->dstPorts) return FAIL(kErrNotFound, "Failed to get fw ports");
  ServicePorts ports;
  for (int i = 0; i < service->dstPorts->count; i++) {
    TEBO_SERVICE_CONF_PORT port = {};
    port.direction = SERVICE_PORT_DESTINATION;
    port.protocol = service->dstProtocol & 3;
    // TEBOServiceComposePortInfo may change the head of the list, so ownership is let go for the
    // call and taken back before the result is tested. Otherwise a failure would leak the ports
    // gathered so far.
    TEBO_SERVICE_CONF_PORT *list = ports.release();
    const int result = ConvertStrToPorts(service->dstPorts->items[i], &port) < 0
                           ? FAILED_BY("Failed to convert str (%s) to ports", service->dstPorts->items[i])
                           : TEBOServiceComposePortInfo(&port, &list);
    ports.reset(list);
    if (result < 0) return -1;
  }
  *out = ports.release();
  return 0;
}

int TEBOFwPortsCheckAllowByAdapter(const char *adapter, const char *service) {
  const int hasLan = HasLanInterface();
  // Without the first bridge the rules don't count: everything is allowed here, and the deny check
  // below gives 0 to match.
  if (hasLan < 1) return hasLan < 0 ? -1 : 1;
  if (!service) return FAIL(kErrBadParameter, "Bad parameters");
  // The adapter doesn't choose the rules, as IsLetIn reads the "global" ones. Leaving it null just
  // adds this question: with no rule file at all, nothing is kept out.
  if (!adapter) {
    StringList adapters;
    if (getAllAdapters(kFirewall, &adapters.get) < 0) return -1;
    if (adapters.size() == 0) return 1;
  }
  return IsLetIn(service);
}

int TEBOFwPortsCheckDenyByAdapter(const char *adapter, const char *service) {
  const int hasLan = HasLanInterface();
  if (hasLan < 1) return hasLan;
  if (INVALID(!adapter || !service)) return -1;
  const int isLetIn = IsLetIn(service);
  // The error is sorted out before the negation, since !-1 is 0 and would read as "not denied".
  return isLetIn < 0 ? -1 : !isLetIn;
}

int IsSBInRouterMode() {
  const AsRoot root;
  const auto settings = ReadFile(kSettings);
  if (!settings) return FAIL(kErrRead, "Failed to read %s, errno=%m", kSettings);
  // Both settings are needed: a machine set to "router" doesn't count as one unless it also
  // supports the setting.
  return strcasecmp(KeyOf(*settings, "support_net_topology").c_str(), "yes") == 0 &&
         strcasecmp(KeyOf(*settings, "net_topology").c_str(), "router") == 0;
}

int NatIfGet(PTLIBSZLIST *interfaces) {
  const AsRoot root;
  // The bridges are added to a list that the caller has made; this one doesn't create it.
  if (INVALID(!interfaces || !*interfaces)) return -1;
  int count = 0;
  const int isRouter = IsSBInRouterMode();
  if (isRouter < 1) return isRouter;
  for (const char *bridge : kBridges) {
    // Linux has an entry here for each network interface, so a bridge that isn't set up is left
    // out. On a router the result can therefore be 0, 1 or 2.
    if (access(Format("/sys/class/net/%s", bridge).c_str(), F_OK) != 0) continue;
    if (TLIBCSzListPush(interfaces, bridge) < 0) return RECORD(kErrNoMemory);
    count++;
  }
  return count;
}

int IsRouterAdapter(const char *adapter) {
  StringList interfaces;
  // On a machine that is no router the list stays empty, so the answer is 0 and not an error.
  if (INVALID(!adapter) || NatIfGet(&interfaces.get) < 0) return FAILED("Failed to call NatIfGet()");
  return std::any_of(interfaces.begin(), interfaces.end(),
                     [adapter](const char *each) { return strcasecmp(each, adapter) == 0; });
}

int HasLanInterface() {
  StringList interfaces;
  // Just the first bridge counts: a router that has gbr0 alone gives 0.
  return NatIfGet(&interfaces.get) < 0 ? -1 : interfaces.Has(kBridges[0]);
}
