#include "common/common.h"

#include "common/directory/list_refresh.h"

#include <signal.h>
#include <sys/wait.h>

#include "base/change.h"
#include "base/pause.h"
#include "base/pipe.h"
#include "common/accounts/colon_files.h"
#include "common/background.h"
#include "common/directory/domain_download.h"
#include "common/directory/domain_names.h"
#include "common/directory/domain_tools.h"
#include "domainlist/domainlist_internal.h"

namespace {

// Users other than machines and the domains that trust this one.
constexpr char kPeople[] = "(sAMAccountType=805306368)";

// Asks for a domain's users or groups: an Active Directory for those with their distinguished names, or any domain, the
// older way, for bare names.
class Listing {
 public:
  Listing(int type, std::string domain, bool older) : type_(type), older_(older), domain_(std::move(domain)) {}

  // By an account of the domain, or for "" the machine's own. Nothing from a server that doesn't give any; else the list is
  // in the order of the names. Only an older domain may have no groups.
  std::optional<std::string> Ask(const std::string &server, const std::string &user) const {
    Arguments command = {kNet};
    const auto add = [&](const Arguments &more) { command.insert(command.end(), more.begin(), more.end()); };
    if (!older_)
      add({"ads", "search", type_ == 0 ? kPeople : "(objectCategory=group)", "sAMAccountName", "distinguishedName"});
    else
      add(type_ == 0 ? Arguments{"rpc", "user"} : Arguments{"rpc", "group", "list", "global", "local"});
    add({"-s", kSambaConf});
    if (!server.empty()) add({"-S", server});
    user.empty() ? add({"-P"}) : add({"-U", user});
    constexpr int kSeconds = 3600;  // for the largest ones
    const ToolOutput answer = RunForOutput(WithinSeconds(kSeconds, command));
    std::vector<std::string> accounts;
    const auto addAccount = [&](std::string_view name, std::string_view dn) {
      // No domain allows these, and in a list they would make an account of their own.
      if (!name.empty() && IsFieldText(name, "\"/\\[]:;|=,+*?<>") && IsFieldText(dn, ""))
        accounts.push_back((domain_ + "\\").append(name).append("\t").append(dn) + '\n');
    };
    if (answer.status != 0) return std::nullopt;
    if (older_)
      for (const std::string_view name : answer.Lines()) addAccount(name, "");
    else
      EachEntry(answer.text, {"sAMAccountName", "distinguishedName"},
                [&](const std::string_view *values) { addAccount(values[0], values[1]); });
    const auto nameIn = [](std::string_view line) { return line.substr(0, line.find('\t')); };
    std::sort(accounts.begin(), accounts.end(),
              [&](const std::string &a, const std::string &b) { return CompareNames(nameIn(a), nameIn(b)) < 0; });
    std::string list;
    for (const std::string &account : accounts) list += account;
    return list.empty() && !(older_ && type_ == 1) ? std::nullopt : std::optional(std::move(list));
  }

