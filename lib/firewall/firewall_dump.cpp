// The rules as a text for iptables-restore, and one for ip6tables-restore.
#include "common/common.h"

#include <netinet/in.h>

#include "firewall/firewall_internal.h"
#include "firewall/firewall_options.h"

namespace {

// RETURN gives no verdict and hands the packet back to the calling chain. AddServices compares a
// rule's target with kAccept by address, so a target must point to one of these arrays, not to an
// equal text.
constexpr char kAccept[] = "-j RETURN", kDrop[] = "-j DROP";

// Services that are protocols of their own beside TCP and UDP.
constexpr struct {
  const char *service;
  // A service with one protocol has 0 in the second place, which AddServices skips.
  int protocols[2];
} kRawProtocols[] = {{"vpn_server_pptp", {IPPROTO_GRE}}, {"vpn_server_ipsec", {IPPROTO_ESP, IPPROTO_AH}}};

// One rule, as far as all of its lines have it.
struct Options {
  std::string interface;
  std::vector<std::string> sources;  // a line for each
  std::string destination;
  const char *target;
  bool isForAll, isForRouter;  // reached here or through here; only here
};

// Where answers arrive: at the ports that the kernel gives to clients.
std::string ClientPorts() {
  const std::string range = ReadFirstLine("/proc/sys/net/ipv4/ip_local_port_range").value_or("");
  const auto ends = Split(std::string_view(range));
  // "32768 60999" becomes "32768-60999", and the same range stands in when the file can't be read.
  return ends.size() == 2 ? Format("%d-%d", ParseNumber(ends[0]).value_or(0), ParseNumber(ends[1]).value_or(0))
                          : "32768-60999";
}

// Grows the text line by line and counts the rules that gave a line. The count decides later
// whether the text is written at all.
class RestoreText {
 public:
  explicit RestoreText(bool isV6) : isV6_(isV6) {}

  void Add(const char *line) { text.append(line).append(" \n"); }

  // Writes a line for each source in each chain that the rule concerns: two sources and a rule for
  // all make four. Without a source nothing is written, so "from anywhere" has to be one empty
  // text.
  void AddLine(const Options &rule, const std::string &protocol, const std::string &sport, const std::string &dport) {
    const auto line = [&](const char *chain, const std::string &destination) {
      for (const std::string &source : rule.sources)
        text +=
            Format("-A %s %s %s %s%s%s %s %s %s \n", chain, rule.interface.c_str(), source.c_str(), destination.c_str(),
                   destination.empty() ? "" : " ", protocol.c_str(), sport.c_str(), dport.c_str(), rule.target);
    };
    if (!rule.isForRouter) line("FORWARD_FIREWALL", rule.destination);
    // The destination is left out here, as packets in the input chain are for this machine
    // already.
    if (rule.isForAll || rule.isForRouter) line("INPUT_FIREWALL", "");
  }

  void AddPorts(const Options &rule, const char *protocol, const std::vector<std::string> &ports, bool isSource) {
    for (const std::string &option : PortOptions(ports, isSource))
      AddLine(rule, protocol, isSource ? option : "", isSource ? "" : option);
  }

  void AddRule(const Options &rule, const TEBO_FW_RULES &record, const FwPorts &ports, TEBO_FW_SERVICE *services) {
    // A rule counts once, however many lines it has, and not at all when it adds none, as when its
    // services are all unknown.
    const size_t before = text.size();
    if (ports.kind == FW_PORTS_ALL) {
      AddLine(rule, "", "", "");
    } else if (ports.kind == FW_PORTS_CUSTOM) {
      if (record.protocol & SERVICE_PORT_TCP) AddPorts(rule, "-p tcp", ports.items, ports.isSource);
      if (record.protocol & SERVICE_PORT_UDP) AddPorts(rule, "-p udp", ports.items, ports.isSource);
      // ICMP has no ports, so its line leaves out those that the rule names.
      if (record.protocol & FW_RULE_ICMP) AddLine(rule, isV6_ ? "-p icmpv6" : "-p icmp", "", "");
    } else {
      AddServices(rule, ports.items, services);
    }
    if (text.size() > before) count++;
  }

