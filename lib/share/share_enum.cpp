/*
 * Collects the names of shares that pass a test. TLIBShareEnum reads the database record by record
 * and asks the filter's callback what to do with the current one. The other functions only supply
 * a test, which EnumMatching wraps into such a callback. The result is the number of names pushed,
 * or -1.
 */
#include "common/common.h"

#include "share/share_internal.h"

int TLIBShareEnum(PTLIBSZLIST *names, const TEBOSHARE_FILTER *filter) {
  if (!names || !*names || !filter || !filter->choose) return RECORD(kErrBadParameter);
  const SharesToRead shares;
  if (!shares) return -1;
  Share share;
  int count = 0;
  while (TEBOShareDBCursorGet(shares.Get(), Out(share)) == 0) {
    switch (filter->choose(share.get(), filter->argument)) {
      case SHARE_TAKE:
        if (TLIBCSzListPush(names, share->szName) < 0) return -1;
        count++;
        break;
      case SHARE_STOP:
        // Stopping early is a success: what was taken so far counts.
        return count;
      case SHARE_ABORT:
        // Names that were pushed before stay in the caller's list.
        return -1;
      default:
        break;
    }
  }
  // The loop also ends when reading fails, so the recorded error decides whether the count is
  // complete.
  return TLIBCErrGet() == kErrNoMoreRecords ? count : -1;
}

// Lists the shares for which `matches` holds.
template <class Match>
static int EnumMatching(PTLIBSZLIST *names, const Match &matches) {
  const auto choose = [](const TEBOSHARE *share, void *match) -> int {
    return (*static_cast<const Match *>(match))(*share) ? SHARE_TAKE : SHARE_SKIP;
  };
  // The callback's argument is a plain void pointer, so the const goes here and comes back in
  // `choose`.
  const TEBOSHARE_FILTER filter = {choose, const_cast<Match *>(&matches)};
  return TLIBShareEnum(names, &filter);
}

int TEBOShareEnum(PTLIBSZLIST *names, int types) {
  return EnumMatching(names, [&](const TEBOSHARE &share) { return TEBOShareDBEnumTypeMatched(&share, types) == 0; });
}

int TEBOShareEnumByMntPath(PTLIBSZLIST *names, const char *mountPath) {
  if (!mountPath || *mountPath != '/') return RECORD(kErrBadParameter);
  std::string_view folder = mountPath;
  // "/volume1/photo//" becomes "/volume1/photo". Of "/" nothing is left, since npos + 1 is 0, and
  // that is refused.
  folder = folder.substr(0, folder.find_last_not_of('/') + 1);
  if (folder.empty()) return RECORD(kErrBadParameter);
  return EnumMatching(names, [&](const TEBOSHARE &share) {
    // The minimum keeps `rest` within a shorter path. What follows the match must be a slash or
    // the end, or "/volume1/photo" would match "/volume1/photos" too.
    const char *rest = share.szPath + std::min(folder.size(), strlen(share.szPath));
    return strncasecmp(share.szPath, folder.data(), folder.size()) == 0 && (*rest == '/' || !*rest);
  });
}

int TEBOShareEnumByPrefix(PTLIBSZLIST *names, int types, const char *prefix, int ignoreCase) {
  if (!names || !*names || !prefix) return RECORD(kErrBadParameter);
  // Without regard to case, both sides are compared as ShareKey spells them, in upper case.
  const auto wanted = ignoreCase ? ShareKey(prefix) : prefix;
  if (!wanted) return -1;
  return EnumMatching(names, [&](const TEBOSHARE &share) {
    if (TEBOShareDBEnumTypeMatched(&share, types) < 0) return false;
    const auto name = ignoreCase ? ShareKey(share.szName) : share.szName;
    // A share whose name can't be converted is passed over and doesn't end the listing.
    return name && name->starts_with(*wanted);
  });
}
