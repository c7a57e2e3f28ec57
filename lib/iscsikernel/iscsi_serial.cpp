// The serial number under which initiators know a LUN again: it follows from the LUN's name and the machine.
#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/system.h>

#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr char kDns[] = "6ba7b810-9dad-11d1-80b4-00c04fd430c8";

ISCSI_UUID FromMac(const uint8_t mac[6]) {
  ISCSI_UUID space{};
  // The address over and over, its numbers read as a machine with the low byte first does.
  const auto byte = [mac](int place) { return static_cast<uint32_t>(mac[place % 6]); };
  space.time_low = byte(0) | byte(1) << 8 | byte(2) << 16 | byte(3) << 24;
  space.time_mid = static_cast<uint16_t>(byte(4) | byte(5) << 8);
  space.time_hi_and_version = static_cast<uint16_t>(byte(6) | byte(7) << 8);
  space.clock_seq_hi_and_reserved = mac[2];
  space.clock_seq_low = mac[3];
  for (int place = 0; place < 6; place++) space.node[place] = mac[(place + 4) % 6];
  return space;
}

ISCSI_UUID Swapped(ISCSI_UUID uuid) {  // between the machine's numbers and those of the network
  uuid.time_low = htonl(uuid.time_low);
  uuid.time_mid = htons(uuid.time_mid);
  uuid.time_hi_and_version = htons(uuid.time_hi_and_version);
  return uuid;
}

}  // namespace

int TEBOiSCSINameSpace(ISCSI_UUID *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  uint8_t mac[6];
  if (TLIBSystemFirstVenderMacAddrGet(mac) >= 0) {
    *space = FromMac(mac);
    return 0;
  }
  LOG(LOG_ERR, "failed to Get MacAddr, Use default %s", kDns);
  *space = {0x6BA7B810, 0x9DAD, 0x11D1, 0x80, 0xB4, {0x00, 0xC0, 0x4F, 0xD4, 0x30, 0xC8}};
  return 0;
}

int TEBOiSCSINameSpaceFromMac(ISCSI_UUID *space, const char *text) {
  if (!space || !text) return FAIL(kErrBadParameter, "Bad parameters");
  uint8_t mac[6];
  bool right = strlen(text) == 17;
  for (int place = 0; right && place < 6; place++) {
    const std::string_view digits(text + place * 3, 2);
    const auto byte = digits.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos
                          ? ParseNumber<uint8_t>(digits, 16)
                          : std::nullopt;
    right = byte && (place == 5 || text[place * 3 + 2] == ':');
    mac[place] = byte.value_or(0);
  }
  if (!right) return FAIL(kErrMalformed, "Failed to sscanf MAC:%s", text);
  *space = FromMac(mac);
  return 0;
}

void TEBOiSCSIFormatUUIDV3V5(ISCSI_UUID *uuid, const uint8_t hash[16], int version) {
  memcpy(uuid, hash, sizeof *uuid);
  *uuid = Swapped(*uuid);
  uuid->time_hi_and_version = static_cast<uint16_t>((uuid->time_hi_and_version & 0x0FFF) | version << 12);
  uuid->clock_seq_hi_and_reserved = (uuid->clock_seq_hi_and_reserved & 0x3F) | 0x80;
}

int TEBOiSCSIUUID2String(char *text, int size, ISCSI_UUID uuid) {
  return snprintf(text, static_cast<size_t>(size), "%8.8x-%4.4x-%4.4x-%2.2x%2.2x-%2.2x%2.2x%2.2x%2.2x%2.2x%2.2x",
                  uuid.time_low, uuid.time_mid, uuid.time_hi_and_version, uuid.clock_seq_hi_and_reserved,
                  uuid.clock_seq_low, uuid.node[0], uuid.node[1], uuid.node[2], uuid.node[3], uuid.node[4],
                  uuid.node[5]);
}

int TEBOiSCSIUUIDGenMD5FromName(char *serial, int size, const ISCSI_LUN_STRUCT *lun, const char *mac) {
  if (!serial || size < 37 || !lun) return FAIL(kErrBadParameter, "Bad parameters");
  ISCSI_UUID space;
  if ((mac ? TEBOiSCSINameSpaceFromMac(&space, mac) : TEBOiSCSINameSpace(&space)) < 0)
    return FAILED("Failed to get nameSpace from Mac:%s", mac ? mac : "");
  space = Swapped(space);
  ISCSI_MD5_CTX context;
  TEBOiSCSIMD5Init(&context);
  TEBOiSCSIMD5Update(&context, &space, sizeof space);
  TEBOiSCSIMD5Update(&context, lun->name, static_cast<uint32_t>(strlen(lun->name)));
  uint8_t hash[16];
  TEBOiSCSIMD5Final(hash, &context);
  TEBOiSCSIFormatUUIDV3V5(&space, hash, 3);
  return TEBOiSCSIUUID2String(serial, size, space) == 36 ? 0 : -1;
}
