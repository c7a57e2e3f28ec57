// A real print server, in the copy of the machine that a test runs in.
#pragma once

#include "tests/test.h"

inline constexpr char kSettingsOfPrinters[] = "/usr/tebo/etc/printer.conf", kPage[] = "/tmp/page";

inline void PreparePrintServer() {
  Shell(
      "sed -i '/^Listen localhost/d; 1i DirtyCleanInterval 0' /etc/cups/cupsd.conf; "  // the port is a printer's
      "install -D platform/tools/S55cupsd.sh /usr/tebo/etc/rc.d/S55cupsd.sh");
}

inline void StopPrintServer() { Shell("/usr/tebo/etc/rc.d/S55cupsd.sh stop"); }

// Names and devices, as CUPS tells them.
inline std::string ListQueues() { return Shell("LC_ALL=C lpstat -v 2> /dev/null | cut -d' ' -f3- || :"); }

// Waits for what a test's printer has printed; the next page may then come.
inline std::string TakePage() {
  Shell(Format("for i in $(seq 1200); do [ ! -e %s ] || exit 0; sleep 0.05; done; exit 1", kPage));
  std::string page = Text(kPage);
  unlink(kPage);
  return page;
}
