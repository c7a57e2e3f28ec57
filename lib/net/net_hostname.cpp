#include "common/common.h"

#include <sys/utsname.h>

#include "base/change.h"
#include "common/lines.h"
#include "net/net_internal.h"

namespace {

constexpr size_t kLongest = 63;

// What goes into files line by line, and between blanks.
bool IsNameForThisMachine(std::string_view name) {
  return !name.empty() && name.size() <= kLongest && std::all_of(name.begin(), name.end(), [](char each) {
    return static_cast<unsigned char>(each) > ' ' && each != 127 && each != '#';
  });
}

bool IsEntry(std::string_view line) {
  const size_t start = line.find_first_not_of(kBlanks);
  return start != std::string_view::npos && line[start] != '#';
}

// The server for Macs has its name at the beginning of the first line that counts.
int RenameMacServer(const std::string &name) {
  constexpr char kPath[] = "/usr/tebo/etc/afpd.conf", kZone[] = ":AFPServer";
  if (access(kPath, F_OK) != 0) return 0;  // it was never set up
  return ChangeFile(kPath, [&](std::string &text) {
    const auto lines = Split(std::string_view(text), "\n");
    const auto old = std::find_if(lines.begin(), lines.end(), IsEntry);
    if (old == lines.end()) return false;
    const std::string_view line = Trim(*old);
    const size_t end = std::min(line.find_first_of(kBlanks), line.size());
    const std::string renamed = name + std::string(line.substr(std::min(line.find(kZone), end)));
    text = WithLine(text, OnlyFirst(IsEntry), renamed.c_str());
    return true;
  });
}

// Whether hosts have this machine's name beside an address that it has now.
bool HasOwnName(std::string_view hosts, const std::string &name) {
  const auto lines = Split(hosts, "\n");
  const auto isName = [&](std::string_view word) { return strcasecmp(std::string(word).c_str(), name.c_str()) == 0; };
  return std::any_of(lines.begin(), lines.end(), [&](std::string_view line) {
    const auto words = Split(line.substr(0, line.find('#')));
    char interface[IFNAMSIZ];
    return words.size() > 1 && std::any_of(words.begin() + 1, words.end(), isName) &&
           (words[0].starts_with("127.") || TEBONetIP2If(std::string(words[0]).c_str(), interface, sizeof interface));
  });
}

// Administrators give other machines names there, too, which stay as long as this one keeps its own.
int NameInHosts(const std::string &name, bool isNew) {
  const std::string own =
      "# Any manual change will be lost if the host name is changed or system upgrades.\n"
      "127.0.0.1\tlocalhost\n::1\t\tlocalhost\n127.0.0.1\t" +
      name + "\n::1\t\t" + name + "\n";
  const auto change = [&](std::string &hosts) {
    if (isNew) hosts.clear();
    if (!HasOwnName(hosts, name)) hosts.insert(0, own);
    return true;
  };
  return ChangeFile("/etc/hosts", change, {.create = true});
}

}  // namespace

int TEBOLnxGetHostname(char *name) {
  if (INVALID(!name)) return -1;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  utsname machine;
  if (uname(&machine) != 0 || strlen(machine.nodename) > kLongest) return RECORD(kErrQuery);
  const std::string_view whole = machine.nodename;
  CopyText(name, kLongest + 1, whole.substr(0, whole.find('.')));
  return *name != '\0';
}

// The name in the kernel and in the files that have it.
static int StoreHostname(const std::string &name) {
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  utsname machine;
  const bool isNew = uname(&machine) != 0 || machine.nodename != name;
  if (sethostname(name.c_str(), name.size()) != 0) return RECORD(kErrQuery);
  int code = ReplaceFile("/etc/hostname", name + "\n");
  if (!code) code = NameInHosts(name, isNew);
  if (code) return FAIL(code, "fopen failed: %m");
  code = RenameMacServer(name);
  return code ? FAIL(code, "Failed to rename the server for Macs, errno=%m") : 0;
}

int TEBOLnxSetHostname(const char *newName) {
  const AsRoot root;
  if (INVALID(!newName)) return -1;
  const std::string name = newName;
  if (!IsNameForThisMachine(name)) return RECORD(kErrBadHostName);
  return StoreHostname(name) < 0 || Run({"/sbin/initctl", "reload", "syslog-ng"}) < 0 ? -1 : 0;
}
