#include "common/common.h"

#include "common/accounts/colon_files.h"
#include "common/run_with_input.h"
#include "common/turn.h"
#include "ldap/ldap_internal.h"

#include <tebosdk/encoding.h>

namespace {

constexpr int kPartOnly = 4;  // a server may give some clients only so many entries

// The name that a value stands for, unless it is none of an account: those have no suffix yet, and must fit into the
// lists, where a line break or a colon would make an account of its own.
std::optional<std::string> AccountName(std::string_view value, bool isBase64) {
  std::string name(value);
  if (isBase64) {
    size_t size = name.size();
    if (TEBOEncodingBase64Decode(value.data(), value.size(), name.data(), &size) != 1) return std::nullopt;
    name.resize(size);
  }
  if (name.empty() || name.size() >= 1024 || !IsFieldText(name, ":@,/")) return std::nullopt;
  return name;
}

// The first name of each entry that ldapsearch gives, as a line of the list. Long values go on behind a blank.
int ListNames(std::string_view output, std::string_view attribute, const std::string &suffix, std::string &list) {
  int count = 0;
  bool done = false;
  std::string line;
  while (!output.empty()) {
    line = output.substr(0, output.find('\n'));
    output.remove_prefix(std::min(line.size() + 1, output.size()));
    while (output.starts_with(' ')) {
      const std::string_view more = output.substr(0, output.find('\n'));
      line.append(more.substr(1));
      output.remove_prefix(std::min(more.size() + 1, output.size()));
    }
    if (line.empty()) done = false;
    const size_t colon = line.find(':');
    if (done || colon != attribute.size() || strncasecmp(line.c_str(), attribute.data(), colon) != 0) continue;
    const bool isBase64 = line[colon + 1] == ':';
    const auto name = AccountName(Trim(std::string_view(line).substr(colon + 1 + isBase64)), isBase64);
    if (!name) continue;
    list.append(*name).append("@").append(suffix).append(":\n");
    done = true;
    count++;
  }
  return count;
}

}  // namespace

ToolOutput AskDirectory(const DirectoryServer &server, int seconds, const Arguments &question) {
  const AsRoot root;
  const std::string limit = std::to_string(seconds);
  const std::string settings = ReadConfOrTemplate(kClientConf, kClientTemplate).value_or("");
  std::string check = "never";
  for (const std::string_view line : Split(std::string_view(settings), "\n"))
    if (const auto value = ValueInLine(line, "tls_reqcert")) check = *value;
  Arguments search = {"/usr/bin/env",
                      "LDAPTIMEOUT=" + limit,
                      "LDAPNETWORK_TIMEOUT=" + limit,
                      "LDAPTLS_REQCERT=" + check,
                      "/usr/tebo/bin/ldapsearch",
                      "-LLL",
                      "-x"};
  if (TLIBCFileExist(kAuthority)) search.insert(search.begin() + 1, Format("LDAPTLS_CACERT=%s", kAuthority));
  if (server.ssl == 2) search.emplace_back("-ZZ");  // with "-Z" it would go on in the clear
  search.insert(search.end(), {"-H", server.uri});
  if (server.bindDN) search.insert(search.end(), {"-D", server.bindDN, "-y", "/dev/stdin"});
  search.insert(search.end(), question.begin(), question.end());
  return RunWithInput(search, server.bindDN ? server.password : "");
}

int TEBOLDAPBuildUGList(int type) {
  if (INVALID(type != 0 && type != 1)) return -1;
  if (!TEBOLDAPIsBinded(nullptr)) return FAIL(kErrFailure, "LDAP is not binded.");
  const Owned<LDAP_SEARCH_OPTION, TEBOLDAPSearchOptionFree> option(TEBOLDAPSearchOptionAlloc());
  if (!option || TEBOLDAPSearchOptionGet(option.get(), type) < 0) return FAILED("Failed to get ldapsearch options");
  char base[1024], uri[1024], suffix[1024], bindDN[1024], password[1024];
  if (TEBOLDAPBaseDNGet(base, sizeof base) < 0 || TEBOLDAPUriGet(uri, sizeof uri) < 0 ||
      TEBOLDAPLoginSuffixGet(suffix, sizeof suffix) < 0)
    return -1;
  const bool known = TEBOLDAPSecretGet(password, sizeof password) == 0 && TEBOLDAPBindDNGet(bindDN, sizeof bindDN) == 0;
  const AsRoot root;
  // A big list takes its time, but a server that says nothing for so many seconds hangs.
  const ToolOutput found =
      AskDirectory({uri, TEBOLDAPSSLTypeGetFromNslcd(), known ? bindDN : nullptr, known ? password : nullptr}, 30,
                   {"-b", base, "-s", "sub", Format("(%s)", option->szFilter), "dn", option->szAttr});
  // A server that is down has not lost its users.
  if (found.status != 0 && found.status != kPartOnly) return FAIL(kErrCommand, "The directory doesn't answer");
  std::string list;
  const int count = ListNames(found.text, option->szAttr, suffix, list);
  const Turn lock(kAccountLists[type], 10);
  if (!lock) return -1;
  char now[1024];
  if (KeyValue(kSettings, "ldapbinded") != "yes" || TEBOLDAPBaseDNGet(now, sizeof now) < 0 || strcmp(now, base) != 0)
    return FAIL(kErrFailure, "The machine has left %s meanwhile", base);
  const int code = ReplaceFile(kAccountLists[type], list, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to replace %s, errno=%m", kAccountLists[type]) : count;
}
