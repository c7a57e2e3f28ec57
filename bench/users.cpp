// Users looked up, listed and created beside the system's tools, with few users and with as many as a model allows. It
// writes account files: run it in a copy of the machine.
#include <sys/stat.h>
#include <tebosdk/user.h>

#include "bench/measure.h"

namespace {

// Writes account files for 100, 5000 and 18,000 users, and at each size times looking up, listing
// and creating. MakeUsers replaces the files, so accounts created at one size are gone at the
// next. An untimed lookup builds the caches first. Creating comes last, because the listing
// expects exactly as many users as were made.
void Write(const char *path, const std::string &text, mode_t mode) {
  const Fd file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, mode);
  Require(file && WriteAll(file.Get(), text), path);
}

// Name and uid have to agree between passwd and smbpasswd: number 77 is user00077 with uid 1177 in
// both.
void MakeUsers(int count) {
  std::string passwd = "root:x:0:0:root:/root:/bin/sh\n", shadow = "root:*:1::::::\n", smb;
  for (int i = 0; i < count; i++) {
    const int uid = 1100 + i;
    passwd += Format("user%05d:x:%d:100:User %d:/var/services/homes/user%05d:/sbin/nologin\n", i, uid, i, i);
    // Zeros fill the number up to 86 characters, the length of a SHA-512 hash in crypt's format.
    shadow += Format("user%05d:$6$salt$%086d:19000:0:99999:7:::\n", i, i);
    // The X's stand where an LM hash would be. The next field is 32 hexadecimal digits, different
    // for each user.
    smb += Format("user%05d:%d:%s:%032X:[U          ]:LCT-60000000:\n", i, uid, std::string(32, 'X').c_str(), i + 1);
  }
  Write("/etc/passwd", passwd, 0644);
  Write("/etc/shadow", shadow, 0600);
  Write("/etc/tebouser.conf", "", 0644);
  Write("/usr/tebo/etc/private/smbpasswd", smb, 0600);
}

// Returns 0 each time, through the comma, while the count goes to the caller's variable.
int Count(TEBOUSER *, int, void *seen) { return ++*static_cast<int *>(seen), 0; }

// The database is opened and closed in each call, so the time includes both. The name has to be
// given in capitals.
bool LookUp(const char *nameUpper) {
  TEBOUSER *user = nullptr;
  USER_DB *db = TEBOUserDbOpen();
  const bool found = db && TEBOUserDbGet(db, nameUpper, &user, 0) == 0;
  TEBOUserDbClose(db);
  TEBOUserFree(user);
  return found;
}

// Success needs both the allocation and the storing; the results and the user are freed in any
// case.
bool Create(int number) {
  TEBOUSER *user = nullptr;
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  const bool created = TEBOUserAlloc(&user, Format("ours%d", number).c_str(), "Secret.1", UINT32_MAX, UINT32_MAX, "",
                                     "", "/sbin/nologin", -1, 0, "") == 0 &&
                       TEBOUserSetOne(nullptr, user, &results) == 0;
  TLIBCMResultFree(results);
  TEBOUserFree(user);
  return created;
}

}  // namespace

int main() {
  Require(system("mkdir -p /usr/tebo/etc/private") == 0, "mkdir");
  Write("/usr/tebo/etc/smb.conf",
        "[global]\n\tsecurity=user\n\tpassdb backend=smbpasswd:/usr/tebo/etc/private/smbpasswd\n", 0644);
  for (const int count : {100, 5000, 18000}) {
    MakeUsers(count);
    printf("With %d users:\n", count);
    PrintHeading();
    Require(LookUp("USER00077"), "build the caches");
    Compare(
        51, "look a user up", "getent passwd", [](int) { return LookUp("USER00077"); },
        [](int) { return TLIBCExec("/usr/bin/getent", "passwd", "user00077", nullptr) == 0; });
    Compare(
        11, "list a page of 50", "getent passwd",
        [=](int) {
          int seen = 0;
          return TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 50, 50, Count, &seen) == count && seen == 50;
        },
        [](int) { return system("getent passwd | sort | sed -n 51,100p > /dev/null") == 0; });
    // With 100 users, the 7 rounds create ours100 to ours106. The rival's accounts have another
    // prefix, so the names never meet.
    Compare(
        7, "create a user", "useradd,smbpasswd", [=](int round) { return Create(count + round); },
        [=](int round) {
          return system(Format("useradd -M -N theirs%d 2> /dev/null && printf 'Secret.1\\nSecret.1\\n' | "
                               "smbpasswd -c /usr/tebo/etc/smb.conf -s -a theirs%d > /dev/null",
                               round, round)
                            .c_str()) == 0;
        },
        nullptr, Order::kOursFirst);
  }
}
