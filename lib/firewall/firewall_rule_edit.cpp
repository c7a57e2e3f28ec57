// Changes of rules. They are made in a copy of the folder, which then takes the folder's place in one step.
#include "common/common.h"

#include <dirent.h>

#include "common/lines.h"
#include "common/tree.h"
#include "common/turn.h"
#include "firewall/firewall_internal.h"
#include "firewall/firewall_options.h"

namespace {

// It has to be on the same file system as the rules, since neither hard links nor the exchange
// work across two.
constexpr char kCopy[] = "/etc/firewall.tmp";
constexpr int kMostRules = 100;

int Exchange(Place caller) {
  // Both names change places in one step, so a reader finds either the old folder or the new one,
  // and at no moment none. Afterwards the copy's name holds the old rules, which is why a second
  // call undoes the first.
  if (renameat2(AT_FDCWD, kCopy, AT_FDCWD, kFirewall, RENAME_EXCHANGE) != 0)
    return FAIL_AT(caller, kErrCommand, "Failed to rename %s to %s: %m", kCopy, kFirewall);
  // The swap is a change of the parent folder, so that is what must reach the disk to outlast a
  // power cut.
  const Fd folder = Open("/etc", O_RDONLY | O_DIRECTORY);
  fsync(folder.Get());
  return 0;
}

// An edit that was cut off leaves a copy: the folder itself where that is missing, else nothing of worth.
bool Recover() {
  // To be called with the turn held: the copy of an edit under way looks just like one that was
  // left behind.
  if (access(kCopy, F_OK) != 0) return true;
  return access(kFirewall, F_OK) != 0 ? rename(kCopy, kFirewall) == 0 : RemoveTree(kCopy) == 0;
}

// The adapter that is named, or all that have rules.
bool ListAdapters(const char *adapter, StringList *adapters) {
  // No folder yet means no adapters, which is a success with an empty list.
  if (!adapter) return access(kFirewall, F_OK) != 0 || getAllAdapters(kFirewall, &adapters->get) == 0;
  // The name becomes part of a file's path, so it is checked before it is used.
  return !INVALID(!IsAdapterName(adapter)) && adapters->Push(adapter);
}

int CountRules(const char *folder, const char *adapter) {
  const auto text = ReadFile(RuleFile(folder, adapter));
  // An adapter without a file has no rules; any other failure to read is an error. This relies on
  // errno, so nothing may come between it and the reading.
  if (!text) return errno == ENOENT ? 0 : RECORD(kErrRead);
  const auto sections = SectionsOf(*text);
  return static_cast<int>(std::count_if(sections.begin(), sections.end(),
                                        [](const Section &section) { return section.name.starts_with("RULE"); }));
}

}  // namespace

void NumberRules(TEBO_FW_ADAPTER_RULES *rules) {
  int id = 0;
  // The ids follow the places, from 1 without gaps, whatever they were before.
  for (TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next) rule->id = ++id;
}

