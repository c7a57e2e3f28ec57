/* What the examples share. */
#ifndef EXAMPLE_H
#define EXAMPLE_H

#include <stdint.h>
#include <stdio.h>
#include <tebocore.h>

/* Tells why a call failed: what it recorded. */
static inline int Fail(const char *what) {
  fprintf(stderr, "%s: error 0x%04X at %s:%d\n", what, (unsigned)TLIBCErrGet(), TLIBCErrorGetFile(),
          TLIBCErrorGetLine());
  return 1;
}

/* As a disk's label gives it: 4.0 TB are 4 million million bytes. */
static inline const char *Size(uint64_t bytes) {
  static char text[32];
  const char *unit = "kMGTPE";
  double size = (double)bytes / 1000;
  for (; size >= 999.5; size /= 1000) unit++;
  snprintf(text, sizeof text, "%.*f %cB", size < 9.95, size, *unit);
  return text;
}

#endif