 private:
  int type_;
  bool older_;
  std::string domain_;
};

bool WantsOlderWay() { return !TEBOWinADSJoined() || IsOlderWaySet(); }

// Those that the administrator or the join has named, and at last whichever the tool finds.
std::vector<std::string> OwnServers() {
  const KeepRecord keep;
  const std::string named = SambaGlobal("password server").value_or("");
  std::vector<std::string> servers = ControllersIn(named);
  char found[1024];
  if (!TEBOWinADSJoined()) {
    if ((named.empty() || named.find('*') != std::string::npos) && TLIBWinIGetPDCIP(found) == 1) servers = {found};
    servers.emplace_back();
    return servers;
  }
  if (named.empty() && TEBOWinIGetKDCIP(found, sizeof found) == 1) servers = ControllersIn(found);
  servers.push_back(WantsOlderWay() ? SambaGlobal("realm").value_or("") : "");
  return servers;
}

size_t CountLines(std::string_view text) { return static_cast<size_t>(std::count(text.begin(), text.end(), '\n')); }

// Replaces the list by what a server says. An answer that breaks off half-way may be reported as a success: one with
// fewer accounts than there were must come twice.
bool TakeList(const Listing &listing, const std::string &path, const std::string &server, const std::string &user) {
  const auto list = listing.Ask(server, user);
  if (!list) return false;
  const size_t count = CountLines(*list), before = CountLines(ReadFile(path).value_or(""));
  if (count < before && (count == 0 || listing.Ask(server, user) != list)) return false;
  const int code = ReplaceFile(path, *list, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to replace %s, errno=%m", path.c_str()), false : true;
}

bool FetchOwnList(const Listing &listing, const std::string &path) {
  char domain[129], user[1025], password[1025] = "";
  const bool known =
      TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, sizeof user, password, sizeof password) == 0 &&
      IsAccountForTools(user) && setenv("PASSWD", password, 1) == 0;  // this process ends with the list
  for (const std::string &server : OwnServers()) {
    if (known && TakeList(listing, path, server, user)) return true;
    if (TakeList(listing, path, server, "")) return true;
    LOG(LOG_ERR, "%s gives no %s", server.empty() ? "The domain" : server.c_str(), BaseName(path));
  }
  return false;
}

bool FetchTrustedList(const Listing &listing, const std::string &path, const std::string &domain) {
  char server[256];
  if (TEBOWinsGetDomainFQDN(domain.c_str(), server, sizeof server) < 0 || !*server) return false;
  constexpr int kTries = 5;
  for (int tries = 0; tries < kTries; tries++) {
    if (tries > 0) Pause(3'000'000);
    if (TakeList(listing, path, server, "")) return true;
    LOG(LOG_ERR, "get domain user or group fail, get empty list");
  }
  return false;
}

// All domains at the same time. 0 when at least one has given its list.
int FetchLists(int type, const std::vector<std::string> &domains) {
  const bool older = WantsOlderWay();
  std::vector<pid_t> fetching;
  int fetched = 0;
  for (const std::string &domain : domains) {
    const auto path = DomainListPath(type, domain);
    const pid_t pid = path ? TLIBCProcFork() : -1;
    if (pid == 0) {
      const Listing listing(type, domain, older);
      _exit(TEBOWinsIsOwnDomain(domain.c_str()) ? !FetchOwnList(listing, *path)
                                                : !FetchTrustedList(listing, *path, domain));
    }
    if (pid < 0) LOG(LOG_ERR, "Failed to fork(). errno=[%d/%m]", errno);
    if (pid > 0) fetching.push_back(pid);
  }
  for (const pid_t pid : fetching) {
    int status;
    if (TEMP_FAILURE_RETRY(waitpid(pid, &status, 0)) == pid && status == 0) fetched++;
  }
  return fetched > 0 ? 0 : FAIL(kErrHostDown, "No domain gives its %ss", kTypeNames[type]);
}

// Lists of domains that the machine has left, or that are no longer trusted.
void RemoveOtherLists(int type, const std::vector<std::string> &domains) {
  const std::string prefix = Format("%sdomain_%s.", kPrivateFolder, kTypeNames[type]);
  for (const std::string &path : Glob(prefix + "*").value_or(std::vector<std::string>()))
    if (std::find(domains.begin(), domains.end(), path.substr(prefix.size())) == domains.end()) unlink(path.c_str());
}

// From here on others can end the process, with its group, as long as it holds the file.
int BeginDownload(int type, Fd &held) {
  const ChangeLock lock(kDownloads[type], 5);
  if (lock.Code()) return RECORD(lock.Code());
  if (DownloadOf(type)) return FAIL(kErrDomainBusy, "Other process are updating the domain user/group.");
  if (TLIBCProcPidFileCreate(kDownloads[type]) < 0) return -1;
  held = Open(kDownloads[type], O_RDWR | O_NOFOLLOW);
  if (!held || !SetLock(held, F_WRLCK)) return FAIL(kErrLock, "Failed to lock %s, errno=%m", kDownloads[type]);
  const auto halves = Glob(Format("%s.domain_%s.*", kPrivateFolder, kTypeNames[type]));  // of downloads that were ended
  for (const std::string &half : halves.value_or(std::vector<std::string>())) unlink(half.c_str());
  return 0;
}

// Runs the download in a process of its own, and waits for its beginning or its end.
enum class Until { kBegun, kEnded };
int Download(int type, const std::vector<std::string> &domains, bool all, Until until) {
  Pipe pipe;
  if (!pipe) return FAIL(kErrFork, "Failed to start a download, errno=%m");
  const auto download = [&] {
    signal(SIGCHLD, SIG_DFL);
    signal(SIGPIPE, SIG_IGN);
    const auto tell = [](int result) {
      const int code = result == 0 ? 0 : TLIBCErrGet();
      WriteAll(kAnswers, {reinterpret_cast<const char *>(&code), sizeof code});  // the caller may have ended
      return result;
    };
    const AsRoot root;
    Fd held;
    if (tell(BeginDownload(type, held)) < 0) return;
    const int result = RefreshWithPlugins("domain", type, [&]() -> int {
      if (FetchLists(type, domains) < 0) {
        const KeepRecord keep;
        TEBOWinsBuildDomainDB(type);  // a join, or whatever ended the last download, may have left lists alone
        return -1;
      }
      if (all) RemoveOtherLists(type, domains);
      return TEBOWinsBuildDomainDB(type) == 0 ? 0 : FAILED_BY("Build domain db fail");
    });
    unlink(kDownloads[type]);
    tell(result);
  };
  if (InBackground(download, pipe.in.Get()) < 0) return -1;
  pipe.in.Reset();
  int code = kErrCommand;  // of one that was ended
  for (int steps = until == Until::kEnded ? 2 : 1; steps > 0; steps--)
    if (TEMP_FAILURE_RETRY(read(pipe.out.Get(), &code, sizeof code)) != sizeof code || code != 0) return RECORD(code);
  return 0;
}

// Those whose lists can be kept: of other domains only where they are used.
std::vector<std::string> UsableDomains(char *const *names, int count) {
  const bool trusted = TEBOWinIsEnableTrustDomain();
  std::vector<std::string> domains;
  std::for_each(names, names + count, [&](const char *name) {
    const auto domain = DomainKey(name);
    if (domain && (trusted || TEBOWinsIsOwnDomain(name))) domains.push_back(*domain);
  });
  return domains;
}

}  // namespace

