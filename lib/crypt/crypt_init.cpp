#include "common/common.h"

#include <crypt.h>
#include <tebosdk/crypt.h>

#include "crypt/crypt_internal.h"

unsigned char t1[256], t2[256], t3[256],
    deck[256];  // rotor, its inverse, reflector; the last one is part of the interface

namespace {

// The key setting: a key file that only root reads, with the keys "passphrase" and "salt".
constexpr char kKeyFile[] = "/usr/tebo/etc/private/crypt.conf";
constexpr char kDefaultPassphrase[] = "MOVRA_7.4";
constexpr char kDefaultSalt[] = "JQ";
constexpr int32_t kGeneratorStart = 123;
constexpr int kKeyLength = 13;  // with a zero byte at its end

std::optional<std::string> KeyText() {
  const AsRoot root;
  // A file that can't be read is no reason to go on with the defaults: the data would come out as garbage.
  if (!ReadFile(kKeyFile) && errno != ENOENT)
    return FAIL(kErrOpen, "Failed to open %s, errno=%m", kKeyFile), std::nullopt;
  const std::string passphrase = KeyValue(kKeyFile, "passphrase").value_or(kDefaultPassphrase);
  const std::string salt = KeyValue(kKeyFile, "salt").value_or(kDefaultSalt);
  const auto data = std::make_unique<crypt_data>();
  const char *hash = crypt_rn(passphrase.c_str(), salt.c_str(), data.get(), sizeof(crypt_data));
  if (!hash || *hash == '*') return FAIL(kErrBadParameter, "The key setting is no use for crypt"), std::nullopt;
  std::string key(hash, strnlen(hash, kKeyLength - 1));
  key.resize(kKeyLength);
  explicit_bzero(data.get(), sizeof(crypt_data));
  return key;
}

void BuildTables(const std::string &key) {
  for (int i = 0; i < 256; i++) {
    t1[i] = deck[i] = static_cast<unsigned char>(i);
    t3[i] = 0;
  }
  int32_t state = kGeneratorStart;
  for (int k = 255; k >= 0; k--) {
    state =
        static_cast<int32_t>(5U * static_cast<uint32_t>(state) + static_cast<uint32_t>(key[(255 - k) % kKeyLength]));
    const int32_t random = state % 65521;
    std::swap(t1[k], t1[(random & 0xFF) % (k + 1)]);
    if (k == 0 || t3[k] != 0) continue;
    int other = (random >> 8 & 0xFF) % k;
    while (t3[other] != 0) other = (other + 1) % k;
    t3[k] = static_cast<unsigned char>(other);
    t3[other] = static_cast<unsigned char>(k);
  }
  for (int i = 0; i < 256; i++) t2[t1[i]] = static_cast<unsigned char>(i);
}

}  // namespace

int TEBOICryptInit() {
  const AsRoot root;
  auto key = KeyText();
  if (!key) return -1;
  BuildTables(*key);
  explicit_bzero(key->data(), key->size());
  return 0;
}

void Rotor::Transform(const void *input, size_t length, void *output) {
  const auto *from = static_cast<const unsigned char *>(input);
  auto *to = static_cast<unsigned char *>(output);
  for (size_t i = 0; i < length; i++) {
    const unsigned char turned = t1[(from[i] + fast_) & 255];
    to[i] = static_cast<unsigned char>(t2[(t3[(turned + slow_) & 255] - slow_) & 255] - fast_);
    if (++fast_ == 0) slow_++;
  }
}
