/*
 * Reads the hardware version and the revision, each from the first line of a kernel file.
 */
#include "common/common.h"

#include <tebosdk/external.h>

int TeboHWVersionGet(char *version, int size) {
  const AsRoot root;
  if (INVALID(!version || size < 1)) return -1;
  const auto text = ReadFile("/proc/sys/kernel/tebo_hw_version");
  if (!text || text->empty()) return RECORD(kErrOpen);
  // Without a line end, find gives npos and size() - 1 is taken, which keeps the whole text. It
  // must not be empty here, or size() - 1 would wrap round.
  const size_t line = std::min(text->find('\n'), text->size() - 1) + 1;  // the line end stays
  // "V1-j2\n" becomes "V1", while "V1\n" stays whole with 2 + 1 = 3 characters.
  CopyText(version, static_cast<size_t>(size), text->substr(0, std::min(line, text->find("-j"))));
  return 0;
}

int TeboHWRevisionGet(char *revision, int size) {
  const AsRoot root;
  constexpr char kFile[] = "/proc/sys/kernel/tebo_hw_revision";
  if (!revision || size < 1) return FAIL(kErrBadParameter, "parameter error.");
  const auto text = ReadFile(kFile);
  if (!text) return FAIL(kErrOpen, "can't open %s.", kFile);
  if (text->empty()) LOG(LOG_ERR, "file is empty, assuming the first revision.");
  CopyText(revision, static_cast<size_t>(size), Trim(std::string_view(*text).substr(0, text->find('\n'))));
  return 0;
}
