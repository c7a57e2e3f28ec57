/*
 * Lists the users who have, or lack, the right to use an application, one page at a time.
 * ListUsers reads the names of the wanted account types and the privilege rules, and hands each
 * rule to AllAppUsers, which sorts them by application into allowed and denied names. Then it asks
 * HasAny about each user. Both sides are compared by their AccountKey, so that spelling in another
 * case makes no difference. Local and LDAP users come before those of a domain, and the page is
 * cut from the joined list.
 */
#include "common/common.h"

#include <tebosdk/group.h>

#include <map>
#include <unordered_set>

#include "common/accounts/privileges.h"
#include "user/user_internal.h"

namespace {

// The users who may use an application, from some address at least. Names are in upper case.
struct AppUsers {
  std::unordered_set<std::string> allowed, denied;
  bool isForAll = false, isForNobody = false;

  // A denial wins, in whatever order the rules came. Where the default allows everybody and a rule
  // denies BOB, ANN has the privilege and BOB hasn't.
  bool Has(const std::string &name) const {
    return !isForNobody && !denied.contains(name) && (isForAll || allowed.contains(name));
  }
};

// Rules sorted by application. Groups are looked at once, not for each of their members.
class AllAppUsers {
 public:
  explicit AllAppUsers(uint32_t types) : types_(types) {}

  // When the question names no application, one that lets the user in is enough. Without any
  // deciding rule the answer is false, so the user is among those who lack the privilege.
  bool HasAny(const std::string &name) const {
    return std::any_of(apps_.begin(), apps_.end(), [&](const auto &app) { return app.second.Has(name); });
  }

  // What can't be found out about a rule makes the list fail; one of a deleted account says nothing.
  int Add(const APPPRIV_RULE &rule) {
    // 0 leaves the rule without effect, 1 allows, and any other verdict is entered as a denial.
    const int verdict = TEBOAppPrivLooseGetByRule(&rule);
    if (verdict == 0) return 0;
    AppUsers &users = apps_[rule.app];
    if (rule.type == APPPRIV_DEFAULT) return (verdict == 1 ? users.isForAll : users.isForNobody) = true, 0;
    const auto names = rule.type == APPPRIV_USER ? UserNamed(rule.id) : MembersOf(rule.id);
    if (!names) return -1;
    (verdict == 1 ? users.allowed : users.denied).insert(names->begin(), names->end());
    return 0;
  }

 private:
  using Names = std::vector<std::string>;

  std::optional<Names> UserNamed(uint32_t uid) const {
    User user;
    if (TEBOUserGetByUID(uid, Out(user)) == 0) return Keys({user->szName});
    // An empty list makes Add succeed without adding anybody, while nullopt makes the whole
    // listing fail.
    return TLIBCErrGet() == kErrNoSuchUser ? std::optional(Names()) : std::nullopt;
  }

  std::optional<Names> MembersOf(uint32_t gid) const {
    Owned<TEBOGROUP, TEBOGroupFree> group;
    if (TEBOGroupGetByGID(gid, Out(group)) < 0)
      return TLIBCErrGet() == kErrNoSuchGroup ? std::optional(Names()) : std::nullopt;
    // Users of other types aren't being listed, so the members of such a group needn't be read.
    if (!(group->authType & types_)) return Names();
    StringList members;
    if (TEBOGroupListMember(group->szName, &members.get) < 0)
      return FAILED_BY("TEBOGroupListMember(%s) failed", group->szName);
    Names names(members.begin(), members.end());
    if (group->authType == AUTH_LOCAL && AddByPrimaryGroup(gid, names) < 0) return std::nullopt;
    return Keys(std::move(names));
  }

