/*
 * Decides which applications may be used from a client's address. The rules of a user, or of
 * groups with the default, are gathered into a list, and Evaluate passes them one by one to
 * AppPrivRuleApply, which notes "allow", "deny" or "custom" for each application in a shared hash.
 * The order of the list matters, since earlier verdicts limit what later rules can do. The list of
 * allowed applications and the yes-or-no answer are both drawn from that hash.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"

#include <arpa/inet.h>
#include <tebosdk/group.h>

namespace {

using Hash = Owned<TLIBSZHASH, TLIBCSzHashFree>;

// An entry that can't be compared gives 0 or -1 and counts as no match; an empty list matches
// nobody.
bool Matches(PTLIBSZLIST entries, const char *client) {
  return std::any_of(entries->items, entries->items + entries->count,
                     [client](const char *entry) { return AppPrivIPMatch(entry, client) == 1; });
}

int Decide(APPPRIV_EVALUATION *evaluation, const char *app, const char *verdict) {
  if (TLIBCSzHashSetValue(&evaluation->verdicts, app, verdict) >= 0) return 0;
  return FAILED_BY("TLIBCSzHashSetValue(%s) failed", app);
}

PTLIBSZHASH Evaluate(PTLIBCDLIST rules, const char *client) {
  char full[INET6_ADDRSTRLEN];
  const std::string address(client, strcspn(client, "%"));  // a neighbour's has its interface behind it: "fe80::1%eth0"
  if (TEBOAppPrivIPToStandardFormat(address.c_str(), full, sizeof full) < 0)
    return FAILED_BY("TEBOAppPrivIPToStandardFormat failed");
  APPPRIV_EVALUATION evaluation = {TLIBCSzHashAlloc(0x2000), full};
  const auto apply = [](void *rule, void *to) {
    return AppPrivRuleApply(static_cast<const APPPRIV_RULE *>(rule), static_cast<APPPRIV_EVALUATION *>(to));
  };
  const int result = TLIBCDListForEach(rules, apply, &evaluation);
  // Taken from the evaluation after the walk, not from the first allocation, because Decide passes
  // the table by address. When the walk failed, this owner frees it.
  Hash verdicts(evaluation.verdicts);
  return result < 0 ? FAILED("Failed to apply the rules") : verdicts.release();
}

// The first bits of an address in full, as bytes.
std::optional<in6_addr> AddressIn(std::string_view entry) {
  // The part before the slash is copied because inet_pton needs a terminated string: "fe80::/10"
  // gives "fe80::". Without a slash the whole entry is taken.
  in6_addr address;
  if (inet_pton(AF_INET6, std::string(entry.substr(0, entry.find('/'))).c_str(), &address) != 1) return std::nullopt;
  return address;
}

}  // namespace

// Gives 1 for a match, 0 for none or an unreadable address, -1 for null. kAnyAddress is compared
// as text before any parsing, so as an entry it matches every client.
int AppPrivIPMatch(const char *entry, const char *client) {
  if (INVALID(!entry || !client)) return -1;
  if (strcasecmp(entry, kAnyAddress) == 0) return 1;
  const auto network = AddressIn(entry), address = AddressIn(client);
  if (!network || !address) return 0;
  int prefix = 128;
  if (const char *slash = strchr(entry, '/')) {
    const auto mask = ParseNumber(slash + 1);
    if (!mask || *mask < 0 || *mask > 128) return 0;
    // Older versions stored the mask of an IPv4 network as it was written.
    prefix = IN6_IS_ADDR_V4MAPPED(&*network) && *mask > 0 && *mask <= 32 ? *mask + 96 : *mask;
  }
  // Whole bytes are compared first, then the bits left over. A stored IPv4 mask of 20 becomes 116:
  // 14 bytes, then the upper 4 bits of the next one.
  const int bytes = prefix / 8, bits = prefix % 8;
  if (memcmp(&*network, &*address, static_cast<size_t>(bytes)) != 0) return 0;
  // The test for no bits left must come first: with a prefix of 128, bytes is 16, which is past
  // the end of the address.
  return bits == 0 || (network->s6_addr[bytes] ^ address->s6_addr[bytes]) >> (8 - bits) == 0;
}

// A denial by any rule is final; the first rule that allows holds against later limits.
int AppPrivRuleApply(const APPPRIV_RULE *rule, APPPRIV_EVALUATION *evaluation) {
  if (TEBOAppPrivRuleCheck(rule) < 0 || !evaluation || !evaluation->verdicts || !evaluation->client) return -1;
  const char *found = TLIBCSzHashGetValue(evaluation->verdicts, rule->app);
  // A copy, because Decide may overwrite the value below while the earlier verdict is still
  // needed.
  const std::string before = found ? found : "";
  const bool anywhere = strcasecmp(evaluation->client, kAnyAddress) == 0;
  if (before == "deny") return 0;
  if (Matches(rule->deny, evaluation->client)) return Decide(evaluation, rule->app, "deny");
  // A client of kAnyAddress asks about all addresses at once. A denial of only some of them is
  // neither yes nor no, so it becomes "custom", even over an earlier "allow".
  if (anywhere && rule->deny->count > 0 && Decide(evaluation, rule->app, "custom") < 0) return -1;
  if (!before.empty()) return 0;
  if (Matches(rule->allow, evaluation->client)) return Decide(evaluation, rule->app, "allow");
  // For a single client that no entry matches nothing is noted, and the application stays out of
  // the hash.
  return anywhere && rule->allow->count > 0 ? Decide(evaluation, rule->app, "custom") : 0;
}

PTLIBSZHASH TLIBAppPrivUserHashGet(const char *name, const char *client) {
  if (INVALID(!name || !client)) return nullptr;
  // Administrators and guests have no verdicts. The null looks like a failure, so
  // TLIBAppPrivUserHas answers for them before it gets here.
  if (IsAdmin(name) || IsGuest(name)) return nullptr;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  if (!rules || RulesAbout(name, nullptr, 1, rules.get()) < 0) return nullptr;
  return Evaluate(rules.get(), client);
}

PTLIBSZHASH TLIBAppPrivGroupPreviewHashGet(PTLIBSZLIST groups, const char *client, int includeDefault) {
  if (INVALID(!groups || !client)) return nullptr;
  const PrivilegeDb db;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  if (!db || !rules) return nullptr;
  for (int i = 0; i < groups->count; i++) {
    Owned<TEBOGROUP, TEBOGroupFree> group;
    if (TEBOGroupGet(groups->items[i], Out(group)) < 0 ||
        TLIBAppPrivRuleGet(db.Get(), APPPRIV_GROUP, group->gid, nullptr, 1, rules.get()) < 0)
      return FAILED_BY("Failed to read the rules of %s", groups->items[i]);
  }
  // Read after the groups, so that their verdicts are noted first; a denial among the defaults
  // still wins.
  if (includeDefault && TLIBAppPrivRuleGet(db.Get(), APPPRIV_DEFAULT, 0, nullptr, 1, rules.get()) < 0) return nullptr;
  return Evaluate(rules.get(), client);
}

PTLIBSZLIST TLIBAppPrivUserListGet(const char *user, const char *client) {
  const Hash verdicts(TLIBAppPrivUserHashGet(user, client));
  StringList apps;
  // Allocated only when there are verdicts, so the one test below covers both failures.
  Owned<TLIBSZLIST, TLIBCSzListFree> allowed(verdicts ? TLIBCSzListAlloc(0) : nullptr);
  if (!allowed || TLIBCSzHashEnumKey(verdicts.get(), &apps.get) < 0) return nullptr;
  // Both "deny" and "custom" keep an application off the list.
  for (const char *app : apps)
    if (strcmp(TLIBCSzHashGetValue(verdicts.get(), app), "allow") == 0 && TLIBCSzListPush(Out(allowed), app) < 0)
      return nullptr;
  TLIBCSzListSortItems(allowed.get(), 1);
  return allowed.release();
}

int TLIBAppPrivUserHas(const char *user, const char *app, const char *client) {
  if (INVALID(!user || !app || !client)) return 0;
  if (IsAdmin(user) || IsGuest(user)) return IsAdmin(user);
  const Owned<TLIBSZLIST, TLIBCSzListFree> allowed(TLIBAppPrivUserListGet(user, client));
  // Rules that can't be read count as no privilege.
  if (!allowed) return FAILED_BY("TLIBAppPrivUserListGet(%s) failed", user), 0;
  return TLIBCSzListFind(allowed.get(), app) >= 0;
}
