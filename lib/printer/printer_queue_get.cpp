#include "common/common.h"

#include <tebosdk/printer.h>

#include "common/tmp_files.h"

int TEBOPrinterQueueGet(const char *printerId, char *queue, int size) {
  const AsRoot root;
  if (INVALID(!printerId || !*printerId || strchr(printerId, '/') || !queue || size < 1)) return -1;
  const auto value = OwnKeyValue(Format("/tmp/usbip_%s", printerId).c_str(), "QUEUE");
  if (!value) return FAIL(kErrKeyAbsent, "get queue failed, printer=%s", printerId);
  std::string text = *value;
  // "scan(123) copy(45)": the first one is this system's own printing.
  const size_t open = text.find('('), close = text.find(')', open);
  if (open != std::string::npos && close != std::string::npos)
    text.replace(open, close - open, "(CUPS Jobs");
  else if (open != std::string::npos)
    LOG(LOG_ERR, "cannot refine printer queue name");
  CopyText(queue, static_cast<size_t>(size), text);
  return 0;
}
