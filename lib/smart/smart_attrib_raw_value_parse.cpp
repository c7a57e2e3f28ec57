#include "common/common.h"

#include <tebosdk/smart.h>

namespace {

// The number that these bytes of an attribute make up, the highest first: a digit is a raw byte.
uint64_t Assemble(const SMART_ATTRIBUTE &attribute, std::string_view bytes) {
  uint64_t value = 0;
  for (const char byte : bytes) {
    value <<= 8;
    if (byte == 'r')
      value |= attribute.reserved;
    else if (byte == 'v')
      value |= attribute.current;
    else if (byte == 'w')
      value |= attribute.worst;
    else
      value |= attribute.raw[byte - '0'];
  }
  return value;
}

std::string_view BytesOf(std::string_view format) {
  if (format == "msec24hour32") return "r543210";
  if (format == "raw64" || format == "hex64") return "543210wv";
  return "543210";
}

int64_t Write(char *text, uint64_t value) {
  const auto number = static_cast<int64_t>(value);
  CopyText(text, 21, std::to_string(number));
  return number;
}

}  // namespace

int64_t SmartAttribRawValueParse(char *text, const SMART_ATTRIBUTE *attribute) {
  if (!text || !attribute) return FAIL(kErrBadParameter, "Invalid input !");
  const bool temperature = attribute->id == 190 || attribute->id == 194;
  return Write(text, Assemble(*attribute, temperature ? "0" : "543210"));
}

int64_t SmartAttribRawValueParseByFormat(char *text, const SMART_ATTRIBUTE *attribute, const char *format) {
  if (!text || !attribute || !format) return FAIL(kErrBadParameter, "Invalid input !");
  const uint64_t value = Assemble(*attribute, BytesOf(format));
  switch (attribute->id) {
    case 9:  // hours: some disks count minutes or milliseconds above them
      return Write(text, value & 0xFFFFFFFF);
    case 3:  // these keep an average or a second count above the low word
    case 5:
    case 196:
      return Write(text, value & 0xFFFF);
    case 190:  // the lowest and highest temperatures are above the present one
    case 194:
      return Write(text, attribute->raw[0]);
    default:
      return Write(text, value);
  }
}
