#include "common/common.h"

#include "common/plugin_event.h"

#include <signal.h>
#include <tebosdk/home.h>
#include <tebosdk/servicecfg.h>
#include <tebosdk/user.h>

#include "base/change.h"
#include "base/deadline.h"
#include "common/accounts/extra_admins.h"
#include "common/background.h"
#include "common/directory/domain_download.h"
#include "domainjoin/domainjoin_internal.h"

namespace {

constexpr char kFunction[] = "TEBOWinJoin1", kSystemError[] = "Error System.";

// The error of an earlier operation, or of a way that another one has made up for, is over.
void ReportAnew(const char *state) {
  TLIBCFileSetKeyValue(kOperationState, "winstate_error", "start", nullptr);
  ErrWINIState1Set(kFunction, state);
}

struct Membership {
  char domain[256] = "";
  std::string sid;
  int joined = 0;

  bool Read() {
    if (WINIQuery1(domain, sizeof domain, &joined, nullptr) < 0) return FAILED("Failed to get domain info."), false;
    // Samba's own store answers at once; winbind waits for minutes for controllers that have gone.
    const KeepRecord keep;
    const std::string workgroup = SambaGlobal("workgroup").value_or("");
    if (joined) sid = FactIn(AskNet({"getdomainsid"}).text, Format("SID for domain %s is", workgroup.c_str()));
    return true;
  }
  bool IsSameDomain(const Membership &other) const {
    return sid.empty() || other.sid.empty() ? strcmp(domain, other.domain) == 0 : sid == other.sid;
  }
};

template <size_t size>
bool ToUpper(const char *text, char (&upper)[size]) {
  return TLIBCUnicodeUTF8StrUpper(text, upper, size) >= 0;
}

// A list that is being fetched is the old domain's.
void EndDownloads() {
  for (const int type : {0, 1}) {
    const pid_t pid = DownloadOf(type);
    if (pid == 0) continue;
    kill(-pid, SIGTERM);
    for (Deadline end(5); TLIBCProcAlive(pid) && end.Sleep();) continue;
    kill(-pid, SIGKILL);
    unlink(kDownloads[type]);
  }
}

void RemoveLists() {
  unlink("/usr/tebo/etc/private/domain_list");
  for (const char *lists : {"/usr/tebo/etc/private/.db.domain_user*", "/usr/tebo/etc/private/.db.domain_group*"})
    for (const std::string &list : Glob(lists).value_or(std::vector<std::string>())) unlink(list.c_str());
}

// A tool of the appliance finds out why controllers don't answer; nobody waits for it.
void StartControllerTest(const WIN_JOIN_INFO &info) {
  constexpr char kTest[] = "/usr/tebo/bin/tebodctest";
  if (TLIBCFileExist(kTest)) InBackground([&] { execl(kTest, kTest, info.workgroup, info.realm, nullptr); });
}

int Join(WIN_JOIN_INFO &info) {
  if (!strchr(info.domain, '.') && !*info.workgroup) CopyText(info.workgroup, sizeof info.workgroup, info.domain);
  // An older way into a directory would only lead to a weaker membership.
  unlink(kControllersFile);  // another domain's would be told this one's secrets
  JoinWay way;
  int result = JoinActiveDirectory(info, way);
  if (result == 1) result = JoinOlderDomain(info, way);
  if (result < 0) return StartControllerTest(info), -1;
  const std::string controllers = FindControllers(info);
  if (!info.keepServices && PauseSamba() < 0) return Stop(kFunction, kSystemError);
  // Samba's configuration comes last: a member without its mapping service refuses local users, too.
  if (ReplaceFile(kControllerFile, controllers) != 0 || TEBOWinWinbindd(1) < 0 ||
      TLIBServicecfgRunKeySet("winbindd", TLIB_SERVICE_RUNKEY_ENABLE) < 0 || WriteDomainKeys(info, way) < 0)
    return Stop(kFunction, kSystemError);
  return 0;
}

int Leave(const WIN_JOIN_INFO &info) {
  if (!info.keepServices && PauseSamba() < 0) return Stop(kFunction, kSystemError);
  if (ErrWINISmbConfModify1(&info, 0, 0) < 0 || TEBOWinWinbindd(0) < 0) return Stop(kFunction, kSystemError);
  return unlink(kControllerFile) == 0 || errno == ENOENT ? 0 : Stop(kFunction, kSystemError);
}

// What the domain's accounts had here.
void ForgetAccounts() {
  const KeepRecord keep;
  if (TLIBServiceHomeDisablePure(AUTH_DOMAIN) < 0) FAILED_BY("Failed to switch off the homes of the domain's users");
  if (ForgetDirectoryAdmins() < 0) FAILED_BY("Failed to clear KRL delegated admin settings");
}

void Tell(const char *event, const char *domain) {
  const KeepRecord keep;
  PluginRun run;
  if (TLIBPluginSDKInit("dirsvs", event, Out(run)) < 0 || TLIBPluginSetArg(run.get(), "TYPE", "domain") < 0 ||
      TLIBPluginSetArg(run.get(), "DOMAIN", domain) < 0 || TLIBPluginSetArgByInt(run.get(), "RESULT", 0) < 0 ||
      TLIBPluginAction(SDK_PLUGIN_POST, run.get()) < 0)
    FAILED_BY("Fail to execute %s plugin (POST)", event);
}

void TellOthers(const Membership &before) {
  Membership now;
  if (!now.Read()) return;
  if (before.joined && now.joined && now.IsSameDomain(before)) return;
  if (before.joined) Tell("dirsvs_leave", before.domain);
  if (now.joined) Tell("dirsvs_join", now.domain);
}

}  // namespace

