/*
 * Turns users' photo folders on and off and looks at the owner, mode and settings that result. The
 * steps build on each other: nothing can be enabled until the homes are, and alice's settings
 * file, once written, is replaced by a link, a pipe and an endless file to see what reading and
 * writing then do.
 */
#include <tebosdk/daemon.h>
#include <tebosdk/index.h>

#include "tests/test.h"

TEST("a user's folder of photos is made with the user's own rights") {
  Put("/etc.defaults/teboinfo.conf", "supportphotopersonal=\"yes\"\n");
  Put("/usr/tebo/teboman/phpsrc/sql/pphoto.sql", "CREATE TABLE photo (path TEXT);\n");
  // This script notes its arguments, so /tmp/asked later shows a single request, for alice; the
  // refused attempts leave no line.
  Put("/usr/tebo/bin/teboindex", "#!/bin/sh\necho \"$@\" >> /tmp/asked\n");
  Shell(
      "mkdir -p /volume1/homes /var/services && ln -sfn /volume1/homes /var/services/homes && "
      "useradd -u 5001 -d /var/services/homes/alice alice && useradd -u 5002 -e 1990-01-01 bob && "
      "install -d -o alice /volume1/homes/alice && rm -f /tmp/.db.user*");
  Put("/etc/tebouser.conf", "");
  Put("/usr/tebo/etc/private/smbpasswd", "");
  EQUAL(TEBOIndexQPLEnable(1), -1);
  Put("/etc/teboinfo.conf", "userHomeEnable=\"yes\"\n");
  EQUAL(TEBOIndexQPLEnable(1), 0);
  EQUAL(TEBOIndexUserQPLEnable("bob", 1), -1);
  // A link to where only root may write.
  Shell("ln -s /etc /volume1/homes/alice/photo");
  // Mode and owner are kept to show that the refused call changed neither through the link.
  const std::string before = Shell("stat -c '%a %U' /etc");
  EQUAL(TEBOIndexUserQPLEnable("alice", 1), -1);
  EQUAL(Shell("stat -c '%a %U' /etc"), before);
  Shell("rm /volume1/homes/alice/photo");
  EQUAL(TEBOIndexUserQPLEnable("alice", 1), 0);
  EQUAL(TEBOIndexUserQPLIsEnable("alice"), 1);
  EQUAL(Shell("cd /volume1/homes/alice && stat -c '%n %a %U' photo photo/.TEBOQPLDB && cat /tmp/asked"),
        "photo 777 alice\nphoto/.TEBOQPLDB 777 alice\n-R user:alice\n");
  EQUAL(TEBOIndexUserQPLEnable("alice", 0), 0);
  EQUAL(TEBOIndexUserQPLIsEnable("alice"), 0);

  // Nor are her settings a way to a file of the system's.
  Shell("cd /usr/tebo/etc/preference/alice && rm teboinfo.conf && ln -s /etc/nologin teboinfo.conf");
  // /etc/nologin doesn't exist, so writing through the link would create it and keep ordinary
  // users from logging in.
  EQUAL(TEBOIndexUserQPLEnable("alice", 1), -1);
  EQUAL(TEBOUserAlbumDefRightSet("alice", 1), -1);
  EQUAL(access("/etc/nologin", F_OK), -1);
  Shell("cd /usr/tebo/etc/preference/alice && rm teboinfo.conf && echo 'theme=\"dark\"' > teboinfo.conf");  // by root
  EQUAL(TEBOUserAlbumDefRightSet("alice", 1), 0);
  int isPublic = 0;
  EQUAL(TEBOUserAlbumDefRightGet("alice", &isPublic), 0);
  EQUAL(isPublic, 1);
  EQUAL(Shell("cd /usr/tebo/etc/preference/alice && cat teboinfo.conf && stat -c %U teboinfo.conf"),
        "theme=\"dark\"\nalbumdefpublic=\"yes\"\nalice\n");
  // Nor does a pipe or an endless file in their place keep anybody waiting.
  for (const char *other : {"mkfifo teboinfo.conf", "ln -s /dev/zero teboinfo.conf"}) {
    Shell(std::string("cd /usr/tebo/etc/preference/alice && rm teboinfo.conf && ") + other);
    EQUAL(TEBOUserAlbumDefRightGet("alice", &isPublic), 0);
    // In the first round isPublic still holds the 1 read above, so 0 shows that the call sets it
    // even without usable settings.
    EQUAL(isPublic, 0);
    EQUAL(TEBOIndexUserQPLIsEnable("alice"), 0);
    EQUAL(TEBOUserAlbumDefRightSet("alice", 1), -1);
  }
}
