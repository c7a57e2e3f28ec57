// What every failed function gives.
#pragma once

#include <tebocore.h>

#include <concepts>
#include <memory>
#include <optional>

// Leaves a code with this file and line in the error record, and is the result: return RECORD(TLIBC_ERR_OPEN);
#define RECORD(code) (TLIBCErrSetEx(code, __FILE_NAME__, __LINE__), Failure())

// -1, NULL or nothing, as the function's result has it. One that gives false or 0 says so: return RECORD(...), false;
// So does one that gives no int or no owner, which -1 and NULL could stand for: return RECORD(...), std::nullopt;
struct Failure {
  template <std::signed_integral Number>
  constexpr operator Number() const {
    return -1;
  }
  template <class T>
  constexpr operator T*() const {
    return nullptr;
  }
  template <class T>
  constexpr operator std::optional<T>() && {  // without "&&" an optional int would hold -1
    return std::nullopt;
  }
  template <class T, class Release>
  operator std::unique_ptr<T, Release>() const {
    return nullptr;
  }
};
