// What a domain's or a directory's accounts have here beyond their logins.
#pragma once

#include <tebosdk/group.h>

#include "tests/test.h"

// Their homes are on, by this setting, and a user and a group of them are administrators for the central management, as a
// local user is.
inline void PutDirectoryAccounts(const char *homes) {
  Shell(Format(
      "mkdir -p /var/services; ln -sfn /volume1/homes /var/services/homes; echo '%s=\"yes\"' >> /etc/teboinfo.conf",
      homes));
  const uint32_t local[] = {1024, 0}, other[] = {5001, 0};
  EQUAL(TLIBGroupExtraAdminSet("KRL", local, nullptr, other, other), 0);
}

// Whether the homes are on, and who is such an administrator: local users, other users and other groups.
inline std::string DirectoryAccounts(const char *homes) {
  const std::string setting = Shell(Format("sed -n 's/^%s=\"\\(.*\\)\"/\\1/p' /etc/teboinfo.conf", homes));
  const std::string admins = Text("/usr/tebo/etc/extra-admin-KRL");
  const auto list = [&](const std::string &key) {
    const size_t at = admins.find('[', admins.find(key));
    return admins.substr(at, admins.find(']', at) + 1 - at);
  };
  return Format("%s, %s %s %s", std::string(Trim(setting)).c_str(), list("\"local_uid\"").c_str(),
                list("\"directory_uid\"").c_str(), list("\"directory_gid\"").c_str());
}
