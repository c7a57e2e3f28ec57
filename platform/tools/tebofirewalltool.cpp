// Puts the firewall's rules and the limits of traffic in force, as the appliance's own tool does:
//   tebofirewalltool --reload                                the rules of /etc/firewall
//   tebofirewalltool --traffic force-reload|restart|stop     the limits of /etc/tc
#include <tebosdk/firewall.h>

#include "base/system.h"

namespace {

constexpr char kPrograms[2][10] = {"iptables", "ip6tables"};

int Call(const std::string &program, const std::string &arguments) {
  return system((program + " " + arguments).c_str());  // both are this file's own
}

// The jumps into our chains from the kernel's own one; other programs' rules stay as they are.
bool Jump(const char *program, const std::string &table, const std::string &from, const std::string &to) {
  const std::string rule = Format("-t %s %%s %s -j %s", table.c_str(), from.c_str(), to.c_str());
  return Call(program, Format(rule.c_str(), "-C") + " 2> /dev/null") == 0 ||
         Call(program, Format(rule.c_str(), "-A")) == 0;
}

bool Load(const char *program, std::string text, const std::string &chains) {
  constexpr std::string_view kHead = "*filter\n";
  if (text.starts_with(kHead)) text.insert(kHead.size(), chains);
  const std::unique_ptr<FILE, int (*)(FILE *)> restore(popen(Format("%s-restore -n", program).c_str(), "w"), pclose);
  return restore && fwrite(text.data(), 1, text.size(), restore.get()) == text.size() && fflush(restore.get()) == 0;
}

int ReloadRules() {
  constexpr const char *kFiles[] = {"/etc/firewall_rules.dump", "/etc/firewall_6_rules.dump"};
  constexpr char kChains[] =
      ":INPUT_FIREWALL -\n:FORWARD_FIREWALL -\n:TEBO_FORWARD_ACCEPT -\n-A TEBO_FORWARD_ACCEPT -j ACCEPT\n";
  const TEBO_FW_DUMP_FILES files = {kFiles[0], kFiles[1], 0};
  const int count = TEBOFwRulesDump("/etc/firewall", &files);
  if (count < 0) return 1;
  for (int i = 0; i < 2; i++) {
    if (count == 0) unlink(kFiles[i]);
    const std::string text = count ? ReadFile(kFiles[i]).value_or("") : "*filter\nCOMMIT\n";
    if (!Load(kPrograms[i], text, kChains)) return 1;
    for (const char *chain : {"INPUT", "FORWARD"})
      if (!Jump(kPrograms[i], "filter", chain, std::string(chain) + "_FIREWALL")) return 1;
  }
  return 0;
}

int ChangeTraffic(bool isOn, const char *folder) {
  constexpr char kScript[] = "/etc/tc_cmd.sh";
  constexpr const char *kFiles[] = {"/etc/tc_rules.dump", "/etc/tc_6_rules.dump"};
  Call("sh", "/etc/tc_cmd.sh.reset 2> /dev/null");
  for (const char *file : {kFiles[0], kFiles[1], kScript, "/etc/tc_cmd.sh.reset"}) unlink(file);
  const TEBO_FW_TC_DUMP_FILES files = {kFiles[0], kFiles[1], kScript};
  const int count = isOn ? TEBOFwTcRulesDump(folder, &files) : 0;
  if (count < 0) return 256 + count;  // 254 and 253 tell which limits can't be
  for (int i = 0; i < 2; i++) {
    const std::string text = ReadFile(kFiles[i]).value_or("*mangle\n:TC_POSTROUTING -\nCOMMIT\n");
    if (!Load(kPrograms[i], text, "") || !Jump(kPrograms[i], "mangle", "POSTROUTING", "TC_POSTROUTING")) return 1;
  }
  return count == 0 || Call("sh", std::string(kScript) + " 2> /dev/null") == 0 ? 0 : 1;
}

}  // namespace

int main(int count, char **arguments) {
  const std::string_view what = count > 1 ? arguments[1] : "", how = count > 2 ? arguments[2] : "";
  if (what == "--reload") return ReloadRules();
  if (what == "--traffic") return ChangeTraffic(how != "stop", count > 3 ? arguments[3] : "/etc/tc");
  fputs("usage: tebofirewalltool --reload | --traffic force-reload|restart|stop [FOLDER]\n", stderr);
  return 2;
}
