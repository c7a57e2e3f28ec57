#include "common/common.h"

#include <tebosdk/external.h>

#include "base/change.h"
#include "common/tmp_files.h"

static std::optional<int> Bits(const std::optional<std::string> &text) {
  return ParseNumber<unsigned int>(text.value_or(""), 16);
}

int TEBOBuzzerOffConfigGet() {
  const AsRoot root;
  return Bits(KeyValue(kSettings, "buzzeroffcfg")).value_or(0);
}
int TEBOBuzzerOffEnableBitGet() {
  const AsRoot root;
  return Bits(KeyValue(kDefaults, "buzzeroffen")).value_or(0);
}

int TEBOBuzzerOffConfigSet(int bits, int on) {
  const AsRoot root;
  constexpr int kReloadSettings = 49;
  {
    const FileChange settings(kSettings, {.create = true});  // nobody else changes them meanwhile
    if (!settings) return FAIL(settings.Code(), "Failed to read %s, errno=%m", kSettings);
    const int now = TEBOBuzzerOffConfigGet(), wanted = on ? now | bits : now & ~bits;
    if (SetSetting("buzzeroffcfg", Format("0x%x", wanted)) < 0) return -1;
  }
  return TLIBHwevdNotify(kReloadSettings);
}

int TEBOBuzzerCurrentBitmapGet() {
  const AsRoot root;
  const auto bits = Bits(OwnKeyValue("/tmp/buzzerCurrentBitMap", "buzzerCurrentBitMap"));
  if (!bits) LOG(LOG_ERR, "CszBuf't get the current buzzer bitmap");
  return bits.value_or(0);
}
