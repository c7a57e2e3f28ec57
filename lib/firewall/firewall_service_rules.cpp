// Rules that name services: their ports read "SYS:ssh,ftp". Those that begin with "RESERVED:" stand in front of all others.
#include "common/common.h"
#include "firewall/firewall_internal.h"

namespace {

// Adds services to firewall rules, takes them out and looks them up, where a rule's ports text is
// a kind and a list of names. Both inserts build their rule with NewServiceRule, which checks the
// names against the defined services first. Reserved inserts and removals change the lists in
// callbacks of EditFirewall: names are edited within the text, rules left without names are
// dropped, and the rest are numbered anew. Reserved rules must stay in front, as JoinReserved
// stops at the first rule of another kind.
constexpr char kService[] = "SYS:", kReserved[] = "RESERVED:";

// "SYS:" with ssh and ftp gives "SYS:ssh,ftp". Without names the bare kind is left, the form that
// HasNoNames looks for.
std::string Compose(std::string_view kind, const std::vector<std::string> &names) {
  std::string ports(kind);
  for (size_t i = 0; i < names.size(); i++) ports.append(i ? "," : "").append(names[i]);
  return ports;
}

// The result is one of the two constants, not a part of ports, so a caller may compare it with
// kReserved by address.
const char *Prefix(const char *ports) {
  if (strncmp(ports, kService, strlen(kService)) == 0) return kService;
  return strncmp(ports, kReserved, strlen(kReserved)) == 0 ? kReserved : nullptr;
}

bool HasNoNames(const TEBO_FW_RULES &rule) {
  const char *prefix = Prefix(rule.ports);
  return prefix && strcmp(rule.ports, prefix) == 0;
}

// Takes out the rules that a test says of, each freed.
template <class Test>
void DropRules(TEBO_FW_ADAPTER_RULES *rules, const Test &test) {
  // place is the link that leads to the rule, be it the list's head or a next field, so the first
  // rule needs no case of its own.
  for (TEBO_FW_RULES **place = &rules->rules; *place;) {
    if (!test(**place)) {
      place = &(*place)->next;
      continue;
    }
    // gone frees the rule at the end of the round. Its next is cleared and moved to the link
    // before that, so the rest of the list stays whole.
    FwRule gone(*place);
    *place = std::exchange(gone->next, nullptr);
  }
}

// The services of a rule without those that are named; 0 or -1.
int RemoveNames(TEBO_FW_RULES *rule, const std::vector<std::string> &names) {
  for (const std::string &name : names)
    if (removeServInRule(rule->ports, name.c_str()) < 0)
      return FAILED_BY("Failed to remove service (%s)!", name.c_str());
  return 0;
}

// The services join the first reserved rule that says the same, and leave those that say otherwise. 1 when they joined one,
// 0 or -1.
int JoinReserved(TEBO_FW_ADAPTER_RULES *rules, const std::vector<std::string> &names, int allow) {
  bool isJoined = false;
  for (TEBO_FW_RULES *rule = rules->rules; rule && TEBOFwRuleTypeGet(rule) == FW_PORTS_RESERVED; rule = rule->next) {
    if (!rule->enabled) continue;
    if (rule->allow != allow) {
      if (RemoveNames(rule, names) < 0) return -1;
    } else if (!isJoined) {
      std::vector<std::string> all = ParseRulePorts(rule->ports).items;
      for (const std::string &name : names)
        if (std::find(all.begin(), all.end(), name) == all.end()) all.push_back(name);
      unsigned protocol;  // of the new ones: others may have no definition now
      if (IsValidDstPortsSys(Compose("", names).c_str(), &protocol) < 1 ||
          !SetOwnText(&rule->ports, Compose(kReserved, all)))
        return -1;
      // The bits are added, since the names already there still need theirs: 1 joined by 2 gives
      // 3.
      rule->protocol |= static_cast<int32_t>(protocol);
      isJoined = true;
    }
  }
  // Leaving may have emptied a rule: "RESERVED:ssh" without ssh is "RESERVED:". Rules of other
  // kinds weren't touched above, so they aren't dropped here.
  DropRules(rules, [](const TEBO_FW_RULES &rule) { return HasNoNames(rule) && Prefix(rule.ports) == kReserved; });
  NumberRules(rules);
  return isJoined;
}

FwRule NewServiceRule(const char *names, int allow, int kind) {
  FwRule rule;
  if (TEBOFwBufRuleInit(Out(rule)) < 0) return nullptr;
  int size = 1024;
  if (TEBOFwRulePortsComposeSys(&rule->ports, &size, names, static_cast<int>(strlen(names)) + 1, &rule->protocol,
                                kind) < 0)
    return FAILED_BY("Failed to compose build-in service into firewall port");
  rule->id = rule->enabled = 1;
  rule->allow = allow ? FW_RULE_LETS_IN : FW_RULE_KEEPS_OUT;
  CopyText(rule->source, sizeof rule->source, "all");
  CopyText(rule->destination, sizeof rule->destination, "all");
  return rule;
}

}  // namespace

