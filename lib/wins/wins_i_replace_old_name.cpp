#include "common/common.h"

#include "wins/wins_internal.h"

char *TEBOWinIReplaceOldName(const char *names, PTLIBSZHASH users, PTLIBSZHASH groups) {
  if (INVALID(!names || !users || !groups)) return nullptr;
  std::string replaced;
  for (std::string_view rest = names;;) {
    const size_t comma = rest.find(',');
    const std::string name(rest.substr(0, comma));
    const char *newName = TLIBCSzHashGetValue(name.starts_with('@') ? groups : users, name.c_str());
    replaced += newName ? newName : name;
    if (comma == std::string_view::npos) break;
    replaced += ',';
    rest.remove_prefix(comma + 1);
  }
  return strdup(replaced.c_str());
}
