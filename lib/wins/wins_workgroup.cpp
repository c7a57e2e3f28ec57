// The NetBIOS name of a domain, from its controllers.
#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "wins/wins_internal.h"

namespace {

// Active Directory: "Workgroup: LAB"
std::string AskDirectory(const std::string &address) {
  const ToolOutput answer = AskNet({"ads", "workgroup", "-S", address});
  return answer.status == 0 ? FactIn(answer.text, "Workgroup") : "";
}

// Older controllers: "OLD             <1c> - <GROUP> B <ACTIVE>"
std::string AskNode(const std::string &address) {
  const ToolOutput answer = RunForOutput({"/usr/bin/nmblookup", "-A", address});
  if (answer.status < 0) ErrWINIState1Set("GetWorkgroupFromNmblookup", "Error System.");
  for (const std::string_view line : answer.Lines()) {
    const size_t kind = line.find("<1c>");
    if (kind == std::string_view::npos) continue;
    const std::string_view name = Trim(line.substr(0, kind));
    if (!name.empty() && name != "INet~Services") return std::string(name);
  }
  return "";
}

}  // namespace

int WINIWorkgroup(char *workgroup, int size, const char *controllers) {
  const auto fail = [](const char *why) { return ErrWINIState1Set("WINIWorkgroup", why), -1; };
  if (INVALID(!workgroup || size <= 0 || !controllers)) return fail("Error System.");
  std::string name;
  for (const std::string &controller : ControllersIn(controllers)) {
    name = AskDirectory(controller);
    if (name.empty()) name = AskNode(controller);
    if (!name.empty()) break;
    LOG(LOG_ERR, "didn't find workgroup name!! check target=%s", controller.c_str());
  }
  if (name.empty()) return RECORD(kErrFailure), fail("Can't get domain workgroup.");
  if (!CopyText(workgroup, static_cast<size_t>(size), name)) return RECORD(kErrNoSpace), fail("Error System.");
  const AsRoot root;
  if (const int code = ReplaceFile(kWorkgroupFile, "Workgroup: " + name + "\n"))
    return FAIL(code, "failed to write %s, errno=%m", kWorkgroupFile), fail("Error System.");
  LOG(LOG_INFO, "get domain workgroup:%s", name.c_str());
  return 0;
}

int WINIReadADSWorkgroup(char *workgroup, int size) {
  if (!workgroup || size <= 0) return -1;
  *workgroup = '\0';
  const AsRoot root;
  const auto line = ReadFirstLine(kWorkgroupFile);
  if (!line) return FAIL(kErrStep, "can't get workgroup information");
  const size_t blank = line->find(' ');
  if (blank == std::string::npos || blank + 1 == line->size())
    return FAIL(kErrStep, "can't get workgroup name from file");
  return CopyText(workgroup, static_cast<size_t>(size), line->substr(blank + 1)) ? 0 : RECORD(kErrNoSpace);
}
