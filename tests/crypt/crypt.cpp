#include <sys/wait.h>
#include <tebosdk/crypt.h>

#include "tests/caller.h"
#include "tests/faults.h"

TEST("what is encrypted decrypts to the same") {
  std::string plain(70'000, '\0'), encrypted(plain.size(), '\0'), back(plain.size(), '\0');
  for (size_t i = 0; i < plain.size(); i++) plain[i] = static_cast<char>(i * 31 >> 3);
  auto size = static_cast<unsigned int>(plain.size());
  EQUAL(TEBOBufEncrypt(plain.data(), 70'000, encrypted.data(), &size), 0);
  CHECK(encrypted != plain);
  EQUAL(TEBOBufDecrypt(encrypted.data(), 70'000, back.data(), &size), 0);
  CHECK(back == plain);
  size = 9;
  CHECK(TEBOBufCrypt(plain.data(), 10, back.data(), &size) < 0);
}

TEST("stored passwords stay readable") {
  // Written with the default key: a change of the cipher would lock users out of what they have stored.
  char text[32], plain[32];
  CHECK(TLIBCryptSzEncrypt("secret-123", text, 17));
  EQUAL(text, "ZNSkqBhE4Pm0Yg==");
  CHECK(TLIBCryptSzDecrypt("ZNSkqBhE4Pm0Yg==", plain, sizeof plain));
  EQUAL(plain, "secret-123");
  EQUAL(TLIBCryptSzEncrypt("secret-123", text, 16), nullptr);
  EQUAL(TLIBCErrGet(), kErrFailure);
  EQUAL(TLIBCryptSzDecrypt("no*base64", plain, sizeof plain), nullptr);
  EQUAL(TLIBCErrGet(), kErrMalformed);
  CHECK(TLIBCryptSzEncrypt("", text, sizeof text));
  EQUAL(text, "");
}

TEST("the key setting decides, and one that can't be read is no default") {
  CallAsItself();
  char defaults[32], own[32];
  CHECK(TLIBCryptSzEncrypt("secret", defaults, sizeof defaults));
  Put("/usr/tebo/etc/private/crypt.conf", "salt=\"ab\"\n");
  CHECK(TLIBCryptSzEncrypt("secret", own, sizeof own));
  CHECK(strcmp(defaults, own) != 0);
  Put("/usr/tebo/etc/private/crypt.conf", "passphrase=\"of my own\"\nsalt=\"ab\"\n");
  CHECK(TLIBCryptSzEncrypt("secret", own, sizeof own));
  CHECK(strcmp(defaults, own) != 0);
  Shell("chmod 700 /usr/tebo/etc/private");
  if (fork() == 0) _exit(setuid(65534) == 0 && !TLIBCryptSzEncrypt("secret", own, sizeof own) ? 0 : 1);
  int status = 1;
  wait(&status);
  EQUAL(status, 0);
  Shell("rm /usr/tebo/etc/private/crypt.conf && mkdir -p /usr/tebo/etc/private/crypt.conf");
  EQUAL(TLIBCryptSzEncrypt("secret", own, sizeof own), nullptr);

  char only[32] = "the only copy";  // a caller may transform in place
  unsigned int size = sizeof only;
  EQUAL(TEBOBufCrypt(only, 13, only, &size), -1);
  EQUAL(only, "the only copy");
  EQUAL(TLIBCryptSzDecrypt(defaults, only, sizeof only), nullptr);
  EQUAL(only, "the only copy");
}

TEST("a file is encrypted in place with its owner, mode and access list") {
  CallAsItself();
  Put("/etc/secrets", "one\ntwo\n");
  Shell("chown 33:44 /etc/secrets && setfacl -m u:55:r,g::-,o::- /etc/secrets");
  const std::string list = Shell("getfacl -pn /etc/secrets");
  EQUAL(TEBOFileCrypt("/etc/secrets"), 0);
  EQUAL(Shell("getfacl -pn /etc/secrets"), list);
  CHECK(Text("/etc/secrets") != "one\ntwo\n");
  EQUAL(Shell("stat -c '%u %g %a' /etc/secrets; ls /etc | grep -c secrets"), "33 44 640\n1\n");
  EQUAL(TEBOFileCrypt("/etc/secrets"), 0);
  EQUAL(Text("/etc/secrets"), "one\ntwo\n");
}

TEST("a file that is killed while it is decrypted stays as it was, and its text is nobody else's") {
  CallAsItself();
  const std::string plain(500'000, 'x');
  Put("/etc/private/secrets", plain);
  Shell("chmod 600 /etc/private/secrets");
  EQUAL(TEBOFileCrypt("/etc/private/secrets"), 0);
  const std::string encrypted = Text("/etc/private/secrets");
  SpoilEachWrite(
      kKilled, [] { return TEBOFileCrypt("/etc/private/secrets") == 0; },
      [&](bool ended, bool) {
        EQUAL(Shell("find /etc/private -type f -perm /077"), "");
        CHECK(Text("/etc/private/secrets") == (ended ? plain : encrypted));
      });
}

TEST("a file is encrypted under all its names or not at all") {
  CallAsItself();
  Put("/etc/real/secrets", "text");
  Shell("cd /etc && ln -s real/secrets link && ln -s /etc/link further");
  EQUAL(TEBOFileCrypt("/etc/further"), 0);
  CHECK(Text("/etc/real/secrets") != "text");
  EQUAL(TEBOFileCrypt("/etc/link"), 0);
  EQUAL(Text("/etc/real/secrets"), "text");
  EQUAL(Shell("cd /etc && readlink link further && ls real"), "real/secrets\n/etc/link\nsecrets\n");
  Shell("ln /etc/real/secrets /etc/real/twin && mkfifo /etc/pipe");
  for (const char *refused : {"/etc/link", "/etc/real/twin", "/etc/pipe"}) EQUAL(TEBOFileCrypt(refused), -1);
  EQUAL(Shell("cat /etc/real/secrets /etc/real/twin && ls /etc/real"), "texttextsecrets\ntwin\n");
}

TEST("a file that can't be rewritten stays as it was") {
  Put("/small/secrets", "old content");
  Shell("mount -t tmpfs -o size=8k small /small && head -c 6000 /dev/zero | tr '\\0' x > /small/secrets");
  CHECK(TEBOFileCrypt("/small/secrets") < 0);
  EQUAL(Text("/small/secrets"), std::string(6000, 'x'));
  EQUAL(Shell("ls /small"), "secrets\n");
}
