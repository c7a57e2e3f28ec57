#include "common/common.h"

#include <tebosdk/external.h>

static std::optional<int> Bits(const char *file, const char *key) {
  return ParseNumber(KeyValue(file, key).value_or(""), 16);
}

int TEBOBuzzerOffConfigGet() { return Bits(kSettings, "buzzeroffcfg").value_or(0); }
int TEBOBuzzerOffEnableBitGet() { return Bits(kDefaults, "buzzeroffen").value_or(0); }

int TEBOBuzzerOffConfigSet(int bits, int on) {
  constexpr int kReloadSettings = 49;
  const int now = TEBOBuzzerOffConfigGet(), wanted = on ? now | bits : now & ~bits;
  if (TLIBCFileSetKeyValue(kSettings, "buzzeroffcfg", Format("0x%x", wanted).c_str(), "%s=\"%s\"\n") != 1) return -1;
  return TLIBHwevdNotify(kReloadSettings);
}

int TEBOBuzzerCurrentBitmapGet() {
  const auto bits = Bits("/tmp/buzzerCurrentBitMap", "buzzerCurrentBitMap");
  if (!bits) LOG(LOG_ERR, "CszBuf't get the current buzzer bitmap");
  return bits.value_or(0);
}
