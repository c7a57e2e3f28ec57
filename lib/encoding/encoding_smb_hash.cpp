#include "common/common.h"

#include <nettle/des.h>
#include <nettle/md4.h>
#include <tebosdk/encoding.h>

#include "common/utf8.h"

namespace {

constexpr int kHashSize = 16;
constexpr size_t kMaxUnits = 127;

// The password as Windows clients hash it: UTF-16, little-endian, cut after the last character that fits.
std::optional<std::string> ToUtf16(const char *password) {
  std::string units;
  const auto put = [&units](uint32_t unit) {
    units += static_cast<char>(unit & 0xFF);
    units += static_cast<char>(unit >> 8);
  };
  bool full = false;
  for (const auto *at = reinterpret_cast<const unsigned char *>(password); *at;) {
    const int length = SequenceLength(*at);
    const auto character = length ? DecodeCharacter(at, length) : std::nullopt;
    if (!character) return std::nullopt;
    at += length;
    full = full || units.size() / 2 + (length == 4 ? 2 : 1) > kMaxUnits;
    if (full) continue;  // the rest must be sound, too
    PutUtf16(*character, put);
  }
  return units;
}

// Spreads seven bytes over the eight of a DES key, whose low bits are parity.
void EncryptLmConstant(const uint8_t *half, uint8_t *output) {
  uint8_t key[DES_KEY_SIZE];
  for (int i = 0; i < 8; i++) {
    const int above = i > 0 ? half[i - 1] << (8 - i) : 0, below = i < 7 ? half[i] >> i : 0;
    key[i] = static_cast<uint8_t>((above | below) & 0xFE);
  }
  des_ctx context;
  des_set_key(&context, key);  // its answer tells weak keys, which short passwords have
  des_encrypt(&context, DES_BLOCK_SIZE, output, reinterpret_cast<const uint8_t *>("KGS!@#$%"));
  explicit_bzero(key, sizeof key);
  explicit_bzero(&context, sizeof context);
}

}  // namespace

int TLIBSmbLmHash(const char *password, unsigned char *hash, int size) {
  if (INVALID(!password || !hash)) return -1;
  if (size < kHashSize) return RECORD(kErrFailure);
  char upper[128] = "", text[128] = "";
  int codePage = 0;
  if (TLIBCUnicodeUTF8StrUpper(password, upper, sizeof upper) < 0 || (*password && !*upper)) return -1;
  if (TLIBCCodePageGet(1, &codePage) < 0) return -1;
  if (*upper && TLIBCUnicodeStrUTF8ToCP(codePage, upper, text, sizeof text) <= 0) return -1;
  uint8_t halves[14] = {};
  memcpy(halves, text, strnlen(text, sizeof halves));
  EncryptLmConstant(halves, hash);
  EncryptLmConstant(halves + 7, hash + 8);
  explicit_bzero(upper, sizeof upper);
  explicit_bzero(text, sizeof text);
  explicit_bzero(halves, sizeof halves);
  return 0;
}

int TLIBSmbMd4Hash(const char *password, unsigned char *hash, int size) {
  if (INVALID(!password || !hash)) return -1;
  if (size < kHashSize) return RECORD(kErrFailure);
  auto units = ToUtf16(password);
  if (!units) return FAIL(kErrMalformed, "The password is not valid UTF-8");
  md4_ctx context;
  md4_init(&context);
  md4_update(&context, units->size(), reinterpret_cast<const uint8_t *>(units->data()));
  md4_digest(&context, MD4_DIGEST_SIZE, hash);
  explicit_bzero(units->data(), units->size());
  return 0;
}

int TLIBSmbNtEncrypt(const char *password, char *text, int size) {
  if (INVALID(!password) || INVALID(!text) || INVALID(size < 33)) return -1;
  unsigned char hash[kHashSize];
  if (TLIBSmbMd4Hash(password, hash, sizeof hash) < 0) return FAILED_BY("Failed to create NT or LM hash ");
  memset(text, 0, static_cast<size_t>(size));
  for (int i = 0; i < kHashSize; i++) snprintf(text + 2 * i, 3, "%02X", hash[i]);
  return 0;
}

uint32_t TLIBISmbLshift(uint32_t value, int bits) { return value << (bits & 31) | value >> (-bits & 31); }
