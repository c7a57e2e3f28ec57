#include "common/common.h"

#include "sms/sms_internal.h"

int TEBOSmsGet(TEBOSMS *sms) {
  if (!sms) return FAIL(kErrBadParameter, "Bad parameter.");
  const SmsConf conf(TEBOSmsConfGet());
  if (!conf) return FAILED_BY("TEBOSmsConfGet() failed!!");
  const SmsProvider provider(TEBOSmsProviderGet(conf->server));
  if (!provider) return FAILED_BY("TEBOSmsProviderGet(%s) failed!!", conf->server);
  const std::string phone1 = std::string(conf->phone1Code) + conf->phone1Number;
  const std::string phone2 = std::string(conf->phone2Code) + conf->phone2Number;
  TEBOSMS filled = {};
  if (!CopySmsTexts({{&filled.phone1, phone1.c_str()}, {&filled.phone2, phone2.c_str()}}))
    return TEBOSmsFree(&filled), -1;
  filled.provider = std::exchange(provider->name, nullptr);
  filled.urlTemplate = std::exchange(provider->urlTemplate, nullptr);
  filled.sepChar = std::exchange(provider->sepChar, nullptr);
  filled.user = std::exchange(conf->user, nullptr);
  filled.password = std::exchange(conf->password, nullptr);
  filled.port = provider->port;
  filled.needSsl = provider->needSsl;
  filled.intervalMinutes = conf->interval;
  filled.intervalOn = conf->interval > 0;
  *sms = filled;
  return 0;
}

void TEBOSmsFree(TEBOSMS *sms) {
  if (!sms) return;
  for (char **text : {&sms->provider, &sms->urlTemplate, &sms->sepChar, &sms->user, &sms->password, &sms->phone1,
                      &sms->phone2, &sms->textFolder})
    free(std::exchange(*text, nullptr));
}

int TEBOSmsSetTextDir(TEBOSMS *sms, const char *folder) {
  if (INVALID(!sms || !folder)) return -1;
  char *copy = strdup(folder);
  if (!copy) return RECORD(kErrNoMemory);
  free(std::exchange(sms->textFolder, copy));
  return 0;
}