// All adapters change or none does: each is read, edited and written in the copy, and one exchange
// at the end puts them in force together. A negative result from edit gives up the whole change,
// and the folder in use stays untouched.
int EditFirewall(const char *adapter, bool reload, const std::function<int(TEBO_FW_ADAPTER_RULES *)> &edit,
                 Place caller) {
  const Turn lock(kFirewall, 60, caller);
  if (!lock) return -1;
  // An old copy must be gone before the new one is made, as cp would put the folder inside one
  // that exists.
  if (!Recover()) return FAIL_AT(caller, kErrCommand, "Failed to take %s away, errno=%m", kCopy);
  StringList adapters;
  if (!ListAdapters(adapter, &adapters)) return -1;
  // The copying below needs a folder to start from, even before the first rule.
  if (mkdir(kFirewall, 0644) != 0 && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "Failed to mkdir %s, errno=%m", kFirewall);
  // Files that stay are the same ones in both folders; a changed one is a new file.
  if (Run({"/bin/cp", "-al", kFirewall, kCopy}) != 0) return RemoveTree(kCopy), RECORD(kErrCommand);
  for (const char *each : adapters) {
    FwAdapterRules rules;
    if (ReadWholeFile(kCopy, each, Out(rules)) < 0 || edit(rules.get()) < 0 ||
        WriteWholeFile(kCopy, each, *rules) < 0) {
      FAILED("Failed to change the firewall rules of %s", each);
      return RemoveTree(kCopy), -1;
    }
  }
  int result = Exchange(caller);
  if (result == 0 && reload && TEBOFwRestart() < 0) {
    result = FAILED("Failed to restart firewall");
    // The copy now holds the old rules. Changing places again brings them back, and the second
    // restart puts them in force; the result still tells of the failure.
    if (Exchange(caller) == 0) {
      const KeepRecord keep;
      TEBOFwRestart();
    }
  }
  const KeepRecord keep;
  // By now this is the side that lost: the old rules after a success, the new ones after a way
  // back.
  RemoveTree(kCopy);
  return result;
}

int getAllAdapters(const char *folder, PTLIBSZLIST *adapters) {
  const AsRoot root;
  constexpr std::string_view kEnd = ".conf";
  if (INVALID(!folder || !adapters || !*adapters)) return -1;
  const Dir entries(opendir(folder));
  if (!entries) return FAIL(kErrCommand, "failed to open rule file of (%s)", folder);
  while (const dirent *entry = readdir(entries.get())) {
    const std::string_view name = entry->d_name;
    // "eth0.conf" gives "eth0". The dot in front is ruled out so that a file called just ".conf"
    // doesn't give an empty name.
    if (!name.ends_with(kEnd) || name.starts_with('.')) continue;
    if (TLIBCSzListPush(adapters, std::string(name.substr(0, name.size() - kEnd.size())).c_str()) < 0)
      return FAIL(kErrNoMemory, "Failed to TLIBCSzListPush");
  }
  return 0;
}

int TEBOFwRuleCountGet(const char *folder, const char *adapter) {
  const AsRoot root;
  if (!folder || !IsAdapterName(adapter)) return FAIL(kErrBadParameter, "Bad parameters");
  return CountRules(folder, adapter);
}

int TEBOFwRuleInsertLegalCheck(const char *folder, const char *adapter) {
  const int count = TEBOFwRuleCountGet(folder, adapter);
  if (count < 0) return FAILED_BY("Failed to get firewall rule count");
  // With 99 rules one more is let in, with 100 none.
  if (count < kMostRules) return 0;
  return FAIL(kErrPermission, "Firewall rules for adapter (%s) has reach to maximun number: %d", adapter, count);
}

int TEBOFwRuleInsertByAdapter(const char *adapter, const TEBO_FW_RULES *rule, int restart) {
  const AsRoot root;
  // All of this is checked before anything is locked or copied. The parsed addresses are thrown
  // away; what counts is that they can be parsed.
  if (!rule || rule->id < 1 || !rule->ports || !IsOneLine(rule->ports) || !ParseRulePorts(rule->ports).kind ||
      rule->allow < 0 || rule->allow > 1 || !IsText(rule->source) || !IsText(rule->destination) ||
      !ParseAddresses(*rule))
    return FAIL(kErrBadParameter, "Bad parameters");
  if (!HasLines(*rule)) return -1;
  // EditFirewall takes the same turn again while this one is held, so Turn has to let its holder
  // in twice.
  const Turn lock(kFirewall, 60);  // they are counted and changed under one
  if (!lock) return -1;
  StringList adapters;
  if (!ListAdapters(adapter, &adapters)) return -1;
  if (adapters.size() == 0) return FAIL(kErrCommand, "No adpater to be processed");
  // Every adapter must have room before any is changed.
  for (const char *each : adapters)
    if (TEBOFwRuleInsertLegalCheck(kFirewall, each) < 0)
      return FAILED_BY("Can not insert rule into adapter (%s)", each);
  return EditFirewall(adapter, restart, [rule](TEBO_FW_ADAPTER_RULES *rules) {
    FwRule added;
    // The new rule belongs to added until it is linked in, so it is freed if one of these steps
    // fails.
    if (TEBOFwBufRuleInit(Out(added)) < 0 || TEBOFwBufRuleCopy(added.get(), rule) < 0) return -1;
    // One that was meant for a single destination must not come in force for all.
    CopyText(added->name, sizeof added->name, rule->name);
    CopyText(added->destination, sizeof added->destination, rule->destination);
    // This points to the link to be changed, so the head of the list needs no case of its own.
    // With five rules, id 3 stops after two steps and the old third becomes the fourth; id 50 runs
    // to the end and becomes the sixth.
    TEBO_FW_RULES **place = &rules->rules;
    for (int id = 1; *place && id < rule->id; id++) place = &(*place)->next;
    added->next = *place;
    *place = added.release();
    NumberRules(rules);
    return 0;
  });
}

