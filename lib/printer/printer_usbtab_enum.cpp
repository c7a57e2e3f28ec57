#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterUsbtabEnum(char ***names, int *count) {
  constexpr int kKinds = USB_KIND_PRINTER | USB_KIND_IP;
  if (!names || !count) return RECORD(kErrBadParameter);
  free(std::exchange(*names, nullptr));
  *count = 0;
  int size;
  if (TEBOUSBDevEnum(kKinds, nullptr, 0, &size) < 0) return FAILED("Failed to enum USB device from usbtab.");
  Heap<char *> block(static_cast<char **>(calloc(1, static_cast<size_t>(size) + 1)));
  if (!block) return RECORD(kErrNoMemory);
  const int found = TEBOUSBDevEnum(kKinds, block.get(), size, &size);  // another one may have come: it doesn't fit then
  if (found < 0) return FAILED("Failed to enum USB device from usbtab.");
  *names = block.release();
  *count = found;
  return 0;
}

int TEBOPrinterProcUsbtabIdEnum(PTLIBSZLIST *ids) {
  const AsRoot root;
  if (!ids || !*ids) return RECORD(kErrBadParameter);
  char **names = nullptr;
  int count;
  if (TEBOPrinterUsbtabEnum(&names, &count) < 0) return FAILED("Enum printer from usbtab failed");
  const Heap<char *> block(names);
  for (int i = 0; i < count; i++) {
    USB_DEV_INFO info;
    if (TEBOUSBDevGetInfo(names[i], &info) < 0)
      LOG(LOG_ERR, "get printer info failed, printer=%s", names[i]);
    else if (const std::string id = UsbPrinterId(info); !id.empty() && TLIBCSzListPush(ids, id.c_str()) < 0)
      return RECORD(kErrNoMemory);
  }
  return 0;
}
