#include "common/common.h"

#include "common/tmp_files.h"
#include "common/turn.h"
#include "usb/usb_internal.h"

// A tool of the appliance binds a device to one program, of this machine or of another, and keeps a file about each.

namespace {

constexpr char kTool[] = "/usr/tebo/sbin/bind_driver";

// A bus identifier such as "1-1.4" names a file; a shorter path would name another one.
bool IsBusId(const char *id) { return id && *id && !strchr(id, '/'); }
std::string StateOf(const char *busId) { return Format("/tmp/usbip_%s", busId); }

int Release(const char *busId, const std::string &process, const char *program, Place caller = Here()) {
  const Arguments command = {kTool, "-p", busId, "-0", process, "-n", program};
  if (Run(command, caller) == 0) return 0;
  return FAIL_AT(caller, kErrCommand, "release usb ap lock failed, cmd=%s", CommandLine(command).c_str());
}

}  // namespace

int TEBOUSBIPBindActionCheck(const char *device) {
  if (INVALID(!device)) return -1;
  return KindOfUsbName(device) == USB_KIND_PRINTER ? 0 : RECORD(kErrNotSupported);
}

int TEBOUSBUsbipApCheckLockAndQueue(const char *busId) {
  const AsRoot root;
  if (INVALID(!IsBusId(busId))) return -1;
  const std::string state = StateOf(busId), own = Format("(%d)", getpid());
  const std::string holder = OwnKeyValue(state.c_str(), "LOCK").value_or("");
  if (holder.find('(') != std::string::npos && holder.substr(holder.find('(')) == own) return 2;
  return OwnKeyValue(state.c_str(), "QUEUE").value_or("").find(own) != std::string::npos;
}

int TEBOUSBUsbipApLockGet(const char *busId, const char *program) {
  const AsRoot root;
  if (INVALID(!IsBusId(busId) || !program || !*program)) return -1;
  if (const int state = TEBOUSBUsbipApCheckLockAndQueue(busId)) return state;
  const Arguments command = {kTool, "-p", busId, "-1", std::to_string(getpid()), "-n", program};
  if (Run(command) == 0) return 0;
  return FAIL(kErrCommand, "get usb ap lock failed, cmd=%s", CommandLine(command).c_str());
}

int TEBOUSBUsbipApLockRelease(const char *busId, const char *program) {
  const AsRoot root;
  if (INVALID(!IsBusId(busId) || !program || !*program)) return -1;
  if (TEBOUSBUsbipApCheckLockAndQueue(busId) != 2) return 0;
  return Release(busId, std::to_string(getpid()), program) == 0 ? 1 : -1;
}

int TEBOUSBUsbipLockRelease(const char *busId) {
  const AsRoot root;
  return INVALID(!IsBusId(busId)) ? -1 : Release(busId, "0", "USBIP");
}

int TEBOUSBUsbipEject(const char *deviceId) {
  const AsRoot root;
  if (INVALID(!deviceId || !*deviceId)) return -1;
  if (Run({kTool, "-z", deviceId}) == 0) return 0;
  return FAIL(kErrCommand, "release usb ap lock failed, printerId=%s", deviceId);
}

int TEBOUSBUsbipGetLockStatus(const char *busId, char *holder, int size) {
  const AsRoot root;
  if (INVALID(!IsBusId(busId) || !holder || size < 1)) return -1;
  const std::string value = OwnKeyValue(StateOf(busId).c_str(), "LOCK").value_or("Free");
  return CopyText(holder, static_cast<size_t>(size), value) ? 0 : RECORD(kErrTooSmall);
}

int TEBOUSBUsbipConfigClear(const char *device) {
  const AsRoot root;
  constexpr char kConfig[] = "/usr/tebo/etc/usbdev.conf";
  if (INVALID(!device || !*device)) return -1;
  if (access(kConfig, F_OK) != 0) return 0;
  const Turn lock(kConfig, 10);
  if (!lock) return -1;
  StringHash keys;
  const int count = TLIBCFileGetSection(kConfig, device, &keys.get);
  if (count < 0) return FAILED("the section is not exist, usb device=%s", device);
  if (count == 0) return 0;
  std::vector<std::string> cleared = {"interface_number", "bus number", "usbtab_key", "proc_dev", "devnode", "status"};
  const char *number = keys["interface_number"];
  const int interfaces = std::min(ParseNumber(number ? number : "").value_or(0), count);  // each is a key
  for (int i = 0; i < interfaces; i++) cleared.push_back(Format("interface_%d", i));
  for (const std::string &key : cleared)
    if (!keys.Set(key, ""))
      return FAIL(kErrNoMemory, "set hash failed, section=%s, key=%s, value=''", device, key.c_str());
  if (TLIBCFileSetSection(kConfig, device, nullptr, keys.get, "\t%s = %s\n") > 0) return 0;
  return FAILED("update usb config failed, usb device=%s", device);
}
