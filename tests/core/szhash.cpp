#include "tests/test.h"

namespace {
std::string Pairs(PTLIBSZHASH hash) {
  PTLIBSZLIST keys = TLIBCSzListAlloc(0);
  EQUAL(TLIBCSzHashEnumKey(hash, &keys), TLIBCSzHashPairNum(hash));
  std::string all;
  for (int i = 0; i < keys->count; i++)
    all += Format("%s=%s ", keys->items[i], TLIBCSzHashGetValue(hash, keys->items[i]));
  TLIBCSzListFree(keys);
  return all;
}
}  // namespace

TEST("a hash keeps the order of insertion") {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(512), header = hash;
  for (const char *key : {"path", "Path", "comment", "a"}) EQUAL(TLIBCSzHashSetValue(&hash, key, "1"), 0);
  EQUAL(TLIBCSzHashSetValue(&hash, "path", ""), 0);
  EQUAL(Pairs(hash), "path= Path=1 comment=1 a=1 ");
  EQUAL(TLIBCSzHashRemoveKey(hash, "Path"), 0);
  EQUAL(TLIBCSzHashRemoveKey(hash, "absent"), 0);
  EQUAL(TLIBCSzHashSetValue(&hash, "Path", "2"), 0);
  EQUAL(Pairs(hash), "path= comment=1 a=1 Path=2 ");
  EQUAL(TLIBCHashRemoveAll(hash), 0);
  EQUAL(TLIBCSzHashPairNum(hash), 0);
  EQUAL(TLIBCSzHashGetValue(hash, "path"), nullptr);
  EQUAL(TLIBCErrGet(), 0);
  EQUAL(TLIBCSzHashSetValue(&hash, "path", nullptr), -1);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_BAD_PARAMETER);
  CHECK(hash == header);
  TLIBCSzHashFree(hash);
}

TEST("a hash takes values out of itself") {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(0);
  const std::string text(100, 'x');
  TLIBCSzHashSetValue(&hash, "a", ("  " + text).c_str());
  EQUAL(TLIBCSzHashSetValue(&hash, "a", TLIBCSzHashGetValue(hash, "a") + 2), 0);
  EQUAL(TLIBCSzHashSetValue(&hash, "b", TLIBCSzHashGetValue(hash, "a")), 0);
  EQUAL(Pairs(hash), "a=" + text + " b=" + text + " ");
  TLIBCSzHashFree(hash);
}

TEST("a hash of many thousand keys stays fast") {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(0);
  const clock_t start = clock();
  for (int i = 0; i < 100000; i++) TLIBCSzHashSetValue(&hash, std::to_string(i).c_str(), "value");
  for (int i = 0; i < 100000; i += 2) TLIBCSzHashRemoveKey(hash, std::to_string(i).c_str());
  for (int i = 0; i < 100000; i++)
    CHECK((TLIBCSzHashGetValue(hash, std::to_string(i).c_str()) != nullptr) == (i % 2 == 1));
  CHECK(clock() - start < 2 * CLOCKS_PER_SEC);
  TLIBCSzHashFree(hash);
}
