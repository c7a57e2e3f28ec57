#include "common/common.h"

#include "sms/sms_internal.h"

PTLIBSZLIST TEBOSmsProviderEnum() {
  const AsRoot root;
  StringList providers, own;
  if (!providers || !own) return RECORD(kErrNoMemory);
  for (const auto &[file, names] : {std::pair(kSmsDefaults, &providers), std::pair(kSmsSettings, &own)})
    if (TLIBCFileEnumSection(file, &names->get) <= 0)
      return FAILED_BY("TLIBCFileEnumSection() failed!! szFile=[%s]", file);
  const int settings = TLIBCSzListFind(providers.get, kSmsSection);
  if (settings < 0) return FAIL(kErrSectionAbsent, "SMS_CONF_SEC_NAME not found!! szFile=[%s]", kSmsDefaults);
  TLIBCSzListRemove(providers.get, settings);
  for (const char *name : own)
    if (strcmp(name, kSmsSection) != 0 && !providers.Has(name) && !providers.Push(name))
      return FAILED_BY("TLIBCSzListPush() failed!!");
  return std::exchange(providers.get, nullptr);
}
