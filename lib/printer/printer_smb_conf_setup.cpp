#include "common/common.h"

#include "common/samba/samba_global.h"
#include "printer/printer_internal.h"

void TellSambaOfPrinters() {
  if (TLIBCBlProcessIsAlive("smbd")) Run({"/usr/bin/smbcontrol", "-s", kSambaConf, "all", "reload-config"});
}

int PrinterSmbConfSetup() {
  // TEBOPrinterIsActive counts them all, also the one that today's Samba passes over.
  constexpr char kShare[] =
      "[printers]\n"
      "\tcomment = All Printers\n\tpath = /var/services/printer\n"
      "\tbrowseable = no\n\tpublic = yes\n"
      "\tguest ok = yes\n\twritable = yes\n"
      "\tprintable = yes\n\tprinter admin = @users\n";
  const AsRoot root;
  const auto isThere = [](std::string text) { return !SambaSection(std::move(text), "printers").Lines().empty(); };
  if (isThere(ReadFile(kSambaConf).value_or(""))) return 0;
  {
    const FileLock lock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 600);
    if (!lock) return RECORD(kErrLock);
    const auto add = [&](std::string &text) {
      if (isThere(text)) return false;  // others have just made it
      text.insert(EndSambaLine(text, text.size()), kShare);
      return true;
    };
    if (const int code = ChangeFile(kSambaConf, add, {.create = true}))
      return FAIL(code, "Failed to add the printers to %s, errno=%m", kSambaConf);
  }
  TellSambaOfPrinters();
  return 0;
}
