// The limits of traffic as a script of tc commands, which sets up a queue for each rule, and as a text for iptables-restore,
// which marks what belongs into each.
#include "common/common.h"

#include <sys/socket.h>
#include <tebosdk/net.h>
#include <tebosdk/pppoe.h>
#include <tebosdk/wireless.h>

#include "common/interface_names.h"
#include "firewall/firewall_internal.h"
#include "firewall/firewall_options.h"

namespace {

// Turns the traffic rules of each adapter into tc scripts and iptables-restore texts.
// TEBOFwTcRulesDump walks the adapters, and AddAdapter builds for each a tree in memory: a root
// queue, a class for each enabled rule and a leaf below it. The mark ties the two outputs
// together: MarkLines puts it on packets, and a filter in the script sends packets with that mark
// to the class. Rates are shared out once an adapter's classes are complete, and files are written
// once all adapters are done.
constexpr uint32_t kMostRate = 4294967;
// The first adapter's queue is "11:", its first rule's class "11:101" and that class's leaf
// "1001:". The second rule gets 102 and 1002.
constexpr int kFirstRoot = 11, kFirstClass = 101, kFirstLeaf = 1001;
constexpr char kPppoe[] = "pppoe";
constexpr char kChain[] = "TC_POSTROUTING";  // a chain of its own: loading it replaces no other program's rules

using QDiscs = Owned<TEBO_FW_TC_QDISC, TEBOFwTcQdiscFree>;

template <class Record>
Record *NewRecord(Record **end) {
  return *end = static_cast<Record *>(calloc(1, sizeof(Record)));
}
template <size_t size>
void Print(char (&text)[size], const std::string &value) {
  CopyText(text, size, value);
}

// The adapters that may have rules: interfaces, and a word for the dialled connection.
std::vector<std::string> ListAdapters() {
  std::vector<std::string> adapters;
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_LINKS);
  // A failed listing is recorded, and the other adapters are still listed. The count is negative
  // then, hence the max below.
  if (count < 0) FAILED_BY("Failed to TLIBNetGetInterfaceInfo(%d)", count);
  adapters.reserve(std::max(count, 0) + 2);
  for (int i = 0; i < count; i++) adapters.emplace_back(interfaces[i].name);
  if (TLIBCSupportGet("support_wireless") && TEBOWirelessIsSupported() > 0) {
    const char *wireless = TEBOWirelessInterfaceGet();
    if (wireless && std::find(adapters.begin(), adapters.end(), wireless) == adapters.end())
      adapters.emplace_back(wireless);
  }
  adapters.emplace_back(kPppoe);
  return adapters;
}

// The interface of an adapter, when it is up; else an empty text.
std::string DeviceOf(const std::string &adapter) {
  char device[IFNAMSIZ];
  if (adapter == kPppoe) {  // whichever is dialled
    int *ids = nullptr;
    const int count = TEBOPPPoEServIds(&ids);
    const Heap<int> owner(ids);
    const KeepRecord keep;
    // none_of stops at the first id that has an interface, with its name left in device. When no
    // id has one, there is no device to return.
    if (std::none_of(ids, ids + std::max(count, 0),
                     [&](int id) { return TEBOPPPoEIntfGet(device, sizeof device, id) == 0; }))
      return {};
  } else if (adapter.starts_with(kPppoe)) {
    if (TEBOPPPoEIntfGet(device, sizeof device, atoi(adapter.c_str() + strlen(kPppoe))) < 0) return {};
  } else if (adapter.starts_with("ppp") && (adapter.size() != 6 || atoi(adapter.c_str() + 3) <= 99)) {
    return {};
  } else {
    CopyText(device, sizeof device, adapter);
  }
  return IsInterfaceName(device) && TEBONetIsIFUp(device) == 1 ? device : "";
}

// What a rule's traffic is known by: its ports for one protocol, or nothing for all traffic.
std::vector<std::string> Matches(const TEBO_FW_TC_RULE &rule, const FwPorts &ports, TEBO_FW_SERVICE *services) {
  // One blank match and not an empty list: MarkLines loops over the matches, and without one it
  // would write no lines.
  if (ports.kind == FW_PORTS_ALL) return {" "};
  std::vector<std::string> matches;
  // A custom rule gives its ports in the rounds that its protocol bits name, 3 meaning both. A
  // service goes by its own dstProtocol instead, and one that is undefined or unsupported adds no
  // ports.
  for (const auto &[bit, protocol] : {std::pair(1U, "-p tcp"), std::pair(2U, "-p udp")}) {
    std::vector<std::string> items;
    if (ports.kind == FW_PORTS_CUSTOM && static_cast<unsigned>(rule.protocol) & bit) items = ports.items;
    if (ports.kind == FW_PORTS_SERVICE)
      for (const std::string &name : ports.items) {
        const TEBO_FW_SERVICE *service = TEBOFWServiceFind(services, name.c_str());
        if (service && service->supported && service->dstPorts && service->dstProtocol & bit)
          items.insert(items.end(), service->dstPorts->items, service->dstPorts->items + service->dstPorts->count);
      }
    // What a service sends leaves from the ports where it is reached.
    const bool isSource = ports.kind == FW_PORTS_SERVICE || ports.isSource;
    for (const std::string &option : PortOptions(items, isSource))
      matches.push_back(Format("%s %s", protocol, option.c_str()));
  }
  return matches;
}

