// The rules of an adapter, in a file of sections: one of the adapter, then one for each rule.
#include "common/common.h"
#include "common/lines.h"
#include "common/time_limit.h"
#include "common/turn.h"
#include "firewall/firewall_internal.h"

namespace {

// Reads an adapter's rule file into a list and writes such a list back by way of a draft beside
// it. ReadRules is handed ParseRule for the rules and SetPolicy for the head. The way out is
// TEBOFwRuleOpen, TEBOFwRuleWrite and TEBOFwRuleClose, in that order, and the rule file itself
// changes in the last step. ReadWholeFile and WriteWholeFile form a pair that also carries
// sections it can't parse. What a rule covers is held in its ports text, which ParseRulePorts
// takes apart.
constexpr std::pair<int, std::string_view> kKinds[] = {
    {FW_PORTS_SERVICE, "SYS:"}, {FW_PORTS_CUSTOM, "SELF:"}, {FW_PORTS_RESERVED, "RESERVED:"}};

// Case doesn't count, so "sys:ssh" begins with "SYS:". The size is tested first, as a view has no
// terminator to stop the comparison.
bool BeginsWith(std::string_view text, std::string_view prefix) {
  return text.size() >= prefix.size() && strncasecmp(text.data(), prefix.data(), prefix.size()) == 0;
}

FwRule ParseRule(const Section &section, TEBO_FW_SERVICE *services) {
  FwRule rule;
  if (TEBOFwBufRuleInit(Out(rule)) < 0 ||
      !ReadCommonKeys(section, services, {"enabled", "ports", "allow", "protocol", "source"}, rule.get()))
    return nullptr;
  rule->allow = NumberOf(section, "allow");
  const std::string_view *name = section.Find("name"), *destination = section.Find("destination");
  CopyText(rule->destination, sizeof rule->destination, destination ? *destination : "all");
  if (CopyText(rule->name, sizeof rule->name, name ? *name : "New Rule")) return rule;
  return FAIL(kErrMalformed, "The length of name %s > max len %zu", std::string(*name).c_str(), sizeof rule->name);
}

std::string RuleText(const TEBO_FW_RULES &rule) {
  return Format(
      "[RULE_%05d]\n\tname=%s\n\tports=%s\n\tenabled=%d\n\tsource=%s\n\tdestination=%s\n\tprotocol=%d\n\tallow=%d\n",
      rule.id, *rule.name ? rule.name : "New Rule", rule.ports, rule.enabled, rule.source,
      *rule.destination ? rule.destination : "all", rule.protocol, rule.allow);
}

// A section that can't be understood keeps its place, with a new number.
FwRule KeepSection(const Section &section) {
  FwRule rule;
  // The whole section goes into ports, with a line end. That control character makes IsOneLine
  // fail, which is how WriteWholeFile tells a kept section from a parsed rule.
  if (TEBOFwBufRuleInit(Out(rule)) < 0 || !SetOwnText(&rule->ports, std::string(section.text) + '\n')) return nullptr;
  return rule;
}
std::string KeptText(const TEBO_FW_RULES &rule) {
  const std::string_view text = rule.ports, head = "[RULE_";
  const size_t end = text.find(']');
  const bool isNumbered = text.starts_with(head) && ParseNumber(text.substr(head.size(), end - head.size()));
  // With id 3, "[RULE_00007]" becomes "[RULE_00003]" and the rest follows as it was. A head
  // without a number after "[RULE_" is written back unchanged.
  return isNumbered ? Format("[RULE_%05d", rule.id).append(text.substr(end)) : std::string(text);
}

void SetPolicy(TEBO_FW_ADAPTER_RULES *rules, const Section *head) {
  rules->policy = head ? NumberOf(*head, "policy") : kDeny;
}

}  // namespace

int ReadWholeFile(const char *folder, const char *adapter, TEBO_FW_ADAPTER_RULES **rules) {
  if (IsLostFile(RuleFile(folder, adapter)))
    return FAIL(kErrMalformed, "The rules of %s are lost: it needs new ones", adapter);
  // The service list is put aside, and ParseRule gets none. Where it fails KeepSection steps in,
  // so that an edit doesn't lose the section.
  const auto parse = [](const Section &section, TEBO_FW_SERVICE *) {
    FwRule rule = ParseRule(section, nullptr);
    return rule ? std::move(rule) : KeepSection(section);
  };
  return std::min(ReadRules(folder, adapter, rules, TEBOFwRulesFreeByAdapter, parse, SetPolicy), 0);
}

