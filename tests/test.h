// A test case: TEST("what the library does") { CHECK(...); }
//
// Each case runs as root in a process of its own, over a throw-away copy of this machine: it may write anywhere and
// start anything. A KERNEL_TEST runs the same way in an emulated machine, with a real kernel and disks of its own.
#pragma once

#include <tebocore.h>
#include <tebosdk/error.h>

#include "base/system.h"

struct TestCase {
  const char *name, *file;
  bool onKernel;
  void (*run)();
  TestCase *next;
  TestCase(const char *caseName, const char *caseFile, bool kernel, void (*body)());
};

[[noreturn]] void TestFailed(const char *file, int line, const std::string &why);
[[noreturn]] void TestSkipped(const std::string &why);

#define TEST_JOIN2(a, b) a##b
#define TEST_JOIN(a, b) TEST_JOIN2(a, b)
#define TEST_CASE_OF(name, kernel, body)                    \
  static void body();                                       \
  static TestCase body##Case(name, __FILE__, kernel, body); \
  static void body()
#define TEST_CASE_IN(name, kernel, body) TEST_CASE_OF(name, kernel, body)
#define TEST_CASE(name, kernel) TEST_CASE_IN(name, kernel, TEST_JOIN(Test, __COUNTER__))
#define TEST(name) TEST_CASE(name, false)
#define KERNEL_TEST(name) TEST_CASE(name, true)

inline std::string TestText(const char *value) { return value ? '"' + std::string(value) + '"' : "NULL"; }
inline std::string TestText(char *value) { return TestText(static_cast<const char *>(value)); }
inline std::string TestText(const std::string &value) { return '"' + value + '"'; }
inline std::string TestText(std::string_view value) { return '"' + std::string(value) + '"'; }
template <class T>
std::string TestText(T value) {
  if constexpr (std::is_null_pointer_v<T>)
    return "NULL";
  else if constexpr (std::is_pointer_v<T>)
    return value ? "a pointer" : "NULL";
  else
    return std::to_string(value);
}

template <class A, class B>
bool TestEqual(const A &a, const B &b) {
  if constexpr (std::is_integral_v<A> && std::is_integral_v<B>) {
    return static_cast<long long>(a) == static_cast<long long>(b);
  } else if constexpr (std::is_convertible_v<A, const char *> && std::is_convertible_v<B, const char *>) {
    const char *left = a, *right = b;
    return left == right || (left && right && strcmp(left, right) == 0);
  } else {
    return a == b;
  }
}

template <class A, class B>
struct TestSides {
  const A &got;
  const B &wanted;
  TestSides(const A &left, const B &right) : got(left), wanted(right) {}
  void Compare(const char *file, int line, const char *expression) const {
    if (!TestEqual(got, wanted))
      TestFailed(file, line, expression + (" is " + TestText(got)) + ", not " + TestText(wanted));
  }
};

#define CHECK(condition) \
  if (!(condition)) TestFailed(__FILE__, __LINE__, #condition)
// One full expression, read from left to right: what either side refers to lives until both are compared.
#define EQUAL(expression, expected) TestSides{(expression), (expected)}.Compare(__FILE__, __LINE__, #expression)

// Writes a file of the copy, making its folder; an executable one when the text begins with "#!".
void Put(const std::string &path, std::string_view text);
// The content of a file; the case fails when there is none.
std::string Text(const std::string &path);
// Runs a shell command line and gives its output; the case fails when the command does.
std::string Shell(const std::string &command);
// The command that runs one case again in a new process, for tests that trace or kill it: its name follows.
std::string CaseCommand();
