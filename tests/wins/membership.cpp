/*
 * Checks a member's dealings with its controllers: who judges a password, how a lost membership is
 * renewed, and how the sources of accounts and the winbindd service follow the membership. A
 * script in place of net gives the answers and notes the questions, so the tests can compare the
 * exact sequence.
 */
#include <netinet/in.h>
#include <sys/socket.h>
#include <tebosdk/wins.h>

#include "tests/service/services.h"
#include "tests/wins/domain.h"

TEST("a password is judged by the first controller that says anything, and by no other") {
  Shell("ip link set lo up");
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(445)};
  const Fd server(socket(AF_INET, SOCK_STREAM, 0));
  CHECK(bind(server.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
        listen(server.Get(), 99) == 0);
  Put(kPrivate + "pdc_ip", "127.0.0.1\n127.0.0.2\n127.0.0.3\n");
  // The eighth argument is the controller. The first one times out, which is no judgement; the
  // others judge by the password.
  Put("/usr/bin/net",
      "#!/bin/sh\necho \"$8\" >> /tmp/asked\n[ $8 != 127.0.0.1 ] || { echo 'protocol negotiation failed: "
      "NT_STATUS_IO_TIMEOUT'; exit 255; }\n[ $PASSWD = right ] || { echo 'session setup failed: "
      "NT_STATUS_LOGON_FAILURE'; exit 255; }\n");
  for (const char *password : {"right", "wrong"}) {
    EQUAL(BlTLIBUserPassDCAuth("ann", password), strcmp(password, "right") == 0);
    EQUAL(Shell("cat /tmp/asked; rm /tmp/asked"), "127.0.0.1\n127.0.0.2\n");
  }
}

TEST("a membership that the controllers no longer know is renewed") {
  Put(kSamba, "[global]\n\tsecurity=ads\n\trealm=LAB.TEST\n\tworkgroup=LAB\n\tpassword server=10.0.0.1:389,*\n");
  PutInit();
  PutService("winbindd");
  Put("/usr/bin/net",
      "#!/bin/sh\necho \"$* $PASSWD\" >> /tmp/asked\ncat /proc/$PPID/comm >> /tmp/parents\ncase \"$*\" "
      "in\ngetauthuser) cat /tmp/account ;;\n"
      "'ads testjoin') [ -e /tmp/joined ] ;;\n*10.0.0.1*) touch /tmp/joined ;;\n*) exit 1 ;;\nesac\n");
  EQUAL(TEBOWinTestJoin(1), -1);  // the service that maps accounts is off
  EQUAL(TLIBServicecfgRunKeySet("winbindd", 1), 0);
  Put("/tmp/account", "No authorised user configured\n");
  EQUAL(TEBOWinTestJoin(1), -1);
  // The text is split at the first percent sign: the password is "se%cret". The domain before the
  // name is dropped for the join.
  Put("/tmp/account", "LAB\\ann%se%cret\n");
  Shell("rm /tmp/asked /tmp/parents");
  EQUAL(TEBOWinTestJoin(1), 0);
  EQUAL(Shell("grep -c timeout /tmp/parents"), "4\n");  // the first test has a limit of its own
  const std::string join = "ads join -s /usr/tebo/etc/smb.conf ";
  EQUAL(Text("/tmp/asked"), "ads testjoin \ngetauthuser \n" + join + "-U ann se%cret\n" + join +
                                "-S 10.0.0.1 -U ann se%cret\nads testjoin \n");
}

TEST("a domain's accounts are looked up while the machine is a member, and those of a directory stay") {
  const auto lines = [](const char *services) {
    return Format("passwd: %s\nshadow: %s\ngroup: %s\nhosts: files dns\n", services, services, services);
  };
  Put(kSwitch, lines("files ldap"));
  EQUAL(TEBOWinWinbindd(1), 0);
  EQUAL(Text(kSwitch), lines("files winbind ldap"));
  // This setting says that a directory is in use, so ldap stays when winbind goes. Without it,
  // below, ldap is taken out as well.
  Put(kSettings, "ldapbinded=\"yes\"\n");
  EQUAL(TEBOWinWinbindd(0), 0);
  EQUAL(Text(kSwitch), lines("files ldap"));
  Put(kSettings, "");
  EQUAL(TEBOWinWinbindd(0), 0);
  EQUAL(Text(kSwitch), lines("files"));

  PutInit();
  PutService("winbindd");
  EQUAL(TEBOSetDomainConfig(1), 0);
  EQUAL(Text(kSettings), "domainjoined=\"yes\"\n");
  EQUAL(Done(), "+winbindd ");
  EQUAL(TEBOSetDomainConfig(0), 0);
  EQUAL(Text(kSettings), "domainjoined=\"no\"\n");
  EQUAL(Done(), "-winbindd ");
  // While the service is paused the membership is recorded, but the start has to wait for the
  // resume.
  EQUAL(TLIBServicePauseByReason("winbindd", "test"), 0);
  EQUAL(TEBOSetDomainConfig(1), 0);  // it waits
  EQUAL(Done(), "");
  EQUAL(TLIBServiceResumeByReason("winbindd", "test"), 0);
  EQUAL(Done(), "+winbindd ");
}
