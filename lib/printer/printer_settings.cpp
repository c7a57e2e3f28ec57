#include "common/common.h"

#include "common/turn.h"
#include "printer/printer_internal.h"

int ReadPrinterSettings(const char *printerId, StringHash *settings, Place caller) {
  const AsRoot root;
  if (!*settings) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kPrinterConf, printerId, &settings->get) < 0) {
    LogLine(LOG_ERR, caller.file, caller.line, "TLIBCFileGetSection() failed!! szFile=[%s], teboerr=[0x%04X]",
            kPrinterConf, static_cast<unsigned>(TLIBCErrGet()));
    return -1;
  }
  return TLIBCSzHashPairNum(settings->get) < 1 ? RECORD(kErrSectionAbsent) : 0;
}

int SetPrinterSettings(const std::string &section, const PrinterSettings &set, const char *remove, Place caller) {
  constexpr char kFormat[] = "\t%s = %s\n";
  const AsRoot root;
  const Turn lock(kPrinterConf, 30, caller);
  if (!lock) return -1;
  const Fd file = Open(kPrinterConf, O_RDONLY | O_CREAT, 0600);
  if (!file || fchmod(file.Get(), 0600) != 0)  // it was open to all, and may hold an account
    return FAIL_AT(caller, kErrOpen, "Failed to open %s, errno=%m", kPrinterConf);
  StringHash settings;
  if (!settings) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kPrinterConf, section.c_str(), &settings.get) < 0) return -1;
  for (const auto &[key, value] : set)
    if (!settings.Set(key, value.c_str())) return RECORD(kErrNoMemory);
  if (remove) TLIBCSzHashRemoveKey(settings.get, remove);
  const char *step = "TLIBCFileAddSection";
  int result = TLIBCFileAddSection(kPrinterConf, section.c_str(), settings.get, kFormat);
  if (result == 0) {
    step = "TLIBCFileSetSection";
    result = TLIBCFileSetSection(kPrinterConf, section.c_str(), nullptr, settings.get, kFormat);
  }
  if (result > 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "%s failed.(0x%04X)", step, static_cast<unsigned>(TLIBCErrGet()));
  return -1;
}
