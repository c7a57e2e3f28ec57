#include "common/common.h"

#include <ctype.h>
#include <tebosdk/encoding.h>

int TEBOEncodingURIEncode(const char *input, char *output, int size) {
  if (INVALID(!output || size <= 0)) return -1;
  std::string encoded;
  for (const char *at = input ? input : ""; *at; at++) {
    const auto byte = static_cast<unsigned char>(*at);
    if (isalnum(byte) || strchr("-._~", byte))
      encoded += *at;
    else
      encoded += Format("%%%02X", byte);
  }
  if (!CopyText(output, static_cast<size_t>(size), encoded)) return RECORD(kErrFailure);
  return static_cast<int>(encoded.size());
}