  std::string text;
  int count = 0;

 private:
  // Any sender can use a source port that is known for answers: such packets get in only at the ports where answers
  // arrive.
  void AddAnswers(const Options &rule, const char *protocol, const std::vector<std::string> &ports) {
    // With 139 and 445 as the source ports, a packet from either gets in at 139, at 445 or in the
    // client range.
    std::vector<std::string> own = ports;
    own.push_back(clientPorts_);
    for (const std::string &from : PortOptions(ports, true))
      for (const std::string &to : PortOptions(own, false)) AddLine(rule, protocol, from, to);
  }

  void AddServices(const Options &rule, const std::vector<std::string> &names, TEBO_FW_SERVICE *services) {
    for (const auto &[bit, protocol] : {std::pair(SERVICE_PORT_TCP, "-p tcp"), std::pair(SERVICE_PORT_UDP, "-p udp")}) {
      std::vector<std::string> sources, destinations;
      for (const std::string &name : names) {
        const TEBO_FW_SERVICE *service = TEBOFWServiceFind(services, name.c_str());
        // One unknown service drops out alone; the others of the rule still get their lines.
        if (!service || !service->supported) continue;
        const PTLIBSZLIST from = service->srcPorts, to = service->dstPorts;
        if (from && service->srcProtocol & bit) {
          // Only a rule that lets in is narrowed like this. One that keeps out covers its source
          // ports whatever port the packet goes to.
          if (name == "cifs" && rule.target == kAccept)
            AddAnswers(rule, protocol, {from->items, from->items + from->count});
          else
            sources.insert(sources.end(), from->items, from->items + from->count);
        }
        if (to && service->dstProtocol & bit) destinations.insert(destinations.end(), to->items, to->items + to->count);
      }
      // Source and destination ports get lines of their own, since a line with both would match
      // only packets that fit both.
      AddPorts(rule, protocol, sources, true);
      AddPorts(rule, protocol, destinations, false);
    }
    // The name in the rule is enough here, even if the list of services lacks it.
    // "vpn_server_ipsec" gives "-p 50" and "-p 51".
    for (const auto &raw : kRawProtocols)
      if (std::find(names.begin(), names.end(), raw.service) != names.end())
        for (const int protocol : raw.protocols)
          if (protocol) AddLine(rule, Format("-p %d", protocol), "", "");
  }

