#include "common/common.h"

#include <sys/utsname.h>

#include "base/change.h"
#include "net/net_internal.h"

namespace {

constexpr size_t kLongest = 63;

// What goes into files line by line, and between blanks.
bool IsNameForThisMachine(std::string_view name) {
  return !name.empty() && name.size() <= kLongest && std::all_of(name.begin(), name.end(), [](char each) {
    return static_cast<unsigned char>(each) > ' ' && each != 127 && each != '#';
  });
}

// The server for Macs has its name at the beginning of the only line that counts.
int RenameMacServer(const std::string &name) {
  constexpr char kPath[] = "/usr/tebo/etc/afpd.conf", kZone[] = ":AFPServer";
  if (access(kPath, F_OK) != 0) return 0;  // it was never set up
  return ChangeFile(kPath, [&](std::string &text) {
    std::string line;
    for (const std::string_view each : Split(std::string_view(text), "\n")) {
      const auto words = Split(each);
      if (words.empty() || words[0].starts_with('#')) continue;
      const size_t zone = words[0].find(kZone);
      line = name;
      if (zone != std::string_view::npos) line.append(words[0].substr(zone));
      for (size_t i = 1; i < words.size(); i++) line.append(" ").append(words[i]);
      break;
    }
    text = line;
    return true;
  });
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
  if (sethostname(name.c_str(), name.size()) != 0) return RECORD(kErrQuery);
  const std::string hosts =
      "# Any manual change will be lost if the host name is changed or system upgrades.\n"
      "127.0.0.1\tlocalhost\n::1\t\tlocalhost\n127.0.0.1\t" +
      name + "\n::1\t\t" + name + "\n";
  for (const auto &[path, text] : {std::pair("/etc/hostname", name + "\n"), std::pair("/etc/hosts", hosts)})
    if (const int code = ReplaceFile(path, text)) return FAIL(code, "fopen failed: %m");
  const int code = RenameMacServer(name);
  return code ? FAIL(code, "Failed to rename the server for Macs, errno=%m") : 0;
}

int TEBOLnxSetHostname(const char *newName) {
  const AsRoot root;
  if (INVALID(!newName)) return -1;
  const std::string name = newName;
  if (!IsNameForThisMachine(name)) return RECORD(kErrBadHostName);
  return StoreHostname(name) < 0 || Run({"/sbin/initctl", "reload", "syslog-ng"}) < 0 ? -1 : 0;
}
