// The account files of a machine for tests.
#pragma once

#include <tebosdk/share.h>
#include <tebosdk/user.h>

#include "tests/test.h"

// root, admin and these users, from uid 1026 on, without passwords; and the groups users, administrators and staff, of
// which the last two have admin and the first user as members.
inline void PutMachine(std::initializer_list<std::string> names) {
  std::string passwd = "root:x:0:0::/root:/bin/sh\nadmin:x:1024:100::/:/bin/sh\n";
  std::string shadow = "root:*:19000:0:99999:7:::\nadmin:*:19000:0:99999:7:::\n", smb, conf;
  int uid = 1026;
  const auto smbLine = [&](const std::string &name, int id) {
    smb += Format("%s:%d:%s:%s:[U          ]:LCT-00000001:\n", name.c_str(), id, std::string(32, 'X').c_str(),
                  std::string(32, 'A').c_str());
  };
  smbLine("admin", 1024);
  for (const std::string &name : names) {
    passwd += Format("%s:x:%d:100::/var/services/homes/%s:/bin/sh\n", name.c_str(), uid, name.c_str());
    shadow += name + ":$6$old$hash:19000:0:99999:7:::\n";
    conf += name + ":0:\n";
    smbLine(name, uid++);
  }
  const std::string members = "admin" + (names.size() ? "," + *names.begin() : "");
  Put("/etc/passwd", passwd);
  Put("/etc/shadow", shadow);
  Put("/etc/tebouser.conf", conf);
  Put("/usr/tebo/etc/private/smbpasswd", smb);
  Put("/etc/group", "root:x:0:\nusers:x:100:\nadministrators:x:101:" + members + "\nstaff:x:65537:" + members + "\n");
  Put("/etc/group_desc", "");
  Shell("rm -f /etc/gshadow; chmod 0600 /etc/shadow /usr/tebo/etc/private/smbpasswd");
}

// A plug-in of an event that notes what it was told.
inline void PutSpy(const std::string &event) {
  Put("/usr/libexec/" + event + "/spy",
      "#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec echo 1.0\nenv | grep -v -e ^PWD -e ^_ -e ^PATH | sort > "
      "/run/spy$1.new\n"
      "mv /run/spy$1.new /run/spy$1\n");
}

// What it was told at a stage, "--pre" or "--post": the facts that have one of these words in them. The second stage
// doesn't wait for plug-ins.
inline std::string Told(const std::string &stage, const std::string &words) {
  std::string file = "/run/spy" + stage, told;
  for (int i = 0; i < 200 && access(file.c_str(), F_OK) != 0; i++) usleep(50000);
  const std::string text = Text(file);
  for (const std::string_view line : Split(std::string_view(text), "\n"))
    for (const std::string_view word : Split(std::string_view(words)))
      if (line.find(word) != std::string_view::npos) {
        told.append(line) += ' ';
        break;
      }
  unlink(file.c_str());
  return told;
}

// ---- Batches ----

struct Change {
  const char *oldName, *name;
  const char *password = "secret";
  int expire = -1;
  uint32_t uid = UINT32_MAX;
};

// The result, then the code of each item.
inline std::string Set(const std::vector<Change> &changes) {
  std::vector<char *> oldNames;
  std::vector<TEBOUSER *> users;
  for (const Change &each : changes) {
    TEBOUSER *user = nullptr;
    EQUAL(TEBOUserAlloc(&user, each.name, nullptr, each.uid, UINT32_MAX, "", "/var/services/homes/x", "/bin/sh",
                        each.expire, 0, ""),
          0);
    user->szPasswd = const_cast<char *>(each.password);
    oldNames.push_back(const_cast<char *>(each.oldName));
    users.push_back(user);
  }
  const int count = static_cast<int>(users.size());
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  std::string answer = std::to_string(TEBOUserSet(oldNames.data(), users.data(), count, &results));
  for (int i = 0; i < count; i++) answer += Format(" %04X", TLIBCMResultCoreErrorsGet(results)[i]);
  TLIBCMResultFree(results);
  for (TEBOUSER *user : users) TEBOUserFree(user);
  return answer;
}

inline std::string Delete(std::vector<const char *> names) {
  const int count = static_cast<int>(names.size());
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  std::string answer = std::to_string(TEBOUserDelete(const_cast<char **>(names.data()), count, &results));
  for (int i = 0; i < count; i++) answer += Format(" %04X", TLIBCMResultCoreErrorsGet(results)[i]);
  TLIBCMResultFree(results);
  return answer;
}

// The homes of users, with a share, and one that ann and bob may use.
inline void PutHomes() {
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  TEBOSHARE homes{}, photos{};
  homes.szName = "homes";
  homes.szPath = "/volume1/homes";
  photos.szName = "photos";
  photos.szPath = "/volume1/photos";
  photos.szReadWrite = "ann,@staff,Bob";
  photos.szDeny = "bob";
  EQUAL(TEBOShareDBSet(db, nullptr, &homes), 0);
  EQUAL(TEBOShareDBSet(db, nullptr, &photos), 0);
  TEBOShareDBClose(db);
  Shell(
      "mkdir -p /volume1/homes /var/services; rm -rf /var/services/homes; ln -s /volume1/homes /var/services/homes; "
      "echo 'userHomeEnable=\"yes\"' > /etc/teboinfo.conf");
}
