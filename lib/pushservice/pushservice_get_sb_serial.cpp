#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/pushservice.h>

static bool CustomSerialNumber(char *serial, int size) {
  const KeepRecord keep;  // most appliances have none
  return TLIBGetCustomSerialNumber(serial, size) == 0 && *serial;
}

int TEBOPushserviceGetSbSerial(char *serial, size_t size) {
  if (INVALID(!serial || size == 0)) return -1;
  char number[36];
  if (!CustomSerialNumber(number, sizeof number) && TLIBGetSerialNumber(number, sizeof number) < 0)
    return FAILED_BY("Failed to get serial number from flash. ");
  CopyText(serial, size, number);
  return 0;
}
