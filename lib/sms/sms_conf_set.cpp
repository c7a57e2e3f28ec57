#include "common/common.h"

#include <tebosdk/crypt.h>

#include "sms/sms_internal.h"

int TEBOSmsConfSet(const TEBOSMS_CONF *conf) {
  const AsRoot root;
  if (!conf) return RECORD(kErrBadParameter);
  const SmsLock lock;
  if (!lock) return -1;
  char secret[193];
  if (!conf->password) {
    if (TLIBCFileGetSectionValue(kSmsSettings, kSmsSection, "passwd", secret, sizeof secret) != 0)
      return FAILED_BY("Fail to get sms password!!");
  } else if (!TLIBCryptSzEncrypt(conf->password, secret, sizeof secret)) {
    return FAILED("TLIBCryptSzEncrypt failed");
  }
  StringHash section;
  const std::string interval = std::to_string(conf->interval);
  const std::pair<const char *, const char *> values[] = {
      {"passwd", secret},
      {"sms_enable", conf->enable ? "yes" : "no"},
      {"phone1code", conf->phone1Code},
      {"phone1num", conf->phone1Number},
      {"phone2code", conf->phone2Code},
      {"phone2num", conf->phone2Number},
      {kSmsServer, conf->server},
      {"user", conf->user},
      {"interval", interval.c_str()},
  };
  for (const auto &[key, value] : values)
    if (!section || !section.Set(key, value ? value : "")) return RECORD(kErrNoMemory);
  if (WriteSmsSection(kSmsSection, kSmsSection, section) < 0)
    return FAILED_BY("Fail to update sms configuration!! szFile=[%s]", kSmsSettings);
  return 0;
}