// 1 when each name is defined, 0 when the text or a name won't do, -1 on failure. At an unknown
// name the protocol may be half gathered, so it counts only after a 1.
int IsValidDstPortsSys(const char *names, unsigned *protocol) {
  if (INVALID(!names || !protocol)) return -1;
  if (!*names) return LOG(LOG_ERR, "Invalid service names (%s)", names), 0;
  if (strchr(names, ' ')) return LOG(LOG_ERR, "Should not have space between service names (%s)", names), 0;
  const FwServices services = EnumFwServices();
  if (!services) return -1;
  *protocol = 0;
  for (const std::string_view name : Split(std::string_view(names), ",")) {
    const TEBO_FW_SERVICE *service = TEBOFWServiceFind(services.get(), std::string(name).c_str());
    if (!service) return 0;
    if (service->srcPorts) *protocol |= service->srcProtocol;
    if (service->dstPorts) *protocol |= service->dstProtocol;
  }
  return 1;
}

// size is the room in *ports and is updated when the text has to grow: "SYS:ssh" has 7 characters
// and needs 8, so a size of 7 leads to a new text. The protocol is stored last, and a failure
// leaves the caller's as it was.
int TEBOFwRulePortsComposeSys(char **ports, int *size, const char *names, int namesSize, int *protocol, int kind) {
  if (!ports || !*ports || !size || *size < 1 || !names || !*names || !protocol || namesSize < 1)
    return FAIL(kErrBadParameter, "Bad parameters");
  if (kind != FW_PORTS_SERVICE && kind != FW_PORTS_RESERVED)
    return FAIL(kErrBadParameter, "Bad parameters! port class should be FW_PORTS_SERVICE or FW_PORTS_RESERVED");
  unsigned protocols;
  if (IsValidDstPortsSys(names, &protocols) < 1) return FAIL(kErrBadParameter, "Invalid service pattern (%s)", names);
  const std::string text = std::string(kind == FW_PORTS_SERVICE ? kService : kReserved) + names;
  if (*size <= static_cast<int>(text.size())) {
    if (!SetOwnText(ports, text)) return -1;
    *size = static_cast<int>(text.size()) + 1;
  }
  CopyText(*ports, static_cast<size_t>(*size), text);
  *protocol = static_cast<int>(protocols);
  return 0;
}

int convertServStrToServList(const char *ports, PTLIBSZLIST *names) {
  if (!ports || !names || !*names) return FAIL(kErrBadParameter, "Bad parameters");
  // Emptied before the prefix is tested, so a refused text leaves no names from an earlier call.
  TLIBCSzListRemoveAll(*names);
  if (!Prefix(ports)) return FAIL(kErrBadParameter, "rule type should be [%s] or [%s]", kService, kReserved);
  return TLIBCStrTok(ports + strlen(Prefix(ports)), ",", names) < 0 ? FAILED_BY("Failed to strtok ports (%s)", ports)
                                                                    : 0;
}

int removeServInRule(char *ports, const char *name) {
  if (!ports || !name || !Prefix(ports)) return FAIL(kErrBadParameter, "Bad parameters");
  std::vector<std::string> names = ParseRulePorts(ports).items;
  std::erase(names, name);
  // Written over the old text: taking names out can't make it longer, so its own length is room
  // enough. "SYS:ssh,ftp" without ssh becomes "SYS:ftp". A name that isn't there is no failure.
  CopyText(ports, strlen(ports) + 1, Compose(Prefix(ports), names));
  return 0;
}

