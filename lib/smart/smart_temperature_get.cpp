#include "common/common.h"

#include <tebosdk/smart.h>

static int Temperature(const void *values, int id) {
  if (!values) return -1;
  SMART_ATTRIBUTE attributes[30];
  memcpy(attributes, static_cast<const uint8_t *>(values) + 2, sizeof attributes);
  for (const SMART_ATTRIBUTE &each : attributes) {
    char text[21];
    if (each.id == id) return static_cast<int>(SmartAttribRawValueParse(text, &each));
  }
  return -1;
}

int SmartTemperatureGet(const void *values) { return Temperature(values, 194); }
int SmartAirflowTempGet(const void *values) { return Temperature(values, 190); }