// "ALL::src", "SELF:777:src" or "SYS:cifs:dest"; without a direction the ports are those that the traffic comes from.
std::optional<FwPorts> ParseTrafficPorts(const char *text) {
  // ParseRulePorts takes "ALL" only as the whole text, so "ALL::src" has to be caught here.
  const bool isAll = strncasecmp(text, "ALL", 3) == 0 && (text[3] == '\0' || text[3] == ':');
  FwPorts ports = isAll ? FwPorts{FW_PORTS_ALL, {}, true} : ParseRulePorts(text);
  const char *rest = strchr(text, ':');
  const char *direction = rest ? strchr(rest + 1, ':') : nullptr;
  if (!direction) ports.isSource = true;
  // Refused are unknown kinds, reserved ones, and a text that ends with its second colon, as
  // "SELF:777:".
  if (ports.kind && ports.kind != FW_PORTS_RESERVED && !(direction && !direction[1])) return ports;
  return FAIL(kErrMalformed, "port format should be one of ALL/SELF/SYS, ex: ALL::src, SELF:777:src, SYS:cifs:dest"),
         std::nullopt;
}

// The lines that mark a rule's traffic; the first rule that fits a packet counts.
std::string MarkLines(const std::string &device, const TEBO_FW_TC_RULE &rule, TEBO_FW_SERVICE *services,
                      const char *mark, bool isV6) {
  const auto ports = ParseTrafficPorts(rule.ports);
  const auto address = ParseAddress(rule.source, rule.ipDirection != 0);
  const int family = isV6 ? AF_INET6 : AF_INET;
  // An address of one family gives no lines in the other's text; one with family 0 goes into both.
  if (!ports || !address || (address->family && address->family != family)) return {};
  std::string lines;
  // Each match and peer gives two lines. MARK doesn't end the walk through a chain, so RETURN
  // follows under the same conditions; without it a later rule could overwrite the mark.
  for (const std::string &match : Matches(rule, *ports, services))
    for (const std::string &peer : address->texts[isV6])
      for (const std::string &target : {Format("MARK --set-xmark %s", mark), std::string("RETURN")})
        lines +=
            Format("-A %s -o %s %s %s -j %s\n", kChain, device.c_str(), match.c_str(), peer.c_str(), target.c_str());
  return lines;
}

// The limits of an adapter's classes, and of all together. 0, or why they can't be: -2, -3.
int ShareRates(TEBO_FW_TC_QDISC *root) {
  // A double holds sums beyond 32 bits, so a total that is too large is noticed instead of
  // wrapping round.
  double sum = 0;
  uint32_t largest = 0;
  int unlimited = 0;
  for (const TEBO_FW_TC_CLASS *each = root->classes; each; each = each->next) {
    sum += each->ceil;
    largest = std::max(largest, each->ceil);
    unlimited += each->ceil == 0;
  }
  if (sum > kMostRate)
    return FAIL(kErrBadParameter, "illegal tc value: manual maxTotal(%f) larger than TC_VALUE_MAX(%u)", sum, kMostRate),
           -2;
  // A limit of 0 means none, and such classes share what is left: limits of 1000, 0 and 0 leave
  // 4293967 for two, so 2146983 each. A share below the largest set limit is refused, as a rule
  // without a limit would get less than one with: 3000000 and 0 leave a share of 1294967 and fail.
  const uint32_t share = unlimited ? static_cast<uint32_t>((kMostRate - sum) / unlimited) : 0;
  if (unlimited && share < largest)
    return FAIL(kErrBadParameter, "illegal tc value: maxValue(%u) larger than avgUnlimitValue(%u)", largest, share), -3;
  for (TEBO_FW_TC_CLASS *each = root->classes; each; each = each->next)
    if (each->ceil == 0) each->ceil = share;
  // The root gets the sum when each class has a limit, so 1000 and 500 give 1500; one class
  // without a limit lifts it to kMostRate.
  root->rootClass->rate = root->rootClass->ceil = unlimited ? kMostRate : static_cast<uint32_t>(sum);
  return 0;
}

