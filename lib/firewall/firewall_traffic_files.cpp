// Rules that limit the traffic of an adapter, in files like those of the firewall.
#include "common/common.h"

#include "base/change.h"
#include "common/lines.h"
#include "common/time_limit.h"
#include "common/turn.h"
#include "firewall/firewall_internal.h"

namespace {

constexpr char kScript[] = "/usr/tebo/etc/rc.d/S01tc.sh";

// The script's path goes first and each given argument after it as an item of its own, with 120
// seconds as the limit for the run. The status comes back unchanged, since TEBOFwTcRuleReload
// tells some of its values apart.
int RunScript(const Arguments &arguments) {
  constexpr int kSeconds = 120;
  Arguments command = {kScript};
  command.insert(command.end(), arguments.begin(), arguments.end());
  return Run(WithinSeconds(kSeconds, command));
}

// The rule is owned from the start, so an early return releases it even when only half filled.
// Null tells the caller that the section gave no rule.
Owned<TEBO_FW_TC_RULE, TEBOFwTcBufRulesFree> ParseTrafficRule(const Section &section, TEBO_FW_SERVICE *services) {
  Owned<TEBO_FW_TC_RULE, TEBOFwTcBufRulesFree> rule;
  if (TEBOFwTcBufRuleInit(Out(rule)) < 0 ||
      !ReadCommonKeys(section, services, {"ports", "enabled", "protocol", "minrate", "maxrate"}, rule.get()))
    return nullptr;
  rule->minrate = NumberOf(section, "minrate");
  rule->maxrate = NumberOf(section, "maxrate");
  rule->ipDirection = NumberOf(section, "ip_direction");
  return rule;
}

}  // namespace

// The rules hang on the outer struct, so they must go before it. Null is accepted.
void TEBOFwTcRulesFreeByAdapter(TEBO_FW_TC_ADAPTER_RULES *rules) {
  if (!rules) return;
  TEBOFwTcBufRulesFree(rules->rules);
  free(rules);
}

// ReadRules does the work. What is special to traffic rules is handed in: how to free the result,
// how to turn a section into a rule, and a last step that has nothing to do here.
int TEBOFwTcRuleGetByAdapter(const char *folder, const char *adapter, TEBO_FW_TC_ADAPTER_RULES **out) {
  const AsRoot root;
  return ReadRules(folder, adapter, out, TEBOFwTcRulesFreeByAdapter, ParseTrafficRule,
                   [](TEBO_FW_TC_ADAPTER_RULES *, const Section *) {});
}

// Rules are saved in three steps: open here, one TEBOFwTcRuleWrite for each rule, then
// TEBOFwTcRuleClose with the same folder and adapter.
FILE *TEBOFwTcRuleOpen(const char *folder, const char *adapter) {
  const AsRoot root;
  return OpenRuleDraft(folder, adapter);
}

// The texts go into the file as they are, so a line break in ports or source would begin a new key
// or section; hence the test for one line. Rule 7 gets the heading [RULE_00007].
int TEBOFwTcRuleWrite(FILE *file, const TEBO_FW_TC_RULE *rule) {
  if (!file || !rule || !rule->ports || !IsText(rule->source) || !IsOneLine(rule->ports) || !IsOneLine(rule->source))
    return FAIL(kErrBadParameter, "Bad parameters");
  const int length =
      fprintf(file,
              "[RULE_%05d]\n\tports=%s\n\tenabled=%d\n\tprotocol=%d\n\tminrate=%d\n\tmaxrate=%d\n\tsource=%s\n"
              "\tip_direction=%d\n",
              rule->id, rule->ports, rule->enabled, rule->protocol, rule->minrate, rule->maxrate, rule->source,
              rule->ipDirection);
  // fprintf fills a buffer, so a full disk may show only at a later write or on closing. A 0 from
  // here doesn't mean that the rule is stored.
  return length < 0 ? RECORD(kErrWrite) : 0;
}

int TEBOFwTcRuleClose(const char *folder, FILE *file, const char *adapter) {
  return TEBOFwRuleClose(folder, file, adapter);
}

// Switches the rules off in the files first and stops the script after that. Nothing is returned:
// a step that fails is only reported, and the next one still runs.
void TEBOFwTcReset() {
  const AsRoot root;
  {
    const Turn lock(kTrafficControl, 60);
    StringList adapters;
    if (getAllAdapters(kTrafficControl, &adapters.get) < 0)
      FAILED("failed to open rule file of %s errno=%m", kTrafficControl);
    for (const char *adapter : adapters) {
      const std::string path = RuleFile(kTrafficControl, adapter);
      const int code = ChangeFile(path, [](std::string &text) {
        std::string off;
        // The key is what stands before the first '=', or the whole line if there is none. So
        // "\tenabled=1" becomes "\tenabled=0", while "\tports=80" is kept.
        for (const std::string_view line : Split(std::string_view(text), "\n"))
          off.append(Trim(line.substr(0, line.find('='))) == "enabled" ? "\tenabled=0" : line).append("\n");
        // The comma assigns first and then returns true, whether or not a line has changed.
        return text = off, true;
      });
      if (code) FAIL(code, "Failed to change %s, errno=%m", path.c_str());
    }
  }
  // The block above has ended, so the lock is gone before the script starts, which can take up to
  // two minutes.
  if (RunScript({"stop"}) < 0) FAILED("Failed to do command '%s' stop ", kScript);
}

// A null argument restarts without naming anything; the "NULL" appears only in the message.
int TEBOFwTcRestart(const char *argument) {
  const AsRoot root;
  const int status = RunScript(argument ? Arguments{"restart", argument} : Arguments{"restart"});
  if (status == 0) return 0;
  return FAIL(kErrCommand, "Failed to do command '%s restart %s'. ret=%d", kScript, argument ? argument : "NULL",
              status);
}

int TEBOFwTcRuleReload(const char *folder) {
  const AsRoot root;
  if (INVALID(!folder)) return -1;
  constexpr int kTooMuch = 254, kTooLittleLeft = 253;  // what the limits of an adapter can be
  const int status = RunScript({"force-reload", folder});
  if (status == 0) return 0;
  FAIL(kErrCommand, "Failed to do command '%s force-reload %s'. ret=%d", kScript, folder, status);
  // 254 gives -2 and 253 gives -3, so that a caller can tell the two limits apart; any other
  // failure, such as status 1, gives -1.
  return status == kTooMuch ? -2 : status == kTooLittleLeft ? -3 : -1;
}

int TEBOFwTcRuleHup() { return TEBOFwTcRuleReload(kTrafficControl); }

static bool IsThere(const char *path) { return access(path, F_OK) == 0; }

int TEBOFwIsRun() {
  const AsRoot root;
  return std::any_of(std::begin(kRulesInForce), std::end(kRulesInForce), IsThere);
}
// One of the four files is enough. The answer rests on their existence, not on a look at the rules
// in the kernel.
int TEBOFwTcIsRun() {
  const AsRoot root;
  constexpr const char *kPaths[] = {"/etc/tc_rules.dump", "/etc/tc_6_rules.dump", "/etc/tc_cmd.sh",
                                    "/etc/tc_cmd.sh.reset"};
  return std::any_of(std::begin(kPaths), std::end(kPaths), IsThere);
}
