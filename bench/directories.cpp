// Users of a domain looked up and listed beside Samba's and the system's tools. It writes account files: run it in a copy of
// the machine.
#include <sys/stat.h>
#include <tebosdk/domainlist.h>
#include <tebosdk/user.h>

#include "bench/measure.h"

namespace {

// Joins a small domain, puts a list of 100,000 made-up users in place and builds the database from
// it, then times lookups and paging. The configuration has to be there before the join, and the
// list before the database is built. winbindd keeps running for the rival tools until main ends
// it.
constexpr int kUsers = 100000;

void Write(const char *path, const std::string &text) {
  const Fd file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, 0644);
  Require(file && WriteAll(file.Get(), text), path);
}

// The comma makes it return 0 whatever the count is.
int Count(TEBOUSER *, int, void *seen) { return ++*static_cast<int *>(seen), 0; }

}  // namespace

int main() {
  // The domain itself has four users: more would only keep its tools longer.
  Require(system("tests/wins/controller lab && mkdir -p /usr/tebo/etc/private /etc.defaults && "
                 "ln -sf /usr/tebo/etc/smb.conf /etc/samba/smb.conf") == 0,
          "controller");
  Write("/usr/tebo/etc/smb.conf",
        "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n\tidmap config * : range=10000-20000\n");
  Write("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  Write("/etc/nsswitch.conf", "passwd: files winbind\ngroup: files winbind\n");
  // winbindd goes to the background before it can answer, hence the wait until a user is found.
  Require(system("PASSWD=Passw0rd.1 net ads join -U Administrator > /dev/null && winbindd -D && "
                 "until getent passwd 'LAB\\alice' > /dev/null; do sleep 0.1; done") == 0,
          "join");
  std::string list;
  // 7919 has no factor in common with 100,000, so each number comes up once but out of order: 0,
  // 7919, 15838 and so on. user00077 is therefore among them.
  for (int i = 0; i < kUsers; i++)
    list += Format("LAB\\user%05d\tCN=User %d,OU=Unit%d,OU=Company,DC=lab,DC=test\n", i * 7919 % kUsers, i, i % 50);
  Write("/usr/tebo/etc/private/domain_user.LAB", list);
  Require(TEBOWinsBuildDomainDB(0) == 0, "build the database");

  printf("With %d users of a domain, and 4 for the others:\n", kUsers);
  PrintHeading();
  // The name is in other case than in the list, so this succeeds only if case is ignored.
  const auto lookUp = [](int) {
    char name[64];
    return TLIBUserRealNameGet("lab\\USER00077", name, sizeof name) == 0;
  };
  Compare(101, "look a user up", "wbinfo -n", lookUp,
          [](int) { return TLIBCExec("/usr/bin/wbinfo", "-n", "LAB\\alice", nullptr) == 0; });
  Compare(101, "look a user up", "getent passwd", lookUp,
          [](int) { return TLIBCExec("/usr/bin/getent", "passwd", "LAB\\alice", nullptr) == 0; });
  Compare(
      51, "list a page of 50", "wbinfo -u",
      [](int round) {
        int seen = 0;
        // The result is the number of all users, while Count sees just the page. The last page
        // starts at 50 * 1900 = 95,000, so every page is full.
        return TLIBUserInfoEnum(AUTH_DOMAIN, nullptr, round * 1900, 50, Count, &seen) == kUsers && seen == 50;
      },
      [](int) { return TLIBCExec("/usr/bin/wbinfo", "-u", nullptr) == 0; });
  return system("kill $(cat /run/samba/winbindd.pid)");
}
