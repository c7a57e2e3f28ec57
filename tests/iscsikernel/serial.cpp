/*
 * Checks how a LUN's serial number is made: a network address gives a name space, and the MD5
 * digest of this and the LUN's name gives the UUID. The digest and the result are compared with
 * those of md5sum and uuidgen.
 */
#include <tebosdk/iscsikernel.h>

#include "tests/iscsi/records.h"

namespace {

// Returns an empty text on failure. The buffer holds 36 characters and the closing zero.
std::string Serial(const char *name, const char *mac) {
  const ISCSI_LUN_STRUCT lun = ALun(name, 1);
  char serial[37] = "";
  return TEBOiSCSIUUIDGenMD5FromName(serial, sizeof serial, &lun, mac) == 0 ? serial : "";
}

// Feeds the text in pieces of 7 bytes, which don't divide the 64-byte blocks of MD5, so pieces
// cross block borders. For 65 bytes that is nine full pieces and one of 2.
std::string Digest(const std::string &text) {
  ISCSI_MD5_CTX context;
  TEBOiSCSIMD5Init(&context);
  for (size_t place = 0; place < text.size(); place += 7)
    TEBOiSCSIMD5Update(&context, text.data() + place, static_cast<uint32_t>(std::min<size_t>(7, text.size() - place)));
  uint8_t digest[16];
  TEBOiSCSIMD5Final(digest, &context);
  std::string digits;
  for (const uint8_t byte : digest) digits += Format("%02x", byte);
  return digits;
}

}  // namespace

TEST("a LUN's serial number follows from its name and the machine") {
  // From 56 bytes on the padding needs one more block, and 64 fills a block, so the lengths lie
  // around both.
  for (const size_t length : {0, 1, 55, 56, 63, 64, 65, 200}) {
    const std::string text(length, 'x');
    Put("/tmp/text", text);
    EQUAL(Digest(text), Shell("md5sum < /tmp/text").substr(0, 32));
  }
  ISCSI_UUID space;
  char text[37];
  EQUAL(TEBOiSCSINameSpaceFromMac(&space, "02:1A:2B:3C:4D:5E"), 0);
  EQUAL(TEBOiSCSIUUID2String(text, sizeof text, space), 36);
  // The six bytes are repeated until 16 are filled, and the first three fields are shown with
  // their bytes reversed: 02 1a 2b 3c becomes 3c2b1a02.
  EQUAL(text, "3c2b1a02-5e4d-1a02-2b3c-4d5e021a2b3c");
  EQUAL(Serial("data", "02:1a:2b:3c:4d:5e"),
        Shell("uuidgen --md5 --namespace 3c2b1a02-5e4d-1a02-2b3c-4d5e021a2b3c --name data").substr(0, 36));
  CHECK(Serial("data", "02:1A:2B:3C:4D:5F") != Serial("data", "02:1A:2B:3C:4D:5E"));
  // Each form has to be refused, even "+e", which common number parsers would take.
  for (const char *mac : {"2:1a:2b:3c:4d:5e", "02-1a-2b-3c-4d-5e", "02:1a:2b:3c:4d:5e:", "02:1a:2b:3c:4d:+e", ""})
    EQUAL(Serial("data", mac), "");
  EQUAL(Serial("data", nullptr).size(), 36);
}