int TEBOWinGetDomainUG(int type, const char *domain) {
  const AsRoot root;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  if (INVALID(type != 0 && type != 1)) return -1;
  StringList names;
  if (!names || (domain ? !names.Push(domain) : TEBOWinsEnumAllDomains(&names.get) < 0)) return -1;
  const auto domains = UsableDomains(names.begin(), names.size());
  if (domains.empty()) return RECORD(kErrWrongDomain);
  if (DownloadOf(type)) return 0;
  if (Download(type, domains, !domain, Until::kBegun) < 0 && TLIBCErrGet() != kErrDomainBusy) return -1;
  LOG(LOG_INFO, "domain %s starts building.", kTypeNames[type]);
  return 0;
}

int TLIBWinsRefreshUser(const char *domain) { return TEBOWinGetDomainUG(0, domain); }
int TLIBWinsRefreshGroup(const char *domain) { return TEBOWinGetDomainUG(1, domain); }

int TEBOWinGetDomainUGByDomain(int type, PTLIBSZLIST *domains) {
  const AsRoot root;
  if (INVALID((type != 0 && type != 1) || !domains || !*domains)) return -1;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  const auto usable = UsableDomains((*domains)->items, (*domains)->count);
  return usable.empty() ? RECORD(kErrWrongDomain) : Download(type, usable, false, Until::kEnded);
}
