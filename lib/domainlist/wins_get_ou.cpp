// The organisational units of the machine's own domain, by which its accounts can be looked through.
#include "common/common.h"

#include "common/accounts/colon_files.h"
#include "common/directory/domain_tools.h"
#include "domainlist/domainlist_internal.h"

namespace {

constexpr char kUnits[] = "/usr/tebo/etc/private/domain_ou";  // lines of a name, "ou" and a distinguished name

}  // namespace

bool IsOlderWaySet() {
  const KeepRecord keep;
  const AsRoot root;
  char value[8];
  return TLIBCFileGetSectionValue("/usr/tebo/etc/smbinfo.conf", "global", "enable nt4 enum", value, sizeof value) ==
             0 &&
         strcmp(value, "yes") == 0;
}

int TEBOWinUpdateOU() {
  if (TEBOWinIsEnableTrustDomain()) return 0;
  const AsRoot root;
  std::string list;
  if (!IsOlderWaySet()) {
    const ToolOutput answer = AskNet(
        {"ads", "search", "(objectClass=organizationalUnit)", "name", "distinguishedName", "-P", "-s", kSambaConf});
    if (answer.status != 0) return FAIL(kErrCommand, "can't get domain OU list");
    EachEntry(answer.text, {"name", "distinguishedName"}, [&](const std::string_view *values) {
      if (IsFieldText(values[0], "") && IsFieldText(values[1], ""))
        list.append(values[0]).append("\tou\t").append(values[1]).append("\n");
    });
  }
  const int code = ReplaceFile(kUnits, list, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to replace %s, errno=%m", kUnits) : 0;
}

int TEBOWinsEnumOU(PTLIBSZLIST *units, PTLIBSZLIST *dns) {
  if (INVALID(!units || !*units || !dns || !*dns)) return -1;
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported);
  if (TEBOWinIsEnableTrustDomain()) return 0;
  const AsRoot root;
  if (access(kUnits, F_OK) != 0 && TEBOWinUpdateOU() < 0) return -1;
  const auto text = ReadFile(kUnits);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kUnits);
  for (const std::string_view line : Split(std::string_view(*text), "\r\n")) {
    const auto fields = Split(line, "\t");
    if (fields.size() != 3) continue;
    if (TLIBCSzListPush(units, std::string(fields[0]).c_str()) < 0 ||
        TLIBCSzListPush(dns, std::string(fields[2]).c_str()) < 0)
      return FAILED_BY("TLIBCSzListPush failed!!");
  }
  return 0;
}
