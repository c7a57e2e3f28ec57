#pragma once

#include <tebosdk/firewall.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "common/owned.h"

inline constexpr char kFirewall[] = "/etc/firewall", kTrafficControl[] = "/etc/tc";

using FwServices = Owned<TEBO_FW_SERVICE, TEBOFwServiceFree>;
using FwRule = Owned<TEBO_FW_RULES, TEBOFwBufRulesFree>;
using FwAdapterRules = Owned<TEBO_FW_ADAPTER_RULES, TEBOFwRulesFreeByAdapter>;

// The services that rules can name; nothing, logged, when there are none.
FwServices EnumFwServices(Place caller = Here());

// A name that a rule file may have, and that leads to no other one.
bool IsAdapterName(const char *adapter);
std::string RuleFile(const char *folder, const char *adapter);
bool IsOneLine(std::string_view text);  // what comes after a line end would be a rule of its own
// A new file beside an adapter's, which TEBOFwRuleClose puts in its place; NULL on failure.
FILE *OpenRuleDraft(const char *folder, const char *adapter, Place caller = Here());

// The sections of a rule file in their order, each with its keys.
struct FwSection {
  std::string name;
  std::map<std::string, std::string, std::less<>> keys;
  const std::string *Find(std::string_view key) const;
  int Number(std::string_view key) const;  // 0 when it is absent or no number
};
std::vector<FwSection> ParseRuleFile(std::string_view text);

// A rule's ports: the kind, what follows it, and a direction.
struct FwPorts {
  int kind;  // FW_PORTS_...; 0 for none
  std::vector<std::string> items;
  bool isSource;
};
FwPorts ParseRulePorts(const char *ports);

// Replaces the text of an owned string, as the records have them. False when memory ran out.
bool SetOwnText(char **text, std::string_view now);

// Changes the rules of one adapter, or of all (NULL), in a copy of the folder that then takes its place, whole; with reload
// they are in force afterwards, or nothing has changed. edit(rules) says 0, or -1 to leave all as it was.
int EditFirewall(const char *adapter, bool reload, const std::function<int(TEBO_FW_ADAPTER_RULES *)> &edit,
                 Place caller = Here());
void NumberRules(TEBO_FW_ADAPTER_RULES *rules);
