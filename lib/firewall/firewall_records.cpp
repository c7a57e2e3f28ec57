// Records of rules, made and freed. Texts of any length are the record's own, all others are cut.
#include "common/common.h"
#include "firewall/firewall_internal.h"

namespace {

// A new record whose long texts are empty ones.
template <class Record>
int Make(Record **out, std::initializer_list<char * Record::*> texts, void (*release)(Record *), Place caller) {
  // A pointer that already holds a record is refused, as writing over it would leak that record.
  if (!out || *out) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  // The zeroes matter for cleaning up: if a later text can't be had, release finds null in its
  // place, and free accepts that. The release functions take a null record too, for when this very
  // call fails.
  auto *record = static_cast<Record *>(calloc(1, sizeof(Record)));
  bool isMade = record != nullptr;
  for (char *Record::*text : texts)
    if (isMade) isMade = (record->*text = static_cast<char *>(calloc(1, 1024)));
  if (isMade) return *out = record, 0;
  release(record);
  return FAIL_AT(caller, kErrNoMemory, "Failed to allocate memory.");
}

bool AreGiven(const void *a, const void *b, Place caller = Here()) {
  return (a && b) || (FAIL_AT(caller, kErrBadParameter, "Bad parameters"), false);
}

}  // namespace

bool SetOwnText(char **text, std::string_view now) {
  // The text gets exactly the room it needs, so after this nobody may count on the 1024 bytes of a
  // new record. The new text must not lie inside the old one, which realloc may free.
  auto *grown = static_cast<char *>(realloc(*text, now.size() + 1));
  // After a failure *text still points to the old text, whole and still to be freed by its owner.
  if (!grown) return FAIL(kErrNoMemory, "Failed to alloc memory"), false;
  *text = grown;
  return CopyText(grown, now.size() + 1, now);
}

int TEBOFwBufRuleInit(TEBO_FW_RULES **out) { return Make(out, {&TEBO_FW_RULES::ports}, TEBOFwBufRulesFree, Here()); }

void TEBOFwBufRulesFree(TEBO_FW_RULES *rules) {
  while (rules) {
    free(rules->ports);
    // Steps on to the next rule before the current one is freed. The whole chain goes, so a single
    // rule must be unlinked first.
    free(std::exchange(rules, rules->next));
  }
}

int TEBOFwBufRuleCopy(TEBO_FW_RULES *to, const TEBO_FW_RULES *from) {
  // Name and destination are not copied; who needs them does it afterwards, as
  // TEBOFwRuleInsertByAdapter does. A rule without ports gets an empty text.
  if (!AreGiven(to, from) || !SetOwnText(&to->ports, from->ports ? from->ports : "")) return -1;
  to->id = from->id;
  to->enabled = from->enabled;
  to->protocol = from->protocol;
  to->allow = from->allow;
  memcpy(to->source, from->source, sizeof to->source);
  // The copy stands alone. Were it to keep the link, freeing it would free the rules behind the
  // original too.
  to->next = nullptr;
  return 0;
}

int TEBOFwBufIptablesRuleInit(TEBO_FW_IPTABLES_RULE **out) {
  return Make(out, {&TEBO_FW_IPTABLES_RULE::sport, &TEBO_FW_IPTABLES_RULE::dport}, TEBOFwBufIptablesRuleFree, Here());
}

void TEBOFwBufIptablesRuleFree(TEBO_FW_IPTABLES_RULE *rule) {
  if (!rule) return;
  free(rule->sport);
  free(rule->dport);
  free(rule);
}

int TEBOFwBufIptablesRuleCopy(TEBO_FW_IPTABLES_RULE *to, const TEBO_FW_IPTABLES_RULE *from) {
  if (!AreGiven(to, from)) return -1;
  memcpy(to->interface, from->interface, sizeof to->interface);
  memcpy(to->source, from->source, sizeof to->source);
  memcpy(to->destination, from->destination, sizeof to->destination);
  memcpy(to->protocol, from->protocol, sizeof to->protocol);
  memcpy(to->target, from->target, sizeof to->target);
  // Both texts must be there, since no string_view can be made from null; Make sees to that for
  // new records. If the second fails, the first is already changed, so the target is of no use
  // after -1.
  return SetOwnText(&to->sport, from->sport) && SetOwnText(&to->dport, from->dport) ? 0 : -1;
}

int TEBOFwTcBufRuleInit(TEBO_FW_TC_RULE **out) {
  return Make(out, {&TEBO_FW_TC_RULE::ports}, TEBOFwTcBufRulesFree, Here());
}

void TEBOFwTcBufRulesFree(TEBO_FW_TC_RULE *rules) {
  // Frees the chain to its end, like TEBOFwBufRulesFree, while the iptables record below is freed
  // as a single one.
  while (rules) {
    free(rules->ports);
    free(std::exchange(rules, rules->next));
  }
}

int TEBOFwTcBufIptablesRuleInit(TEBO_FW_TC_IPTABLES_RULE **out) {
  return Make(out, {&TEBO_FW_TC_IPTABLES_RULE::ports}, TEBOFwTcBufIptablesRuleFree, Here());
}

void TEBOFwTcBufIptablesRuleFree(TEBO_FW_TC_IPTABLES_RULE *rule) {
  if (!rule) return;
  free(rule->ports);
  free(rule);
}

int TEBOFwTcBufIptablesRuleCopy(TEBO_FW_TC_IPTABLES_RULE *to, const TEBO_FW_TC_IPTABLES_RULE *from) {
  if (!AreGiven(to, from)) return -1;
  memcpy(to->interface, from->interface, sizeof to->interface);
  memcpy(to->protocol, from->protocol, sizeof to->protocol);
  memcpy(to->address, from->address, sizeof to->address);
  // After -1 the other fields are already new while the ports are still the old ones, so the
  // target must not be used as a rule.
  return SetOwnText(&to->ports, from->ports) ? 0 : -1;
}
