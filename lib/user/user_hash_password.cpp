#include "user/user_internal.h"

#include <crypt.h>
#include <sys/random.h>
#include <tebosdk/system.h>

std::optional<std::string> HashPassword(const char *password, Place caller) {
  unsigned char random[8];
  if (getrandom(random, sizeof random, 0) != sizeof random)
    return FAIL_AT(caller, kErrRead, "Failed to get random numbers, errno=%m");
  std::string setting = "$6$";
  for (const unsigned char each : random) setting += TLIBSystemTimeToSeed(each);
  const auto data = std::make_unique<crypt_data>();
  const char *hash = crypt_r(password, setting.c_str(), data.get());
  if (!hash || *hash == '*') return FAIL_AT(caller, kErrFailure, "Failed to hash a password, errno=%m");
  return hash;
}
