#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskGetDevnameFromFd(int fd, char *path, size_t size) {
  if (!path || size == 0) return FAIL(kErrBadParameter, "wrong parameters");
  char target[128] = {};
  const std::string link = Format("/proc/%d/fd/%d", getpid(), fd);
  if (readlink(link.c_str(), target, sizeof target - 1) < 0)
    return FAIL(kErrRead, "readlink() from %s failed. (%s)", link.c_str(), strerror(errno));
  const DISK_PORT_TYPE port = strncmp(target, "/dev/", 5) == 0 ? TEBODiskPortCheck(target) : UNKNOWN_DEVICE;
  if (port == UNKNOWN_DEVICE || port == BOOT_DEVICE) return -1;
  return CopyText(path, size, target) ? 0 : FAIL(kErrFailure, "szDevName is too short");
}

int TEBODiskGetDevnamebyAtaPort(char *name, size_t size, const char *port) {
  const AsRoot root;
  constexpr int kMostLinks = 14;
  if (INVALID(!name || size == 0 || !port)) return -1;
  const char *ata = strstr(port, "ata");
  const std::string_view text = ata ? ata + strlen("ata") : port;
  const size_t dot = std::min(text.find('.'), text.size());
  const std::string_view link = text.substr(std::min(dot + 1, text.size()));
  const auto host = ParseNumber(text.substr(0, dot));
  const int number = ParseNumber(link).value_or(0);
  if (INVALID(!host || *host < 1 || number < 0 || number > kMostLinks)) return -1;
  const auto disk = ReadFile(Format("/sys/class/scsi_host/host%d/tebo_diskname_trans", *host - 1));  // ata1 is host 0
  if (!disk) return RECORD(kErrOpen);
  if (disk->empty()) return RECORD(kErrRead);
  std::string found = disk->substr(0, disk->find('\n'));
  if (!link.empty() && TEBODiskPortCheck(found.c_str()) == EUNIT_DEVICE) found += static_cast<char>('a' + number);
  return CopyText(name, size, found) ? 0 : RECORD(kErrFailure);
}
