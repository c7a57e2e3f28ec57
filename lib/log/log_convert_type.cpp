/*
 * Finds a log level's name in the given language's event texts and gives it back in a static
 * buffer, which the next call overwrites.
 */
#include "common/common.h"

#include <tebosdk/log.h>

#include "log/log_internal.h"

const char *TEBOLogConvertType(int level, const char *language) {
  const AsRoot root;
  static char name[12];
  const KeepRecord keep;  // a language without names is no failure
  StringHash names;
  if (language) TLIBCFileGetSection(EventTexts(language).c_str(), "11000000", &names.get);
  // Level 2 reads key 11000002; a level outside 1 to 3 reads 11000000.
  const char *found = names[Format("1100000%d", level >= 1 && level <= 3 ? level : 0).c_str()];
  CopyText(name, sizeof name, found ? found : "Unknown");
  return name;
}
