#include <tebosdk/encoding.h>

#include "tests/test.h"

static std::string Hex(const unsigned char *bytes, int count) {
  std::string text;
  for (int i = 0; i < count; i++) text += Format("%02X", bytes[i]);
  return text;
}

TEST("Windows password hashes equal those of the clients") {
  const struct {
    std::string password;
    const char *lm, *nt;
  } cases[] = {
      {"", "AAD3B435B51404EEAAD3B435B51404EE", "31D6CFE0D16AE931B73C59D7E0C089C0"},
      {"password", "E52CAC67419A9A224A3B108F3FA6CB6D", "8846F7EAEE8FB117AD06BDD830B7586C"},
  };
  for (const auto &each : cases) {
    unsigned char hash[16];
    char text[33];
    EQUAL(TLIBSmbNtEncrypt(each.password.c_str(), text, sizeof text), 0);
    EQUAL(text, each.nt);
    EQUAL(TLIBSmbLmHash(each.password.c_str(), hash, sizeof hash), 0);
    EQUAL(Hex(hash, 16), each.lm);
  }
}

TEST("a password is hashed from its first 127 characters, surrogate pairs whole") {
  char whole[33], cut[33], emoji[33];
  TLIBSmbNtEncrypt(std::string(200, 'a').c_str(), whole, sizeof whole);
  TLIBSmbNtEncrypt(std::string(127, 'a').c_str(), cut, sizeof cut);
  EQUAL(whole, cut);
  EQUAL(TLIBSmbNtEncrypt((std::string(126, 'a') + "\xF0\x9F\x94\x91").c_str(), whole, sizeof whole), 0);
  TLIBSmbNtEncrypt(std::string(126, 'a').c_str(), cut, sizeof cut);
  EQUAL(whole, cut);
  EQUAL(TLIBSmbNtEncrypt("\xF0\x9F\x94\x91key", emoji, sizeof emoji), 0);
  EQUAL(emoji, "08636AD2DBBE22210305DB7278DE577F");
}

TEST("a password that is no UTF-8 is refused") {
  char text[33];
  unsigned char hash[16];
  for (const char *password : {"caf\xE9", "a\x80", "\xC0\xAF", "\xED\xA0\x80", "\xF5\x80\x80\x80", "end\xE2\x82"})
    CHECK(TLIBSmbNtEncrypt(password, text, sizeof text) < 0 && TLIBSmbLmHash(password, hash, sizeof hash) < 0);
}

TEST("Base64 is encoded in whole groups that fit") {
  const struct {
    std::string input;
    int size, stop;
    const char *text;
  } cases[] = {{"abc", 32, 0, "YWJj"},
               {"ab", 32, 0, "YWI="},
               {"a", 32, 0, "YQ=="},
               {"abcdef", 8, 0, "YWJj"},
               {std::string("abc\0def", 7), 32, 1, "YWJj"},
               {std::string("abc\0def", 7), 32, 0, "YWJjAGRlZg=="}};
  for (const auto &each : cases) {
    char text[32];
    EQUAL(SzBase64EncodeFull(each.input.data(), static_cast<int>(each.input.size()), text, 0, each.size, 0, each.stop),
          1);
    EQUAL(text, each.text);
  }
  EQUAL(SzBase64EncodeBuffer("abc\0def", 7), "YWJjAGRlZg==");
  EQUAL(SzBase64EncodeOneLine("abc\0def", 7), "YWJj");
  EQUAL(strlen(SzBase64EncodeBuf(std::string(3000, 'x').c_str(), 3000, 0)), 3068);
  EQUAL(CBase64Table(64 + 62), '+');
}

TEST("Base64 is decoded as far as it is sound") {
  const struct {
    const char *text;
    size_t room;
    int whole;
    const char *bytes;
  } cases[] = {{"", 9, 1, ""},      {"YWJj", 9, 1, "abc"}, {"YWI=", 9, 1, "ab"}, {"YWI", 9, 0, "ab"},
               {"YW=I", 9, 0, "a"}, {"YQ==", 9, 1, "a"},   {"YQ=", 9, 0, "a"},   {"YWJjYQ==x", 9, 0, "abca"},
               {"YW*j", 9, 0, "a"}, {"YWJj", 2, 0, "ab"},  {"=", 9, 0, ""}};
  for (const auto &each : cases) {
    char bytes[10] = {};
    size_t size = each.room;
    EQUAL(TEBOEncodingBase64Decode(each.text, strlen(each.text), bytes, &size), each.whole);
    EQUAL(std::string(bytes, size), each.bytes);
  }
}

TEST("Japanese special characters go to the Mac and back") {
  EQUAL(TLIBDcharDos2Mac(0x8740), 0x8540);
  EQUAL(TLIBDcharDos2Mac(0xF046), 0x8564);
  EQUAL(TLIBDcharDos2Mac(0xF173), 0xED95);
  EQUAL(TLIBDcharDos2Mac(0x889F), 0x889F);
  for (const auto &pair : rg932DosMac) EQUAL(TLIBDcharMac2Dos(TLIBDcharDos2Mac(pair.dos)), pair.dos);
  char text[] = "a\x88\x9F\x87\x40\xFA\x40z", mac[16];
  EQUAL(SzTLIBStrUnix2MacIE(text, mac), "a\x88\x9F\x85\x40\x85\xB3z");
  EQUAL(SzTLIBStrMacIE2Unix(mac, nullptr), text);
}

TEST("Shift_JIS becomes JIS X 0208") {
  const unsigned char cases[][4] = {{0xE0, 0x40, 0x5F, 0x21}, {0x9F, 0x40, 0x5D, 0x21}, {0x82, 0xA0, 0x24, 0x22},
                                    {0x88, 0x9F, 0x30, 0x21}, {0x81, 0x7F, 0x81, 0x7F}, {0xF0, 0x40, 0xF0, 0x40}};
  for (const auto &each : cases) {
    unsigned char first = each[0], second = each[1];
    EQUAL(ErrConvertSJIStoJIS(&first, &second), 0);
    EQUAL(first, each[2]);
    EQUAL(second, each[3]);
  }
}

TEST("only named Latin-1 entities are decoded") {
  char text[] = "caf&eacute; &amp; &#233; &yuml;&nosuch; R&D &copy";
  EQUAL(TLIBILatinDecode(text), 0);
  EQUAL(text, "caf\xE9 &amp; &#233; \xFF&nosuch; R&D &copy");
  std::string large(3000000, '&');  // a page that somebody sends, read in a moment
  EQUAL(TLIBILatinDecode((large += "copy;").data()), 0);
  EQUAL(large.find('\xA9'), 2999999);
}

TEST("URI components are percent-encoded") {
  char text[16];
  EQUAL(TEBOEncodingURIEncode("a b/c~", text, sizeof text), 10);
  EQUAL(text, "a%20b%2Fc~");
  EQUAL(TEBOEncodingURIEncode(nullptr, text, sizeof text), 0);
  EQUAL(TEBOEncodingURIEncode("\xC3\xA9", text, 6), -1);
  EQUAL(text, "%C3%A");
}
