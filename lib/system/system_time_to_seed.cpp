#include "common/common.h"

#include <tebosdk/system.h>

char TLIBSystemTimeToSeed(int number) {
  constexpr char kCharacters[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz./";
  return kCharacters[std::abs(number % 64)];
}
