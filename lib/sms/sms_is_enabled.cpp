#include "common/common.h"

#include "sms/sms_internal.h"

int TEBOSmsIsEnabled() {
  const SmsConf conf(TEBOSmsConfGet());
  if (!conf) return FAILED_BY("Fail to get sms configuration!!"), 0;
  return conf->enable;
}
