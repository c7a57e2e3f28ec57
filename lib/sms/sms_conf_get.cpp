#include "common/common.h"

#include <tebosdk/crypt.h>

#include "sms/sms_internal.h"

TEBOSMS_CONF *TEBOSmsConfGet() {
  const AsRoot root;
  StringHash section;
  SmsConf conf(static_cast<TEBOSMS_CONF *>(calloc(1, sizeof(TEBOSMS_CONF))));
  if (!section || !conf) return FAIL(kErrNoMemory, "Out of memory!!");
  struct stat file;
  if (stat(kSmsSettings, &file) == 0 && file.st_mode & 077) chmod(kSmsSettings, 0600);  // it was once open to all
  const int count = TLIBCFileGetSection(kSmsSettings, kSmsSection, &section.get);
  if (count < 0) return FAILED_BY("Fail to get sms configuration. szFile=[%s]", kSmsSettings);
  if (count == 0) return RECORD(kErrSectionAbsent);
  if (!HasSmsKeys(
          section,
          {"sms_enable", "server", "user", "passwd", "phone1code", "phone1num", "phone2code", "phone2num", "interval"},
          kSmsSettings))
    return nullptr;
  char password[193];
  if (!TLIBCryptSzDecrypt(section["passwd"], password, sizeof password)) return FAILED("TLIBCryptSzDecrypt failed");
  conf->enable = strcmp(section["sms_enable"], "yes") == 0;
  conf->interval = atoi(section["interval"]);
  if (!CopySmsTexts({{&conf->server, section["server"]},
                     {&conf->user, section["user"]},
                     {&conf->password, password},
                     {&conf->phone1Code, section["phone1code"]},
                     {&conf->phone1Number, section["phone1num"]},
                     {&conf->phone2Code, section["phone2code"]},
                     {&conf->phone2Number, section["phone2num"]}}))
    return nullptr;
  return conf.release();
}

void TEBOSmsConfFree(TEBOSMS_CONF *conf) {
  if (!conf) return;
  for (char *text : {conf->server, conf->user, conf->password, conf->phone1Code, conf->phone1Number, conf->phone2Code,
                     conf->phone2Number})
    free(text);
  free(conf);
}
