#include <tebosdk/encoding.h>

#include "tests/test.h"

TEST("a password hashed here logs in to a Samba server") {
  constexpr char kPassword[] =
      "\xF0\x9F\x94\x91 Gr\xC3\xBC\xC3\x9F"
      "e";  // a key, which takes four bytes, and umlauts
  char hash[33];
  EQUAL(TLIBSmbNtEncrypt(kPassword, hash, sizeof hash), 0);
  Put("/tmp/samba/smbpasswd",
      Format("nobody:65534:%s:%s:[U          ]:LCT-00000001:\n", std::string(32, 'X').c_str(), hash));
  Put("/tmp/samba/smb.conf",
      "[global]\nserver role = standalone server\npassdb backend = smbpasswd:/tmp/samba/smbpasswd\n"
      "private dir = /tmp/samba\nlock directory = /tmp/samba\nstate directory = /tmp/samba\ncache directory = "
      "/tmp/samba\n"
      "pid directory = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\nlog file = /tmp/samba/log\nmap to guest = never\n"
      "load printers = no\n[data]\npath = /tmp/data\n");
  Put("/tmp/data/here", "");
  Shell("chmod 755 /tmp /tmp/data; setsid smbd -D -s /tmp/samba/smb.conf < /dev/null > /tmp/samba/out 2>&1");
  const auto login = [](const std::string &password) {
    return Shell("smbclient -s /tmp/samba/smb.conf //127.0.0.1/data -U 'nobody%" + password + "' -c ls 2>&1; true");
  };
  std::string answer;
  for (int i = 0; i < 100 && answer.find("here") == std::string::npos; i++, usleep(100'000)) answer = login(kPassword);
  if (answer.find("here") == std::string::npos) puts(answer.c_str());
  CHECK(answer.find("here") != std::string::npos);
  CHECK(login("wrong").find("NT_STATUS_LOGON_FAILURE") != std::string::npos);
}
