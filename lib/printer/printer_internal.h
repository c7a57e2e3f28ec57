// What the printer functions share.
#pragma once

#include <tebosdk/printer.h>
#include <tebosdk/usb.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/containers.h"
#include "common/failure.h"

// The printer id. Many a printer has no serial number: it is known by the port that it hangs on, "04b8:0001:port-1-2".
// Empty when it doesn't tell what it is.
std::string UsbPrinterId(const USB_DEV_INFO &device);

inline constexpr int kPortRetries = 8;  // a second each, while another process prints

// ---- Settings: a section for each printer, and one for an account. Only root reads them ----

inline constexpr char kPrinterConf[] = "/usr/tebo/etc/printer.conf";
inline constexpr char kQueueKey[] = "cups printer name";

// Adds a printer's settings to the hash; -1 also when it has none.
int ReadPrinterSettings(const char *printerId, StringHash *settings, Place caller = Here());

// Sets keys of a section, which is made when there is none, and removes one. The others stay.
using PrinterSettings = std::vector<std::pair<const char *, std::string>>;
int SetPrinterSettings(const std::string &section, const PrinterSettings &set, const char *remove = nullptr,
                       Place caller = Here());

// Makes sure that Samba shares printers.
int PrinterSmbConfSetup();
void TellSambaOfPrinters();  // of itself it looks for new ones every quarter of an hour

// ---- CUPS ----

inline constexpr char kCupsQueues[] = "/etc/cups/printers.conf";
inline constexpr char kFirstQueue[] = "usbprinter1", kFirstQueueAlias[] = "usbprinter", kSecondQueue[] = "usbprinter2";

int StartCups(Place caller = Here());
std::string CupsTool(const char *name);  // its path
// As Run, but for some time at most: CUPS's tools wait for a daemon that hangs.
int TellCups(const Arguments &command, int seconds = 60, Place caller = Here());
// Output and errors of a tool that speaks its callers' language, and shows names in their letters.
ToolOutput AskCups(const Arguments &command, Place caller = Here());

struct CupsQueue {
  std::string name, uri;
  std::string PrinterId() const;  // empty for devices that are not this system's
  std::string_view Host() const;  // where a network printer is, else empty
};
// With the id of a process: its queue while CUPS asks a printer for its description. After a power cut CUPS still has it, but
// not the file of that name in /run.
inline constexpr char kAskingQueue[] = "tebosdk-driver-";
// All queues but these; nothing, recorded, when CUPS doesn't tell.
std::optional<std::vector<CupsQueue>> CupsQueues(Place caller = Here());
const CupsQueue *FindQueue(const std::vector<CupsQueue> &queues, const std::string &name);

// CUPS's tools take a name that begins with "-" for an option, and none with a slash.
inline bool IsQueueName(const char *name) { return name && *name && *name != '-' && !strchr(name, '/'); }

std::string UsbQueueUri(std::string_view printerId);
std::string NetQueueUri(const NP_CONF &conf);

// Adds a queue, or changes it. The model is "-P" and a PPD, "-m" and a name that CUPS knows, or nothing. The exit status of
// lpadmin, negative when it can't run.
int SetQueue(const std::string &name, const std::string &uri, const Arguments &model, Place caller = Here());

// "-P" and the PPD for a printer's new queue: the given one, or else the one that it had before. Empty when there is none;
// nothing, logged, when the given one is missing.
std::optional<Arguments> PpdArguments(const char *printerId, const char *given, Place caller = Here());
void KeepPpd(const char *printerId, const std::string &queue, Place caller = Here());  // the one that CUPS has taken
std::string QueuePpd(const std::string &queue);                                        // where CUPS has it
// Then CUPS makes pages; else it hands over what it gets.
inline bool HasPpd(const std::string &queue) { return access(QueuePpd(queue).c_str(), F_OK) == 0; }

// ---- What printers tell ----

// Texts from printers go into files of lines.
inline std::string InOneLine(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](unsigned char letter) { return letter < ' ' || letter == 0x7F; }, ' ');
  return text;
}

bool IsIPv4(const char *text);

// Takes off what stands up to the next double quote, or the end. A backslash stands before quotes, and before the decimal
// code of other letters.
std::string TakeToQuote(std::string_view *text);
std::string DeviceIdIn(std::string_view line);  // from its maker on; empty when there is none

// Fills brand and model from the device id. 0 or -1.
int IdentifyByDeviceId(NP_INFO *info, Place caller = Here());

int PrinterEnumCount();  // of USB and network printers; -1
