// Entries of the system's name service, which also knows the accounts of domains and directories.
#pragma once

#include <nss.h>
#include <tebosdk/wins.h>

#include <concepts>

#include "common/common.h"

// A function of a service of the name service, such as "winbind"; NULL where it has none.
void *NameServiceFunction(const std::string &service, const char *function);

// Finds an entry by a name or a number: FindEntry(getpwnam_r, "getpwnam_r", name, kErrNoSuchUser, entry, texts). Its texts
// lie in the buffer. 0; or -1, recorded: the given code when there is no such entry.
template <class Entry, class Key>
int FindEntry(int (*find)(Key, Entry *, char *, size_t, Entry **), const char *function, Key key, int absent,
              Entry &entry, Heap<char> &texts, Place caller = Here()) {
  constexpr size_t kFirst = 65536, kLast = 256 << 20;  // a group may have thousands of members
  Entry *found = nullptr;
  int error = ERANGE;
  size_t size = kFirst;
  for (; error == ERANGE && size <= kLast; size *= 2) {
    texts.reset(static_cast<char *>(malloc(size)));
    if (!texts) return TLIBCErrSetEx(kErrNoMemory, caller.file, caller.line), -1;
    error = find(key, &entry, texts.get(), size, &found);
  }
  if (found) return 0;
  if (error == ERANGE) {
    std::string name;
    if constexpr (std::integral<Key>)
      name = std::to_string(key);
    else
      name = key;
    return FAIL_AT(caller, kErrNoMemory, "%s failed. [%s]. Too many buffer needed.", function, name.c_str());
  }
  // Winbind stands behind the directory, and can't be asked while the machine is in no domain: then the directory's word counts.
  if (error && !TEBOWinsIsJoined()) {
    using Ask = nss_status (*)(Key, Entry *, char *, size_t, int *);
    const auto ask = reinterpret_cast<Ask>(NameServiceFunction("ldap", function));
    if (ask && ask(key, &entry, texts.get(), size / 2, &error) == NSS_STATUS_NOTFOUND) error = 0;
  }
  TLIBCErrSetEx(error ? kErrCommand : absent, caller.file, caller.line);
  return -1;
}
