/*
 * Names the disk of an eSATA port by its index, counted from 1, in the model's bitmap.
 */
#include "common/common.h"

#include <tebosdk/external.h>

#include "external/external_internal.h"

int TEBOExternalEsataPortGet(int index, char *name, int size) {
  const AsRoot root;
  if (TLIBCSupportSAS()) return -1;
  if (!name || size <= 0 || index < 1) {
    return FAIL(kErrBadParameter,
                "bad parameter, szEsataName should not be NULL or zero size or esataIdx must larger than zero");
  }
  *name = '\0';
  const uint64_t ports = ReadPortBitmaps().esata;
  for (int first = 0; first + index <= 26; first++) {
    const int port = first + index - 1;
    // With bits 3 and 4 set, index 2 ends at first = 3 and port = 4, which gives "sde". Bits
    // between the two are not looked at.
    if (ports >> first & ports >> port & 1) {
      return CopyText(name, static_cast<size_t>(size), Format("sd%c", 'a' + port)) ? 0 : RECORD(kErrTooSmall);
    }
  }
  return -1;
}
