/*
 * Tells the "user_privilege_set" plug-ins about changes of the privilege rules. ChangeAndTell
 * builds a PrivilegeEvent from the rules, runs the stage before, makes the change, notes its
 * result in the event and runs the stage after. UserPrivilegePluginAction turns the event into
 * numbered arguments for the plug-ins, and the event's destructor frees it all through
 * UserPrivilegePluginExit.
 */
#include "common/common.h"

#include <tebosdk/user.h>

#include <map>

#include "apppriv/apppriv_internal.h"

namespace {

// The entry has to stand alone: a list that names further addresses beside it does not count.
bool IsEverywhere(PTLIBSZLIST entries) { return entries->count == 1 && strcmp(entries->items[0], kEverywhere) == 0; }

// Which users a change is about, and which applications they gain and lose.
class PrivilegeEvent {
 public:
  // There can't be more users than rules, so one slot for each rule is enough. The extra one keeps
  // calloc from being asked for zero elements when the list is empty.
  explicit PrivilegeEvent(PTLIBCDLIST rules, bool deletes) : size_(TLIBCDListCount(rules)), deletes_(deletes) {
    for (char ***texts : {&event.names, &event.enabled, &event.disabled})
      *texts = static_cast<char **>(calloc(static_cast<size_t>(size_) + 1, sizeof(char *)));
    const auto add = [](void *rule, void *self) {
      return static_cast<PrivilegeEvent *>(self)->Add(*static_cast<const APPPRIV_RULE *>(rule));
    };
    ready_ = event.names && event.enabled && event.disabled && TLIBCDListForEach(rules, add, this) == 0 &&
             TLIBPluginSDKInit("user", "user_privilege_set", &event.plugin) == 0;
  }
  ~PrivilegeEvent() { UserPrivilegePluginExit(&event, size_); }
  PrivilegeEvent(const PrivilegeEvent &) = delete;
  PrivilegeEvent &operator=(const PrivilegeEvent &) = delete;
  explicit operator bool() const { return ready_; }

  USER_PRIVILEGE_PLUGIN event = {};

 private:
  // Found by user ID, so that several rules of one user need one lookup and share one place in the
  // event.
  struct Somebody {
    std::string name;
    int place = -1;  // in the event, once that tells of this user
  };

  int Add(const APPPRIV_RULE &rule) {
    // Rules of groups and the default are passed over with 0, which lets the walk go on.
    if (rule.type != APPPRIV_USER) return 0;
    const auto [known, isNew] = users_.try_emplace(rule.id);
    Somebody &user = known->second;
    if (isNew) {
      Owned<TEBOUSER, TEBOUserFree> record;
      if (TEBOUserGetByUID(rule.id, Out(record)) < 0) return FAILED_BY("TEBOUserGetByUID failed");
      user.name = record->szName;
    }
    const bool allows = !deletes_ && IsEverywhere(rule.allow) && rule.deny->count == 0;
    const bool denies = deletes_ || (IsEverywhere(rule.deny) && rule.allow->count == 0);
    if (!allows && !denies) return 0;
    // A place is given out at the first rule that counts, so the numbers have no gaps for users
    // with nothing to tell.
    if (user.place < 0) {
      user.place = event.nItem++;
      if (!(event.names[user.place] = strdup(user.name.c_str()))) return RECORD(kErrNoMemory);
    }
    // Names are joined by commas: "A" and then "B" give "A,B".
    char **apps = &(allows ? event.enabled : event.disabled)[user.place];
    return (*apps && TLIBCStrCat(apps, ",") < 0) || TLIBCStrCat(apps, rule.app) < 0 ? -1 : 0;
  }

  int size_;
  bool deletes_, ready_ = false;
  std::map<uint32_t, Somebody> users_;
};

}  // namespace

int ChangeAndTell(PTLIBCDLIST rules, bool deletes, int (*change)(PTLIBCDLIST), Place caller) {
  if (!PrivilegeDb(caller)) return -1;  // nobody hears of a change that can't be
  PrivilegeEvent told(rules, deletes);
  const auto fail = [&](const char *what) { LogLineWithRecord(LOG_ERR, caller.file, caller.line, "%s", what); };
  if (!told) return fail("Fail to do plugin init"), -1;
  // A failure here is only logged; the change is made all the same.
  if (UserPrivilegePluginAction(SDK_PLUGIN_PRE, &told.event) < 0)
    fail("Fail to execute user_privilege_set plugin (PRE)");
  // Has to be set before the stage after, which passes it on as RESULT.
  told.event.result = change(rules);
  const KeepRecord keep;
  if (UserPrivilegePluginAction(SDK_PLUGIN_POST, &told.event) < 0)
    fail("Fail to execute user_privilege_set plugin (POST)");
  return told.event.result;
}

int UserPrivilegePluginAction(int stage, USER_PRIVILEGE_PLUGIN *event) {
  if (INVALID(!event)) return -1;
  PTLIBPLUGIN run = event->plugin;
  const int count = event->nItem;
  // A change that concerns no single user, such as one of group rules only, does not reach the
  // plug-ins.
  if (count == 0) return 0;
  if (TLIBPluginSetArgByInt(run, "NITEM", count) < 0 ||
      UserPrivilegePluginSetArgList(run, "USER_NAME", event->names, count) < 0)
    return -1;
  // The stage before gets the users only; the result and the applications are added after the
  // change.
  if (stage == SDK_PLUGIN_POST && (TLIBPluginSetArgByInt(run, "RESULT", event->result) < 0 ||
                                   UserPrivilegePluginSetArgList(run, "ENABLE_APP", event->enabled, count) < 0 ||
                                   UserPrivilegePluginSetArgList(run, "DISABLE_APP", event->disabled, count) < 0))
    return -1;
  return TLIBPluginAction(stage, run);
}

int UserPrivilegePluginSetArgList(PTLIBPLUGIN run, const char *prefix, char *const *values, int count) {
  if (INVALID(!run || !prefix || !*prefix || !values || count < 1)) return -1;
  // Numbers begin at 1, so values[0] goes to USER_NAME_1. A null value is left out without
  // shifting the rest, so a number means the same user in all lists.
  for (int i = 0; i < count; i++)
    if (values[i] && TLIBPluginSetArg(run, Format("%s_%d", prefix, i + 1).c_str(), values[i]) < 0) return -1;
  return 0;
}

// size is the number of slots allocated, not nItem; unused slots are null, which free accepts. The
// arrays are set to null as they are freed.
int UserPrivilegePluginExit(USER_PRIVILEGE_PLUGIN *event, int size) {
  if (INVALID(!event)) return -1;
  for (char ***texts : {&event->names, &event->enabled, &event->disabled}) {
    for (int i = 0; *texts && i < size; i++) free((*texts)[i]);
    free(std::exchange(*texts, nullptr));
  }
  event->nItem = 0;
  TLIBPluginExit(std::exchange(event->plugin, nullptr));
  return 0;
}
