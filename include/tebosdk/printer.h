/* Printers.
 *
 * A printer id names a printer's section in /usr/tebo/etc/printer.conf. A USB printer has "vendor:product:serial", or
 * "vendor:product:port-1-2" when it has no serial number; a network printer its address, "-" and the name of its CUPS
 * queue. A device is the name of a printer port, "lp0", or a path below /dev. A device id is what a printer tells about
 * itself: "MFG:Maker;MDL:Model;CMD:PCL,POSTSCRIPT;". Functions return 0 or -1 unless told otherwise. */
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

/* The settings of a network printer. */
typedef struct NP_CONF {
  char address[16];      /* IPv4 */
  char queue[128];       /* the CUPS queue of this machine */
  char backend[128];     /* how to print: "lpd", "ipp", "socket" or "bjnp" */
  char remoteQueue[128]; /* the queue, or the path, on the printer */
  char brand[128], model[128];
  char airprint[8], googleCloudPrint[8];
  char driverBrand[128], driver[128];
  char deviceId[1024];
  char id[128]; /* the printer id */
  char fitToPage[8];
} NP_CONF;

/* What a network printer tells about itself. */
typedef struct NP_INFO {
  char backend[1024], remoteQueue[1024]; /* as in NP_CONF */
  char brand[1024], model[1024];
  char deviceId[1024];
} NP_INFO;

/* The account of the cloud print service. */
typedef struct PRINTER_GOOGLE_INFO {
  char account[255];
  char password[128];
  char refreshToken[256];
} PRINTER_GOOGLE_INFO;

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

/* Stores the texts that are not empty; with force also an empty driver, its brand and the timers. Other keys stay. */
int TEBOPrinterConfSetup(const PRINTER_DEV_INFO *info, int force);

/* ---- Fields of a device id ---- */

/* The value of a field, "MFG:" for one, in any case; -1 when there is none. */
int TEBOPrinterConfStringIdParse(const char *deviceId, const char *field, char *value, int size);
int TEBOPrinterConfStringIdGetVendor(const char *deviceId, char *vendor, int size);
int TEBOPrinterConfStringIdGetModel(const char *deviceId, char *model, int size); /* or else the description */
int TEBOPrinterConfStringIdGetCmd(const char *deviceId, char *commands, int size);

/* ---- USB printers come and go ---- */

/* A printer was plugged in at a port, "lp0" or "lp1"; the bus id ends in "/bus/device". Or (0) it is gone: the one at the
 * port, or all whose bus id begins so. */
int TEBOPrinterEnableExt(int enable, const char *port, const char *busId);
int TEBOPrinterEnable(int enable); /* older callers' form, which names no printer: always -1 */

/* The names of USB printers that are there or shared over the network: pointers to *count texts in one block, which the
 * caller frees. A block of an earlier call is freed first. */
int TEBOPrinterUsbtabEnum(char ***names, int *count);
int TEBOPrinterProcUsbtabIdEnum(PTLIBSZLIST *ids); /* appends their printer ids */

int TEBOPrinterIsActive(void); /* 1 when printers are shared, else 0 */

/* ---- CUPS queues. A USB printer has "usbprinter1", which is also "usbprinter", or "usbprinter2" ---- */

/* Adds the queue of a USB printer, stopped, with a PPD; without one it has the PPD that it had before. */
int TEBOPrinterCupsAdd(const char *printerId, const char *ppd);
int TEBOPrinterCupsPrinterEnable(const char *queue, int enable);
int TEBOPrinterCupsRm(const char *printerId);
int TEBOPrinterCupsRmByName(const char *queue); /* 0 also when there is none */

int TEBOPrinterCupsNameGet(const char *printerId, char *queue,
                           int size); /* the one that was stored with the settings */
/* 1 when the printer has the queue, 2 when another one has it, 0 when nobody has; -1 also when CUPS doesn't answer. */
int TEBOPrinterCupsNameCheck(const char *printerId, const char *queue);
int TEBOPrinterCupsNameToPrinterId(const char *queue, char *printerId, int size); /* 1; 0 when there is none; -1 */

/* Prints a file; with remove == 1 it is deleted then. The title may be NULL. */
int TEBOPrinterCupsPrintFile(const char *printerId, const char *file, const char *title, int remove);
int TEBOPrinterCupsPrintTestPage(const char *printerId);
int TEBOPrinterCupsJobWaitComplete(const char *printerId,
                                   const char *job); /* waits until no job's title has the text */

char *TEBOCupsGetPPD(const char *printerId); /* the text, which the caller frees, or NULL */
int TEBOPrinterQueueGet(const char *printerId, char *queue,
                        int size); /* who waits for a printer shared as a USB device */

int TEBOPrinterCleanSpool(void); /* cancels all jobs */
/* While CUPS is stopped: it forgets all queues, or those of USB printers. */
int TEBOPrinterCupsRmAll(void);
int TEBOPrinterCupsUsbConfRmAll(void);

/* ---- Network printers. A new one gets its settings, its queue and its entry in the list, in this order ---- */

int TEBOPrinterNetConfGet(const char *printerId, NP_CONF *conf);
/* Stores the texts that are not empty; with force also an empty driver and its brand. Other keys stay. */
int TEBOPrinterNetConfSetup(const NP_CONF *conf, int force);
int TEBOPrinterNetCupsAdd(const NP_CONF *conf, const char *ppd); /* the PPD as for a USB printer */
int TEBOPrinterNetCupsRm(const char *printerId);
int TEBOPrinterNetUpdateConf(int enable, const NP_CONF *conf); /* adds it to the list, or takes it off */
int TEBOPrinterNetNptabEnum(PTLIBSZLIST *ids);                 /* appends the printer ids of the list */

int TEBOPrinterNetPingStatus(const char *ip, char *status, int size); /* "Online" or "Offline" */
int TEBOPrinterNetIPCheck(const char *ip); /* 1 when no queue prints there, 0 when CUPS doesn't answer, else -1 */
/* 1 when the queue prints there, 2 when it does elsewhere, 0 when there is none; -1 */
int TEBOPrinterNetCupsNameAndIPCheck(const char *ip, const char *queue);

/* ---- What a network printer is. 0; 1 when it doesn't tell; -1 ---- */

int TEBOPrinterNetInfoGetByIP(const char *ip, NP_INFO *info); /* by SNMP */
int TEBOPrinterNetGetStringId(const char *ip, char *deviceId, int size);
int TEBOPrinterNetGetStringBackend(const char *ip, char *backend, int backendSize, char *remoteQueue, int queueSize);
/* By multicast DNS, and by BJNP. The record is cleared by the caller; a device id in it stays. */
int TEBOPrinterNetAvahiInfoGet(const char *ip, NP_INFO *info);
int TEBOPrinterNetBjnpInfoGet(const char *ip, NP_INFO *info);

/* ---- Other ways to share printers ---- */

void TEBOStartupPapd(const char *printerId);                      /* with AppleTalk, when it speaks PostScript */
int TEBOPrinterUSBIPCheck(const char *port, const char *busId);   /* shares it as a USB device, when its mode says so */
int TEBOPrinterMFPDaemonSocketClose(void);                        /* cuts off clients of printers as USB devices */
int TEBOPrinterGoogleInfoSet(const PRINTER_GOOGLE_INFO *account); /* the password, or without one the refresh token */
int TEBOPrinterGoogleInfoGet(PRINTER_GOOGLE_INFO *account);       /* one of the two is filled */

TEBO_API_END
#endif
