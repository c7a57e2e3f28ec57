#include "common/common.h"

#include "group/group_internal.h"

int TEBOGroupListMember(const char *name, PTLIBSZLIST *members) {
  if (INVALID(!name || !members || !*members)) return -1;
  const std::string_view text = name;
  if (strcasecmp(name, "users") == 0) return TLIBUserEnum(members, AUTH_LOCAL, nullptr) < 0 ? -1 : 0;
  const size_t backslash = text.find('\\');
  if (backslash != std::string_view::npos && backslash > 0 && strcasecmp(name + backslash + 1, "domain users") == 0)
    return TLIBUserEnum(members, AUTH_DOMAIN, std::string(text.substr(0, backslash)).c_str()) < 0 ? -1 : 0;
  Group group;
  if (TEBOGroupGet(name, Out(group)) < 0) return -1;
  for (char **member = group->rgszMember; *member; member++)
    if (TLIBCSzListPush(members, *member) < 0) return FAILED_BY("TLIBCSzListPush(%s) failed", *member);
  return 0;
}