  // Adds the users whose primary group it is: the group's line doesn't name them.
  static int AddByPrimaryGroup(uint32_t gid, Names &names) {
    struct Wanted {
      uint32_t gid;
      Names &names;
    } wanted = {gid, names};
    const auto add = [](TEBOUSER *user, int, void *argument) {
      const auto &[primary, found] = *static_cast<Wanted *>(argument);
      if (user->gid == primary) found.emplace_back(user->szName);
      return 0;
    };
    return TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 0, -1, add, &wanted) < 0 ? FAILED_BY("Failed to list the users") : 0;
  }

  // One name without a key fails the whole list. Leaving it out could overlook somebody who is
  // denied.
  static std::optional<Names> Keys(Names names) {
    for (std::string &name : names) {
      auto key = AccountKey(name);
      if (!key) return std::nullopt;
      name = std::move(*key);
    }
    return names;
  }

  uint32_t types_;
  std::map<std::string, AppUsers> apps_;
};

struct Question {
  const char *app;
  bool has;
  const char *search;
};

// Appends the users of these types who have, or lack, the privilege.
int ListUsers(StringList &found, uint32_t types, const char *domain, const Question &question, Place caller = Here()) {
  StringList users;
  const bool all = !question.search || !*question.search;
  if ((all ? TLIBUserEnum(&users.get, types, domain)
           : TLIBUserEnumBySubstr(&users.get, types, domain, question.search, 1)) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to enum users with auth type %u", types);
    return -1;
  }
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  if (!rules ||
      (question.app ? TLIBAppPrivRuleListByApp(question.app, rules.get()) : TLIBAppPrivRuleList(rules.get())) < 0)
    return -1;
  AllAppUsers privileged(types);
  const auto add = [](void *rule, void *to) {
    return static_cast<AllAppUsers *>(to)->Add(*static_cast<const APPPRIV_RULE *>(rule));
  };
  if (TLIBCDListForEach(rules.get(), add, &privileged) < 0) return -1;
  for (const char *user : users) {
    const auto key = AccountKey(user);
    if (!key) return -1;
    // These two are in neither answer, has or lacks. As local and LDAP users are asked for
    // together, an LDAP user of that name is passed over as well.
    if (types & AUTH_LOCAL && (*key == "ADMIN" || *key == "GUEST")) continue;
    if (privileged.HasAny(*key) == question.has && !found.Push(user))
      return FAILED_BY("TLIBCSzListPush(%s) failed.", user);
  }
  return 0;
}

}  // namespace

int TEBOUserAppPrivilegePagingEnum(PTLIBSZLIST *names, int start, int limit, uint32_t authType, const char *app,
                                   int has, const char *search, const char *domain) {
  if (INVALID(!names || !*names || start < 0)) return -1;
  const Question question = {app, has != 0, search};
  StringList found;
  const uint32_t stored = authType & (AUTH_LOCAL | AUTH_LDAP);
  if (stored && ListUsers(found, stored, nullptr, question) < 0) return -1;
  if (authType & AUTH_DOMAIN && ListUsers(found, AUTH_DOMAIN, domain, question) < 0) return -1;
  // The sum is made in 64 bits, as start and limit together may exceed an int. With 25 users
  // found, start 20 and limit 10 give end 25, so five names are pushed; a start beyond the end
  // pushes none.
  const int end = limit < 0 ? found.size() : static_cast<int>(std::min<int64_t>(found.size(), int64_t{start} + limit));
  for (int i = start; i < end; i++)
    if (TLIBCSzListPush(names, found[i]) < 0) return FAILED_BY("TLIBCSzListPush failed!!");
  // The number of all matches, not of those on the page: 25 in the example above.
  return found.size();
}

int TLIBUserEnumByPrivilege(PTLIBSZLIST *names, const char *app, uint32_t authType, int has) {
  if (INVALID(!names || !*names || !IsListable(authType))) return -1;
  // The count becomes 0 here, so callers see only success or failure.
  return TEBOUserAppPrivilegePagingEnum(names, 0, -1, authType, app, has, nullptr, nullptr) < 0 ? -1 : 0;
}
