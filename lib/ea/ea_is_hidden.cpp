#include "common/common.h"

#include "ea/ea_internal.h"

static constexpr const char *kHiddenFolders[] = {"@eaDir", "@tmp", "@sharebin"};

int TEBOEAHiddenDirGet(PTLIBSZLIST *names) {
  if (INVALID(!names || !*names)) return -1;
  for (const char *name : kHiddenFolders)
    if (TLIBCSzListPush(names, name) < 0) return -1;
  return 0;
}

int TEBOEAIsHiddenDir(const char *path) {
  if (!path) return -1;
  const std::string name = *path == '/' ? EAFilePath(path).name : path;
  for (const char *hidden : kHiddenFolders)
    if (strcasecmp(name.c_str(), hidden) == 0) return 1;
  return 0;
}

int TEBOEAIsHiddenDirName(const char *name) { return name && *name == '/' ? 0 : TEBOEAIsHiddenDir(name); }

int TEBOEAIsHiddenName(const char *name) { return name && strchr(name, ':'); }

int TEBOEAIsVetoFile(const char *name) {
  if (!name) return 0;
  const std::string_view text = name;
  return text == "." || text == ".." || text.starts_with(".TEBOQPLDB") || TEBOEAIsHiddenDirName(name) == 1;
}

int TEBOEAIsHiddenFile(const char *name) {
  if (!name) return 0;
  const std::string_view text = name;
  return text == ".DS_Store" || text.starts_with("._") || TEBOEAIsVetoFile(name);
}
