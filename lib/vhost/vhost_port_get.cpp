#include "common/common.h"

#include <tebosdk/vhost.h>

int TEBOVHostPortGet(const char *path, int *ports, int max) {
  const AsRoot root;
  if (INVALID(!path || !ports || max < 1)) return -1;
  const auto text = ReadFile(path);
  if (!text && errno != ENOENT) return FAIL(kErrOpen, "Fail to open [%s] file. errno=%d/%m", path, errno);
  int count = 0;
  for (const std::string_view line : Split(text ? std::string_view(*text) : std::string_view(), "\n")) {
    const auto words = Split(line);
    if (words.size() < 2 || words[0] != "Listen") continue;
    const std::string_view address = words[1];  // "8080" or "[::]:8080"
    const auto port = ParseNumber(address.substr(address.rfind(':') + 1));
    if (!port) {
      FAIL(kErrMalformed, "Failed to parse value in the virtual host file [%s]", path);
      continue;
    }
    if (count == max) return FAIL(kErrListFull, "The number of virtual host port is greater than %d!!", max);
    ports[count++] = *port;
  }
  return count;
}
