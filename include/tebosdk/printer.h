/* Printers.
 *
 * A printer id names a printer's section in /usr/tebo/etc/printer.conf. A USB printer has "vendor:product:serial". A
 * device is the name of a printer port, "lp0", or a path below /dev. A device id is what a printer tells about itself:
 * "MFG:Maker;MDL:Model;CMD:PCL,POSTSCRIPT;". Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_PRINTER_H
#define TEBOSDK_PRINTER_H

#include <tebocore.h>
#include <tebosdk/api.h>

/* The settings of a USB printer. */
typedef struct PRINTER_DEV_INFO {
  char manualLockTimer[4], autoLockTimer[4]; /* seconds */
  char mode[128];                            /* "usbip": shared as a USB device; "lpr": not */
  char id[128];                              /* the printer id */
  char producer[128], product[128];
  char airprint[8], googleCloudPrint[8];
  char driverBrand[128], driver[128];
  char deviceId[1024];
  char manufacturer[128], model[128]; /* only TEBOPrinterModelDetect fills them */
  char fitToPage[8];
} PRINTER_DEV_INFO;

TEBO_API_BEGIN

/* ---- Printer ports ---- */

/* A descriptor to read from, which the caller closes, or -1. While another process has the port it tries again each
 * second, as often as asked. */
int TEBOPrinterDevOpen(const char *device, int retries);
int TEBOResetPrinter(const char *device);

/* Asks the printer for its device id. When the area is too small it gets the beginning, and the result is the length that
 * the printer declares, two bytes more than that of the text. */
int TEBOPrinterGetStringId(const char *device, char *id, int size);

/* The first line, with its line end, that the appliance's driver tool answers about a device. */
int TEBOPrinterBusIDGet(const char *device, char *busId, int size);

/* ---- Settings ---- */

/* Absent settings have their defaults. The kind is that of a device that may print: USB_KIND_OTHER, _PRINTER or _IP. */
int TEBOPRINTERDevInfoGet(const char *printerId, int kind, PRINTER_DEV_INFO *info);

int TEBOPrinterConfStringIdGet(const char *printerId, char *deviceId, int size); /* the stored device id */
int TEBOPrinterModelDetect(PRINTER_DEV_INFO *info); /* manufacturer and model by the stored device id of info->id */
int TEBOPrinterSupportPostScript(const char *printerId); /* 1, 0 or -1, by the stored device id */

/* ---- Fields of a device id ---- */

/* The value of a field, "MFG:" for one, in any case; -1 when there is none. */
int TEBOPrinterConfStringIdParse(const char *deviceId, const char *field, char *value, int size);
int TEBOPrinterConfStringIdGetVendor(const char *deviceId, char *vendor, int size);
int TEBOPrinterConfStringIdGetModel(const char *deviceId, char *model, int size); /* or else the description */
int TEBOPrinterConfStringIdGetCmd(const char *deviceId, char *commands, int size);

/* ---- Printers that are there ---- */

/* Appends the id of each USB printer that is there, the name of its section in the printer settings. 0 or -1. */
int TEBOPrinterProcUsbtabIdEnum(PTLIBSZLIST *ids);

int TEBOPrinterIsActive(void); /* 1 when printers are shared, else 0 */

TEBO_API_END
#endif
