/*
 * Fills a database from a text file of colon-separated lines, each stored under its first field in
 * upper case. Comments and malformed lines are passed over, but a failed insert ends the work with
 * the earlier lines already in the database.
 */
#include "common/common.h"

#include <tebosdk/account.h>

int TEBODbBuildFromConf(PTLIBCBDB cache, const char *path, int fields, TEBODB_LOAD load, void *argument) {
  const AsRoot root;
  if (INVALID(!cache || !path || fields <= 0)) return -1;
  const auto text = ReadFile(path);
  if (!text) return RECORD(kErrOpen);
  for (const std::string_view each : Split(std::string_view(*text), "\n")) {
    if (each.starts_with('#')) continue;
    // The fields are the colons plus one: when 7 are asked for, a line with five colons has 6 and
    // is skipped.
    if (std::count(each.begin(), each.end(), ':') + 1 < fields) {
      LOG(LOG_ERR, "Format error in %s, skip this line", path);
      continue;
    }
    const std::string line(each), name = line.substr(0, line.find(':'));
    char key[1025];
    if (TLIBCUnicodeUTF8StrUpper(name.c_str(), key, sizeof key) < 0) {
      LOG(LOG_ERR, "Format error in %s, skip this line", path);
      continue;
    }
    // Both lengths count the terminating zero, so a stored line can be read back as a C string.
    const int keyLength = static_cast<int>(strlen(key)) + 1, lineLength = static_cast<int>(line.size()) + 1;
    const int result = load ? load(cache, key, keyLength, line.c_str(), lineLength, argument)
                            : TLIBCBdbSet(cache, key, keyLength, line.c_str(), lineLength);
    if (result < 0) return FAILED_BY("Insert DB failed");
  }
  return 0;
}
