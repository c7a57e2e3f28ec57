#pragma once

#include <stddef.h>

// Transforms bytes one after the other; what a byte becomes depends on its position. The tables must be built.
class Rotor {
 public:
  void Transform(const void *input, size_t length, void *output);

 private:
  unsigned char fast_ = 0, slow_ = 0;
};
