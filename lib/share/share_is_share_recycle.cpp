/*
 * Tells whether a path lies in a recycle bin, either the share's own or that of a user's home.
 */
#include "common/common.h"

#include <tebosdk/home.h>

#include "share/share_internal.h"

// What follows a number of slashes.
static std::string_view BehindSlashes(std::string_view path, int slashes) {
  // Without a further slash, find gives npos, and the minimum makes the whole rest go.
  for (; slashes > 0 && !path.empty(); slashes--) path.remove_prefix(std::min(path.find('/'), path.size() - 1) + 1);
  return path;
}

int TEBOShareIsShareRecycle(const char *path) {
  if (!path || *path != '/' || !path[1]) return RECORD(kErrBadParameter), 0;
  constexpr char kRecycleBin[] = "#recycle";
  Share share;
  if (TEBOShareGetByAttrStr(path, 1, Out(share)) < 0) return RECORD(kErrBadParameter), 0;
  // For the share "/volume1/photo", "/volume1/photo/#recycle/a" leaves "#recycle/a".
  const std::string_view rest = BehindSlashes(path + strlen(share->szPath), 1);
  if (IsAtOrBelow(rest, kRecycleBin)) return 1;
  // Each user has one, too.
  char remote[493] = "";
  const bool hasHomes =
      std::string_view(share->szName).starts_with("homes") ||
      (TEBOServiceRemoteHomeCheckAll(remote, sizeof remote) == 1 && strcmp(remote, share->szName) == 0);
  // Those of a domain or directory lie two folders deeper.
  const bool isDeeper = rest.starts_with("@DH-") || rest.starts_with("@LH-");
  // "anna/#recycle" loses one part, "@DH-X/0/anna/#recycle" three; both leave "#recycle".
  return hasHomes && IsAtOrBelow(BehindSlashes(rest, isDeeper ? 3 : 1), kRecycleBin);
}
