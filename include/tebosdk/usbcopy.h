/* The copy that starts when a disk is plugged in at the front. */
#ifndef TEBOSDK_USBCOPY_H
#define TEBOSDK_USBCOPY_H

#include <tebosdk/api.h>
#include <tebosdk/usb.h>

TEBO_API_BEGIN

/* Makes a mounted disk the source of the copy. 0; -1 when it can't be. */
int TLIBUSBCopyStartup(const char *disk, USB_DEV_INFO *info);

/* Forgets the disk, and ends a copy that runs from it. */
int TLIBUSBCopyDevRemove(const char *disk);

/* Asks the running copy to stop. 0 or -1 */
int USBCOPYCancelTask(void);

TEBO_API_END
#endif
