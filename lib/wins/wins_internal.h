#pragma once

#include <tebosdk/wins.h>

#include "common/common.h"
#include "common/samba/samba_global.h"

// The text of a record's field, which may be filled to the brim.
template <size_t size>
std::string TextIn(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}
