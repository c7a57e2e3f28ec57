#include "common/common.h"

#include "common/samba/samba_names.h"
#include "group/group_internal.h"

int TEBOGroupDomainAdminListGet(PTLIBSZLIST *groups, PTLIBSZLIST *users) {
  const AsRoot root;
  if (INVALID(!groups || !*groups || !users || !*users)) return -1;
  TLIBCSzListRemoveAll(*groups);
  TLIBCSzListRemoveAll(*users);
  char value[8192];
  if (TLIBCFileGetSectionValue(kSambaConf, "global", kAdminUsers, value, sizeof value) < 0)
    return TLIBCErrGet() == kErrKeyAbsent ? 0 : -1;
  for (const std::string &name : SambaNames(value)) {
    const bool isGroup = name.starts_with('@');
    if (TLIBCSzListPush(isGroup ? groups : users, name.c_str() + isGroup) < 0)
      return FAILED_BY("TLIBCSzListPush(%s) failed", name.c_str());
  }
  return 0;
}
