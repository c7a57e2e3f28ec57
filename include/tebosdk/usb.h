/* USB devices, and the numbers that the shares of external disks carry.
 *
 * A device's name is that of its node: "sdq" for a disk, "lp0" for a printer. The hot-plug handling lists the devices in
 * /tmp/usbtab. Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_USB_H
#define TEBOSDK_USB_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

enum {
  USB_KIND_OTHER = 1,
  USB_KIND_DISK = 2,
  USB_KIND_PRINTER = 4,
  USB_KIND_IP = 8,
  USB_KIND_ESATA = 16,    /* only to ask for: disks on eSATA ports */
  USB_KIND_NAMED = 0x8000 /* in lists: the device has a name */
};

typedef struct USB_DEV_INFO {
  int32_t kind; /* USB_KIND_... */
  int32_t bus;
  int32_t level; /* hubs below the root */
  int32_t device;
  int32_t speed; /* in Mbit/s */
  int32_t deviceClass, subclass;
  int32_t port; /* of the hub, from 0; 98 and 99 are at the front */
  int32_t vendorId, productId;
  int32_t interfaces;
  char driver[128];
  char manufacturer[128], product[128];
  char serial[128];
  char id[128]; /* "vendor:product:serial"; empty when one of them is missing */
} USB_DEV_INFO;

TEBO_API_BEGIN

/* ---- Devices ---- */

int TEBOUSBDevGetInfo(const char *name, USB_DEV_INFO *info); /* -1 also when it is gone or a slot without a card */
/* By a text that ends in "/bus/device"; it stays as it is. */
int TEBOUSBDevBusnoGetInfo(const char *busAndDevice, USB_DEV_INFO *info);
int TEBOUSBIDevGetInfo(const char *name, USB_DEV_INFO *info, int bus, int device); /* the name only tells the kind */
int TEBOUSBIGetNumByName(const char *name, int *bus, int *device);
int TEBOUsbIsCardreader(const char *disk);        /* 1 or 0 */
uint32_t TEBOUsbDiskCanSleep(const char *disk);   /* what the appliance's kernel answers; 0 when it has no objection */
int TEBOUSBGetLocation(const USB_DEV_INFO *info); /* its port */

/* Writes "vendor:product:serial" of a device, by a text that ends in "/bus/device". */
int TEBOUSBGetDeviceId(const char *busAndDevice, char *id, int size);

/* The names of the devices of some kinds: how many, or -1. Called without an area it writes the size that they need. The
 * area then begins with pointers to the names, which lie behind them. */
int TEBOUSBDevEnum(int kinds, char **area, int size, int *needed);

/* All devices, one record for each of their interfaces. Their number; the array is released with free(). */
int TEBOUSBDevListGetInfo(USB_DEV_INFO **list);

/* The names of a vendor and its product, empty when they are unknown. -1 also when the vendor is the last one known. */
int TEBOUSBIDevLookup(int vendorId, char *vendor, int vendorSize, int productId, char *product, int productSize);

const char *SzTEBOUSBIGetValue(PTLIBSZLIST words, const char *key); /* the word behind a key, or NULL */

/* ---- Numbers of external disks, from 1 to 15. A disk gets the one it had before. Port types are those of
 *      TEBODiskPortCheck() ---- */

int TEBOIDevGetPostfixNumber(const char *disk, int *number, int portType); /* -1 when it has none */
int TEBOIGUIDGetPostfixNumber(const char *guid, int *number, int portType);
int TEBOIGenPostfixNumber(const char *disk, int portType); /* the number it has or would get; -1 when none is free */

/* Gives a disk the wanted number, or one of its own for 0. The buffer gets the identifier of the disk that had it before.
 * Number and buffer may be NULL. */
int TEBOExternalRegisterPostFixNumber(const char *disk, int *number, char *previousGuid, size_t size, int wanted,
                                      int portType);
int TEBOUSBRegisterPostFixNumber(const char *disk, int *number, char *previousGuid, size_t size);
int TEBOUSBRollBackPostFixNumberMap(int number, const char *previousGuid); /* takes a registration back */
int TEBOIModifyExternalUsedList(int number, int remove, int portType);     /* whether a disk with the number is there */

/* ---- Devices that are shared over the network. One program at a time holds a device, known by its bus identifier ---- */

int TEBOUSBIPBindActionCheck(const char *device);       /* 0 when it can be shared: it is a printer; -1 */
int TEBOUSBUsbipApCheckLockAndQueue(const char *busId); /* 2 this process holds it, 1 it waits, 0 neither; -1 */
int TEBOUSBUsbipApLockGet(const char *busId, const char *program); /* the same; 0 after asking for it */
int TEBOUSBUsbipApLockRelease(const char *busId,
                              const char *program); /* 1 released, 0 this process didn't hold it, -1 */
int TEBOUSBUsbipLockRelease(const char *busId);     /* takes it back from the network */
int TEBOUSBUsbipEject(const char *deviceId);
int TEBOUSBUsbipGetLockStatus(const char *busId, char *holder, int size); /* "Free" when nobody holds it */
int TEBOUSBUsbipConfigClear(const char *device);                          /* forgets what was stored of a device */

TEBO_API_END
#endif