int TEBOFwRulesDisableByAdapter(const char *adapter, int restart) {
  const AsRoot root;
  StringList adapters;
  if (!ListAdapters(adapter, &adapters)) return -1;
  // With no adapters there is nothing to switch off, which counts as done.
  if (adapters.size() == 0) return LOG(LOG_ERR, "No adpater to be processed"), 0;
  return EditFirewall(adapter, restart, [](TEBO_FW_ADAPTER_RULES *rules) {
    // The rules stay in the file, switched off, and the policy alone decides.
    rules->policy = kDeny;
    for (TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next) rule->enabled = 0;
    return 0;
  });
}

int TEBOFwReset() { return TEBOFwRulesDisableByAdapter(nullptr, 1); }

int TEBOFwChangeInterface(const char *folder, const char *oldAdapter, const char *newAdapter) {
  const AsRoot root;
  if (!folder || !IsAdapterName(oldAdapter) || !IsAdapterName(newAdapter))
    return FAIL(kErrBadParameter, "Bad parameters");
  const std::string_view kind = folder;
  {
    // The turn ends with this block, so the reload below runs without it.
    const Turn lock(folder, 60);
    if (!lock) return -1;
    const std::string from = RuleFile(folder, oldAdapter), to = RuleFile(folder, newAdapter);
    // An adapter without rules has nothing to rename, and nothing is reloaded.
    if (access(from.c_str(), F_OK) != 0) return 0;
    auto text = ReadFile(from);
    if (!text) return FAIL(kErrOpen, "Failed to fopen %s, errno=%m", from.c_str());
    if (kind.starts_with(kFirewall)) {  // its head names the adapter
      if (IsLost(*text)) return RECORD(kErrRead);
      // Replaces the first line up to its newline; a text without one is replaced whole, as the
      // smaller of the two lengths is then its size.
      text->replace(0, std::min(text->size(), text->find('\n')), Format("[ADAPTER_%s]", newAdapter));
    }
    // The new file is written before the old one goes, so a break in between leaves two files and
    // not none.
    if (const int code = ReplaceFile(to, *text)) return FAIL(code, "Failed to write %s, errno=%m", to.c_str());
    // With the same name for both, this would remove the file just written.
    if (from != to && unlink(from.c_str()) != 0) return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", from.c_str());
  }
  const KeepRecord keep;
  // The start of the folder's path chooses what is reloaded; other folders get nothing. A reload
  // that fails doesn't change the result, as the file already has its new name.
  if (kind.starts_with(kTrafficControl)) {
    if (TEBOFwTcRuleHup() < 0) FAILED_BY("reload firewall tc rules failed");
  } else if (kind.starts_with(kFirewall) || kind.starts_with("/etc/fw_security")) {
    if (TEBOFwRuleHup() < 0) FAILED_BY("reload firewall/fw_security rules failed");
  }
  return 0;
}
