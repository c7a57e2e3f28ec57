/*
 * Spoils the writes of a bind and of an unbind one after another, by a kill or a refusal, and
 * after each checks a local login, a full bind and a full unbind.
 */
#include "tests/faults.h"
#include "tests/ldap/client.h"

namespace {

bool Bind() { return TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", "cn=admin,dc=corp,dc=test", "pass word") == 0; }

// Gives "in", or pamtester's own words so that a failure explains itself.
std::string Login() {
  return Shell(
      "echo secret | timeout 20 pamtester nas tom authenticate acct_mgmt > /tmp/said 2>&1 && echo in || cat /tmp/said");
}

}  // namespace

TEST("whatever interrupts a bind to a directory or its end, local users get in and the next try works") {
  PutClient();
  Put("/etc/pam.d/nas", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n");
  Shell("echo tom:secret | chpasswd");
  StartDirectory();
  // Ends unbound, so the next bind starts from the same state.
  const auto check = [&](bool, bool) {
    EQUAL(Login(), "in\n");
    CHECK(Bind());
    EQUAL(Shell("id -Gn ann"), "team\n");
    EQUAL(Login(), "in\n");
    EQUAL(TEBOLDAPUnBind(), 0);
    EQUAL(Shell("id ann 2> /dev/null || echo unknown"), "unknown\n");
    EQUAL(Text("/etc/nsswitch.conf"), "passwd: files\nshadow: files\ngroup: files\n");
  };
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(fault, Bind, check, 60);
    CHECK(Bind());
    SpoilEachWrite(
        fault, [] { return TEBOLDAPUnBind() == 0; },
        [&](bool ended, bool succeeded) {
          check(ended, succeeded);
          // The next unbind to be spoiled needs a bound machine again.
          CHECK(Bind());
        },
        40);
    EQUAL(TEBOLDAPUnBind(), 0);
  }
  StopDirectory();
}
