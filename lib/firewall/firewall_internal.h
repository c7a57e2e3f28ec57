#pragma once

#include <tebosdk/firewall.h>
#include <tebosdk/steps/firewall.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system.h"
#include "common/failure.h"
#include "common/owned.h"
#include "common/sections.h"

inline constexpr char kFirewall[] = "/etc/firewall", kTrafficControl[] = "/etc/tc";
// The texts that are in force, and will be so after the next start.
inline constexpr const char *kRulesInForce[] = {"/etc/firewall_rules.dump", "/etc/firewall_6_rules.dump"};
inline constexpr int kDeny = 1;  // a policy: nobody gets in whom no rule lets in

using FwServices = Owned<TEBO_FW_SERVICE, TEBOFwServiceFree>;
using FwRule = Owned<TEBO_FW_RULES, TEBOFwBufRulesFree>;
using FwAdapterRules = Owned<TEBO_FW_ADAPTER_RULES, TEBOFwRulesFreeByAdapter>;

// The services that rules can name; nothing, logged, when there are none.
FwServices EnumFwServices(Place caller = Here());

// A name that a rule file may have, and that leads to no other one.
bool IsAdapterName(const char *adapter);
std::string RuleFile(const char *folder, const char *adapter);
// Whether a crash has left nothing of a file, or zeros in it: nobody knows what it said.
bool IsLost(std::string_view text);
bool IsLostFile(const std::string &path);
bool IsOneLine(std::string_view text);  // what comes after a line end would be a rule of its own
// A new file beside an adapter's, which TEBOFwRuleClose puts in its place; NULL on failure.
FILE *OpenRuleDraft(const char *folder, const char *adapter, Place caller = Here());

// A number of a rule file; 0 when it is absent or none.
int NumberOf(const Section &section, std::string_view key);

// A rule's ports: the kind, what follows it, and a direction.
struct FwPorts {
  int kind;  // FW_PORTS_...; 0 for none
  std::vector<std::string> items;
  bool isSource;
};
FwPorts ParseRulePorts(const char *ports);
// Whether each port or service that a rule names makes a line for the kernel: what has none is neither let in nor kept out.
// False is recorded.
bool HasLines(const TEBO_FW_RULES &rule, Place caller = Here());

// Replaces the text of an owned string, as the records have them. False when memory ran out.
bool SetOwnText(char **text, std::string_view now);

// What rules of both kinds say. False, recorded, when a key is missing or no service that they name is left; without a list
// of services they keep all.
template <class Rule>
bool ReadCommonKeys(const Section &section, TEBO_FW_SERVICE *services, std::initializer_list<const char *> required,
                    Rule *rule) {
  for (const char *key : required)
    if (!section.Find(key)) return FAIL(kErrKeyAbsent, "Failed to get rule field"), false;
  const auto id = section.name.starts_with("RULE_") ? ParseNumber(section.name.substr(5)) : std::nullopt;
  if (!id) return FAIL(kErrMalformed, "Failed to parse id from '%s'", std::string(section.name).c_str()), false;
  const std::string all(*section.Find("ports"));
  const Heap<char> ports(services ? RemoveUnusedPorts(all.c_str(), services) : strdup(all.c_str()));
  if (!ports || !SetOwnText(&rule->ports, ports.get())) return false;
  const std::string_view *source = section.Find("source");
  CopyText(rule->source, sizeof rule->source, source ? *source : "all");
  rule->id = *id;
  rule->enabled = NumberOf(section, "enabled") != 0;
  rule->protocol = std::max(NumberOf(section, "protocol"), 1);
  return true;
}

// Reads the rules of an adapter into a new record; how many, or -1. parse(section, services) makes a rule, or none that
// counts; setHead(rules, section) is given the adapter's own section, or NULL when there is no file.
template <class Rules, class Parse, class SetHead>
int ReadRules(const char *folder, const char *adapter, Rules **out, void (*release)(Rules *), const Parse &parse,
              const SetHead &setHead, Place caller = Here()) {
  if (!folder || !IsAdapterName(adapter) || !out) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  std::unique_ptr<Rules, void (*)(Rules *)> rules(static_cast<Rules *>(calloc(1, sizeof(Rules))), release);
  if (!rules) return FAIL_AT(caller, kErrNoMemory, "Failed to enum firewall info of %s", adapter);
  const auto text = ReadFile(RuleFile(folder, adapter));
  if (!text && errno == ENOENT) return setHead(rules.get(), nullptr), *out = rules.release(), 0;
  CopyText(rules->adapter, sizeof rules->adapter, adapter);
  const FwServices services = text ? EnumFwServices(caller) : nullptr;
  if (!services) return FAIL_AT(caller, kErrStep, "Failed to enum firewall info of %s", adapter);
  int count = 0;
  auto **end = &rules->rules;
  for (const Section &section : SectionsOf(*text)) {
    if (section.name.starts_with("ADAPTER")) {
      setHead(rules.get(), &section);
    } else if (auto rule = parse(section, services.get())) {
      *end = rule.release();
      end = &(*end)->next;
      count++;
    }
  }
  *out = rules.release();
  return count;
}

// All that an adapter's file has, for a change of it: also services that have no definition at this moment, and sections that
// nobody understands. Such a one is a rule whose ports are its whole text, of several lines. 0 or -1.
int ReadWholeFile(const char *folder, const char *adapter, TEBO_FW_ADAPTER_RULES **rules);
int WriteWholeFile(const char *folder, const char *adapter, const TEBO_FW_ADAPTER_RULES &rules);

// Changes the rules of one adapter, or of all (NULL), in a copy of the folder that then takes its place, whole; with reload
// they are in force afterwards, or nothing has changed. edit(rules) says 0, or -1 to leave all as it was.
int EditFirewall(const char *adapter, bool reload, const std::function<int(TEBO_FW_ADAPTER_RULES *)> &edit,
                 Place caller = Here());
void NumberRules(TEBO_FW_ADAPTER_RULES *rules);
