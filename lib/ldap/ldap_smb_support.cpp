// Whether Samba lets the directory's users in, by the passwords that the directory holds.
#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/wins.h>

#include "common/run_with_input.h"
#include "common/samba/samba_global.h"
#include "ldap/ldap_internal.h"

namespace {

constexpr char kSecrets[] = "/usr/tebo/etc/private/secrets.tdb", kLocalPasswords[] = "/usr/tebo/etc/private/smbpasswd";
constexpr char kBackend[] = "passdb backend", kLocalKey[] = "tebo:local passdb backend";
constexpr const char *kLdapKeys[] = {
    "ldap admin dn",    "ldap ssl",          "ldap delete dn",      "ldap suffix",       "ldap passwd sync",
    "ldap user suffix", "ldap group suffix", "ldap machine suffix", "tebo ldap support", kLocalKey};

// Samba takes a user of the directory for the local one of that name. Its program for names gives such a user another name,
// which nobody can have. A directory finds a user by many spellings, with blanks or wide letters, and by each of several
// names: only Samba can tell whom it would let in. Nobody of a directory is root, or another system account, whatever its
// client says.
constexpr char kNameKey[] = "username map script", kNameProgram[] = "/usr/tebo/etc/private/not_local";
constexpr char kNameScript[] = R"(#!/bin/sh
case "$1" in *\\*) exit ;; esac # DOMAIN\guest, who has been let in
export LC_ALL=C.UTF-8
has() { cut -d: -f1 "$1" | grep -qixF -e "$user"; }
user=$(pdbedit -d0 -s /usr/tebo/etc/smb.conf -L --user="$1" 2> /dev/null | cut -d: -f1)
uid=$(id -u "$user" 2> /dev/null)
[ "$user" ] && ! has /etc/passwd && [ "${uid:-1024}" -ge 1024 ] && exit
)",
               kLocalFirst[] = R"(read -r passwords << 'PLACE'
%s
PLACE
[ "$user" ] && printf %%s "$1" | grep -qixF -e "$user" && has "$passwords" && exit
)",
               kNobody[] = "echo local:\n";

// Where Samba has the passwords of local users: "smbpasswd", and a path where its own place isn't the machine's. While it has none
// of them, a key of its own remembers that.
std::string LocalBackend() {
  const auto global = ReadSambaGlobal();
  for (const char *key : {kBackend, kLocalKey}) {
    std::string places = global ? (*global)[key].value_or("") : "";
    if (places.starts_with("multi:")) places.erase(0, strlen("multi:"));
    for (const std::string_view place : Split(std::string_view(places), ", "))
      if (place == "smbpasswd" || place.starts_with("smbpasswd:")) return std::string(place);
  }
  return "smbpasswd";
}

// Replaces the directory's keys of [global], and restarts what reads them.
int SetGlobal(const std::vector<std::pair<const char *, std::string>> &values, Place caller = Here()) {
  const auto replace = [&](SambaSection &global) {
    for (const char *key : kLdapKeys) global.Remove(key);
    if (global[kNameKey] == kNameProgram) global.Remove(kNameKey);
    return std::all_of(values.begin(), values.end(),
                       [&](const auto &each) { return global.Set(each.first, each.second); });
  };
  if (ChangeSambaGlobal(replace, LOCK_SHARE, caller) < 0) return -1;
  const KeepRecord keep;
  for (const char *service : {"samba", "nmbd", "winbindd"}) TLIBServiceRestart(service);
  return 0;
}

// tdbtool splits its commands at blanks: each byte is written by its number.
std::string Bytes(std::string_view text) {
  std::string bytes;
  for (const char byte : text) bytes += Format("\\%02X", static_cast<unsigned char>(byte));
  return bytes;
}

// Leaves the password where Samba looks for it. The tool's exit status tells nothing, so the record is read back.
bool StorePassword(const char *bindDN, const char *password) {
  const std::string key = Bytes(Format("SECRETS/LDAP_BIND_PW/%s", bindDN));
  const AsRoot root;
  const std::string data = Bytes(password) + "\\00";
  const char *open = access(kSecrets, F_OK) == 0 ? "open" : "create";
  const ToolOutput said =
      RunWithInput({"/usr/bin/tdbtool"}, Format("%s %s\ndelete %s\ninsert %s %s\nshow %s\nquit\n", open, kSecrets,
                                                key.c_str(), key.c_str(), data.c_str(), key.c_str()));
  return said.status == 0 && said.text.find(Format("data %zu bytes", strlen(password) + 1)) != std::string::npos;
}

}  // namespace

int TEBOLDAPSetSMBSupportLdapsam() {
  const AsRoot root;
  char base[1024], password[1024], bindDN[1024], uri[1024];
  if (TEBOLDAPBaseDNGet(base, sizeof base) < 0 || TEBOLDAPSecretGet(password, sizeof password) < 0 ||
      TEBOLDAPBindDNGet(bindDN, sizeof bindDN) < 0 || TEBOLDAPUriGet(uri, sizeof uri) < 0)
    return -1;
  if (!StorePassword(bindDN, password)) return FAIL(kErrCommand, "Failed to store the password in %s", kSecrets);
  // Some versions of Samba know only one place for passwords, and don't start with "multi".
  const ToolOutput knows =
      RunForOutputAndErrors({"/usr/bin/pdbedit", "-s", "/dev/null", "-b", "multi:smbpasswd", "-L"});
  const bool multi = knows.text.find("for multi found") == std::string::npos;
  const std::string local = LocalBackend();
  std::vector<std::pair<const char *, std::string>> values = {
      {"ldap admin dn", bindDN},
      {"ldap suffix", base},
      {"ldap passwd sync", "yes"},
      {"tebo ldap support", "yes"},
      {kBackend, (multi ? "multi:" + local + "," : "") + "ldapsam:" + uri},
      {"encrypt passwords", "yes"},
      {kNameKey, kNameProgram}};
  // A Samba that knows several places lets in local users, too.
  const std::string file = local.find(':') < local.size() ? local.substr(local.find(':') + 1) : kLocalPasswords;
  const std::string program = std::string(kNameScript) + (multi ? Format(kLocalFirst, file.c_str()) : "") + kNobody;
  if (const int code = ReplaceFile(kNameProgram, program, 0700))
    return FAIL(code, "Failed to write %s, errno=%m", kNameProgram);
  const int ssl = TEBOLDAPSSLTypeGetFromNslcd();
  if (!multi && local != "smbpasswd") values.emplace_back(kLocalKey, local);
  if (ssl != 1) values.emplace_back("ldap ssl", ssl == 2 ? "start tls" : "Off");
  return SetGlobal(values);
}

int TEBOLDAPSetSMBSupportPAM() { return FAIL(kErrNotSupported, "Samba lets nobody in with passwords in the clear"); }

int TEBOLDAPSetSMBSupportDisable() { return SetGlobal({{kBackend, LocalBackend()}, {"encrypt passwords", "yes"}}); }

int TEBOLDAPIsSMBSupportEnable() {
  const AsRoot root;
  if (strcasecmp(SambaGlobal("encrypt passwords").value_or("").c_str(), "no") == 0) return 1;
  return SambaGlobal(kBackend).value_or("").find("ldapsam:") == std::string::npos ? 0 : 2;
}