bool AddClass(TEBO_FW_TC_QDISC *root, TEBO_FW_TC_CLASS **end, const TEBO_FW_TC_RULE &rule) {
  const int n = root->classCount;
  TEBO_FW_TC_CLASS *added = NewRecord(end);
  TEBO_FW_TC_QDISC *leaf = added ? NewRecord(&added->leaf) : nullptr;
  if (!leaf) return false;
  Print(added->parent, Format("%s:1", root->handle));
  Print(added->classid, Format("%s:%d", root->handle, kFirstClass + n));
  // Marks start at 101 again for each adapter. They may repeat because MarkLines binds its lines
  // to one device with -o.
  Print(added->mark, std::to_string(kFirstClass + n));
  Print(added->kind, "htb");
  added->rate = static_cast<uint32_t>(std::max(rule.minrate, 1));  // tc refuses a class without any
  // A negative limit counts as none, and ShareRates replaces the 0 later.
  added->ceil = static_cast<uint32_t>(std::max(rule.maxrate, 0));
  // htb serves lower numbers first, so an earlier rule goes before a later one.
  added->prio = n;
  Print(leaf->dev, root->dev);
  Print(leaf->parent, added->classid);
  Print(leaf->handle, std::to_string(kFirstLeaf + n));
  Print(leaf->kind, "sfq");
  root->classCount++;
  return true;
}

// Opens both scripts: ScriptOf has to take away the old root before it adds its own, and the reset
// script does nothing more.
std::string ResetLines(const TEBO_FW_TC_QDISC &root) {
  return Format("\n######## Begin of %s #######\n#reset %s\ntc qdisc del dev %s root", root.dev, root.dev, root.dev);
}

std::string ScriptOf(const TEBO_FW_TC_QDISC &root, bool withV6) {
  const char *dev = root.dev, *handle = root.handle;
  std::string text = ResetLines(root);
  text += Format("\n\n#add root qdisc\ntc qdisc add dev %s root handle %s: htb default 500 r2q 1", dev, handle);
  text += Format(
      "\n\n#add level 1 class\ntc class add dev %s parent %s: classid %s htb rate %ukbps ceil %ukbps quantum 2048", dev,
      handle, root.rootClass->classid, root.rootClass->rate, root.rootClass->ceil);
  // The calls below follow the tree downwards, because tc wants a parent to exist before its
  // children; the filters come last, as they point to the classes. To tc, kbps means kilobytes per
  // second.
  const auto forEach = [&](const char *title, const auto &line) {
    text += Format("\n\n#add %s", title);
    for (const TEBO_FW_TC_CLASS *each = root.classes; each; each = each->next) text += line(*each);
  };
  forEach("level 2 class", [dev](const TEBO_FW_TC_CLASS &each) {
    return Format("\ntc class add dev %s parent %s classid %s htb rate %ukbps ceil %ukbps prio %d quantum 2048", dev,
                  each.parent, each.classid, each.rate, each.ceil, each.prio);
  });
  forEach("leaf qdisc", [dev](const TEBO_FW_TC_CLASS &each) {
    return Format("\ntc qdisc add dev %s parent %s handle %s: sfq", dev, each.leaf->parent, each.leaf->handle);
  });
  forEach("filter", [&](const TEBO_FW_TC_CLASS &each) {
    std::string lines;
    // The third character tells the words apart: it ends "ip" but is a "v" in "ipv6", so the IPv4
    // filter is written in either case. The handle of a fw filter is the mark it looks for.
    for (const char *protocol : {"ip", "ipv6"})
      if (withV6 || protocol[2] == '\0')
        lines += Format("\ntc filter add dev %s parent %s: protocol %s handle %s fw classid %s", dev, handle, protocol,
                        each.mark, each.classid);
    return lines;
  });
  return text + Format("\n######## End of %s #######\n", dev);
}

struct Dump {
  std::string marks[2];  // IPv4 and IPv6
  // Counts rules that got lines, not the lines themselves. Like marks, it is indexed by isV6.
  int counts[2];
  QDiscs roots;
};

