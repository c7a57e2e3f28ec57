#include "common/common.h"

#include "common/volumes/mapped_share.h"

int ReadMappedShare(std::string key, StringHash &pairs) {
  if (access(kShareMap, F_OK) != 0) return errno == ENOENT ? 0 : -1;
  for (int steps = 0; steps < 8; steps++) {
    TLIBCHashRemoveAll(pairs.get);
    const int count = TLIBCFileGetSection(kShareMap, key.c_str(), &pairs.get);
    if (count <= 0) return count;
    const char *other = pairs["guid"];
    if (!other) return count;
    key = other;
  }
  return 0;
}

std::optional<MappedShare> FindMappedShare(const std::string &key) {
  const KeepRecord keep;
  StringHash pairs;
  if (!pairs || ReadMappedShare(key, pairs) <= 0) return std::nullopt;
  const char *name = pairs["display name"], *path = pairs["path"];
  return name && *name ? std::optional(MappedShare{name, path ? path : ""}) : std::nullopt;
}
