/* USB devices, and the numbers that the shares of external disks carry.
 *
 * A device's name is that of its node: "sdq" for a disk, "lp0" for a printer. The hot-plug handling lists the devices in
 * /tmp/usbtab. Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_USB_H
#define TEBOSDK_USB_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>

enum { USB_KIND_OTHER = 1, USB_KIND_DISK = 2, USB_KIND_PRINTER = 4, USB_KIND_IP = 8 };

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
int TEBOUsbIsCardreader(const char *disk); /* 1 or 0 */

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

TEBO_API_END
#endif
