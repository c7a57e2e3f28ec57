#include "common/common.h"

#include "user/user_internal.h"

#include <crypt.h>
#include <sys/random.h>
#include <tebosdk/encoding.h>
#include <tebosdk/system.h>

std::optional<StoredPassword> HashPassword(const char *password, Place caller) {
  constexpr int kMostLetters = 127;  // with more there is no login over SMB
  unsigned char random[8];
  char nt[MAX_SMBPASSWD_LEN];
  if (TLIBCUnicodeUTF8StrCountChar(password) > kMostLetters)
    return FAIL_AT(caller, kErrBadParameter, "The password has more than %d letters", kMostLetters);
  if (getrandom(random, sizeof random, 0) != sizeof random)
    return FAIL_AT(caller, kErrRead, "Failed to get random numbers, errno=%m");
  std::string setting = "$6$";
  for (const unsigned char each : random) setting += TLIBSystemTimeToSeed(each);
  const auto data = std::make_unique<crypt_data>();
  const char *hash = crypt_r(password, setting.c_str(), data.get());
  if (!hash || *hash == '*' || TLIBSmbNtEncrypt(password, nt, sizeof nt) < 0)
    return FAIL_AT(caller, kErrFailure, "Failed to hash a password, errno=%m");
  return StoredPassword{hash, std::string(32, 'X'), nt};
}
