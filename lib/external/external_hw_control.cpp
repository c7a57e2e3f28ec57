/*
 * Passes a control code on by one of two ways: as bytes over the serial line where
 * TLIBCSupportUart2() holds, otherwise in an ioctl to the BIOS driver. On the serial way
 * FindCommand chooses the bytes, and the caller's data is not used.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

namespace {

struct PanelCommand {
  int code;
  const char *bytes;
  useconds_t delay;  // before they are sent
};

constexpr PanelCommand kCommands[] = {
    {0x4002, "4", 0},   {0x4003, "5", 0},   {0x5100, "B", 0},   {0x5101, "\x40", 0},    {0x5102, "A", 0},
    {0x5200, "8", 0},   {0x5201, ":", 0},   {0x5202, ";", 0},   {0x5203, "7", 0},       {0x5204, "9", 0},
    {0x5205, "LA1", 0}, {0x5206, "LA2", 0}, {0x5207, "LA3", 0}, {0x5301, "3", 1200000}, {0x5302, "2", 600000},
    {0x5400, "1", 0},   {0x5500, "q", 0},   {0x5600, "p", 0},   {0x5700, "s", 0},       {0x5701, "r", 0},
    {0x5800, "u", 0},   {0x5801, "t", 0},
};

PanelCommand FindCommand(int code) {
  for (const auto &command : kCommands)
    if (command.code == code) return command;
  // The second byte alone decides for codes outside the table: 0x0803 and 0x10FF both give "8".
  switch (code >> 8 & 0xFF) {
    case 0x08:
    case 0x10:
      return {code, "8", 0};
    case 0x09:
    case 0x11:
      return {code, ";", 0};
    default:
      return {code, "", 0};  // a zero byte
  }
}

// The error record stays as it was: the panel is told of changes that have been made already.
int SendToPanel(const PanelCommand &command) {
  // The pause comes before the line is opened, so the line isn't held during it.
  if (command.delay) Pause(command.delay);
  const Fd line = Open("/dev/ttyS1", O_RDWR | O_NOCTTY);
  if (!line) return LOG(LOG_ERR, "open uart2 error, error=(%d)%s", errno, strerror(errno)), -1;
  if (TLIBCConfigUart2(line.Get()) < 0) return -1;
  // The minimum of 1 makes an empty string send its terminating zero, which is what an unknown
  // code comes to.
  const std::string_view bytes(command.bytes, std::max<size_t>(strlen(command.bytes), 1));
  if (!WriteAll(line.Get(), bytes))
    return LOG(LOG_ERR, "write to uart2 error, error=(%d)%s", errno, strerror(errno)), -1;
  return 0;
}

int SendToBios(int code, int length, const char *data) {
  BiosControl control = {code, length, {}};
  // The copy ends at a zero in the data, at length, or one byte before the end of control.data.
  // The rest is zero already, so the text stays terminated.
  if (data)
    memcpy(control.data, data, strnlen(data, std::min<size_t>(static_cast<size_t>(length), sizeof control.data - 1)));
  const Fd bios(OpenBiosDev());
  return bios ? ioctl(bios.Get(), BIOS_CONTROL, &control) : -1;
}

}  // namespace

int TEBOHWExternalControl(int code, int length, const char *data) {
  const AsRoot root;
  if (!data && length != 0) return -1;
  // A negative length must not get to SendToBios: cast to size_t it would be huge, and the
  // caller's data would no longer limit the copy.
  if (length < 0) return 0;
  return TLIBCSupportUart2() ? SendToPanel(FindCommand(code)) : SendToBios(code, length, data);
}
