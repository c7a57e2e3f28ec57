#include "common/common.h"

#include "base/change.h"
#include "printer/printer_internal.h"

// The network printers: a line for each address, with the name of its queue.
static const char kPrinters[] = "/usr/tebo/etc/nptab";

static int SetPrinter(bool enable, const NP_CONF &conf) {
  if (enable) {
    if (TLIBCFileSetKeyValue(kPrinters, conf.address, conf.queue, "%s=\"%s\"\n") == 1) return 0;
    return FAILED("Set nptab failed, devname=%s, device=%s", conf.address, conf.queue);
  }
  const ChangeLock lock(FollowLinks(kPrinters), 10);  // the address may be another printer's this moment
  if (lock.Code()) return RECORD(lock.Code());
  if (KeyValue(kPrinters, conf.address) != conf.queue) return 0;
  return TLIBCFileRemoveKey(kPrinters, conf.address) < 0 ? RECORD(kErrUnlink) : 0;
}

int TEBOPrinterNetUpdateConf(int enable, const NP_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf || !*conf->address || !*conf->queue)) return -1;
  if (SetPrinter(enable, *conf) < 0)
    return FAILED("%s update entry %s=%s failed.(action=%d)(0x%04X)", kPrinters, conf->address, conf->queue, enable,
                  static_cast<unsigned>(TLIBCErrGet()));
  if (enable && PrinterSmbConfSetup() < 0) return FAILED_BY("update smb.conf failed, printer=%s", conf->address);
  return 0;
}

int TEBOPrinterNetNptabEnum(PTLIBSZLIST *ids) {
  const AsRoot root;
  if (INVALID(!ids || !*ids)) return -1;
  if (access(kPrinters, F_OK) != 0 && errno == ENOENT) return 0;
  StringHash printers;
  StringList addresses;
  if (!printers || !addresses) return RECORD(kErrNoMemory);
  if (TLIBCFileGetKeys(kPrinters, nullptr, &printers.get, "=") < 0 ||
      TLIBCSzHashEnumKey(printers.get, &addresses.get) < 0)
    return FAILED_BY("Failed to get network printer ID.");
  for (const char *address : addresses)
    if (TLIBCSzListPush(ids, Format("%s-%s", address, printers[address]).c_str()) < 0) return RECORD(kErrNoMemory);
  return 0;
}

int PrinterEnumCount() {
  StringList ids;
  if (!ids) return RECORD(kErrNoMemory);
  if (TEBOPrinterProcUsbtabIdEnum(&ids.get) < 0) return FAILED_BY("enum USB printer id failed");
  if (TEBOPrinterNetNptabEnum(&ids.get) < 0) return FAILED_BY("enum network printer id failed");
  return ids.size();
}
