// Waking the machine by a packet: the interface's driver is told by which, and the front panel keeps the power on for it.
#include "common/common.h"

#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "net/net_internal.h"

namespace {

constexpr char kOff[] = "d";

std::string LettersKey(const std::string &interface) { return interface + "_wol_options"; }
std::string LettersToEnable() { return KeyValue(kDefaults, "wol_enabled_options").value_or(""); }

bool SetWakePower(bool on) { return WriteInto("/dev/ttyS1", on ? "l\n" : "k\n"); }

// The packets that wake the machine, by the letters of the ethtool program.
std::optional<uint32_t> ToMask(std::string_view letters) {
  constexpr std::string_view kLetters = "pumbags";
  uint32_t mask = 0;
  for (const char letter : letters) {
    const size_t bit = kLetters.find(letter);
    if (letter == *kOff)
      mask = 0;
    else if (bit == std::string_view::npos)
      return FAIL(kErrBadParameter, "Failed to parse wake-on-lan options"), std::nullopt;
    else
      mask |= 1U << bit;
  }
  return mask;
}

int TellDriver(const char *interface, uint32_t mask) {
  const Fd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) return FAIL(kErrSocket, "Cannot get control socket");
  ethtool_wolinfo settings{};
  ifreq request{};
  CopyText(request.ifr_name, sizeof request.ifr_name, interface);
  request.ifr_data = reinterpret_cast<char *>(&settings);
  settings.cmd = ETHTOOL_GWOL;
  if (ioctl(socket.Get(), SIOCETHTOOL, &request) != 0)
    return FAIL(kErrIoctl, "Cannot get current wake-on-lan settings");
  settings.cmd = ETHTOOL_SWOL;
  settings.wolopts = mask;
  if (ioctl(socket.Get(), SIOCETHTOOL, &request) != 0) return FAIL(kErrIoctl, "Cannot set new wake-on-lan settings");
  return 0;
}

// Whether another of the machine's own ports is to wake it.
bool IsPowerNeeded(const char *interface, int ports) {
  for (int i = 0; i < ports; i++) {
    const std::string other = "eth" + std::to_string(i);
    if (other != interface && TEBONetWOLIsEnabled(other.c_str())) return true;
  }
  return false;
}

}  // namespace

int TEBONetWOLIsEnabled(const char *interface) {
  const AsRoot root;
  if (INVALID(!interface)) return 0;
  if (!TLIBCSupportGet("support_wol")) return 0;
  const auto letters = KeyValue(kSettings, LettersKey(interface).c_str());
  return letters && *letters != kOff;
}

int TEBONetWOLEnable(const char *interface, int enable) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface))) return -1;
  if (!TLIBCSupportGet("support_wol")) return FAIL(kErrNotSupported, "Wake-on-lan isn't supported.");
  const std::string letters = enable ? LettersToEnable() : kOff;
  if (letters.empty()) return FAIL(kErrKeyAbsent, "Miss wake-on-lan enable options.");
  const auto mask = ToMask(letters);
  if (!mask) return FAILED("Failed to set wake-on-lan %s %s", interface, letters.c_str());
  const int ports = TEBONetInternalLanNumGet();
  if (ports < 1) return FAIL(kErrFailure, "failed to get internal lan number ");
  if ((enable || !IsPowerNeeded(interface, ports)) && !SetWakePower(enable))
    return FAIL(kErrWrite, enable ? "Failed to set wake-on-lan power" : "Failed to disable wake-on-lan power");
  if (TellDriver(interface, *mask) < 0) return FAILED("Failed to set wake-on-lan %s %s", interface, letters.c_str());
  if (SetSetting(LettersKey(interface).c_str(), letters) < 0)
    return FAILED("Set [%s=%s] failed(0X%X).", LettersKey(interface).c_str(), letters.c_str(), TLIBCErrGet());
  return 0;
}
