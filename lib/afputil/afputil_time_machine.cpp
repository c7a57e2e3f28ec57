#include "common/common.h"

#include <tebosdk/afputil.h>
#include <tebosdk/log.h>
#include <tebosdk/service.h>

#include "common/turn.h"

namespace {

constexpr char kShare[] = "time_machine_share";

// The announcement tells Macs where the share is.
int Announce() {
  return TLIBServiceRestart("avahi") < 0 ? FAILED("Failed to restart 'avahi', errno=0x%X", TLIBCErrGet()) : 0;
}

int Store(const char *key, const char *share) {
  if (SetSetting(key, share) == 0) return 0;
  return FAILED("Failed to TLIBCINFOSetKeyValue '%s', errno=0x%X", key, TLIBCErrGet());
}

}  // namespace

int TEBOAFPTimeMachineGet(char *share, int size) {
  const AsRoot root;
  if (!share || size < 1) return FAIL(kErrBadParameter, "bad parameters");
  const auto value = KeyValue(kSettings, kShare);
  if (!value) return LOG(LOG_DEBUG, "key time_machine_share is not found"), 0;
  return CopyText(share, static_cast<size_t>(size), *value) ? 1 : RECORD(kErrBufferTooSmall);
}

int TEBOAFPTimeMachineSet(const char *oldShare, const char *newShare) {
  const AsRoot root;
  if (!newShare) return FAIL(kErrBadParameter, "bad parameters");
  {
    const Turn lock(kSettings, 30);
    if (!lock) return -1;
    const std::string now = KeyValue(kSettings, kShare).value_or("");
    if (oldShare && TLIBCUnicodeUTF8StrCaseCmp(oldShare, now.c_str()) != 0) return 0;
    if (Store(kShare, newShare) < 0 || Store("time_machine_share_map", newShare) < 0) return -1;
  }
  return Announce();
}

int TEBOAFPTimeMachineDel(const char *share) {
  const AsRoot root;
  if (!share) return FAIL(kErrBadParameter, "bad parameters");
  {
    const Turn lock(kSettings, 30);
    if (!lock) return -1;
    const auto now = KeyValue(kSettings, kShare);
    if (!now || TLIBCUnicodeUTF8StrCaseCmp(share, now->c_str()) != 0) return 0;
    if (Store(kShare, "") < 0) return -1;
  }
  return Announce();
}

int TEBOUISetAFP(int enable, const char *share) {
  const AsRoot root;
  if (!enable) return 0;
  if (INVALID(!share)) return -1;
  if (KeyValue(kSettings, kShare).value_or("") == share) return 0;
  return TEBOAFPTimeMachineSet(nullptr, share);
}

int TEBOUISetBonjourSupport(int enable, int *changed) {
  constexpr unsigned kOn = 0x11800508, kOff = 0x11800509;
  if (TLIBServiceIsEnabled("bonjour") == (enable == 1)) return 0;
  if ((enable == 1 ? TLIBServiceStart("bonjour", 0) : TLIBServiceStop("bonjour", 0)) < 0)
    return FAILED("Failed to %s Bonjour Service.", enable == 1 ? "start" : "stop");
  TEBOLogSet1(2, 1, enable == 1 ? kOn : kOff, "Bonjour Printer Broadcast", "", "", "");
  if (changed) *changed = 1;
  return 0;
}
