#include "tests/test.h"

namespace {

constexpr char kLines[] = "/etc/some/lines.conf";

PTLIBSZLIST List(std::initializer_list<const char *> items) {
  PTLIBSZLIST list = TLIBCSzListAlloc(8);
  for (const char *item : items) TLIBCSzListPush(&list, item);
  return list;
}

}  // namespace

TEST("a line matches by its beginning, by a part or by a whole word") {
  const struct {
    const char *line, *text;
    int word, contains, begins;
  } cases[] = {{"ldap files\n", "ldap", 1, 1, 1},
               {"passwd: files ldap\n", "ldap", 1, 1, 0},
               {"openldap ldaps", "ldap", 0, 1, 0},
               {"openldap ldap", "ldap", 1, 1, 0},
               {"gshadow: files", "shadow:", 0, 1, 0},
               {"shadow:files", "shadow:", 1, 1, 1},
               {"files", "ldap", 0, 0, 0}};
  for (const auto &each : cases) {
    const std::string got = Format("%s %d %d %d", each.line, TLIBCILineMatch(each.line, each.text, 0),
                                   TLIBCILineMatch(each.line, each.text, 1), TLIBCILineMatch(each.line, each.text, 2));
    EQUAL(got, Format("%s %d %d %d", each.line, each.word, each.contains, each.begins));
  }
}

TEST("a line is read without its line end, all lines with it") {
  Put(kLines, "netgroup: a\ngroup: b\n\nlast");
  char line[9];
  EQUAL(TLIBCFileGetLine(kLines, "group:", line, sizeof line, 2), 1);
  EQUAL(line, "group: b");
  EQUAL(TLIBCFileGetLine(kLines, "group:", line, sizeof line, 1), 1);
  EQUAL(line, "netgroup");
  EQUAL(TLIBCFileGetLine(kLines, "hosts:", line, sizeof line, 2), 0);
  EQUAL(line, "");
  CHECK(TLIBCFileGetLine("/missing", "group:", line, sizeof line, 2) < 0);

  PTLIBSZLIST lines = List({"first"});
  EQUAL(TLIBCFileReadLines(kLines, &lines), 4);
  EQUAL(lines->count, 5);
  EQUAL(TLIBCSzListGet(lines, 3), "\n");
  EQUAL(TLIBCSzListGet(lines, 4), "last\n");
  CHECK(TLIBCFileReadLines("/proc/self/mounts", &lines) > 0);
  CHECK(TLIBCFileReadLines("/missing", &lines) < 0);
  TLIBCSzListFree(lines);
}

TEST("lines are replaced, deleted and added, with or without a line end of their own") {
  Put(kLines, "netgroup: a\ngroup: b\ngroup: c\n/volume1\n/volume10");
  EQUAL(TLIBCFileSetLine(kLines, "group:", "group: d", 2), 2);
  EQUAL(TLIBCFileSetLine(kLines, "hosts:", "hosts: d", 2), 0);
  EQUAL(TLIBCFileSetLine(kLines, "netgroup", nullptr, 1), 1);
  EQUAL(TLIBCFileReplaceLine(kLines, "/volume1\n", "/volume2\n", 1), 1);
  EQUAL(TLIBCFileAddLine(kLines, "one", 0x200), 1);
  EQUAL(TLIBCFileAddLine(kLines, "two\n", 0x200), 1);
  EQUAL(Text(kLines), "group: d\ngroup: d\n/volume2\n/volume10\none\ntwo\n");
  EQUAL(TLIBCFileRemoveLine(kLines, "/volume1"), 0);
  EQUAL(TLIBCFileRemoveLine(kLines, "group: d"), 2);
  EQUAL(TLIBCFileAddLine("/etc/some/new", "a", 0x200), 1);
  EQUAL(Text("/etc/some/new"), "a\n");
  CHECK(TLIBCFileSetLine("/missing", "a", "b", 1) < 0);
  EQUAL(access("/missing", F_OK), -1);
}

TEST("a table's line is found by its fields, and added once") {
  Put(kLines,
      "# /volume1 is the first\n/dev/md2  /volume1\text4\n/dev/md3 /volume10 ext4\n/dev/md4 /volume1 ext4\nshort\n");
  PTLIBSZLIST fields = List({"", "/volume1"});
  EQUAL(TLIBCFileAddLineByKey(kLines, fields, " ", "/dev/md5 /volume1 btrfs"), 1);
  EQUAL(Text(kLines), "# /volume1 is the first\n/dev/md5 /volume1 btrfs\n/dev/md3 /volume10 ext4\nshort\n");
  EQUAL(TLIBCFileSetLineByKey(kLines, fields, " ", nullptr), 1);
  EQUAL(TLIBCFileSetLineByKey(kLines, fields, " ", nullptr), 0);
  EQUAL(TLIBCFileAddLineByKey(kLines, fields, " ", "/dev/md6 /volume1 ext4\n"), 1);
  EQUAL(Text(kLines), "# /volume1 is the first\n/dev/md3 /volume10 ext4\nshort\n/dev/md6 /volume1 ext4\n");
  TLIBCSzListFree(fields);
}

TEST("a text is replaced everywhere, but not in what replaced it") {
  Put(kLines, "%NAME%, %NAME%%NAME%\nNAME");
  EQUAL(TLIBCFileReplaceSubStr(kLines, "%NAME%", "<%NAME%>"), 3);
  EQUAL(Text(kLines), "<%NAME%>, <%NAME%><%NAME%>\nNAME");
  EQUAL(TLIBCFileReplaceSubStr(kLines, "missing", ""), 0);
}

TEST("a line that holds a second one is refused") {
  Put("/etc/lines", "old\n");
  PTLIBSZLIST fields = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&fields, "old");
  const char *two = "new\nroot::0:0\n";
  EQUAL(TLIBCFileAddLine("/etc/lines", two, 0), -1);
  EQUAL(TLIBCFileSetLine("/etc/lines", "old", two, 1), -1);
  EQUAL(TLIBCFileReplaceLine("/etc/lines", "old", two, 1), -1);
  EQUAL(TLIBCFileAddLineByKey("/etc/lines", fields, " ", two), -1);
  EQUAL(TLIBCFileSetLineByKey("/etc/lines", fields, " ", two), -1);
  EQUAL(Text("/etc/lines"), "old\n");
  TLIBCSzListFree(fields);
}
