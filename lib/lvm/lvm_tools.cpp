#include "common/common.h"

#include "common/run_logged.h"
#include "common/spaces/foreign_groups.h"
#include "common/time_limit.h"
#include "lvm/lvm_internal.h"

namespace {

const Named *innermost = nullptr;

// A group on a LUN, or on a disk that no space has, may be called like one of ours, and the tools then refuse both. Those that
// work on groups see arrays of spaces alone; times are told in seconds.
std::string Configuration() {
  std::string filter;
  for (const Named *named = innermost; named; named = named->outer)
    for (const std::string &device : named->devices) filter += Format("\"a|^%s$|\",", device.c_str());
  for (const std::string &array : ForeignArrays()) filter += Format("\"r|^%s$|\",", array.c_str());
  return "report { time_format = \"%s\" } devices { global_filter = [" + filter + "\"a|^/dev/md[0-9]+$|\",\"r|.*|\"] }";
}

Arguments Prepare(const Arguments &command) {
  const std::string_view tool = BaseName(command[0]);
  Arguments prepared = command;
  if (tool.starts_with("vg") || tool.starts_with("lv")) prepared.insert(prepared.end(), {"--config", Configuration()});
  return prepared;
}

constexpr int kAnswerSeconds = 120, kChangeSeconds = 600;

}  // namespace

Named::Named(Arguments list) : devices(std::move(list)), outer(std::exchange(innermost, this)) {}
Named::~Named() { innermost = outer; }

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

int CheckIdle(const char *vg, Place caller) {
  const auto rows = LvmReport("/sbin/lvs", "vg_name,lv_name,lv_device_open,vg_uuid", caller);
  if (!rows) return -1;
  for (const auto &row : *rows)
    if ((row[0] == BaseName(vg) || row[3] == vg) && row[2] == "open")
      return FAIL_AT(caller, kErrFailure, "%s/%s is in use", vg, row[1].c_str());
  return 0;
}

std::string MapperPath(std::string_view vgName, std::string_view lvName) {
  std::string path = "/dev/mapper/" + std::string(vgName) + '-';
  for (const char character : lvName) path.append(character == '-' ? 2 : 1, character);
  return path;
}

bool IsLive(const std::string &node) {
  struct stat device;
  const Fd volume = Open(node.c_str(), O_RDONLY | O_NONBLOCK);
  return volume && fstat(volume.Get(), &device) == 0 && S_ISBLK(device.st_mode);
}

bool RemoveVgFolder(const std::string &path) {
  bool isShared = false;
  for (const std::string &link : Glob(path + "/*").value_or(std::vector<std::string>())) {
    if (IsLive(link))
      isShared = true;
    else
      unlink(link.c_str());
  }
  return isShared || rmdir(path.c_str()) == 0 || errno == ENOENT;
}