  bool isV6_;
  const std::string clientPorts_ = ClientPorts();  // the same for all rules
};

// These lines stand before the adapter's rules, and the first line with a verdict or a RETURN ends
// the chain for a packet. So no rule can shut off loopback, the two bridges or, for IPv6,
// neighbour discovery.
void AddPreamble(RestoreText *text, bool isV6, bool withState) {
  text->text = "*filter\n#for internal program \n";
  // Invalid packets are dropped before the lines below can let them in, even on loopback.
  text->Add("-A INPUT_FIREWALL -m state --state INVALID -j DROP");
  text->Add("-A FORWARD_FIREWALL -m state --state INVALID -j DROP");
  text->Add("-A INPUT_FIREWALL -i lo -j ACCEPT");
  for (const char *bridge : {"lbr0", "gbr0"}) text->Add(Format("-A INPUT_FIREWALL -i %s -j RETURN", bridge).c_str());
  // For IPv4 this passes only what stays on the bridge. For IPv6 it passes all that comes in from
  // the bridge, which the DROP of AddPolicy would stop otherwise.
  for (const char *bridge : {"lbr0", "gbr0"})
    text->Add((isV6 ? Format("-A FORWARD_FIREWALL -i %s -j RETURN", bridge)
                    : Format("-A FORWARD_FIREWALL -i %s -o %s -j RETURN", bridge, bridge))
                  .c_str());
  if (isV6) {
    // Machines find each other this way, also by their global addresses. Switches ask who is in a group, such as that of each
    // neighbour, and forget who doesn't answer: these are the numbers of the question, and of joining and leaving (MLD).
    for (const char *chain : {"INPUT_FIREWALL", "FORWARD_FIREWALL"})
      for (const char *type : {"router-solicitation", "router-advertisement", "neighbour-solicitation",
                               "neighbour-advertisement", "130", "131", "132", "143"})
        text->Add(Format("-A %s -p icmpv6 --icmpv6-type %s -j RETURN", chain, type).c_str());
    text->Add(
        "-A INPUT_FIREWALL -s fe80::/10 -p udp --dport 546 -j RETURN");  // the answers to this machine's DHCP client
  }
  // Without the state lines, answers to the machine's own connections have to get through the
  // rules like other packets.
  if (!withState) return;
  text->Add("-A INPUT_FIREWALL -m state --state ESTABLISHED,RELATED -j ACCEPT");
  text->Add("-A FORWARD_FIREWALL -m state --state ESTABLISHED,RELATED -j TEBO_FORWARD_ACCEPT");
}

std::string InterfaceOption(const char *adapter) {
  // "global" sets no limit to an interface, while "eth0" gives "-i eth0".
  return strcmp(adapter, "global") == 0 ? "" : std::string("-i ") + adapter;
}

// What no rule says anything of.
void AddPolicy(RestoreText *text, const char *adapter, int policy, bool isV6, bool hasIcmp) {
  constexpr int kNone = 2;
  const Options all = {InterfaceOption(adapter), {""}, "", kAccept, true, false};
  // IPv6 depends on ICMPv6 messages such as "packet too big", so they get in ahead of the final
  // drop unless a rule deals with ICMP itself. The line isn't counted.
  if (isV6 && text->count > 0 && policy == kDeny && !hasIcmp) text->AddLine(all, "-p icmpv6", "", "");
  // Without rules only kDeny goes on to write a policy. Otherwise the count stays 0, and the dump
  // leaves the old file in place.
  if (policy == kNone || (text->count == 0 && policy != kDeny)) return;
  text->Add(Format("-A INPUT_FIREWALL %s %s", all.interface.c_str(), policy == kDeny ? kDrop : kAccept).c_str());
  // The policy's choice between letting in and keeping out doesn't reach this chain: what is left
  // is dropped for IPv6 and returned for IPv4.
  text->Add(isV6 ? "-A FORWARD_FIREWALL -j DROP" : "-A FORWARD_FIREWALL -j RETURN");
  text->count++;
}

// Puts together the text for one family: preamble, enabled rules, policy. The order carries
// meaning, as the first match decides: rules keep the order of the record, and the policy must
// come last.
RestoreText Compose(const char *adapter, const TEBO_FW_ADAPTER_RULES &rules, TEBO_FW_SERVICE *services, bool isV6,
                    bool withState) {
  RestoreText text(isV6);
  AddPreamble(&text, isV6, withState);
  text.Add(Format("#%s", adapter).c_str());
  bool hasIcmp = false;
  const int family = isV6 ? AF_INET6 : AF_INET;
  for (const TEBO_FW_RULES *rule = rules.rules; rule; rule = rule->next) {
    if (!rule->enabled) continue;
    const auto where = ParseAddresses(*rule);
    const FwPorts ports = ParseRulePorts(rule->ports);
    // A rule that can't be understood costs only itself; the others still get their lines.
    if (!where || ports.kind == 0 || rule->allow < 0 || rule->allow > 1) {
      LOG(LOG_ERR, "Bad parameters: rule %d of %s is left out", rule->id, adapter);
      continue;
    }
    // A rule whose addresses belong to no family has 0 here and goes into both texts.
    if (where->family && where->family != family) continue;
    // isV6 serves as the index, 0 or 1, and front() needs at least one text there. An empty one
    // means no limit, and only then does a rule that isn't for the router alone reach both chains.
    const std::string &to = where->destination.texts[isV6].front();
    const Options options = {InterfaceOption(adapter),
                             where->source.texts[isV6],
                             to,
                             rule->allow == FW_RULE_KEEPS_OUT ? kDrop : kAccept,
                             to.empty() && !where->isForRouter,
                             where->isForRouter};
    text.AddRule(options, *rule, ports, services);
    hasIcmp = hasIcmp || (rule->protocol & FW_RULE_ICMP);
  }
  AddPolicy(&text, adapter, rules.policy, isV6, hasIcmp);
  // iptables-restore puts the table in force at this line, and HasLastRules knows a whole file by
  // it.
  text.text += "COMMIT\n";
  return text;
}

// Whether there are rules that stay in force when no new ones are made.
bool HasLastRules() {
  // One file that was cut short is enough for false, even beside a whole one. A file that can't be
  // read isn't counted, but does no harm.
  int count = 0;
  for (const char *path : kRulesInForce) {
    const auto text = ReadFile(path);
    if (text && !text->ends_with("COMMIT\n")) return false;
    if (text) count++;
  }
  return count > 0;
}

}  // namespace

