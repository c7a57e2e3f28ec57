/*
 * Switches the file index of a share on and off and looks at what that leaves in the metadata
 * folder of its volume. The database's place is first taken by a link to a foreign file, which has
 * to survive.
 */
#include <tebosdk/index.h>

#include "tests/share/shares.h"

TEST("an index of files is a database of its own, whatever stood in its place") {
  Put("/etc.defaults/teboinfo.conf", "supportfileindex=\"yes\"\n");
  Shell("mkdir /volume1 && mount -t tmpfs new /volume1 && mkdir -p /volume1/docs /volumeUSB1/usbshare1/x");
  StoreShare("docs", "/volume1/docs", SHARE_FILE_INDEX);
  StoreShare("x", "/volumeUSB1/usbshare1/x");
  Put("/usr/tebo/etc.defaults/fileindex.sql", "CREATE TABLE files (path TEXT);\nCREATE INDEX one ON files (path);\n");
  Put("/tmp/precious", "kept");
  Shell("mkdir -p /volume1/@eaDir/docs && ln -s /tmp/precious /volume1/@eaDir/docs/TEBO@.fileindexdb");
  char path[256];
  // The result is the length of the path: 20 characters up to "docs" and 18 for
  // "/TEBO@.fileindexdb".
  EQUAL(TEBOShareFileIndexDBPathGet("docs", path, sizeof path), 38);
  EQUAL(path, "/volume1/@eaDir/docs/TEBO@.fileindexdb");
  EQUAL(TEBOShareFileIndexIsEnabled("DOCS") + TEBOShareFileIndexIsEnabled("x"), 1);
  EQUAL(TEBOShareFileIndexSet(1, "x"), -1);
  EQUAL(TEBOShareFileIndexSet(1, "docs"), 0);
  // The link was replaced and not followed, or the tables would have been written into this file.
  EQUAL(Text("/tmp/precious"), "kept");
  EQUAL(
      Shell("cd /volume1/@eaDir/docs && /usr/bin/python3 -c 'import sqlite3; "
            "print(sqlite3.connect(\"TEBO@.fileindexdb\").execute("
            "\"select name from sqlite_master order by 1\").fetchall())'; cat TEBO@file_index_queue | tr -d '\\0' | wc "
            "-l"),
      "[('files',), ('one',)]\n1\n");
  EQUAL(TLIBTeboFileIndexSpaceEnough("/volume1/docs"), 1);
  Shell("mount -o remount,size=9M /volume1");
  EQUAL(TLIBTeboFileIndexSpaceEnough("/volume1/docs"), 0);
  EQUAL(TEBOShareFileIndexSet(0, "docs"), 0);
  // Switching off removes the database and its queue.
  EQUAL(Shell("find /volume1/@eaDir -type f"), "");
}
