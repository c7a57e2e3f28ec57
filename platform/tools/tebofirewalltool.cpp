// Puts the firewall's rules and the limits of traffic in force, as the appliance's own tool does:
//   tebofirewalltool --reload                                the rules of /etc/firewall
//   tebofirewalltool --traffic force-reload|restart|stop     the limits of /etc/tc
#include <signal.h>
#include <tebosdk/firewall.h>
#include <tebosdk/iptables.h>

#include <set>

#include "base/change.h"

namespace {

// Texts for iptables-restore and ip6tables-restore. Those in force lie in their files; new ones are made beside them.
struct Texts {
  const char *table, *files[2], *empty;
  const char *chains;  // which the texts themselves don't make
  std::vector<std::pair<const char *, const char *>> jumps;
};
constexpr char kForwardAccept[] = ":TEBO_FORWARD_ACCEPT -\n-A TEBO_FORWARD_ACCEPT -j ACCEPT\n";
const std::string kFilterChains = std::string(":INPUT_FIREWALL -\n:FORWARD_FIREWALL -\n") + kForwardAccept;
const Texts kFilter = {"filter",
                       {"/etc/firewall_rules.dump", "/etc/firewall_6_rules.dump"},
                       "*filter\nCOMMIT\n",
                       kFilterChains.c_str(),
                       {{"INPUT", "INPUT_FIREWALL"}, {"FORWARD", "FORWARD_FIREWALL"}}};
const Texts kMarks = {"mangle",
                      {"/etc/tc_rules.dump", "/etc/tc_6_rules.dump"},
                      "*mangle\n:TC_POSTROUTING -\nCOMMIT\n",
                      "",
                      {{"POSTROUTING", "TC_POSTROUTING"}}};

std::string New(const std::string &path) { return path + ".new"; }
void TakeNew(const std::string &path) {
  if (rename(New(path).c_str(), path.c_str()) != 0 && errno == ENOENT) unlink(path.c_str());
}

constexpr char kTrafficScript[] = "/etc/tc_cmd.sh";

// What a killed process has left, or what wasn't taken: on a full disk a caller needs that room to take back his change.
void RemoveNew() {
  for (const char *path : {kFilter.files[0], kFilter.files[1], kMarks.files[0], kMarks.files[1], kTrafficScript})
    unlink(New(path).c_str());
  unlink((New(kTrafficScript) + ".reset").c_str());
}

int Call(const std::string &program, const std::string &arguments) {
  return system((program + " " + arguments).c_str());  // both are this file's own
}

bool Feed(const std::string &program, const std::string &text) {
  FILE *restore = popen((program + "-restore -n").c_str(), "w");
  if (!restore) return false;
  const bool isWritten = fwrite(text.data(), 1, text.size(), restore) == text.size();
  return pclose(restore) == 0 && isWritten;
}

// What fails while the kernel takes nothing else either isn't refused: others may hold its tables for a moment.
constexpr char kNothing[] = "*filter\n:TEBO_TRIAL -\n-X TEBO_TRIAL\nCOMMIT\n";
template <class Attempt>
bool Insist(const std::string &program, const Attempt &attempt) {
  static Deadline end(10);
  while (!attempt()) {
    if (Feed(program, kNothing)) return attempt();
    if (!end.Sleep()) return false;
  }
  return true;
}

// A text is taken as a whole, or refused.
bool Restore(const std::string &program, const std::string &text) {
  return Insist(program, [&] { return Feed(program, text); });
}

// The jumps into our chains from the kernel's own; other programs' rules stay as they are.
bool Jump(const std::string &program, const Texts &texts) {
  return std::all_of(texts.jumps.begin(), texts.jumps.end(), [&](const auto &jump) {
    const std::string rule = Format("-t %s %%s %s -j %s", texts.table, jump.first, jump.second);
    return Insist(program, [&] {
      return Call(program, Format(rule.c_str(), "-C") + " 2> /dev/null") == 0 ||
             Call(program, Format(rule.c_str(), "-A")) == 0;
    });
  });
}

// Whether our chain is there ("-N"), or has rules ("-A").
bool HasChain(const std::string &program, const std::string &what) {
  return Insist(program, [&] { return Call(program, "-S INPUT_FIREWALL 2> /dev/null | grep -q ^" + what) == 0; });
}

bool Load(const Texts &texts, bool isNew) {
  for (const bool isV6 : {false, true}) {
    const std::string program = isV6 ? "ip6tables" : "iptables", path = texts.files[isV6];
    auto text = ReadFile(isNew ? New(path) : path);
    if (!text && errno == ENOENT) text = texts.empty;
    if (!text) return false;
    text->insert(text->find('\n') + 1, texts.chains);
    for (const auto &[from, to] : texts.jumps) {  // those of the text itself would be one more each time
      const std::string jump = Format("-A %s -j %s\n", from, to);
      if (const size_t own = text->find(jump); own != std::string::npos) text->erase(own, jump.size());
    }
    if (!Restore(program, *text) || !Jump(program, texts)) return false;
  }
  return true;
}

// The kernel's modules for the matches of a text, such as "-m geoip": nobody else loads them. One that can't be loaded doesn't
// keep the others from it.
void LoadModules(const std::string &text) {
  std::set<std::string> modules;
  const std::vector<std::string_view> words = Split(std::string_view(text));
  for (size_t i = 1; i < words.size(); i++)
    if (words[i - 1] == "-m") modules.insert(Format("xt_%s.ko", std::string(words[i]).c_str()));
  for (const std::string &module : modules) {
    PTLIBSZLIST one = TLIBCSzListAlloc(1);
    TLIBCSzListPush(&one, module.c_str());
    TLIBIptablesModInsert("firewall", one);
    TLIBCSzListFree(one);
  }
}

// Rules that the kernel takes, in their order. One for countries, where it doesn't know them, counts for everybody when it
// keeps out, and for nobody when it lets in.
std::vector<std::string> Usable(const std::string &program, const std::vector<std::string> &rules) {
  std::string trial = Format("*filter\n%s:TEBO_TRIAL -\n", kForwardAccept);
  for (const std::string &rule : rules) trial += "-A TEBO_TRIAL " + rule.substr(rule.find(' ', 3) + 1) + "\n";
  if (rules.empty() || Restore(program, trial + "COMMIT\n")) return rules;
  if (rules.size() > 1) {
    const auto middle = rules.begin() + static_cast<ptrdiff_t>(rules.size() / 2);
    std::vector<std::string> first = Usable(program, {rules.begin(), middle});
    const std::vector<std::string> second = Usable(program, {middle, rules.end()});
    first.insert(first.end(), second.begin(), second.end());
    return first;
  }
  constexpr std::string_view kCountries = "-m geoip --src-cc ";
  std::string rule = rules[0];
  const size_t at = rule.find(kCountries);
  if (at == std::string::npos || rule.find("-j DROP") == std::string::npos) return {};
  rule.erase(at, rule.find(' ', at + kCountries.size()) - at);
  return Usable(program, {rule});
}

// When the kernel refuses all texts, a machine that has just started would let everybody in. Another one has rules, which stay:
// these may keep out whoever is to mend it.
void LoadWhatIsTaken(const Texts &texts, bool isNew) {
  for (const bool isV6 : {false, true}) {
    const std::string program = isV6 ? "ip6tables" : "iptables", path = texts.files[isV6];
    if (HasChain(program, "-A")) {
      Jump(program, texts);
      continue;
    }
    const std::string text = ReadFile(isNew ? New(path) : path).value_or("");
    std::vector<std::string> rules;
    for (const std::string_view line : Split(std::string_view(text), "\n"))
      if (line.starts_with("-A ")) rules.emplace_back(line);
    std::string taken = Format("*%s\n%s", texts.table, texts.chains);
    for (const std::string &rule : Usable(program, rules)) taken += rule + "\n";
    Restore(program, taken + "COMMIT\n");
    Restore(program, kNothing);
    Jump(program, texts);
  }
}

bool LoadLast(const Texts &texts, bool areMade, bool isStart = false) {
  const auto isThere = [](const char *path) { return access(path, F_OK) == 0; };
  const bool wouldOpen = isStart && areMade && std::none_of(texts.files, std::end(texts.files), isThere);
  if (!wouldOpen && Load(texts, false)) return true;
  if (&texts == &kFilter) LoadWhatIsTaken(texts, areMade);
  return false;
}

// Where there are no new texts, or they are refused, the last ones that were taken are in force, also after a restart.
bool PutInForce(const Texts &texts, bool areMade) {
  const bool isStart = &texts == &kFilter && !HasChain("iptables", "-N");
  if (!areMade || !Load(texts, true)) return LoadLast(texts, areMade, isStart), false;
  for (const char *path : texts.files) TakeNew(path);
  return true;
}

int ReloadRules() {
  const std::string paths[2] = {New(kFilter.files[0]), New(kFilter.files[1])};
  const TEBO_FW_DUMP_FILES files = {paths[0].c_str(), paths[1].c_str(), 0};
  const bool areMade = TEBOFwRulesDump("/etc/firewall", &files) >= 0;
  for (const std::string &path : {paths[0], paths[1], std::string(kFilter.files[0]), std::string(kFilter.files[1])})
    LoadModules(ReadFile(path).value_or(""));
  // A router whose bridge isn't up yet is no open house.
  if (areMade && IsSBInRouterMode() && !HasLanInterface()) return LoadLast(kFilter, false) ? 0 : 1;
  return PutInForce(kFilter, areMade) ? 0 : 1;
}

int ChangeTraffic(bool isOn, const char *folder) {
  const std::string script = kTrafficScript, reset = script + ".reset", newScript = New(script);
  const std::string paths[2] = {New(kMarks.files[0]), New(kMarks.files[1])};
  const TEBO_FW_TC_DUMP_FILES files = {paths[0].c_str(), paths[1].c_str(), newScript.c_str()};
  const int count = isOn ? TEBOFwTcRulesDump(folder, &files) : 0;
  if (count < 0) return 256 + count;  // 254 and 253 tell which limits can't be
  if (!PutInForce(kMarks, true)) return 1;
  Call("sh", reset + " 2> /dev/null");
  TakeNew(script);
  if (rename((newScript + ".reset").c_str(), reset.c_str()) != 0) unlink(reset.c_str());
  return count == 0 || Call("sh", script + " 2> /dev/null") == 0 ? 0 : 1;
}

}  // namespace

int main(int count, char **arguments) {
  signal(SIGPIPE, SIG_IGN);  // iptables-restore ends in the middle of a text that it refuses
  const std::string_view what = count > 1 ? arguments[1] : "", how = count > 2 ? arguments[2] : "";
  const ChangeLock lock("/run/tebofirewalltool", 120);  // the new texts have the same names each time
  if (lock.Code()) return perror("/run/tebofirewalltool"), 1;
  if (what != "--reload" && what != "--traffic")
    return fputs("usage: tebofirewalltool --reload | --traffic force-reload|restart|stop [FOLDER]\n", stderr), 2;
  RemoveNew();
  const int result =
      what == "--reload" ? ReloadRules() : ChangeTraffic(how != "stop", count > 3 ? arguments[3] : "/etc/tc");
  RemoveNew();
  return result;
}
