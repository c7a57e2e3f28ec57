#include "common/common.h"

#include "base/deadline.h"
#include "common/accounts/colon_files.h"
#include "common/plugin_event.h"
#include "ldap/ldap_internal.h"

#include <tebosdk/daemon.h>
#include <tebosdk/service.h>

namespace {

// What the client's configuration says already, or will say by its template, stands.
bool SetWhereMissing(StringHash &values, const char *key, const char *value) {
  const AsRoot root;
  const auto text = ReadConfOrTemplate(kClientConf, kClientTemplate);
  if (!text) return false;
  const auto lines = Split(std::string_view(*text), "\n");
  return std::any_of(lines.begin(), lines.end(), [key](std::string_view line) { return ValueInLine(line, key); }) ||
         values.Set(key, value);
}

// It ends at one that it doesn't know.
bool ClientKnows(const char *setting) {
  for (const char *client : {"/usr/tebo/sbin/nslcd", "/usr/sbin/nslcd"})
    if (const auto program = ReadFile(client)) return program->find(setting) != std::string::npos;
  return false;
}

// Who has the number of a system account there would be root here.
bool SetLowestNumber(StringHash &values) {
  constexpr char kLowest[] = "nss_min_uid";
  return !ClientKnows(kLowest) || SetWhereMissing(values, kLowest, "1024");
}

int Configure(const char *uri, int ssl, const char *baseDN, const char *bindDN) {
  char text[16];
  TEBOLDAPSSLToString(ssl, text, sizeof text);
  StringHash values;
  if (!values || !values.Set("uri", uri) || !values.Set("base", baseDN) || !values.Set("ssl", text) ||
      (bindDN && !values.Set("binddn", bindDN)))
    return RECORD(kErrNoMemory);
  // The client ends when the file isn't there. A stricter check of the server's certificate stands.
  const bool hasAuthority = TLIBCFileExist(kAuthority);
  if (hasAuthority && !values.Set("tls_cacertfile", kAuthority)) return RECORD(kErrNoMemory);
  // Local users are looked up there, too: a server that hangs must not hold them up each time.
  if (!SetWhereMissing(values, "tls_reqcert", "never") || !SetWhereMissing(values, "timelimit", "10")) return -1;
  if (!SetLowestNumber(values)) return -1;
  if (TEBOLDAPConfSet(kClientConf, kClientTemplate, values.get, 0) < 0) return -1;
  if (!bindDN && TEBOLDAPNslcdConfSetOne("binddn", "", 1) < 0) return -1;
  return hasAuthority ? 0 : TEBOLDAPNslcdConfSetOne("tls_cacertfile", "", 1);
}

// Whether the server refuses the login. One that can't be asked now may be there later.
bool Refuses(const DirectoryServer &server, const char *baseDN) {
  constexpr int kRefusals[] = {7, 8, 13, 48, 49, 53};  // this way, without encryption, or this name and password
  const int status = AskDirectory(server, 10, {"-b", baseDN, "-s", "base", "1.1"}).status;
  return std::find(std::begin(kRefusals), std::end(kRefusals), status) != std::end(kRefusals);
}

int StartClient() {
  if (TLIBNetService(NET_SERVICE_NSLCD, ACTION_RESTART, nullptr) < 0) return RECORD(kErrFeatureOff);
  for (Deadline end(10); !TEBOLDAPIsBinded(nullptr);)
    if (!end.Sleep()) return FAIL(kErrFeatureOff, "Start Nslcd service failed");
  return 0;
}

}  // namespace

int ShutOutSystemNumbers() {
  StringHash values;
  if (!values || !SetLowestNumber(values)) return -1;
  if (TLIBCSzHashPairNum(values.get) == 0) return 0;
  return TEBOLDAPConfSet(kClientConf, kClientTemplate, values.get, 0) < 0 ? -1 : StartClient();
}

int TEBOLDAPBind(const char *ssl, const char *host, const char *baseDN, const char *bindDN, const char *password) {
  const AsRoot root;
  if (INVALID(!ssl || !host || !*host || !IsFieldText(host, " ") || !baseDN || !IsFieldText(baseDN, "") ||
              !bindDN != !password || (bindDN && !(IsFieldText(bindDN, "") && IsFieldText(password, "")))))
    return -1;
  char domain[1024], old[1024];
  if (TEBOLDAPDNDomainName(baseDN, domain, sizeof domain) < 0) return -1;  // a slip: the binding in force stands
  const int type = TEBOLDAPSSLToType(ssl);
  const std::string uri = Format(type == 1 ? "ldaps://%s" : "ldap://%s", host);
  LOG(LOG_ERR, "Binding LDAP server: uri:[%s], basedn:[%s]", uri.c_str(), baseDN);
  if (Refuses({uri.c_str(), type, bindDN, password}, baseDN))
    return FAIL(kErrPermission, "The directory refuses the login");  // the binding in force stands
  const bool again = TEBOLDAPIsBinded(nullptr) && TEBOLDAPDomainName(old, sizeof old) == 0 && strcmp(old, domain) == 0;
  again ? TEBOLDAPResetConfig() : TEBOLDAPUnBind();

  const auto facts = [&](PTLIBPLUGIN run, int result) {
    if (again) return TLIBPluginDisable(run);
    const bool told = TLIBPluginSetArg(run, "TYPE", "ldap") == 0 && TLIBPluginSetArg(run, "DOMAIN", domain) == 0 &&
                      TLIBPluginSetArg(run, "HOST_URI", host) == 0 && TLIBPluginSetArgByInt(run, "RESULT", result) == 0;
    return told ? 0 : -1;
  };
  const auto bind = [&] {
    if (Configure(uri.c_str(), type, baseDN, bindDN) < 0 || TEBOLDAPSecretSet(password) < 0 ||
        TEBOLDAPModuleSet(1) < 0 || SetSetting("ldapbinded", "yes") < 0 || StartClient() < 0)
      return -1;
    const KeepRecord keep;
    TLIBLdapRefreshUser(1);
    TLIBLdapRefreshGroup(1);
    for (const char *service : {"webdav-httpd-pure", "webdav-httpd-ssl"})
      if (TLIBServiceIsEnabled(service) == 1) {
        TLIBServiceRestart(service);
        break;
      }
    return 0;
  };
  if (ChangeWithPlugins("dirsvs", "dirsvs_join", facts, bind) == 0) return 0;
  const KeepRecord keep;
  // A client that starts late would let the directory's users in all the same.
  if (StopClient() < 0 && SetSetting("ldapbinded", "no") < 0) FAILED("The machine still counts as bound");
  return -1;
}
