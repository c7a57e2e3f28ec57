// What the operations on the directory share.
#pragma once

#include <tebosdk/ldap.h>

#include "common/common.h"

inline constexpr char kClientConf[] = "/usr/tebo/etc/nslcd.conf";
inline constexpr const char *kAccountLists[] = {"/usr/tebo/etc/private/ldap_user", "/usr/tebo/etc/private/ldap_group"};
inline constexpr char kAuthority[] = "/usr/tebo/etc/ssl/ssl.crt/ca.crt";  // of the directory's certificate
inline constexpr char kClientTemplate[] = "/usr/tebo/etc.defaults/nslcd.conf.template";

// What follows a key and blanks in a line. The client takes keys in any case, and blanks before them.
inline std::optional<std::string_view> ValueInLine(std::string_view line, std::string_view key) {
  line = Trim(line);
  if (line.size() < key.size() || strncasecmp(line.data(), key.data(), key.size()) != 0 ||
      (line.size() > key.size() && kBlanks.find(line[key.size()]) == std::string::npos))
    return std::nullopt;
  return Trim(line.substr(key.size()));
}

// The configuration that is there, or what it starts from: the template or nothing. Nothing, recorded, where it can't be
// read: what could not be read must not be replaced.
std::optional<std::string> ReadConfOrTemplate(const char *file, const char *fileTemplate, Place caller = Here());

struct DirectoryServer {
  const char *uri;
  int ssl;                        // as TEBOLDAPSSLToType gives it
  const char *bindDN, *password;  // or NULL
};
// Runs ldapsearch, which trusts the server's certificate as far as the client does, and gives up after so many seconds of
// silence.
ToolOutput AskDirectory(const DirectoryServer &server, int seconds, const Arguments &question);

// Has the client leave out users with numbers of system accounts, where an older version has bound the machine. 0 or -1.
int ShutOutSystemNumbers();

// Takes the directory out of the name service: its users are unknown from then on. 0 or -1.
int StopClient();
