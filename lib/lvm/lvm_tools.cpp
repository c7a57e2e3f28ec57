#include "common/common.h"

#include <tebosdk/external.h>

#include "common/kernel/partitions.h"
#include "common/run_logged.h"
#include "common/time_limit.h"
#include "lvm/lvm_internal.h"

namespace {

// What the kernel joins from a LUN's files for its initiators.
std::vector<std::string> JoinedLuns() {
  std::vector<std::string> devices;
  for (const std::string &path : Glob("/dev/mapper/iscsi_loop*").value_or(std::vector<std::string>())) {
    devices.push_back(path);
    char device[PATH_MAX];
    if (!realpath(path.c_str(), device)) continue;
    const std::string pieces = Format("/sys/class/block/%s/slaves/*", BaseName(device));
    for (const std::string &piece : Glob(pieces).value_or(std::vector<std::string>()))
      devices.push_back(Format("/dev/%s", BaseName(piece)));
  }
  return devices;
}

// A group on somebody's external disk, or on a LUN, may be called like one of ours, and the tools then refuse both. Those that
// work on groups don't see such disks; times are told in seconds.
std::string Configuration() {
  const KeepRecord keep;
  std::string filter;
  for (const std::string &device : JoinedLuns())
    filter += Format("%s\"r|^%s$|\"", filter.empty() ? "" : ",", device.c_str());
  for (const KernelPartition &each : ReadPartitions().value_or(std::vector<KernelPartition>())) {
    if (!each.name.starts_with("sd") || isdigit(each.name.back())) continue;
    const DISK_PORT_TYPE port = TEBODiskPortCheck(each.name.c_str());
    if (port == EXTERNAL_USB_DEVICE || port == EXTERNAL_SATA_DEVICE)
      filter += Format("%s\"r|^/dev/%s[0-9]*$|\"", filter.empty() ? "" : ",", each.name.c_str());
  }
  return "report { time_format = \"%s\" }" + (filter.empty() ? "" : " devices { global_filter = [" + filter + "] }");
}

Arguments Prepare(const Arguments &command) {
  const std::string_view tool = BaseName(command[0]);
  Arguments prepared = command;
  if (tool.starts_with("vg") || tool.starts_with("lv")) prepared.insert(prepared.end(), {"--config", Configuration()});
  return prepared;
}

constexpr int kAnswerSeconds = 120, kChangeSeconds = 600;

}  // namespace

std::optional<LvmRows> LvmReport(const char *tool, const char *fields, Place caller) {
  constexpr char kSeparator = '|';
  const AsRoot root;
  const Arguments command =
      Prepare({tool, "--noheading", "-o", fields, "--units", "b", "--nosuffix", "--separator", {kSeparator}});
  const ToolOutput output = RunForOutput(WithinSeconds(kAnswerSeconds, command), caller);
  if (output.status != 0) return FAIL_AT(caller, kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
  LvmRows rows;
  for (const std::string_view line : output.Lines()) {
    auto &row = rows.emplace_back();
    for (size_t start = 0, end; start <= line.size(); start = end + 1) {  // a field may be empty
      end = std::min(line.find(kSeparator, start), line.size());
      row.emplace_back(Trim(line.substr(start, end - start)));
    }
    row.resize(1 + static_cast<size_t>(std::count(fields, fields + strlen(fields), ',')));
  }
  return rows;
}

int RunLvm(const Arguments &command, Place caller) {
  const AsRoot root;
  return Run(WithinSeconds(kChangeSeconds, Prepare(command)), caller);
}
int RunLvm(const Arguments &command, const char *log, Place caller) {
  const AsRoot root;
  return RunLogged(WithinSeconds(kChangeSeconds, Prepare(command)), log, O_TRUNC, caller);
}

int CheckIdle(const char *vgPath, Place caller) {
  const auto rows = LvmReport("/sbin/lvs", "vg_name,lv_name,lv_device_open", caller);
  if (!rows) return -1;
  for (const auto &row : *rows)
    if (row[0] == BaseName(vgPath) && row[2] == "open")
      return FAIL_AT(caller, kErrFailure, "%s/%s is in use", vgPath, row[1].c_str());
  return 0;
}

std::string MapperPath(std::string_view vgName, std::string_view lvName) {
  std::string path = "/dev/mapper/" + std::string(vgName) + '-';
  for (const char character : lvName) path.append(character == '-' ? 2 : 1, character);
  return path;
}

bool RemoveVgFolder(const std::string &path) {
  for (const std::string &link : Glob(path + "/*").value_or(std::vector<std::string>())) unlink(link.c_str());
  return rmdir(path.c_str()) == 0 || errno == ENOENT;
}
