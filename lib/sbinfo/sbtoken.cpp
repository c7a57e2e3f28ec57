#include "common/common.h"

#include <nettle/md5.h>
#include <tebosdk/pushservice.h>
#include <tebosdk/sbinfo.h>

static std::string Md5Hex(const std::string &text) {
  md5_ctx context;
  uint8_t digest[MD5_DIGEST_SIZE];
  md5_init(&context);
  md5_update(&context, text.size(), reinterpret_cast<const uint8_t *>(text.data()));
  md5_digest(&context, sizeof digest, digest);
  std::string digits;
  for (const uint8_t byte : digest) digits += Format("%02x", byte);
  return digits;
}

int TEBOSbtokenGenerateToken(const char *serial, char *token, size_t size) {
  if (!serial || !token) return FAIL(kErrBadParameter, "Parameter error");
  const int passes = ParseNumber(Md5Hex(serial).substr(0, 2), 16).value_or(0) + 10;
  std::string value = std::string(serial).substr(0, 32);
  for (int pass = 0; pass < passes; pass++) value = Md5Hex(value.append(Md5Hex(value)));
  CopyText(token, size, value);
  return 0;
}

int TEBOSbtokenGetToken(char *serial, size_t serialSize, char *token, size_t tokenSize) {
  if (INVALID(!serial)) return -1;
  char number[36];
  if (TEBOPushserviceGetSbSerial(number, sizeof number) < 0) return -1;
  if (TEBOSbtokenGenerateToken(number, token, tokenSize) < 0) return FAILED("TEBOSbtokenGenerateToken Failed");
  CopyText(serial, serialSize, number);
  return 0;
}

int TEBOSbtokenVerifyToken(const char *serial, const char *token) {
  char own[33];
  if (TEBOSbtokenGenerateToken(serial, own, sizeof own) < 0) return FAILED("Failed to get sb token"), 0;
  return token && strcmp(token, own) == 0;
}
