/*
 * Collects the disks of the expansion units that the SCSI hosts report and writes their names,
 * each followed by a space, into the caller's buffer.
 */
#include "common/common.h"

#include <tebosdk/external.h>

// The disks of one host's expansion unit: "/dev/sdq,/dev/sdr". What follows the first unknown item is ignored.
static std::vector<std::string> UnitDisks(const std::string &host) {
  const std::string list = KeyValue((host + "/tebo_pm_info").c_str(), "tebo_device_list").value_or("");
  std::vector<std::string> disks;
  for (std::string_view device : Split(list, ",")) {
    // The length is tested first, so that begin() + 5 stays inside the item. "/dev/" alone or a
    // name with a digit, such as "/dev/sdq1", fails here.
    const bool letters = device.size() > 5 && std::all_of(device.begin() + 5, device.end(), isalpha);
    if (!device.starts_with("/dev/") || !letters) break;
    disks.emplace_back(device.substr(5));
  }
  return disks;
}

int TEBOEnumAllEUnitsDisks(int openCheck, char *names, size_t size) {
  const AsRoot root;
  if (INVALID(!names || size == 0)) return -1;
  *names = '\0';
  const auto hosts = Glob("/sys/class/scsi_host/host*");
  if (!hosts) return -1;
  std::string all;
  for (const std::string &host : *hosts) {
    for (const std::string &disk : UnitDisks(host)) {
      if (openCheck && !Open(("/dev/" + disk).c_str(), O_RDWR)) continue;
      // The 2 is for the space and the terminating zero: after "sdq ", the name "sdr" needs 4 + 3
      // + 2 = 9 bytes. The names copied so far stay in the buffer.
      if (all.size() + disk.size() + 2 > size) return RECORD(kErrTooSmall);
      all += disk + ' ';
      CopyText(names, size, all);
    }
  }
  return all.empty() ? -1 : 0;
}
