/*
 * Changes device nodes inside the copy, where the new mode must show, and then finds the real ones
 * as before.
 */
#include "tests/test.h"

TEST("a throw-away copy keeps its device nodes to itself") {
  if (getenv("KIND")) TestSkipped("a copy of a copy of an emulated machine can't be mounted");
  EQUAL(Shell("tests/machine/copy sh -c 'chmod 600 /dev/null; rm /dev/zero; touch /dev/new; stat -c %a /dev/null'"),
        "600\n");
  EQUAL(Shell("stat -c %a /dev/null"), "666\n");
  EQUAL(access("/dev/zero", F_OK), 0);
  EQUAL(access("/dev/new", F_OK), -1);
}
