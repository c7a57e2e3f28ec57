#include <locale.h>

#include "tests/test.h"

TEST("upper case maps one letter to one letter in every script") {
  const struct {
    const char *text, *upper;
  } cases[] = {
      {"abc xyz_09@[`{", "ABC XYZ_09@[`{"},
      {"jörg ÿ", "JÖRG Ÿ"},
      {"straße", "STRAßE"},  // its capitals would be two
      {"ıiİ", "IIİ"},
      {"čďő ǆǅ", "ČĎŐ ǄǄ"},
      {"ὀδυσσεύς", "ὈΔΥΣΣΕΎΣ"},
      {"фёдор", "ФЁДОР"},
      {"𐐨𞥃", "𐐀𞤡"},
      {"ɐ", "Ɐ"},  // two bytes become three
      {"中文 かな", "中文 かな"},
      {"\xFF\xC3(\xE4\xB8\xC0\xAF"
       "a\xED\xA0\x80\xF4\x90\x80\x80\xC3",  // no UTF-8: these bytes stay
       "\xFF\xC3(\xE4\xB8\xC0\xAF"
       "A\xED\xA0\x80\xF4\x90\x80\x80\xC3"},
  };
  setlocale(LC_ALL, "C");
  for (const auto &each : cases) {
    char upper[64];
    const int length = static_cast<int>(strlen(each.upper));
    EQUAL(TLIBCUnicodeUTF8StrUpper(each.text, upper, length + 1), length);
    EQUAL(upper, each.upper);
    EQUAL(TLIBCUnicodeUTF8StrCaseCmp(each.text, each.upper), 0);
    EQUAL(TLIBCUnicodeUTF8StrUpper(each.text, upper, length), -1);
    EQUAL(TLIBCErrGet(), kErrFailure);
  }
}

TEST("texts that differ in more than case are ordered") {
  const struct {
    const char *less, *greater;
  } cases[] = {{"ab", "ABC"}, {"a", "B"}, {"A", "b"}, {"é", "\xC3"}, {"", "a"}};
  for (const auto &each : cases) {
    CHECK(TLIBCUnicodeUTF8StrCaseCmp(each.less, each.greater) < 0);
    CHECK(TLIBCUnicodeUTF8StrCaseCmp(each.greater, each.less) > 0);
  }
}

TEST("characters are counted, and broken UTF-8 is told") {
  const struct {
    const char *text;
    int characters, valid;
  } cases[] = {
      {"", 0, 1},
      {"abc", 3, 1},
      {"aé中𐐨", 4, 1},
      {"\xF4\x8F\xBF\xBF", 1, 1},
      {"\x80", 1, 0},
      {"a\xC3", 2, 0},  // cut short
      {"\xC0\x80", 2, 0},
      {"\xE0\x9F\xBF", 3, 0},  // longer than needed
      {"\xF8\x88\x80\x80\x80", 5, 0},
      {"\xED\xBF\xBF", 3, 0},  // half of a pair
  };
  for (const auto &each : cases) {
    EQUAL(TLIBCUnicodeUTF8StrCountChar(each.text), each.characters);
    EQUAL(TLIBCUnicodeIsUTF8(each.text), each.valid);
  }
  EQUAL(TLIBCUnicodeUTF8StrCountChar(nullptr), -1);
}

TEST("texts are converted between code pages and UTF-8 as a whole or not at all") {
  int system = 0;
  EQUAL(TLIBCCodePageGet(1, &system), 0);
  const int chinese = TLIBCCodepageValueParse(1, "chs");
  const struct {
    int codePage;
    const char *text, *utf8;
  } cases[] = {{system, "\x8E\x9A!", "ÄÜ!"}, {chinese, "\xD6\xD0\xCE\xC4", "中文"}};
  for (const auto &each : cases) {
    char text[16];
    const int length = static_cast<int>(strlen(each.utf8));
    EQUAL(TLIBCUnicodeStrCPToUTF8(each.codePage, each.text, text, length + 1), length);
    EQUAL(text, each.utf8);
    CHECK(TLIBCUnicodeStrCPToUTF8(each.codePage, each.text, text, length) <= 0);
    EQUAL(text, "");
    EQUAL(TLIBCUnicodeStrUTF8ToCP(each.codePage, each.utf8, text, sizeof text), strlen(each.text));
    EQUAL(text, each.text);
  }
  char text[16];
  CHECK(TLIBCUnicodeStrUTF8ToCP(system, "a中", text, sizeof text) <= 0);  // not in the code page
  EQUAL(text, "");
  CHECK(TLIBCUnicodeStrCPToUTF8(99999, "a", text, sizeof text) <= 0);
  CHECK(TLIBCCodepageValueParse(1, "xyz") < 0);
  char word[8];
  for (const char *language : {"enu", "ger", "fre", "ita", "spn", "jpn", "krn", "rus", "cht", "plk", "trk", "tha"})
    EQUAL(TLIBCUnicodeStrCPToUTF8(TLIBCCodepageValueParse(1, language), "word", word, sizeof word), 4);
}
