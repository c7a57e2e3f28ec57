#include <termios.h>

#include "tests/test.h"

constexpr char kModel[] = "/etc.defaults/teboinfo.conf";

TEST("a model can do what its settings say yes to") {
  const struct {
    const char *key;
    int (*ask)();
  } cases[] = {
      {"supportraid", TLIBCSupportRAID},    {"supportraidgroup", TLIBCSupportRAIDGroup},
      {"supportsas", TLIBCSupportSAS},      {"supportdualhead", TLIBCSupportDualhead},
      {"supportuart2", TLIBCSupportUart2},  {"supportusbline", TLIBCIsJackBrick},
      {"supportrouteros", TLIBCIsRouterOS}, {"netbkp", [] { return TLIBCSupportGet("netbkp"); }},
  };
  for (const auto &each : cases) {
    Put(kModel, Format("%s=\"yes\"\n", each.key));
    for (const auto &other : cases) EQUAL(other.ask(), other.key == each.key);
  }
  Put(kModel, "supportraid=\"no\"\n");
  EQUAL(TLIBCSupportRAID(), 0);
  unlink(kModel);
  EQUAL(TLIBCSupportRAID(), 0);
  EQUAL(TLIBCErrGet(), 0);
}

TEST("a model's numbers have sound answers when the settings lack them") {
  Put(kModel, "maxdisks=\"12\"\nmaxsysraiddisks=\"4\"\nmaxconnections=\"2048\"\n");
  EQUAL(TLIBCMaxDiskGet(), 12);
  EQUAL(TLIBCMaxSysRaidDiskGet(), 4);
  EQUAL(TLIBCMaxConnectionGet(), 2048);
  Put(kModel, "maxdisks=\"0\"\nmaxconnections=\"0\"\n");
  EQUAL(TLIBCMaxDiskGet(), 0);
  EQUAL(TLIBCMaxConnectionGet(), 32);
  Put(kModel, "");
  CHECK(TLIBCMaxDiskGet() > 0);  // 0 would mean a model without disks
  EQUAL(TLIBCMaxSysRaidDiskGet(), 0);
  EQUAL(TLIBCMaxConnectionGet(), 32);
}

TEST("the front panel's line passes bytes as they are, at 9600 baud") {
  const Fd master(posix_openpt(O_RDWR | O_NOCTTY));
  CHECK(master && grantpt(master.Get()) == 0 && unlockpt(master.Get()) == 0);
  const Fd line = Open(ptsname(master.Get()), O_RDWR | O_NOCTTY);
  EQUAL(TLIBCConfigUart2(line.Get()), 0);
  termios settings;
  EQUAL(tcgetattr(line.Get(), &settings), 0);
  EQUAL(cfgetospeed(&settings), B9600);
  EQUAL(settings.c_cflag & (CSIZE | PARENB | CSTOPB), CS8);
  CHECK(WriteAll(line.Get(), "M\n\x03"));
  char bytes[8];
  EQUAL(read(master.Get(), bytes, sizeof bytes), 3);  // a cooked line would send "\r\n"
  CHECK(TLIBCConfigUart2(Open("/dev/null", O_RDWR).Get()) < 0);
}

TEST("a kernel module is found by its whole name") {
  Shell("mount -t tmpfs none /proc");
  EQUAL(TLIBCModuleIsLoad("8021q"), -1);
  Put("/proc/modules", "8021q 40960 0 - Live 0x0\ngarp 16384 1 8021q, Live 0x0\n");
  EQUAL(TLIBCModuleIsLoad("8021q"), 1);
  EQUAL(TLIBCModuleIsLoad("garp"), 1);
  EQUAL(TLIBCModuleIsLoad("8021"), 0);
  Shell("umount /proc");
}

TEST("the file-sharing connections of some users are found once each") {
  PTLIBSZHASH names = TLIBCSzHashAlloc(4);
  TLIBCSzHashSetValue(&names, "ann", "");
  TLIBCSzHashSetValue(&names, "old joe", "");
  TLIBCSzHashSetValue(&names, ":1029", "");  // whose account is gone
  TLIBCSzHashSetValue(&names, ":1027", "");
  PTLIBSZLIST pids = TLIBCSzListAlloc(4);
  EQUAL(TLIBCGetAllConnPidOfSmb(names, 0, &pids), 0);  // no file server
  EQUAL(pids->count, 0);
  Put("/etc/passwd", "ann:x:1026:100::/:\nanna:x:1027:100::/:\nold joe:x:1028:100::/:\n1029:x:1030:100::/:\n");
  std::string sessions;
  for (const auto &[pid, uid, name] : {std::tuple(101, 1026, "Ann"),
                                       {101, 1026, "ann"},
                                       {102, 1027, "ann"},
                                       {103, 1028, "x"},
                                       {104, 1029, "1029"},
                                       {105, 1030, "1029"}})
    sessions += Format(R"("7": {"session_id": "7", "server_id": {"pid": "%d", "task_id": "0"}, "uid": %d, "gid": 100, )"
                       R"("username": "%s", "groupname": "users"}, )",
                       pid, uid, name);
  Put("/usr/bin/smbstatus", "#!/bin/sh\necho '{\"version\": \"4.17\", \"sessions\": {" + sessions + "}}'\n");
  EQUAL(TLIBCGetAllConnPidOfSmb(names, 0, &pids), 0);
  EQUAL(pids->count, 3);
  EQUAL(pids->items[0], "101");
  EQUAL(pids->items[1], "103");
  EQUAL(pids->items[2], "104");
  TLIBCSzListFree(pids);
  TLIBCSzHashFree(names);
}
