// The core library's lists and hashes, given back with their scope.
#pragma once

#include <tebocore.h>

#include <string>

// A string list of our own: for (const char *name : list) ...; pass &list.get where a function appends to a list.
class StringList {
 public:
  StringList() : get(TLIBCSzListAlloc(0)) {}
  ~StringList() { TLIBCSzListFree(get); }
  StringList(const StringList &) = delete;
  StringList &operator=(const StringList &) = delete;
  explicit operator bool() const { return get != nullptr; }  // false: memory ran out
  char **begin() const { return get ? get->items : nullptr; }
  char **end() const { return get ? get->items + get->count : nullptr; }
  int size() const { return get ? get->count : 0; }
  const char *operator[](int index) const { return get->items[index]; }
  bool Push(const char *item) { return TLIBCSzListPush(&get, item) >= 0; }
  bool Push(const std::string &item) { return Push(item.c_str()); }
  bool Has(const char *item) const { return TLIBCSzListFind(get, item) >= 0; }

  PTLIBSZLIST get;
};

// A string hash of our own.
class StringHash {
 public:
  StringHash() : get(TLIBCSzHashAlloc(0)) {}
  ~StringHash() { TLIBCSzHashFree(get); }
  StringHash(const StringHash &) = delete;
  StringHash &operator=(const StringHash &) = delete;
  explicit operator bool() const { return get != nullptr; }
  const char *operator[](const char *key) const { return TLIBCSzHashGetValue(get, key); }  // NULL when absent
  bool Set(const char *key, const char *value) { return TLIBCSzHashSetValue(&get, key, value) >= 0; }
  bool Set(const std::string &key, const std::string &value) { return Set(key.c_str(), value.c_str()); }

  PTLIBSZHASH get;
};
