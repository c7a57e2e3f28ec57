// The web server's configuration files are the only list of sites.
#include "common/common.h"

#include "common/together.h"
#include "vhost/vhost_internal.h"

namespace {

using Sites = Owned<TEBO_VHOST_INFO, TEBOVHostFree>;

char *Copy(std::string_view text) { return strndup(text.data(), text.size()); }

}  // namespace

int TEBOVHostValueGet(char *line, char **value) {
  if (!line || !value) return FAIL(kErrBadParameter, "Bad parameters!!");
  char *last = strrchr(line, ' ');
  if (!last) last = strrchr(line, '\t');
  if (!last) return FAIL(kErrMalformed, "The line format is wrong!! szLine=%s.", line);
  *value = last + 1;
  return 0;
}

int TEBOVHostInfoGet(const char *path, int type, TEBO_VHOST_INFO **list) {
  const AsRoot root;
  if (!path || !list || type < VHOST_HTTP || type > VHOST_HTTPS) return FAIL(kErrBadParameter, "Bad parameters!!");
  const auto text = ReadFile(path);
  if (!text) return FAIL(kErrOpen, "Fail to open [%s] file. errno=%d/%m", path, errno);
  Sites sites, site;  // all, and the one whose section is open
  bool isOpen = false, isClosed = false;
  int count = 0;
  const auto malformed = [&](std::string_view line) {
    return FAIL(kErrMalformed, "VHost wrong format! [%s]: %.*s", path, static_cast<int>(line.size()), line.data());
  };
  for (std::string_view line : Split(std::string_view(*text), "\n")) {
    line = Trim(line);
    if (line.starts_with("<VirtualHost")) {
      const auto port = ParseNumber(line.substr(0, line.size() - 1).substr(line.rfind(':') + 1));
      if (isOpen || !port) return malformed(line);
      site.reset(TEBOVHostCreate());
      if (!site) return FAIL(kErrNoMemory, "Failed to malloc.");
      site->type = type;
      site->port = *port;
      isOpen = true;
      isClosed = false;
    } else if (line == "</VirtualHost>") {
      if (isClosed) return malformed(line);
      if (site && site->serverName && *site->serverName && site->documentFolder && *site->documentFolder) {
        TEBOVHostAppend(Out(sites), site.release());
        count++;
      }
      site.reset();
      isOpen = false;
      isClosed = true;
    } else if (line.starts_with("ServerName") || line.starts_with("DocumentRoot")) {
      if (!isOpen) return malformed(line);
      if (!site) continue;  // that of the default site
      const bool isName = line.starts_with("ServerName");
      std::string_view value = Trim(line.substr(isName ? strlen("ServerName") : strlen("DocumentRoot")));
      if (value.starts_with('"') && value.ends_with('"') && value.size() > 1) value = value.substr(1, value.size() - 2);
      if (isName && (value.starts_with('*') || value == kDefaultSite)) {
        site.reset();
        continue;
      }
      if (!isName && value.find('/') == std::string_view::npos) return malformed(line);
      char *&field = isName ? site->serverName : site->documentFolder;
      free(field);
      field = Copy(isName ? value.substr(0, value.rfind(':')) : value.substr(value.rfind('/') + 1));
      if (!field) return FAIL(kErrNoMemory, "Failed to malloc.");
    }
  }
  *list = sites.release();
  return count;
}

int TEBOVHostInfoALLGet(TEBO_VHOST_INFO **list) {
  const AsRoot root;
  if (!list) return FAIL(kErrBadParameter, "Bad parameters!!");
  std::optional<TogetherLock> both;
  if (geteuid() == 0 && !both.emplace(kSitesJournal, 30, Here())) return -1;
  Sites plain, secure;
  const int first = TEBOVHostInfoGet(kPlainSites, VHOST_HTTP, Out(plain));
  const int second = first < 0 ? -1 : TEBOVHostInfoGet(kSecureSites, VHOST_HTTPS, Out(secure));
  if (second < 0) return -1;
  TEBOVHostAppend(Out(plain), secure.release());
  *list = plain.release();
  return first + second;
}