// The queue and the marks of one adapter. 0 or a failure's code.
int AddAdapter(const char *folder, const std::string &adapter, int position, TEBO_FW_SERVICE *services,
               TEBO_FW_TC_QDISC *root, bool withV6, Dump *dump) {
  const std::string device = DeviceOf(adapter);
  // An adapter without a device is no failure: its queue stays in the list without classes, and
  // WriteScripts passes over it.
  if (device.empty()) return 0;
  Print(root->dev, device);
  Print(root->handle, std::to_string(position + kFirstRoot));
  Print(root->kind, "htb");
  Owned<TEBO_FW_TC_ADAPTER_RULES, TEBOFwTcRulesFreeByAdapter> rules;
  if (TEBOFwTcRuleGetByAdapter(folder, adapter.c_str(), Out(rules)) < 0)
    return FAILED("Failed to get rules from adapter %s", adapter.c_str());
  for (std::string &marks : dump->marks) marks += Format("#%s \n", adapter.c_str());
  TEBO_FW_TC_CLASS **end = &root->classes;
  for (const TEBO_FW_TC_RULE *rule = rules->rules; rule; rule = rule->next) {
    if (!rule->enabled) continue;
    if (!AddClass(root, end, *rule)) return RECORD(kErrNoMemory);
    for (const bool isV6 : {false, true}) {
      // *end is the class that AddClass has just hung there, so its mark must be read before end
      // moves on.
      const std::string lines = MarkLines(device, *rule, services, (*end)->mark, isV6);
      dump->marks[isV6] += lines;
      dump->counts[isV6] += !lines.empty() && (!isV6 || withV6);
    }
    end = &(*end)->next;
  }
  if (root->classCount == 0) return 0;
  if (!NewRecord(&root->rootClass)) return RECORD(kErrNoMemory);
  Print(root->rootClass->classid, Format("%s:1", root->handle));
  Print(root->rootClass->kind, "htb");
  // Comes last, since the shares depend on the limits of all the adapter's classes.
  return ShareRates(root);
}

int WriteScripts(const char *path, const TEBO_FW_TC_QDISC *roots, bool withV6) {
  std::string script, reset;
  for (const TEBO_FW_TC_QDISC *root = roots; root; root = root->next) {
    if (root->classCount == 0) continue;
    script += ScriptOf(*root, withV6);
    reset += ResetLines(*root) + Format("\n######## End of %s #######\n", root->dev);
  }
  // Without classes neither script is written, and files from an earlier dump stay as they are.
  if (script.empty()) return 0;
  for (const auto &[file, text] :
       {std::pair(std::string(path), script), std::pair(std::string(path) + ".reset", reset)})
    if (const int code = ReplaceFile(file, text)) return FAIL(code, "Fail to dump %s", file.c_str());
  return 0;
}

}  // namespace

// Calls TEBOFwTcQdiscFree and is called by it, down the tree from queue to class to leaf. That
// ends at the leaves, which AddClass gives no classes.
void TEBOFwTcClassFree(TEBO_FW_TC_CLASS *list) {
  while (list) {
    TEBOFwTcQdiscFree(list->leaf);
    free(std::exchange(list, list->next));
  }
}

void TEBOFwTcQdiscFree(TEBO_FW_TC_QDISC *list) {
  while (list) {
    TEBOFwTcClassFree(list->rootClass);
    TEBOFwTcClassFree(list->classes);
    free(std::exchange(list, list->next));
  }
}

int TEBOFwTcRulesDump(const char *folder, const TEBO_FW_TC_DUMP_FILES *files) {
  const AsRoot asRoot;
  if (!folder || !files || !files->ipv4 || !files->script) return FAIL(kErrBadParameter, "Bad parameters");
  if (IsSBInRouterMode()) return RECORD(kErrNotSupported);
  const FwServices services = EnumFwServices();
  if (!services) return -1;
  Dump dump = {};
  TEBO_FW_TC_QDISC *last = nullptr;
  int position = 0;
  for (const std::string &adapter : ListAdapters()) {
    auto *const root = static_cast<TEBO_FW_TC_QDISC *>(calloc(1, sizeof(TEBO_FW_TC_QDISC)));
    if (!root) return RECORD(kErrNoMemory);
    // Linked in before AddAdapter fills it, so that dump.roots frees it on an early return.
    if (last)
      last->next = root;
    else
      dump.roots.reset(root);
    last = root;
    if (const int code = AddAdapter(folder, adapter, position++, services.get(), root, files->ipv6, &dump)) return code;
  }
  if (WriteScripts(files->script, dump.roots.get(), files->ipv6) < 0) return -1;
  int count = 0;
  for (const bool isV6 : {false, true}) {
    const char *path = isV6 ? files->ipv6 : files->ipv4;
    if (!path || dump.counts[isV6] == 0) continue;
    // The chain is declared, POSTROUTING is made to jump to it, and the marks fill it. COMMIT is
    // what makes iptables-restore apply the table.
    const std::string text =
        Format("*mangle\n:%s - [0:0]\n-A POSTROUTING -j %s\n%sCOMMIT\n", kChain, kChain, dump.marks[isV6].c_str());
    if (const int code = ReplaceFile(path, text)) return FAIL(code, "Failed to write %s, errno=%m", path);
    count += dump.counts[isV6];
  }
  // A rule with lines in both texts counts twice here.
  return count;
}
