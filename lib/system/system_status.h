// The parts of a component's status word.
#pragma once

#include <stdint.h>

inline constexpr uint32_t kSignature = 0x7F, kFailed = 0x80, kUnits = 0xFFFFFF00;

// The fail bit of a unit; the word has room for 24 of them.
inline uint32_t UnitBit(int unit) { return unit >= 0 && unit < 24 ? 0x100U << unit : 0; }
