#include <tebosdk/sysevent.h>

#include "tests/test.h"

TEST("the init daemon hears of an event with its pairs unchanged") {
  Put("/sbin/initctl", "#!/bin/sh\nfor a; do printf '<%s>' \"$a\"; done >> /tmp/told; echo >> /tmp/told; exit 1\n");
  PTLIBSZHASH pairs = TLIBCSzHashAlloc(4);
  TLIBCSzHashSetValue(&pairs, "NAME", "two words; $(rm)");
  TLIBCSzHashSetValue(&pairs, "EMPTY", "");
  EQUAL(TLIBSyseventEmit("started", nullptr, 0), 0);
  EQUAL(TLIBSyseventEmit("tebo.service.action", pairs, 1), 0);
  TLIBCSzHashFree(pairs);
  EQUAL(Text("/tmp/told"), "<emit><--no-wait><started>\n<emit><tebo.service.action><NAME=two words; $(rm)><EMPTY=>\n");
  unlink("/sbin/initctl");
  EQUAL(TLIBSyseventEmit("started", nullptr, 0), -1);
}

TEST("the FTP server's ports follow the number of connections") {
  const int cases[][2] = {{0, 55537},    {10, 55537},   {32, 55537},  {1024, 55599},
                          {2048, 55663}, {2080, 55664}, {9999, 55664}};
  for (const auto &each : cases) {
    Put("/etc.defaults/teboinfo.conf", Format("maxconnections=\"%d\"\n", each[0]));
    int range[2];
    EQUAL(TEBOFTPDefaultPassivePortGet(range), 0);
    EQUAL(range[0], 55536);
    EQUAL(range[1], each[1]);
  }
}
