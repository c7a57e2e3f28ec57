#pragma once

#include <tebosdk/vhost.h>

inline constexpr char kPlainSites[] = "/etc/httpd/sites-enabled-user/httpd-vhost.conf-user",
                      kSecureSites[] = "/etc/httpd/sites-enabled-user/httpd-ssl-vhost.conf-user",
                      kSitesJournal[] = "/etc/httpd/sites-enabled-user/.sites", kWebFolder[] = "/var/services/web";
// The site for requests by a name that no other site has.
inline constexpr char kDefaultSite[] = "default";
