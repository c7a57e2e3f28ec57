#include "common/common.h"

#include "common/alerts/mail_texts.h"
#include "sms/sms_internal.h"

int TEBOSmsProviderSet(const TEBOSMS_PROVIDER *provider, const char *oldName) {
  const AsRoot root;
  if (!provider || !IsSet(provider->name) || strcmp(provider->name, kSmsSection) == 0) return RECORD(kErrBadParameter);
  StringHash section;
  const std::string port = std::to_string(provider->port);
  const std::pair<const char *, const char *> values[] = {
      {"sepchar", provider->sepChar},
      {"url", provider->url},
      {"template", provider->urlTemplate},
      {"port", port.c_str()},
      {"needssl", provider->needSsl ? "yes" : "no"},
  };
  for (const auto &[key, value] : values)
    if (!section || !section.Set(key, value ? value : "")) return RECORD(kErrNoMemory);
  if (!oldName) {
    if (WriteSmsSection(nullptr, provider->name, section) < 0)
      return FAILED_BY("Fail to add a new sms provider configuration!! szFile=[%s], szNewServer=[%s]", kSmsSettings,
                       provider->name);
    return 0;
  }
  const SmsLock lock;
  if (!lock) return -1;
  if (!HasSmsSection(kSmsSettings, oldName) && !HasSmsSection(kSmsDefaults, oldName)) return RECORD(kErrSectionAbsent);
  char inUse[256] = "";
  {
    const KeepRecord keep;
    TLIBCFileGetSectionValue(kSmsSettings, kSmsSection, kSmsServer, inUse, sizeof inUse);
  }
  const bool sends = strcmp(inUse, oldName) == 0 && strcmp(oldName, provider->name) != 0;
  // Messages always have a provider: the new one is there before the settings name it, and the old one until then.
  if (WriteSmsSection(sends ? nullptr : oldName, provider->name, section) < 0 ||
      (sends && (TLIBCFileSetSectionValue(kSmsSettings, kSmsSection, kSmsServer, provider->name, kSmsLine) < 0 ||
                 TLIBCFileRemoveSection(kSmsSettings, oldName) < 0)))
    return FAILED_BY("Fail to update sms provider configuration!! szFile=[%s], szOldServer=[%s], szNewServer=[%s]",
                     kSmsSettings, oldName, provider->name);
  return 0;
}
