#include "common/common.h"

#include <tebosdk/sysevent.h>

int TLIBSyseventEmit(const char *event, PTLIBSZHASH pairs, int wait) {
  const AsRoot root;
  if (INVALID(!event)) return -1;
  Arguments command = {"/sbin/initctl", "emit"};
  if (!wait) command.emplace_back("--no-wait");
  command.emplace_back(event);
  if (pairs) {
    StringList keys;
    if (TLIBCSzHashEnumKey(pairs, &keys.get) < 0) return -1;
    for (const char *key : keys) command.push_back(Format("%s=%s", key, TLIBCSzHashGetValue(pairs, key)));
  }
  return Run(command) < 0 ? -1 : 0;
}
