// A file server whose users come from somewhere else, and a share that some of them may use.
#pragma once

#include "tests/share/shares.h"

// The fixed settings keep Samba's state, locks and log in /run/smb, which is made below before a
// server starts. The caller's text follows them, so it still belongs to [global] until it opens a
// section.
inline void PutServer(const std::string &global) {
  Put("/usr/tebo/etc/smb.conf",
      "[global]\n\tprivate dir=/usr/tebo/etc/private\n\tstate directory=/run/smb\n\tcache directory=/run/smb\n"
      "\tlock directory=/run/smb\n\tpid directory=/run/smb\n\tncalrpc dir=/run/smb/rpc\n\tlog file=/run/smb/log\n" +
          global);
  Shell("mkdir -p /run/smb /usr/tebo/etc/private /volume1/data; chmod 755 /tmp; chmod 777 /volume1/data");
}

inline void PutShare(const char *readWrite, const char *readOnly) {
  // With the old name, a repeated call changes the rights of the share instead of adding it a
  // second time.
  const char *old = ReadShare("data") ? "data" : nullptr;
  EQUAL(
      StoreShare({.szName = "data", .szPath = "/volume1/data", .szReadWrite = readWrite, .szReadOnly = readOnly}, old),
      0);
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
}

// What a user can really do there: "write", "read", "none", or "no login".
inline std::string Right(const std::string &user, const std::string &password) {
  const std::string said = Shell("echo x > /tmp/file; smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U '" +
                                 user + "%" + password + "' -c 'ls; put /tmp/file file' 2>&1 || true");
  // The order matters: a user who can write has also listed the folder, so his output holds
  // "blocks available" too.
  if (said.find("putting file") != std::string::npos) return "write";
  if (said.find("blocks available") != std::string::npos) return "read";
  if (said.find("tree connect failed: NT_STATUS_ACCESS_DENIED") != std::string::npos) return "none";
  return said.find("session setup failed") != std::string::npos ? "no login" : said;
}

inline void StartServer() {
  Shell("setsid smbd -D -s /usr/tebo/etc/smb.conf < /dev/null > /dev/null 2>&1");
  // An unknown user gets "no login" as soon as the server answers; until then smbclient reports
  // something else.
  for (int i = 0; i < 300 && Right("nobody else", "x") != "no login"; i++) usleep(100000);
}
