#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "wins/wins_internal.h"

namespace {

// The machine's account is made anew where its password is no longer the controllers'.
int RenewMembership(const char *kind) {
  char domain[1024], user[1024], password[1024] = "";
  if (TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, sizeof user, password, sizeof password) < 0) return -1;
  if (!IsAccountForTools(user)) return FAIL(kErrMalformed, "The account that asks the domain has no usable name");
  if (RunNetAs(user, password, {kind, "join", "-s", kSambaConf}, kJoinSeconds).status == 0) return 0;
  if (strcmp(kind, "ads") != 0) return RECORD(kErrCommand);
  for (const std::string &controller : ControllersIn(SambaGlobal("password server").value_or("")))
    if (RunNetAs(user, password, {kind, "join", "-s", kSambaConf, "-S", controller}, kJoinSeconds).status == 0)
      return 0;
  return RECORD(kErrCommand);
}

}  // namespace

int TEBOWinTestJoin(int ads) {
  char domain[1024];
  int joined, winbind;
  if (WINIQuery1(domain, sizeof domain, &joined, &winbind) < 0) return -1;
  if (!joined || winbind != 1) return RECORD(kErrFeatureOff);
  const AsRoot root;
  const char *kind = ads ? "ads" : "rpc";
  const char *const test[] = {kind, "testjoin", nullptr};
  constexpr int kSeconds = 60;
  TLIBCErrSetEx(0, "", 0);
  if (TLIBCTimedExecWithEnv(kNet, test, nullptr, kSeconds) == 0) return 0;
  if (TLIBCErrGet() == kErrTimeout) return FAILED("test join timeout");
  if (RenewMembership(kind) < 0) return -1;
  return Run(WithinSeconds(kSeconds, {kNet, kind, "testjoin"})) == 0 ? 0 : RECORD(kErrCommand);
}
