/*
 * Keeps the name of the Time Machine share in the system's settings, and restarts avahi when it
 * changes so that the announcement follows. Setting and deleting both go through Change, which
 * checks the present share, stores the new values and takes them back if the restart fails. Apart
 * from that, one function switches the Bonjour service and logs it.
 */
#include "common/common.h"

#include <tebosdk/afputil.h>
#include <tebosdk/log.h>
#include <tebosdk/service.h>

#include <functional>

#include "common/turn.h"

namespace {

constexpr char kShare[] = "time_machine_share", kMap[] = "time_machine_share_map";

using Value = std::optional<std::string>;
using Values = std::vector<std::pair<const char *, Value>>;

int Store(const Values &values, Place caller) {
  for (const auto &[key, value] : values)
    if (SetSetting(key, value) < 0)
      return FAIL_AT(caller, kErrWrite, "Failed to TLIBCINFOSetKeyValue '%s', errno=0x%X", key, TLIBCErrGet());
  return 0;
}

// The settings when there is something to change, and the announcement that tells Macs where the share is. Without it the old
// ones come back: a second try does everything.
int Change(const std::function<bool(const std::string &now)> &isMeant, const Values &values, Place caller = Here()) {
  Values old;
  {
    const Turn lock(kSettings, 30, caller);
    if (!lock) return -1;
    // When another share is set than the one meant, there is nothing to do: the result is 0,
    // without a restart.
    if (!isMeant(KeyValue(kSettings, kShare).value_or(""))) return 0;
    // A key that is absent is remembered as absent, not as an empty text.
    for (const auto &[key, value] : values) old.emplace_back(key, KeyValue(kSettings, key));
    if (Store(values, caller) < 0) return -1;
  }
  if (TLIBServiceRestart("avahi") >= 0) return 0;
  FAIL_AT(caller, TLIBCErrGet(), "Failed to restart 'avahi', errno=0x%X", TLIBCErrGet());
  const KeepRecord keep;
  const Turn lock(kSettings, 30, caller);
  const auto isOurs = [](const auto &pair) { return KeyValue(kSettings, pair.first).value_or("") == pair.second; };
  // The lock was free during the restart, so somebody else may have stored another share
  // meanwhile. The old values come back only while every key still holds what this call wrote.
  if (lock && std::all_of(values.begin(), values.end(), isOurs)) Store(old, caller);
  return -1;
}

bool IsSameShare(const std::string &one, const char *other) {
  return TLIBCUnicodeUTF8StrCaseCmp(other, one.c_str()) == 0;
}

}  // namespace

// Returns 1 with the share's name, or 0 when the key is absent, which leaves the buffer untouched.
// A key with an empty value gives 1 and an empty text.
int TEBOAFPTimeMachineGet(char *share, int size) {
  const AsRoot root;
  if (!share || size < 1) return FAIL(kErrBadParameter, "bad parameters");
  const auto value = KeyValue(kSettings, kShare);
  if (!value) return LOG(LOG_DEBUG, "key time_machine_share is not found"), 0;
  return CopyText(share, static_cast<size_t>(size), *value) ? 1 : RECORD(kErrBufferTooSmall);
}

// With an old share the new one is set only if the old one is the present one, regardless of case;
// without it, whatever is set gets replaced.
int TEBOAFPTimeMachineSet(const char *oldShare, const char *newShare) {
  const AsRoot root;
  if (!newShare) return FAIL(kErrBadParameter, "bad parameters");
  return Change([&](const std::string &now) { return !oldShare || IsSameShare(now, oldShare); },
                {{kShare, newShare}, {kMap, newShare}});
}

int TEBOAFPTimeMachineDel(const char *share) {
  const AsRoot root;
  if (!share) return FAIL(kErrBadParameter, "bad parameters");
  // Without the check for an empty setting, an empty name would match it and restart avahi for
  // nothing.
  return Change([&](const std::string &now) { return !now.empty() && IsSameShare(now, share); }, {{kShare, ""}});
}

int TEBOUISetAFP(int enable, const char *share) {
  const AsRoot root;
  if (!enable) return 0;
  if (INVALID(!share)) return -1;
  // This comparison minds the case, so a share whose name changed only in case is stored anew.
  if (KeyValue(kSettings, kShare).value_or("") == share) return 0;
  return TEBOAFPTimeMachineSet(nullptr, share);
}

// Only 1 switches the service on; any other value switches it off. *changed is written only after
// a switch, so the caller has to set it beforehand.
int TEBOUISetBonjourSupport(int enable, int *changed) {
  constexpr unsigned kOn = 0x11800508, kOff = 0x11800509;
  if (TLIBServiceIsEnabled("bonjour") == (enable == 1)) return 0;
  if ((enable == 1 ? TLIBServiceStart("bonjour", 0) : TLIBServiceStop("bonjour", 0)) < 0)
    return FAILED("Failed to %s Bonjour Service.", enable == 1 ? "start" : "stop");
  TEBOLogSet1(2, 1, enable == 1 ? kOn : kOff, "Bonjour Printer Broadcast", "", "", "");
  if (changed) *changed = 1;
  return 0;
}
