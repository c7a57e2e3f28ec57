#include "common/common.h"

#include "sms/sms_internal.h"

TEBOSMS_PROVIDER *TEBOSmsProviderGet(const char *name) {
  const AsRoot root;
  if (!name) return RECORD(kErrBadParameter);
  StringHash section;
  SmsProvider provider(static_cast<TEBOSMS_PROVIDER *>(calloc(1, sizeof(TEBOSMS_PROVIDER))));
  if (!section || !provider) return FAIL(kErrNoMemory, "Out of memory!!");
  const char *file = nullptr;
  int count = 0;
  for (const char *each : {kSmsSettings, kSmsDefaults}) {
    file = each;
    count = TLIBCFileGetSection(file, name, &section.get);
    if (count < 0) return FAILED_BY("TLIBCFileGetSection() failed!! szFile=[%s]", file);
    if (count > 0) break;
  }
  if (count == 0) return RECORD(kErrSectionAbsent);
  if (!HasSmsKeys(section, {"port", "url", "template", "sepchar", "needssl"}, file)) return nullptr;
  provider->port = atoi(section["port"]);
  provider->needSsl = strcmp(section["needssl"], "yes") == 0;
  if (!CopySmsTexts({{&provider->name, name},
                     {&provider->url, section["url"]},
                     {&provider->urlTemplate, section["template"]},
                     {&provider->sepChar, section["sepchar"]}}))
    return nullptr;
  return provider.release();
}

void TEBOSmsProviderFree(TEBOSMS_PROVIDER *provider) {
  if (!provider) return;
  for (char *text : {provider->name, provider->sepChar, provider->url, provider->urlTemplate}) free(text);
  free(provider);
}
