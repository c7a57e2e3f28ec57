#include "tests/test.h"

namespace {

std::string Join(PTLIBSZLIST list) {
  std::string all;
  for (int i = 0; i < list->count; i++) all += std::string(i ? "|" : "") + list->items[i];
  return all;
}

// Runs a splitting function on a list that has an item already.
std::string Pieces(int (*split)(const char *, const char *, PTLIBSZLIST *), const char *text, const char *delimiters) {
  PTLIBSZLIST list = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&list, "old");
  const int count = split(text, delimiters, &list);
  EQUAL(list->count, 1 + std::max(count, 0));
  const std::string all = Join(list);
  TLIBCSzListFree(list);
  return Format("%d:%s", count, all.c_str());
}

}  // namespace

TEST("a text is split into its non-empty pieces or into all its fields") {
  const struct {
    const char *text, *delimiters, *pieces, *fields;
  } cases[] = {
      {"a,b,c", ",", "3:old|a|b|c", "3:old|a|b|c"},
      {",a,,b,", ",", "2:old|a|b", "5:old||a||b|"},
      {"x y\tz\n", " \t", "3:old|x|y|z\n", "3:old|x|y|z\n"},
      {"", ",", "0:old", "1:old|"},
      {",", ",", "0:old", "2:old||"},
      {nullptr, ",", "-1:old", "0:old"},
  };
  for (const auto &each : cases) {
    EQUAL(Pieces(TLIBCStrTok, each.text, each.delimiters), each.pieces);
    EQUAL(Pieces(TLIBCStrSep, each.text, each.delimiters), each.fields);
  }
}

TEST("a single piece is taken by its index") {
  const struct {
    int index, result;
    const char *piece;
  } cases[] = {{0, 1, "80"}, {1, 1, "443"}, {2, 0, "unchanged"}};
  for (const auto &each : cases) {
    char piece[10] = "unchanged";
    EQUAL(TLIBCStrTokIndex("80,,443", ",", each.index, piece, sizeof piece), each.result);
    EQUAL(piece, each.piece);
  }
  char small[3];
  EQUAL(TLIBCStrTokIndex("80,443", ",", 1, small, sizeof small), -1);
}

TEST("white space is cut at both ends of a text only") {
  const struct {
    const char *text, *trimmed;
  } cases[] = {{" \t a  b\r\n", "a  b"}, {"\" a \"", "\" a \""}, {" \n", ""}, {"", ""}};
  for (const auto &each : cases) {
    std::string text = each.text;
    CHECK(TLIBCStrTrimSpace(text.data(), 0) >= 0);
    EQUAL(text.c_str(), each.trimmed);
  }
}

TEST("every occurrence of a text is replaced, or the buffer stays as it was") {
  const struct {
    const char *text, *old, *replacement;
    int size, result;
    const char *after;
  } cases[] = {
      {"%NAME% is %NAME%", "%NAME%", "x", 64, 2, "x is x"},
      {"%NAME%!", "%NAME%", "<%NAME%>", 64, 1, "<%NAME%>!"},
      {"aaa", "aa", "a", 64, 1, "aa"},
      {"a,b", ",", "", 64, 1, "ab"},
      {"abc", "x", "y", 64, 0, "abc"},
      {"a-b", "-", "--", 5, 1, "a--b"},
      {"a-b", "-", "--", 4, -1, "a-b"},
      {"abc", "", "y", 64, -1, "abc"},
  };
  for (const auto &each : cases) {
    char buffer[64];
    CopyText(buffer, sizeof buffer, each.text);
    EQUAL(TLIBCStrReplace(buffer, each.old, each.replacement, 0, each.size), each.result);
    EQUAL(buffer, each.after);
  }
}

TEST("only the first occurrence of a text is deleted") {
  char text[] = "a wins b wins";
  CHECK(TLIBCStrDelete(text, " wins") > 0);
  EQUAL(text, "a b wins");
  EQUAL(TLIBCStrDelete(text, "dns"), 0);
  EQUAL(text, "a b wins");
}

TEST("lower case changes the letters of ASCII alone") {
  char text[] = "CN=J\xC3\x96RG,DC=[Z]";
  CHECK(TLIBCStrCaseLower(text) >= 0);
  EQUAL(text, "cn=j\xC3\x96rg,dc=[z]");
}

TEST("a heap text grows, and a new one may be made from it") {
  char *text = nullptr;
  CHECK(TLIBCStrCat(&text, "80") >= 0);
  CHECK(TLIBCStrCat(&text, ",443") >= 0);
  EQUAL(text, "80,443");
  char *longer = TLIBCStrGet("%s,%d:%d", text, 5000, 5001);
  TLIBCStrPut(text);
  EQUAL(longer, "80,443,5000:5001");
  TLIBCStrPut(longer);
  TLIBCStrPut(nullptr);
}

TEST("a text without colons decodes to the text it was made from") {
  const struct {
    const char *text, *encoded;
  } cases[] = {{"a:b", "a\\cb"}, {"::", "\\c\\c"}, {"\\c", "\\\\c"}, {"\\:\\\\", "\\\\\\c\\\\\\\\"}, {"", ""}};
  for (const auto &each : cases) {
    char encoded[16], decoded[16];
    const int size = static_cast<int>(strlen(each.encoded)) + 1;
    EQUAL(TLIBCStrEncodeColon(each.text, encoded, size), 0);
    EQUAL(encoded, each.encoded);
    EQUAL(TLIBCStrDecodeColon(encoded, decoded, sizeof decoded), 0);
    EQUAL(decoded, each.text);
    EQUAL(TLIBCStrEncodeColon(each.text, encoded, size - 1), -1);
  }
  char decoded[16];
  EQUAL(TLIBCStrDecodeColon("\\n and \\", decoded, sizeof decoded), 0);  // written by hand
  EQUAL(decoded, "\\n and \\");
}

TEST("a block grows when it is too small, and keeps its content") {
  void *block = nullptr;
  int size = 0;
  EQUAL(TLIBCCheckAndRealloc(&block, &size, 4), 0);
  memcpy(block, "abc", 4);
  EQUAL(TLIBCCheckAndRealloc(&block, &size, 100000), 0);
  EQUAL(size, 100000);
  EQUAL(static_cast<char *>(block), "abc");
  const void *same = block;
  EQUAL(TLIBCCheckAndRealloc(&block, &size, 10), 0);
  CHECK(block == same && size == 100000);
  free(block);
}
