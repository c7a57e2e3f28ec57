#include "common/common.h"

#include <tebosdk/crypt.h>
#include <tebosdk/encoding.h>

#include "crypt/crypt_internal.h"

namespace {

int Transform(const void *input, size_t length, void *output) {
  if (TEBOICryptInit() < 0) return -1;
  Rotor().Transform(input, length, output);
  return 0;
}

}  // namespace

int TEBOBufCrypt(const void *input, int length, void *output, unsigned int *outputSize) {
  if (!input || length < 0 || !output || !outputSize) return FAIL(kErrBadParameter, "TEBOBufCrypt: wrong parameters");
  if (*outputSize < static_cast<unsigned int>(length)) return FAIL(kErrFailure, "TEBOBufCrypt: iLen is not enough!!");
  const std::string copy(static_cast<const char *>(input), static_cast<size_t>(length));  // both may be one buffer
  memset(output, 0, *outputSize);
  if (Transform(copy.data(), copy.size(), output) < 0) return -1;
  *outputSize = static_cast<unsigned int>(length);
  return 0;
}

int TEBOBufEncrypt(const void *input, int length, void *output, unsigned int *outputSize) {
  return TEBOBufCrypt(input, length, output, outputSize);
}

int TEBOBufDecrypt(const void *input, int length, void *output, unsigned int *outputSize) {
  return TEBOBufCrypt(input, length, output, outputSize);
}

char *TLIBCryptSzEncrypt(const char *plain, char *encrypted, int size) {
  if (INVALID(!plain) || INVALID(!encrypted)) return nullptr;
  const size_t length = strlen(plain);
  if (size < 0 || static_cast<size_t>(size) < (length + 2) / 3 * 4 + 1) return RECORD(kErrFailure), nullptr;
  std::string bytes(length, '\0');
  if (Transform(plain, length, bytes.data()) < 0) return nullptr;
  SzBase64EncodeFull(bytes.data(), static_cast<int>(length), encrypted, 0, size, 0, 0);
  return encrypted;
}

char *TLIBCryptSzDecrypt(const char *encrypted, char *plain, int size) {
  if (INVALID(!plain) || INVALID(!encrypted)) return nullptr;
  const size_t length = strlen(encrypted);
  if (size < 0 || static_cast<size_t>(size) < (length + 3) / 4 * 3 + 1) return RECORD(kErrFailure), nullptr;
  std::string bytes(length, '\0');
  size_t count = bytes.size();
  if (!TEBOEncodingBase64Decode(encrypted, length, bytes.data(), &count)) return RECORD(kErrMalformed), nullptr;
  memset(plain, 0, static_cast<size_t>(size));
  return Transform(bytes.data(), count, plain) < 0 ? nullptr : plain;
}