int TEBOFwRuleServInsertByAdapter(const char *adapter, const char *names, int allow, int restart, int kind) {
  if (!names || !*names) return FAIL(kErrBadParameter, "Bad parameters");
  const FwRule rule = NewServiceRule(names, allow, kind);
  if (!rule) return -1;
  return TEBOFwRuleInsertByAdapter(adapter, rule.get(), restart) < 0 ? FAILED_BY("Failed to insert firewall rule!") : 0;
}

int TLIBFwRuleReserveServInsert(const char *adapter, const char *names, int allow, int reload) {
  const AsRoot root;
  if (INVALID(!names || !*names)) return -1;
  // Built before the edit begins, so an unknown name fails before a rule list is changed.
  FwRule rule = NewServiceRule(names, allow, FW_PORTS_RESERVED);
  if (!rule) return -1;
  if (!HasLines(*rule)) return -1;
  std::vector<std::string> added;
  for (const std::string_view name : Split(std::string_view(names), ",")) added.emplace_back(name);
  const int result = EditFirewall(adapter, reload, [&](TEBO_FW_ADAPTER_RULES *rules) {
    const int joined = JoinReserved(rules, added, !allow);
    // 1 means that a present rule has taken the names and no new one is needed; 0 leads on to a
    // rule of their own.
    if (joined != 0) return joined < 0 ? -1 : 0;
    FwRule own;  // one for each adapter
    if (TEBOFwBufRuleInit(Out(own)) < 0 || TEBOFwBufRuleCopy(own.get(), rule.get()) < 0) return -1;
    // To the front, where JoinReserved looks for reserved rules the next time.
    own->next = rules->rules;
    rules->rules = own.release();
    return NumberRules(rules), 0;
  });
  return result < 0 ? FAILED_BY("can not insert rule into adapter (%s)", adapter ? adapter : "") : 0;
}

int TEBOFwServRemoveByAdapter(const char *adapter, const char *name, int restart) {
  const AsRoot root;
  if (!name) return FAIL(kErrBadParameter, "Bad parameters");
  // Without the firewall folder there are no rules that could name the service, which counts as
  // success.
  if (access(kFirewall, F_OK) != 0) return 0;
  return EditFirewall(adapter, restart, [name](TEBO_FW_ADAPTER_RULES *rules) {
    for (TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next)
      if (Prefix(rule->ports) && RemoveNames(rule, {name}) < 0) return -1;
    DropRules(rules, HasNoNames);
    return NumberRules(rules), 0;
  });
}

// 1 when a rule names the service, 0 when none does. A file that can't be read is a failure and
// not a 0, since the service may be named in it.
int TLIBFwServCheckExist(const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  if (access(kFirewall, F_OK) != 0) return 0;
  StringList adapters;
  if (getAllAdapters(kFirewall, &adapters.get) < 0) return -1;
  for (const char *adapter : adapters) {
    // As the file has it: a service without a definition may still be named.
    const auto text = ReadFile(RuleFile(kFirewall, adapter));
    if (!text) return FAIL(kErrRead, "Failed to get rule from adaptor");
    for (const Section &section : SectionsOf(*text)) {
      const std::string_view *value = section.name.starts_with("RULE") ? section.Find("ports") : nullptr;
      // A rule without ports becomes an empty text, which has no prefix and is passed over.
      const std::string ports(value ? *value : "");
      if (!Prefix(ports.c_str())) continue;
      const auto names = ParseRulePorts(ports.c_str()).items;
      if (std::find(names.begin(), names.end(), name) != names.end()) return 1;
    }
  }
  return 0;
}

int TLIBFwServRemoveRec(const char *name) {
  if (INVALID(!name)) return -1;
  return TEBOFwServRemoveByAdapter(nullptr, name, 0) < 0 ? FAILED_BY("TEBOFwServRemoveByAdapter fail!") : 0;
}
