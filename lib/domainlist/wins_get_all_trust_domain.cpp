#include "common/common.h"

#include "base/deadline.h"
#include "common/directory/domain_download.h"
#include "common/directory/domain_tools.h"
#include "common/time_limit.h"
#include "domainlist/domainlist_internal.h"

namespace {

constexpr char kListable[] = "/usr/tebo/etc/private/domain_list";

bool IsDnsName(std::string_view name) {
  return name.find('.') != std::string_view::npos && name[0] != '-' &&
         std::all_of(name.begin(), name.end(), [](unsigned char c) { return isalnum(c) || strchr("-_.", c); });
}

struct Domain {
  std::string name, fqdn;  // of others than Active Directories the second one is empty
};

std::string FqdnIn(std::string_view text) {
  const auto fqdn = DomainKey(std::string(Trim(text)));
  return fqdn && IsDnsName(*fqdn) ? *fqdn : "";
}

// What winbind knows, as a table:
//   Domain Name     DNS Domain       ...
//   LAB             LAB.TEST         ...
std::optional<std::vector<Domain>> DomainsOfWinbind() {
  constexpr size_t kNameWidth = 16, kFqdnWidth = 65;
  const ToolOutput answer = RunForOutput(WithinSeconds(30, {"/usr/bin/wbinfo", "-m", "--verbose"}));
  if (answer.status != 0) return std::nullopt;
  std::vector<Domain> domains;
  for (const std::string_view line : answer.Lines()) {
    const auto name = DomainKey(std::string(Trim(line.substr(0, kNameWidth))));
    if (name && !line.starts_with("Domain Name"))
      domains.push_back({*name, FqdnIn(line.substr(std::min(kNameWidth, line.size()), kFqdnWidth))});
  }
  return domains;
}

// Those whose users the own domain lets in. Winbind may know them only by and by, and forgets them when it starts without
// a controller. False when the directory doesn't say.
bool AddTrusted(std::vector<Domain> &domains) {
  const ToolOutput answer = RunForOutput(
      WithinSeconds(30, {kNet, "ads", "search", "(&(objectClass=trustedDomain)(|(trustDirection=2)(trustDirection=3)))",
                         "flatName", "trustPartner", "-P", "-s", kSambaConf}));
  EachEntry(answer.text, {"flatName", "trustPartner"}, [&](const std::string_view *values) {
    const auto name = DomainKey(std::string(values[0]));
    if (name && std::none_of(domains.begin(), domains.end(), [&](const Domain &known) { return known.name == *name; }))
      domains.push_back({*name, FqdnIn(values[1])});
  });
  return answer.status == 0;
}

int WriteTrustInfo(const std::vector<Domain> &domains) {
  std::string keys, sections;
  for (const auto &[name, fqdn] : domains) {
    if (fqdn.empty()) continue;
    keys += Format("%s=\"%s\"\n", fqdn.c_str(), name.c_str());
    sections += Format("[%s]\n\tFQDN=%s\n", name.c_str(), fqdn.c_str());
  }
  const int code = ReplaceFile(kTrustInfo, keys + sections, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to replace %s, errno=%m", kTrustInfo) : 0;
}

// A domain whose controllers can't be reached stays as it was: its accounts aren't gone.
bool IsListable(const Domain &domain, bool was) {
  const bool own = TEBOWinsIsOwnDomain(domain.name.c_str());
  if (domain.fqdn.empty() || !TEBOWinADSJoined()) return own;
  const auto answers = [&](int seconds, Arguments question) {
    question.insert(question.begin(), kNet);
    question.insert(question.end(), {"-s", kSambaConf});
    if (!own) question.insert(question.end(), {"-S", domain.fqdn});
    return Run(WithinSeconds(seconds, question)) == 0;
  };
  if (answers(30, {"ads", "search", "(objectClass=domain)", "name", "-P"})) return true;
  const bool refused = answers(5, {"ads", "info"});
  LOG(LOG_ERR, "domain [%s] %s fail", domain.name.c_str(),
      refused                                     ? "auth/bind"
      : answers(5, {"lookup", "DC", domain.fqdn}) ? "LDAP service"
                                                  : "DNS check LDAP srv");
  return own || (was && !refused);
}

int UpdateDomains() {
  const AsRoot root;
  const auto own = SambaGlobal("workgroup");
  const auto isSame = [&own] {  // a join forgets the old domain's lists, and they must not come back
    return SambaGlobal("workgroup") == own || (RECORD(kErrWrongDomain), false);
  };
  auto domains = DomainsOfWinbind();
  for (const Deadline end(120); !domains; domains = DomainsOfWinbind()) {  // winbind needs a while after its start
    if (end.IsOver()) return FAILED("Can't get domain trust info");
    Pause(1'000'000);
  }
  if (TEBOWinADSJoined() && !AddTrusted(*domains) && access(kListable, F_OK) == 0)
    return FAIL(kErrHostDown, "The domain doesn't say whom it trusts");
  if (!isSame() || WriteTrustInfo(*domains) < 0) return -1;
  const std::string old = '\n' + ReadFile(kListable).value_or("");
  std::string list;
  for (const Domain &domain : *domains)
    if (IsListable(domain, old.find('\n' + domain.name + '\n') != std::string::npos)) list += domain.name + '\n';
  if (!isSame()) return -1;
  const int code = ReplaceFile(kListable, list, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to replace %s, errno=%m", kListable) : 0;
}

}  // namespace

int TEBOWinUpdateAllDomains() {
  const AsRoot root;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  return !TEBOWinIsEnableTrustDomain() || DownloadOf(0) || DownloadOf(1) ? 0 : UpdateDomains();
}

int TEBOWinsEnumAllDomains(PTLIBSZLIST *domains) {
  if (INVALID(!domains || !*domains)) return -1;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  if (!TEBOWinIsEnableTrustDomain()) {
    char own[128];
    if (TEBOWorkgroupGet(own, sizeof own) < 0) return -1;
    return TLIBCSzListPush(domains, own) < 0 ? -1 : 0;
  }
  const AsRoot root;
  if (access(kListable, F_OK) != 0 && UpdateDomains() < 0) return -1;
  const auto text = ReadFile(kListable);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kListable);
  for (const std::string_view name : Split(std::string_view(*text), "\r\n"))
    if (TLIBCSzListPush(domains, std::string(name).c_str()) < 0) return FAILED_BY("TLIBCSzListPush failed!!");
  return 0;
}
