#include <pwd.h>
#include <termios.h>

#include "textfile.h"

namespace {

// What the model's settings say of a key. A fact that they lack is no failure.
std::string Fact(const char *key) {
  const std::string settings = ReadFile("/etc.defaults/teboinfo.conf").value_or("");
  return std::string(FindValue(settings, key).value_or(""));
}

int Number(const char *key, int otherwise) { return ParseNumber(Fact(key)).value_or(otherwise); }

}  // namespace

int TLIBCSupportGet(const char *key) {
  if (!key || !*key) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  return strcasecmp(Fact(key).c_str(), "yes") == 0;
}

int TLIBCSupportRAID() { return TLIBCSupportGet("supportraid"); }
int TLIBCSupportRAIDGroup() { return TLIBCSupportGet("supportraidgroup"); }
int TLIBCSupportSAS() { return TLIBCSupportGet("supportsas"); }
int TLIBCSupportDualhead() { return TLIBCSupportGet("supportdualhead"); }
int TLIBCSupportUart2() { return TLIBCSupportGet("supportuart2"); }
int TLIBCIsJackBrick() { return TLIBCSupportGet("supportusbline"); }
int TLIBCIsRouterOS() { return TLIBCSupportGet("supportrouteros"); }

int TLIBCMaxDiskGet() { return Number("maxdisks", 1); }
int TLIBCMaxSysRaidDiskGet() { return Number("maxsysraiddisks", 0); }
int TLIBCMaxConnectionGet() {
  const int connections = Number("maxconnections", 0);
  return connections < 1 ? 32 : connections;
}

// The front panel speaks 9600 8N1.
int TLIBCConfigUart2(int fd) {
  termios line{};
  if (tcgetattr(fd, &line) != 0) return RECORD(TLIBC_ERR_FAILURE);
  cfmakeraw(&line);
  line.c_cflag &= ~(CSTOPB | CRTSCTS);
  line.c_cflag |= CREAD | CLOCAL;
  cfsetspeed(&line, B9600);
  return tcsetattr(fd, TCSANOW, &line) == 0 ? 0 : RECORD(TLIBC_ERR_FAILURE);
}

int TLIBCModuleIsLoad(const char *module) {
  if (!module || !*module) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto modules = ReadFile("/proc/modules");
  if (!modules) return RECORD(TLIBC_ERR_OPEN);
  for (const std::string_view line : Split(*modules, "\n"))
    if (line.substr(0, line.find(' ')) == module) return 1;
  return 0;
}

// The status tool names the process of each session before its user, whom another machine may spell differently. One whose account
// is gone is known by the number, which may be another one's name: so a colon stands before it.
int TLIBCGetAllConnPidOfSmb(PTLIBSZHASH names, int, PTLIBSZLIST *pids) {
  if (!names || !pids || !*pids) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  constexpr char kStatusTool[] = "/usr/bin/smbstatus", kConfiguration[] = "/usr/tebo/etc/smb.conf";
  if (!TLIBCFileExist(kStatusTool)) return 0;
  FILE *output = TLIBCFileExist(kConfiguration) ? TLIBCPopen(kStatusTool, "-b", "--json", "-s", kConfiguration, nullptr)
                                                : TLIBCPopen(kStatusTool, "-b", "--json", nullptr);
  if (!output) return -1;
  const auto text = ReadAll(fileno(output));
  TLIBCPclose(output);
  if (!text) return RECORD(TLIBC_ERR_READ);
  std::string pid;
  const auto fields = Split(*text, "{}:,\" ");
  for (size_t i = 0; i + 1 < fields.size(); i++) {
    if (fields[i] == "pid") pid = fields[i + 1];
    const auto uid = fields[i] == "uid" ? ParseNumber<uid_t>(fields[i + 1]) : std::nullopt;
    if (!uid) continue;
    const passwd *user = getpwuid(*uid);
    if (!TLIBCSzHashGetValue(names, user ? user->pw_name : Format(":%u", *uid).c_str())) continue;
    if (TLIBCSzListFind(*pids, pid.c_str()) < 0 && TLIBCSzListPush(pids, pid.c_str()) < 0) return -1;
  }
  return 0;
}
