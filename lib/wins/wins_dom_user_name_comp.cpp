#include "common/common.h"

#include "common/directory/sids.h"
#include "wins/wins_internal.h"

namespace {

bool IsSameWord(const std::string &one, const std::string &other) {
  return TLIBCUnicodeUTF8StrCaseCmp(one.c_str(), other.c_str()) == 0;
}

// The domain's name in the directory; winbind knows it where the configuration has none.
std::string RealmOf(const std::string &workgroup) {
  const std::string realm = SambaGlobal("realm").value_or("");
  if (realm != "*") return realm;
  const std::string facts = AskWinbind("-D", workgroup).value_or("");
  for (const std::string_view line : Split(std::string_view(facts), "\n"))
    if (const size_t colon = line.find(": "); line.starts_with("Alt_Name") && colon != std::string_view::npos)
      return std::string(Trim(line.substr(colon + 2)));
  return "";
}

}  // namespace

int WinsDomUserNameComp(const char *first, const char *second) {
  const AsRoot root;
  if (INVALID(!first || !*first || !second || !*second)) return 0;
  if (strcmp(first, second) == 0) return 1;
  const char *firstEnd = strchr(first, '\\'), *secondEnd = strchr(second, '\\');
  if (!firstEnd || !secondEnd || strcmp(firstEnd, secondEnd) != 0) return 0;
  std::string shorter(first, firstEnd), longer(second, secondEnd);
  if (IsSameWord(shorter, longer)) return 1;
  if (shorter.size() == longer.size()) return 0;
  if (shorter.size() > longer.size()) shorter.swap(longer);
  const auto workgroup = SambaGlobal("workgroup");
  return workgroup && IsSameWord(shorter, *workgroup) && IsSameWord(longer, RealmOf(*workgroup));
}
