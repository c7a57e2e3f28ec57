// The web server's configuration files are the only list of sites.
#include "common/common.h"

#include "common/together.h"
#include "vhost/vhost_internal.h"

namespace {

using Sites = Owned<TEBO_VHOST_INFO, TEBOVHostFree>;

char *Copy(std::string_view text) { return strndup(text.data(), text.size()); }

// Reads the sections of a file, line by line. Each step gives 0 or an error code.
class SiteReader {
 public:
  Sites sites;
  int count = 0;

  explicit SiteReader(int type) : type_(type) {}

  int Read(std::string_view line) {
    constexpr std::string_view kName = "ServerName", kFolder = "DocumentRoot";
    if (line.starts_with("<VirtualHost")) return Begin(line);
    if (line == "</VirtualHost>") return End();
    const bool isName = line.starts_with(kName);
    if (!isName && !line.starts_with(kFolder)) return 0;
    if (!isOpen_) return kErrMalformed;
    if (!site_) return 0;  // that of the default site
    const std::string_view value = Unquoted(Trim(line.substr((isName ? kName : kFolder).size())));
    return isName ? SetName(value) : SetFolder(value);
  }

 private:
  int type_;
  Sites site_;  // the one whose section is open, unless it is the default site
  bool isOpen_ = false, isClosed_ = false;

  static std::string_view Unquoted(std::string_view value) {
    const bool isQuoted = value.size() > 1 && value.starts_with('"') && value.ends_with('"');
    return isQuoted ? value.substr(1, value.size() - 2) : value;
  }

  int Begin(std::string_view line) {
    const auto port = ParseNumber(line.substr(0, line.size() - 1).substr(line.rfind(':') + 1));
    if (isOpen_ || !port) return kErrMalformed;
    site_.reset(TEBOVHostCreate());
    if (!site_) return kErrNoMemory;
    site_->type = type_;
    site_->port = *port;
    isOpen_ = true;
    isClosed_ = false;
    return 0;
  }

  int End() {
    if (isClosed_) return kErrMalformed;
    if (site_ && site_->serverName && *site_->serverName && site_->documentFolder && *site_->documentFolder) {
      TEBOVHostAppend(Out(sites), site_.release());
      count++;
    }
    site_.reset();
    isOpen_ = false;
    isClosed_ = true;
    return 0;
  }

  int SetName(std::string_view value) {
    if (value.starts_with('*') || value == kDefaultSite) return site_.reset(), 0;
    return Set(site_->serverName, value.substr(0, value.rfind(':')));
  }

  int SetFolder(std::string_view value) {
    const size_t slash = value.rfind('/');
    return slash == value.npos ? kErrMalformed : Set(site_->documentFolder, value.substr(slash + 1));
  }

  static int Set(char *&field, std::string_view value) {
    free(field);
    field = Copy(value);
    return field ? 0 : kErrNoMemory;
  }
};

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
  SiteReader reader(type);
  for (const std::string_view line : Split(std::string_view(*text), "\n")) {
    const int code = reader.Read(Trim(line));
    if (code == kErrNoMemory) return FAIL(code, "Failed to malloc.");
    if (code) return FAIL(code, "VHost wrong format! [%s]: %.*s", path, static_cast<int>(line.size()), line.data());
  }
  *list = reader.sites.release();
  return reader.count;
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