int WriteWholeFile(const char *folder, const char *adapter, const TEBO_FW_ADAPTER_RULES &rules) {
  // Up to TEBOFwRuleClose just the draft is written, so an early return leaves the present rules
  // in place. release() hands over the stream, which that call closes.
  File file(TEBOFwRuleOpen(folder, adapter, rules.policy));
  if (!file) return FAILED_BY("Failed to open rule file of %s", adapter);
  for (const TEBO_FW_RULES *rule = rules.rules; rule; rule = rule->next)
    if (IsOneLine(rule->ports) ? TEBOFwRuleWrite(file.get(), rule) < 0 : fputs(KeptText(*rule).c_str(), file.get()) < 0)
      return -1;
  return TEBOFwRuleClose(folder, file.release(), adapter);
}

bool IsOneLine(std::string_view text) {
  // Without the cast, bytes from 128 up, as in UTF-8, would be negative where char is signed and
  // count as control characters. A tab is refused too; an empty text passes.
  return std::none_of(text.begin(), text.end(), [](char each) { return static_cast<unsigned char>(each) < ' '; });
}

bool IsAdapterName(const char *adapter) {
  // The name becomes part of a path and of the "[ADAPTER_...]" head: a slash would lead into
  // another folder, and a bracket would break the head.
  return adapter && *adapter && *adapter != '.' && strlen(adapter) < sizeof(TEBO_FW_ADAPTER_RULES::adapter) &&
         !strpbrk(adapter, "/[]") && IsOneLine(adapter);
}

bool IsLost(std::string_view text) { return Trim(text).empty() || text.find('\0') != std::string_view::npos; }
bool IsLostFile(const std::string &path) {
  const auto text = ReadFile(path);
  return text && IsLost(*text);
}

std::string RuleFile(const char *folder, const char *adapter) { return Format("%s/%s.conf", folder, adapter); }

int NumberOf(const Section &section, std::string_view key) {
  const std::string_view *value = section.Find(key);
  return value ? atoi(std::string(*value).c_str()) : 0;
}

// "SELF:777:src" gives FW_PORTS_CUSTOM, the item "777" and isSource true; "SYS:ssh, ftp" gives
// FW_PORTS_SERVICE with "ssh" and "ftp". A text with none of the prefixes keeps kind 0, which
// callers take for an unknown format.
FwPorts ParseRulePorts(const char *ports) {
  FwPorts parsed = {0, {}, false};
  std::string_view text = ports;
  if (strcasecmp(ports, "ALL") == 0) return parsed.kind = FW_PORTS_ALL, parsed;
  for (const auto &[kind, prefix] : kKinds) {
    if (!BeginsWith(text, prefix)) continue;
    parsed.kind = kind;
    text.remove_prefix(prefix.size());
    const size_t end = text.find(':');
    if (end != std::string_view::npos) parsed.isSource = BeginsWith(text.substr(end + 1), "src");
    for (const std::string_view item : Split(text.substr(0, end), ",")) parsed.items.emplace_back(Trim(item));
    break;
  }
  return parsed;
}

int TEBOFwRuleTypeGet(const TEBO_FW_RULES *rule) {
  const int kind = rule && rule->ports ? ParseRulePorts(rule->ports).kind : 0;
  return kind ? kind : FAIL(kErrBadParameter, "Bad parameters");
}

FwServices EnumFwServices(Place caller) {
  FwServices services;
  const int count = TEBOFwServiceEnum(Out(services));
  if (count < 1) return FAIL_AT(caller, kErrNotFound, "Failed to enum services, ret=%d", count);
  return services;
}

// The result is a new heap text that the caller frees, or null when no name is left. With "foo"
// undefined, "SYS:ssh,foo:src" becomes "SYS:ssh:src": start is 4 and end is 11, so the names are
// the 7 characters between. Texts of other kinds come back as a copy.
char *RemoveUnusedPorts(const char *ports, TEBO_FW_SERVICE *services) {
  if (!ports) return nullptr;
  const std::string_view text = ports;
  const size_t start = text.starts_with("SYS:") ? 4 : text.starts_with("RESERVED:") ? 9 : 0;
  if (start == 0) return strdup(ports);
  const size_t end = text.find(':', start);
  const std::string_view direction = end == std::string_view::npos ? "" : text.substr(end);
  std::string kept;
  const auto names = Split(text.substr(start, end == std::string_view::npos ? end : end - start), ",");
  for (const std::string_view name : names)
    if (services && TEBOFWServiceFind(services, std::string(name).c_str()))
      kept.append(kept.empty() ? "" : ",").append(name);
  // No names at all is not the same as none left: it is recorded, and the bare prefix comes back
  // instead of null.
  if (names.empty()) return FAIL(kErrMalformed, "failed to strtok [%s] errno=%m", ports), strndup(ports, start);
  if (kept.empty()) return nullptr;
  kept.insert(0, text.substr(0, start));
  if (BeginsWith(direction, ":dest") || BeginsWith(direction, ":src")) kept.append(direction);
  return strdup(kept.c_str());
}

void TEBOFwRulesFreeByAdapter(TEBO_FW_ADAPTER_RULES *rules) {
  if (!rules) return;
  TEBOFwBufRulesFree(rules->rules);
  free(rules);
}

