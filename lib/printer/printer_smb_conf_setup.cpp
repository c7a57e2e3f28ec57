#include "common/common.h"

#include "common/samba/samba_global.h"
#include "printer/printer_internal.h"

void TellSambaOfPrinters() {
  if (TLIBCBlProcessIsAlive("smbd")) Run({"/usr/bin/smbcontrol", "-s", kSambaConf, "all", "reload-config"});
}

int PrinterSmbConfSetup() {
  constexpr char kSection[] = "printers";
  // TEBOPrinterIsActive counts them all, also the one that today's Samba passes over.
  constexpr std::pair<const char *, const char *> kShare[] = {
      {"comment", "All Printers"}, {"path", "/var/services/printer"},
      {"browseable", "no"},        {"public", "yes"},
      {"guest ok", "yes"},         {"writable", "yes"},
      {"printable", "yes"},        {"printer admin", "@users"},
  };
  const AsRoot root;
  if (!SambaSection(ReadFile(kSambaConf).value_or(""), kSection).Lines().empty()) return 0;
  StringHash share;
  for (const auto &[key, value] : kShare)
    if (!share.Set(key, value)) return RECORD(kErrNoMemory);
  {
    const FileLock lock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 600);
    if (!lock) return RECORD(kErrLock);
    if (TLIBCFileAddSection(kSambaConf, kSection, share.get, "\t%s = %s\n") < 0)  // 0: others have just made it
      return FAILED("TLIBCFileAddSection failed.(0x%04X)", static_cast<unsigned>(TLIBCErrGet()));
  }
  TellSambaOfPrinters();
  return 0;
}
