// Writes sites as the web server takes them: one fault in these files, and it serves nothing at all after its next reload.
#include "common/common.h"

#include "common/folders.h"
#include "common/kernel/sockets.h"
#include "common/together.h"
#include "vhost/vhost_internal.h"

namespace {

struct ServerPorts {
  int http, https;  // the web server's own, beside 80 and 443; 0: none
  bool IsOwn(int port) const { return port == 80 || port == 443 || port == http || port == https; }
  bool IsSecure(int port) const { return port == 443 || (port == https && port != 80); }
};

int OwnPort(const char *key) { return ParseNumber(KeyValue(kSettings, key).value_or("")).value_or(0); }

bool IsNameOfSite(std::string_view name) {
  return !name.empty() && name.size() < 254 && name != kDefaultSite && name.front() != '-' && name.front() != '.' &&
         std::all_of(name.begin(), name.end(), [](char letter) {
           return isalnum(static_cast<unsigned char>(letter)) || letter == '-' || letter == '.' || letter == '_';
         });
}

// It stands in quotes, where "$" begins a variable.
bool IsSiteFolder(std::string_view name) {
  return IsEntryName(name) && name.size() <= NAME_MAX && Trim(name) == name &&
         std::none_of(name.begin(), name.end(), [](char letter) {
           return strchr("\"\\$", letter) || static_cast<unsigned char>(letter) < ' ' || letter == 0x7F;
         });
}

// A port speaks TLS or it doesn't: one site of the other kind hides all others there.
bool Clashes(const TEBO_VHOST_INFO &site, const TEBO_VHOST_INFO *list, const ServerPorts &own) {
  if (own.IsOwn(site.port)) return own.IsSecure(site.port) != (site.type == VHOST_HTTPS);
  for (; list; list = list->next)
    if (list->port == site.port && list->type != site.type) return true;
  return false;
}

// Of two with one name and port only the first is ever seen. A port has one kind of sites.
bool IsHidden(const TEBO_VHOST_INFO &site, const TEBO_VHOST_INFO *list) {
  for (; list != &site; list = list->next)
    if (list->port == site.port && strcasecmp(list->serverName, site.serverName) == 0) return true;
  return false;
}

// The web server ends at a port that somebody else listens on. Those that its files have are its own.
bool IsTaken(int port) {
  constexpr int kMost = 1024;
  int ports[kMost];
  for (const char *path : {kPlainSites, kSecureSites}) {
    const int count = std::max(TEBOVHostPortGet(path, ports, kMost), 0);
    if (std::find(ports, ports + count, port) != ports + count) return false;
  }
  bool isTaken = false;
  for (const char *table : {"/proc/net/tcp", "/proc/net/tcp6"})
    ForEachSocket(table, [&](const SocketEntry &socket) {
      isTaken = isTaken || (socket.port == port && socket.state == kListening);
    });
  return isTaken;
}

int JudgeSite(const TEBO_VHOST_INFO &site, const TEBO_VHOST_INFO *list, const ServerPorts &own, Place caller = Here()) {
  if (site.type != VHOST_HTTP && site.type != VHOST_HTTPS)
    return FAIL_AT(caller, kErrBadParameter, "The type [%d] of virtual host is wrong!!", site.type);
  if (site.port < 1 || site.port > 65535 || Clashes(site, list, own) || (!own.IsOwn(site.port) && IsTaken(site.port)))
    return FAIL_AT(caller, kErrBadParameter, "AppendPort() failed! port=[%d]", site.port);
  if (!site.serverName || !IsNameOfSite(site.serverName) || !site.documentFolder || !IsSiteFolder(site.documentFolder))
    return FAIL_AT(caller, kErrBadParameter, "No name of a host or of a folder");
  if (IsHidden(site, list))
    return FAIL_AT(caller, kErrBadParameter, "There are two sites %s:%d", site.serverName, site.port);
  return 0;
}

std::string DefaultSite(int port) {
  return Format("<VirtualHost *:%d>\nServerName %s\nDocumentRoot %s\n</VirtualHost>\n", port, kDefaultSite, kWebFolder);
}

std::string SiteText(const TEBO_VHOST_INFO &site) {
  return Format(
      "<VirtualHost *:%d>\nServerName %s\nDocumentRoot \"%s/%s\"\nErrorDocument 403 \"/webdefault/error.html\"\n"
      "ErrorDocument 404 \"/webdefault/error.html\"\nErrorDocument 500 \"/webdefault/error.html\"\n%s</VirtualHost>\n",
      site.port, site.serverName, kWebFolder, site.documentFolder, site.type == VHOST_HTTPS ? "SSLEngine on\n" : "");
}

// Everybody with rights on the share may fill it.
int MakeSiteFolder(const char *name, Place caller = Here()) {
  const std::string path = Format("%s/%s", kWebFolder, name);
  struct stat status;
  if (stat(path.c_str(), &status) == 0) return 0;
  if (errno != ENOENT || mkdir(path.c_str(), 0777) != 0)
    return FAIL_AT(caller, kErrMakeFolder, "mkdir[%s] failed! error_code=%d/%m", path.c_str(), errno);
  const Fd folder = Open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!folder || fchown(folder.Get(), 1024, 0) != 0 || fchmod(folder.Get(), 0777) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to give away %s, errno=%m", path.c_str());
  return 0;
}

}  // namespace

int TEBOVHostInfoAllSet(TEBO_VHOST_INFO *list, int) {
  const AsRoot root;
  const ServerPorts own = {OwnPort("httpport"), OwnPort("httpsport")};
  for (const TEBO_VHOST_INFO *site = list; site; site = site->next)
    if (JudgeSite(*site, list, own) < 0) return -1;
  std::string listens[2], sites[2];
  std::vector<int> ports;
  for (const TEBO_VHOST_INFO *site = list; site; site = site->next) {
    if (MakeSiteFolder(site->documentFolder) < 0) return -1;
    sites[site->type] += SiteText(*site);
    if (own.IsOwn(site->port) || std::find(ports.begin(), ports.end(), site->port) != ports.end()) continue;
    ports.push_back(site->port);
    listens[site->type] += Format("Listen %d\n", site->port);
  }
  if (list) {
    listens[VHOST_HTTP] += DefaultSite(80);
    if (own.http > 0 && own.http != 80) listens[VHOST_HTTP] += DefaultSite(own.http);
  }
  const TogetherLock change(kSitesJournal);
  if (!change) return -1;
  return ReplaceTogether(kSitesJournal, {{kPlainSites, listens[VHOST_HTTP] + sites[VHOST_HTTP], 0644},
                                         {kSecureSites, listens[VHOST_HTTPS] + sites[VHOST_HTTPS], 0644}});
}
