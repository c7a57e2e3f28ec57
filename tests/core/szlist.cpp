#include "tests/test.h"

TEST("a list keeps order and duplicates, and never moves its header") {
  PTLIBSZLIST list = TLIBCSzListAlloc(1), header = list;
  for (const char *item : {"b", "*", "*", "a"}) EQUAL(TLIBCSzListPush(&list, item), 0);
  for (int i = 0; i < 1000; i++) TLIBCSzListPush(&list, "more");
  CHECK(list == header);
  EQUAL(list->count, 1004);
  EQUAL(TLIBCSzListGet(list, 2), "*");
  EQUAL(TLIBCSzListGet(list, 1004), nullptr);
  EQUAL(TLIBCSzListFind(list, "a"), 3);
  CHECK(TLIBCSzListFind(list, "A") < 0);
  TLIBCSzListFree(list);
}
