#include "common/common.h"

#include <tebosdk/crypt.h>
#include <tebosdk/encoding.h>

#include "crypt/crypt_internal.h"

namespace {

// Fills the rest of the output with zero bytes. On failure the output stays as it was.
int Transform(std::string_view input, void *output, size_t size) {
  if (TEBOICryptInit() < 0) return -1;
  Rotor().Transform(input.data(), input.size(), output);
  memset(static_cast<char *>(output) + input.size(), 0, size - input.size());
  return 0;
}

}  // namespace

int TEBOBufCrypt(const void *input, int length, void *output, unsigned int *outputSize) {
  if (!input || length < 0 || !output || !outputSize) return FAIL(kErrBadParameter, "TEBOBufCrypt: wrong parameters");
  if (*outputSize < static_cast<unsigned int>(length)) return FAIL(kErrFailure, "TEBOBufCrypt: iLen is not enough!!");
  const std::string copy(static_cast<const char *>(input), static_cast<size_t>(length));  // the buffers may overlap
  if (Transform(copy, output, *outputSize) < 0) return -1;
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
  if (Transform(plain, bytes.data(), length) < 0) return nullptr;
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
  return Transform({bytes.data(), count}, plain, static_cast<size_t>(size)) < 0 ? nullptr : plain;
}
