// A real file server on the account files of a test.
#pragma once

#include "tests/user/accounts.h"

// The server reads its passwords from the smbpasswd file that the account tests write, so changes
// to accounts show in logins.
inline void StartFileServer() {
  Put("/usr/tebo/etc/smb.conf",
      "[global]\nserver role = standalone server\npassdb backend = smbpasswd:/usr/tebo/etc/private/smbpasswd\n"
      "private dir = /tmp/samba\nlock directory = /tmp/samba\nstate directory = /tmp/samba\n"
      "cache directory = /tmp/samba\npid directory = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\n"
      "log file = /tmp/samba/log\nmap to guest = never\nload printers = no\n"
      "[data]\npath = /tmp/data\nread only = no\n");
  Put("/usr/tebo/etc/teboservice.d/samba.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"smbd\"]}}");
  // Written and removed again below, so that an empty folder for the sockets remains.
  Put("/tmp/samba/rpc/here", "");
  Put("/tmp/data/here", "");
  // Tries a wrong login up to 100 times, 0.1 seconds apart. LOGON_FAILURE proves that the server
  // answers and checks passwords; with no such answer the command fails.
  Shell(
      "chmod 755 /tmp; chmod 777 /tmp/data; rm /tmp/samba/rpc/here; "
      "setsid smbd -D -s /usr/tebo/etc/smb.conf < /dev/null > /dev/null 2>&1; "
      "for i in $(seq 100); do ! smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U x%x -c '' 2>&1 | "
      "grep -q LOGON_FAILURE || exit 0; sleep 0.1; done; exit 1");
}
