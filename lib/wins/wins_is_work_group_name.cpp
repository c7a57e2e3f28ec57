#include "common/common.h"

#include "wins/wins_internal.h"

int BlTLIBIsWorkGroupName(const char *name) {
  if (!name || !*name || *name == ' ' || name[strlen(name) - 1] == ' ') return 0;
  for (const char *letter = name; *letter; letter++) {
    const auto code = static_cast<unsigned char>(*letter);
    if (code >= ' ' && code != 127 && !strchr("\"*+,/:;<=>?[\\]|", *letter)) continue;
    LOG(LOG_DEBUG, "Get invalid char %d", code);
    return 0;
  }
  return 1;
}
