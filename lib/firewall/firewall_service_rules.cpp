// Rules that name services: their ports read "SYS:ssh,ftp", or "RESERVED:" and so on.
#include "common/common.h"

#include <tebosdk/firewall.h>

namespace {

// The names in a rule's ports, each with what leads it there: "SYS:ssh", then ",ftp".
std::vector<std::string> NamesIn(const std::string &ports, std::string *kind) {
  *kind = ports.substr(0, ports.find(':') + 1);
  std::vector<std::string> names;
  if (*kind == "SYS:" || *kind == "RESERVED:")
    for (const std::string_view name : Split(std::string_view(ports).substr(kind->size()), ","))
      names.emplace_back(Trim(name));
  return names;
}

// Calls change(file, rule, kind, its services) for the rules that name a service: how many, or -1.
template <class Change>
int EachRuleOf(const std::string &service, const Change &change, Place caller = Here()) {
  int count = 0;
  const auto files = Glob("/etc/firewall/*.conf");
  if (!files) return -1;
  for (const std::string &file : *files) {
    StringList rules;
    if (TLIBCFileEnumSection(file.c_str(), &rules.get) < 0)
      return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to get rule from adaptor"), -1;
    for (const char *rule : rules) {
      char ports[4096];
      std::string kind;
      if (strncmp(rule, "RULE", 4) != 0) continue;
      if (TLIBCFileGetSectionValue(file.c_str(), rule, "ports", ports, sizeof ports) < 0) return -1;
      auto services = NamesIn(ports, &kind);
      if (std::erase(services, service) == 0) continue;
      count++;
      if (change(file.c_str(), rule, kind, services) < 0) return -1;
    }
  }
  return count;
}

}  // namespace

int TLIBFwServCheckExist(const char *service) {
  if (INVALID(!service)) return -1;
  const int count = EachRuleOf(service, [](auto...) { return 0; });
  return std::min(count, 1);
}

int TLIBFwServRemoveRec(const char *service) {
  if (INVALID(!service)) return -1;
  const auto remove = [](const char *file, const char *rule, const std::string &kind,
                         const std::vector<std::string> &others) {
    std::string ports;
    for (const std::string &other : others) ports.append(ports.empty() ? kind : ",").append(other);
    return ports.empty() ? TLIBCFileRemoveSection(file, rule)
                         : TLIBCFileSetSectionValue(file, rule, "ports", ports.c_str(), nullptr);
  };
  return EachRuleOf(service, remove) < 0 ? -1 : 0;
}

int TEBOFwRuleHup() {
  constexpr char kTool[] = "/usr/tebo/sbin/tebofirewalltool";
  return Run({kTool, "--reload"}) == 0 ? 0 : FAIL(kErrCommand, "Failed to do command '%s --reload", kTool);
}