int TEBOFwRuleGetByAdapter(const char *folder, const char *adapter, TEBO_FW_ADAPTER_RULES **out) {
  const AsRoot root;
  return ReadRules(folder, adapter, out, TEBOFwRulesFreeByAdapter, ParseRule, SetPolicy);
}

FILE *OpenRuleDraft(const char *folder, const char *adapter, Place caller) {
  if (!folder || !IsAdapterName(adapter)) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  if (mkdir(folder, 0644) != 0 && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "Failed to mkdir %s, errno=%m", folder);
  const std::string path = RuleFile(folder, adapter) + ".tmp";
  // A draft left by an earlier attempt would make fopen fail, since "x" insists on a new file. "e"
  // keeps the descriptor from programs that are started meanwhile.
  unlink(path.c_str());
  FILE *file = fopen(path.c_str(), "wxe");
  if (!file) return FAIL_AT(caller, kErrOpen, "Failed to fopen %s, errno=%m", path.c_str());
  return file;
}

FILE *TEBOFwRuleOpen(const char *folder, const char *adapter, int policy) {
  const AsRoot root;
  FILE *file = OpenRuleDraft(folder, adapter);
  if (file) fprintf(file, "[ADAPTER_%s]\n\t policy=%d \n", adapter, policy);
  return file;
}

int TEBOFwRuleWrite(FILE *file, const TEBO_FW_RULES *rule) {
  if (!file || !rule || !rule->ports) return FAIL(kErrBadParameter, "Bad parameters");
  // What comes after a line end would be a rule of its own.
  if (!IsText(rule->name) || !IsText(rule->source) || !IsText(rule->destination) || !IsOneLine(rule->name) ||
      !IsOneLine(rule->ports) || !IsOneLine(rule->source) || !IsOneLine(rule->destination))
    return FAIL(kErrBadParameter, "Bad parameters");
  // fputs may just fill a buffer, so a full disk can show as late as in TEBOFwRuleClose, which
  // tests the stream again.
  return fputs(RuleText(*rule).c_str(), file) < 0 ? RECORD(kErrWrite) : 0;
}

int TEBOFwRuleClose(const char *folder, FILE *stream, const char *adapter) {
  const AsRoot root;
  // Owned from here on, so the stream is closed on each way out, bad parameters included.
  File file(stream);
  if (!folder || !file || !IsAdapterName(adapter)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string path = RuleFile(folder, adapter), draft = path + ".tmp";
  const bool isWritten = !ferror(file.get()) && fflush(file.get()) == 0;
  // An editor may have put a copy in the folder's place, and another writer a draft in that of this one.
  const Turn lock(folder, 60);
  // The text is read back through the open descriptor, not by the draft's name, which may belong
  // to another file by now. The flush has to come first, or the end of the text would still be in
  // the buffer.
  const auto text = isWritten && lock ? ReadFile(Format("/proc/self/fd/%d", fileno(file.get()))) : std::nullopt;
  // The draft isn't moved: ReplaceFile gets its text, and the draft is removed whether that worked
  // or not.
  const bool isPlaced = text && ReplaceFile(path, *text) == 0;
  if (!isPlaced) FAIL(kErrRename, "failed to rename %s to %s, errno=%m", draft.c_str(), path.c_str());
  unlink(draft.c_str());
  return isPlaced ? 0 : -1;
}

int TEBOFwRuleDump2File(const char *folder, const char *adapter, const TEBO_FW_ADAPTER_RULES *rules) {
  if (!folder || !adapter || !rules) return FAIL(kErrBadParameter, "Bad parameters");
  File file(TEBOFwRuleOpen(folder, adapter, rules->policy));
  if (!file) return FAILED_BY("Failed to open rule file of %s", adapter);
  // A section kept by ReadWholeFile is refused by TEBOFwRuleWrite for its line ends, and the dump
  // stops with the old file in place. WriteWholeFile can write such lists.
  for (const TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next)
    if (TEBOFwRuleWrite(file.get(), rule) < 0) return -1;
  return TEBOFwRuleClose(folder, file.release(), adapter);
}

int TEBOFwRestart() {
  const AsRoot root;
  constexpr char kTool[] = "/usr/tebo/sbin/tebofirewalltool";
  constexpr int kSeconds = 120;  // an editor keeps all others waiting meanwhile
  return Run(WithinSeconds(kSeconds, {kTool, "--reload"})) == 0
             ? 0
             : FAIL(kErrCommand, "Failed to do command '%s --reload", kTool);
}

int TEBOFwRuleReload(const char *folder, const void *options) {
  // Both parameters are tested for null but not passed on: the same command runs whichever folder
  // is named.
  return INVALID(!folder || !options) ? -1 : TEBOFwRestart();
}

int TEBOFwRuleHup() { return TEBOFwRestart(); }
