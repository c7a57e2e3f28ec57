#include "common/common.h"

#include <tebosdk/smart.h>

#include "common/kernel/scsi.h"

namespace {

struct Texts {
  std::string firmware, serial;
};

// ATA disks store texts with the second character of each word first, filled up with blanks.
std::string AtaText(uint8_t *words, size_t size) {
  for (size_t i = 0; i < size; i += 2) TEBOSmartEndianSwap2(words + i);
  return {reinterpret_cast<char *>(words), size};
}

// Disks that take no ATA commands, as many on USB, tell both in the answers to a SCSI inquiry.
bool Inquire(const char *disk, Texts *texts) {
  constexpr uint8_t kInquiry = 0x12, kSerialPage = 0x80, kSize = 255;
  constexpr uint8_t standard[6] = {kInquiry, 0, 0, 0, kSize}, serial[6] = {kInquiry, 1, kSerialPage, 0, kSize};
  const AsRoot root;
  const Fd fd = Open(disk, O_RDONLY | O_NONBLOCK);
  char answer[4 + kSize] = {};
  ScsiSense sense;
  if (!fd || !SendScsiCommand(fd.Get(), standard, sizeof standard, answer, kSize, &sense)) return false;
  texts->firmware.assign(answer + 32, 4);
  const bool sent = SendScsiCommand(fd.Get(), serial, sizeof serial, answer, kSize, &sense);
  if (!sent || static_cast<uint8_t>(answer[1]) != kSerialPage) return false;  // some give the standard answer again
  texts->serial.assign(answer + 4, static_cast<uint8_t>(answer[3]));
  return true;
}

bool Write(const std::string &text, char *buffer, size_t size) { return CopyText(buffer, size, Trim(text.c_str())); }

}  // namespace

int SmartFirmAndSerialRead(const char *disk, char *firmware, size_t firmwareSize, char *serial, size_t serialSize) {
  const AsRoot root;
  if (!disk || !firmware || firmwareSize < 8 || !serial || serialSize < 20) {
    return FAIL(kErrBadParameter, "bad parameter");
  }
  uint8_t identity[512];
  Texts texts;
  if (SmartIdentifyRead(disk, identity) == 0)
    texts = {AtaText(identity + 46, 8), AtaText(identity + 20, 20)};
  else if (!Inquire(disk, &texts))
    return FAILED("AtaSmartFirmAndSerialRead fail");
  return Write(texts.firmware, firmware, firmwareSize) && Write(texts.serial, serial, serialSize)
             ? 0
             : RECORD(kErrTooSmall);
}