// Tries the rule in a text that is thrown away. Each item is tried alone, because a rule with one
// known and one unknown service would still get lines as a whole.
bool HasLines(const TEBO_FW_RULES &rule, Place caller) {
  const FwServices services = EnumFwServices(caller);
  if (!services) return false;
  const FwPorts ports = ParseRulePorts(rule.ports);
  RestoreText text(false);
  const auto add = [&](const FwPorts &some) {
    const int before = text.count;
    // The one empty source is needed, as AddLine writes nothing without any. With kDrop, "cifs"
    // takes the ordinary way through AddServices.
    text.AddRule({.sources = {""}, .target = kDrop}, rule, some, services.get());
    return text.count > before;
  };
  const bool has = ports.items.empty()
                       ? add(ports)
                       : std::all_of(ports.items.begin(), ports.items.end(), [&](const std::string &item) {
                           return add({ports.kind, {item}, ports.isSource});
                         });
  if (!has) FAIL_AT(caller, kErrBadParameter, "A rule for %s would filter nothing", rule.ports);
  return has;
}

int TEBOFwRulesDump(const char *folder, const TEBO_FW_DUMP_FILES *files) {
  const AsRoot root;
  if (!folder || !files || !files->ipv4) return FAIL(kErrBadParameter, "Bad parameters");
  const int hasLan = HasLanInterface();
  if (hasLan == 0 && IsLostFile(kSettings) && HasLastRules())
    return FAIL(kErrMalformed, "%s is lost: this may be a router", kSettings);
  // No LAN interface is no error: 0 goes back and no file is touched. A negative value is passed
  // on as it is.
  if (hasLan < 1) return hasLan;
  constexpr char kAdapter[] = "global";  // rules of others are kept, but not in force
  const FwServices services = EnumFwServices();
  FwAdapterRules rules;
  if (!services) return -1;
  if (TEBOFwRuleGetByAdapter(folder, kAdapter, Out(rules)) < 0)
    return FAILED("Failed to get rules from adapter %s", kAdapter);
  if (IsLostFile(RuleFile(folder, kAdapter))) {
    if (HasLastRules()) return FAIL(kErrMalformed, "The rules of %s are lost: the last ones stay in force", kAdapter);
    // With no rules left, kDeny still makes AddPolicy write its lines and count 1, so the text
    // gets written below.
    rules->policy = kDeny;  // as where there is no file
  }
  int count = 0;
  for (const bool isV6 : {false, true}) {
    const char *path = isV6 ? files->ipv6 : files->ipv4;
    if (!path) continue;
    const RestoreText text = Compose(kAdapter, *rules, services.get(), isV6, files->noState == 0);
    if (text.count == 0) continue;  // loading a text without rules would let all pass: the old one stays
    if (const int code = ReplaceFile(path, text.text)) return FAIL(code, "Failed to write %s, errno=%m", path);
    // Both families add up: three rules that fit either and a policy give 4 + 4 = 8.
    count += text.count;
  }
  return count;
}
