#include <sys/wait.h>
#include <tebosdk/tunnel.h>

#include "tests/service/services.h"

TEST("a tunnel's account is kept, whatever the cipher makes of its password") {
  PutInit();
  PutService("tebotunnel", "");
  Shell("mkdir -p /etc/sysconfig/network-scripts /usr/tebo/etc /usr/tebo/gogoc/bin");
  TEBO_TUNNEL_CONF conf = {}, read;
  CopyText(conf.server, sizeof conf.server, "broker.example");
  CopyText(conf.userId, sizeof conf.userId, "bob");
  for (char letter = 'a'; letter <= 'z'; letter++) {  // some letter at some place becomes a zero
    CopyText(conf.password, sizeof conf.password, std::string(20, letter));
    EQUAL(TEBOTunnelConfigSet(&conf), 0);
    CHECK(TEBOTunnelConfigGet(&read) >= 0);
    EQUAL(read.password, conf.password);
  }
  EQUAL(Format("%d %s %s", read.anonymous, read.server, read.userId), "0 broker.example bob");
  // The stored password takes 64 bytes although it has 20 letters, and only its owner may read it.
  EQUAL(Shell("stat -c '%s %a' /usr/tebo/etc/.tunnel_passwd"), "64 600\n");
  CHECK(Text("/usr/tebo/etc/.tunnel_passwd").find("zzz") == std::string::npos);

  CopyText(conf.userId, sizeof conf.userId, "$(reboot)");
  EQUAL(TEBOTunnelConfigSet(&conf), -1);

  // The script has to take its copy while it runs, because the configuration is gone once the call
  // returns.
  Put("/usr/tebo/etc/rc.tun",
      "#!/bin/sh\ncd /usr/tebo/gogoc/bin; cp gogoc.conf /tmp/given; stat -c %a gogoc.conf > /tmp/mode\n");
  Shell("chmod 755 /usr/tebo/etc/rc.tun");
  EQUAL(TEBOTunnelExecute(TUNNEL_START, nullptr), 0);
  // The refused name has not replaced bob.
  EQUAL(Shell("grep -c '^passwd=zzz\\|^userid=bob\\|^auth_method=any' /tmp/given"), "3\n");
  EQUAL(Text("/tmp/mode"), "600\n");  // the password stood in it
  EQUAL(Shell("ls /usr/tebo/gogoc/bin"), "");
}

TEST("of two tunnel accounts that are set at once one is kept, with its own password") {
  PutInit();
  PutService("tebotunnel", "");
  Shell("mkdir -p /etc/sysconfig/network-scripts /usr/tebo/etc");
  const auto set = [](const char *name) {
    TEBO_TUNNEL_CONF conf = {};
    // All three fields get the same name, so a record mixed from both writers shows up as a
    // difference.
    for (char *text : {conf.server, conf.userId, conf.password}) CopyText(text, sizeof conf.userId, name);
    return TEBOTunnelConfigSet(&conf);
  };
  EQUAL(set("first"), 0);
  for (int i = 0; i < 40; i++) {
    const pid_t other = fork();
    if (other == 0) _exit(set("ann") != 0);
    EQUAL(set("bob"), 0);
    int status;
    EQUAL(waitpid(other, &status, 0), other);
    EQUAL(status, 0);
    TEBO_TUNNEL_CONF read;
    CHECK(TEBOTunnelConfigGet(&read) >= 0);
    EQUAL(read.password, read.userId);
    EQUAL(read.server, read.userId);
  }
}
