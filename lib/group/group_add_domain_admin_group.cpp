#include "common/common.h"

#include <tebosdk/domainlist.h>

#include "base/change.h"
#include "common/samba/samba_names.h"
#include "group/group_internal.h"

namespace {

// The domain's groups of administrators, by the names that it has for them; empty when it can't tell.
std::string GroupsOfDomain() {
  char domain[256], name[515];
  if (!TLIBCFileExist("/run/samba/winbindd.pid")) return "";
  if (TEBOWinsDomSIDGet(domain, sizeof domain) != 1) return LOG(LOG_DEBUG, "Fail to get domain sid"), "";
  std::string names;
  for (const char *number : {"512", "519"}) {  // Domain Admins, Enterprise Admins
    const std::string sid = Format("%s-%s", domain, number);
    if (TEBODomainNameGetBySid(sid.c_str(), name, sizeof name) == 0 && IsFieldText(name, "\","))
      names.append(names.empty() ? "" : ",").append(SambaName(std::string("@") + name));
    else
      LOG(LOG_DEBUG, "TEBODomainNameGetBySid(%s) fail", sid.c_str());
  }
  return names;
}

// What they are called where nobody has renamed them.
std::string DefaultGroups(const std::string &workgroup) {
  return SambaName("@" + workgroup + "\\Enterprise Admins") + ',' + SambaName("@" + workgroup + "\\Domain Admins");
}

// What a domain has said, by its short name.
struct Answer {
  std::string domain, groups;
};

// Names the administrators by what the machine's domain has said. 0, or -1 recorded; or 1 where another domain was asked, or none
// yet: then the answer has the name of the one to ask.
int SetAdminUsers(std::optional<Answer> &answer) {
  const FileLock lock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return -1;
  const auto global = ReadSambaGlobal();
  if (!global) return FAILED_BY("Failed to read %s", kSambaConf);
  if (TLIBCFileCheckKeyValue("/usr/tebo/etc/smbinfo.conf", "disable domain admins", "yes", 0)) {
    if (ChangeSambaGlobal([](SambaSection &section) { return section.Remove(kAdminUsers), true; }) < 0) return -1;
  } else {
    const auto security = (*global)["security"], workgroup = (*global)["workgroup"];
    if (!security) return FAIL(kErrKeyAbsent, "%s has no security", kSambaConf);
    std::string groups;
    if (IsOneForSamba(*security, "ads") || IsOneForSamba(*security, "domain")) {
      if (!workgroup) return FAIL(kErrKeyAbsent, "%s has no workgroup", kSambaConf);
      if (!answer || answer->domain != *workgroup) return answer = {*workgroup, ""}, 1;
      groups = answer->groups;
      if (groups.empty()) {
        if ((workgroup->size() + 18) * 2 >= 1031 || !IsFieldText(workgroup->c_str(), "\","))
          return FAIL(kErrFailure, "No group names can be made of the workgroup %s", workgroup->c_str());
        groups = DefaultGroups(*workgroup);
        LOG(LOG_ERR, "Setting admin users fail! force add %s", groups.c_str());
      }
    }
    if (ChangeSambaGlobal([&](SambaSection &section) { return section.Set(kAdminUsers, groups); }) < 0) return -1;
  }
  // Everybody in the domain and the directory is judged anew.
  if (unlink(kCurrentAdmins) != 0 && errno != ENOENT)
    return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", kCurrentAdmins);
  return 0;
}

}  // namespace

int TEBOGroupAddDomainAdminGroup() {
  const AsRoot root;
  std::optional<Answer> answer;
  int result;
  // A domain's server may be slow, and whoever reads shares needs the lock: so it is asked in between.
  while ((result = SetAdminUsers(answer)) == 1) answer->groups = GroupsOfDomain();
  return result;
}
