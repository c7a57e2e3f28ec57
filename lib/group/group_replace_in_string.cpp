#include "common/common.h"

#include "group/group_internal.h"

int ReplaceGrpInString(const char *list, char **newList, const char *oldGroup, const char *newGroup) {
  if (INVALID(!list || !newList || *newList || !oldGroup || !newGroup)) return -1;
  const auto key = AccountKey(std::string("@") + oldGroup);
  StringHash names;
  Heap<char> changed;
  int size = 0;
  if (!key || !names.Set(*key, std::string("@") + newGroup)) return -1;
  const int replaced = TLIBUGListReplace(list, names.get, Out(changed), &size);
  if (replaced < 0) return -1;
  *newList = replaced > 0 ? changed.release() : const_cast<char *>(list);
  return replaced > 0;
}
