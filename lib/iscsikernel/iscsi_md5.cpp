#include "common/common.h"

#include <math.h>

#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr size_t kBlock = sizeof ISCSI_MD5_CTX::buffer, kCountPlace = 56;

void PutSmallEnd(uint32_t word, unsigned char *bytes) {
  for (int byte = 0; byte < 4; byte++) bytes[byte] = static_cast<unsigned char>(word >> 8 * byte);
}

}  // namespace

void TEBOiSCSIMD5Init(ISCSI_MD5_CTX *context) {
  *context = {};
  constexpr uint32_t kStart[] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  memcpy(context->state, kStart, sizeof kStart);
}

void TEBOiSCSIMD5Transform(uint32_t state[4], const uint8_t block[64]) {
  constexpr int kTurns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  constexpr unsigned int kSteps[] = {1, 5, 3, 7}, kStarts[] = {0, 1, 5, 0};
  uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (unsigned int step = 0; step < 64; step++) {
    const unsigned int round = step / 16, place = (kStarts[round] + kSteps[round] * (step % 16)) % 16 * 4;
    const uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                           : round == 1 ? (b & d) | (c & ~d)
                           : round == 2 ? b ^ c ^ d
                                        : c ^ (b | ~d);
    const uint32_t word = block[place] | static_cast<uint32_t>(block[place + 1]) << 8 |
                          static_cast<uint32_t>(block[place + 2]) << 16 | static_cast<uint32_t>(block[place + 3]) << 24;
    const auto sine = static_cast<uint32_t>(floor(fabs(sin(step + 1.0)) * 4294967296.0));
    const uint32_t sum = a + mixed + word + sine;
    const int turn = kTurns[round][step % 4];
    a = d, d = c, c = b;
    b += sum << turn | sum >> (32 - turn);
  }
  state[0] += a, state[1] += b, state[2] += c, state[3] += d;
}

void TEBOiSCSIMD5Update(ISCSI_MD5_CTX *context, const void *data, uint32_t length) {
  const auto *bytes = static_cast<const uint8_t *>(data);
  size_t filled = context->count[0] % kBlock;
  context->count[0] += length;
  if (context->count[0] < length) context->count[1]++;
  while (length > 0) {
    const size_t part = std::min<size_t>(length, kBlock - filled);
    memcpy(context->buffer + filled, bytes, part);
    bytes += part, length -= static_cast<uint32_t>(part), filled += part;
    if (filled < kBlock) return;
    TEBOiSCSIMD5Transform(context->state, context->buffer);
    filled = 0;
  }
}

void TEBOiSCSIMD5Final(uint8_t digest[16], ISCSI_MD5_CTX *context) {
  unsigned char bits[8];
  PutSmallEnd(context->count[0] << 3, bits);
  PutSmallEnd(context->count[1] << 3 | context->count[0] >> 29, bits + 4);
  constexpr uint8_t kEnd[kBlock] = {0x80};
  const size_t filled = context->count[0] % kBlock;
  TEBOiSCSIMD5Update(context, kEnd,
                     static_cast<uint32_t>((filled < kCountPlace ? kCountPlace : kCountPlace + kBlock) - filled));
  TEBOiSCSIMD5Update(context, bits, sizeof bits);
  for (int word = 0; word < 4; word++) PutSmallEnd(context->state[word], digest + word * 4);
  explicit_bzero(context, sizeof *context);
}
