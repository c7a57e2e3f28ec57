/* The copy of a disk or a memory card that is plugged in at the front, into a shared folder.
 *
 * Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_USBCOPY_H
#define TEBOSDK_USBCOPY_H

#include <tebosdk/api.h>
#include <tebosdk/share.h>
#include <tebosdk/usb.h>

enum { COPY_FROM_USB = 1, COPY_FROM_CARD = 2 };

TEBO_API_BEGIN

/* Makes a mounted disk the source of the copy; -1 when it can't be. */
int TLIBUSBCopyStartup(const char *disk, USB_DEV_INFO *info);

/* Forgets the disk, and ends a copy that runs from it. */
int TLIBUSBCopyDevRemove(const char *disk);

int USBCOPYIsDeviceAtFrontPort(const USB_DEV_INFO *info); /* 1, 0 or -1 */
int USBCOPYIsCopyPerforming(void);                        /* 1, 0; -1 when none was ever started */
int USBCOPYCancelTask(void);                              /* asks the running copy to stop */
int USBCOPYChangeHwevdLight(int code);                    /* 10: a source is ready; 12: none is */

/* ---- Where copies of a kind go: COPY_FROM_USB or COPY_FROM_CARD ---- */

int USBCopyGetDestFolder(int kind, char *share, int size);       /* a share's name, or "" */
int USBCopySetDestFolder(int kind, const TEBOSHARE *share);      /* NULL: nowhere */
int SetUSBCopyFolderToDefault(int kind);                         /* the share "public", if there is one */
int USBCopyCheckDefFolderExist(int kind, char *share, int size); /* 1 with its name as it is stored, 0, -1 */
/* A share goes: copies that would go there go to another. 1 when they did, 0 when not, -1. */
int USBCopyResetShareFolder(int kind, const char *share, const char *destination);

TEBO_API_END
#endif
