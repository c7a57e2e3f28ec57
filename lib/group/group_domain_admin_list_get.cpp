#include "common/common.h"

#include "common/samba/samba_names.h"
#include "group/group_internal.h"

int TEBOGroupDomainAdminListGet(PTLIBSZLIST *groups, PTLIBSZLIST *users) {
  const AsRoot root;
  if (INVALID(!groups || !*groups || !users || !*users)) return -1;
  TLIBCSzListRemoveAll(*groups);
  TLIBCSzListRemoveAll(*users);
  const auto global = ReadSambaGlobal();
  if (!global) return -1;
  for (const std::string &name : SambaNames((*global)[kAdminUsers].value_or(""))) {
    const bool isGroup = name.starts_with('@');
    if (TLIBCSzListPush(isGroup ? groups : users, name.c_str() + isGroup) < 0)
      return FAILED_BY("TLIBCSzListPush(%s) failed", name.c_str());
  }
  return 0;
}