int TEBOWinJoin1(const WIN_JOIN_INFO *request) {
  const AsRoot root;
  const ChangeLock lock(kUnfinished, 10);
  if (lock.Code()) return FAIL(lock.Code(), "Another operation on the domain is running, errno=%m");
  ReportAnew("start");
  if (INVALID(!IsSound(request) || !request->domain || !request->user || !request->password))
    return Stop(kFunction, kSystemError);
  Membership before;
  if (TakeBack() < 0) return Stop(kFunction, kSystemError);  // what a killed one has left
  // A configuration that says nothing of a domain is no member's.
  if (!before.Read() && !ReadFile(kSambaConf)) return Stop(kFunction, kSystemError);

  WIN_JOIN_INFO info = *request;
  char domain[1024];
  std::string user = info.user;
  user.erase(0, user.find('\\') + 1).resize(std::min(user.find('@'), user.size()));
  info.domain = domain;
  info.user = user.c_str();
  if (!ToUpper(request->domain, domain) || !ToUpper(request->realm, info.realm) ||
      !ToUpper(request->workgroup, info.workgroup) || (info.join && INVALID(!IsAccountForTools(user))))
    return Stop(kFunction, kSystemError);
  if (!BlTLIBIsWorkGroupName(domain)) return RECORD(kErrBadParameter), Stop(kFunction, "Invalid workgroup name.");

  unlink(kJoinLog);
  if (BeginToChange() < 0) return Stop(kFunction, kSystemError);
  // Should this process be killed, another one takes back at once what it has begun: the file service may be stopped.
  InBackground([] {
    const ChangeLock turn(kUnfinished, 3600);
    if (turn.Code() == 0) TakeBack();
  });
  const auto undo = [] {
    const KeepRecord keep;
    TakeBack();
    return -1;
  };
  if ((info.join ? Join(info) : Leave(info)) < 0) return undo();
  EndDownloads();
  RemoveLists();
  const auto fail = [&] {
    FAILED_BY("Failed to save domain info.");
    return Stop(kFunction, kSystemError), undo();
  };
  if (TEBOSetDomainConfig(info.join) < 0 || ResumeSamba() < 0) return fail();
  // Neither can be taken back.
  if (info.join)
    TEBOWinSetWbinfoAuthUser(info.domain, info.user, info.password);
  else
    ForgetAccounts();
  if (EndChange() < 0) return fail();
  TellOthers(before);
  ReportAnew("success");
  return 0;
}
