/* What a disk is connected to, and the machine's extension slots.
 *
 * The kernel names every disk "sd" and letters. The port bitmaps of the model's settings tell which of them sit in
 * internal bays, on eSATA, USB or cache ports. A process reads them once. */
#ifndef TEBOSDK_EXTERNAL_H
#define TEBOSDK_EXTERNAL_H

#include <stddef.h>
#include <tebocore.h>
#include <tebosdk/api.h>

typedef enum DISK_PORT_TYPE {
  UNKNOWN_DEVICE = 0, /* no disk, or a model without port bitmaps */
  INTERNAL_DEVICE = 1,
  EXTERNAL_SATA_DEVICE = 2,
  EUNIT_DEVICE = 3, /* in an expansion unit behind an eSATA port */
  EXTERNAL_USB_DEVICE = 4,
  BOOT_DEVICE = 5,
  ISD_DEVICE = 6,
  CACHE_DEVICE = 7,
  OTHER_SD_DEVICE = 8 /* in none of the bitmaps */
} DISK_PORT_TYPE;

TEBO_API_BEGIN

/* The port of a disk, given as "sdb", "/dev/sdb" or a partition of it. Never fails: 0 when it is no disk. */
DISK_PORT_TYPE TEBODiskPortCheck(const char *path);

/* Appends the names of the disks that are present on ports of one type, sorted. 0, also when there are none; -1. */
int TEBODiskPortEnum(DISK_PORT_TYPE type, PTLIBSZLIST *list);

/* Appends the names of all disks that the model has room for on internal, eSATA or USB ports, present or not; for
 * EUNIT_DEVICE the disks of all expansion units. Sorted. 0 or -1. */
int TEBODiskPortEnumAll(DISK_PORT_TYPE type, PTLIBSZLIST *list);

/* Writes the names of the disks of all expansion units, each followed by a blank; with openCheck only those that can be
 * opened. 0; -1 when there are none, or on failure. */
int TEBOEnumAllEUnitsDisks(int openCheck, char *names, size_t size);

/* Writes the disk name of an eSATA port, counted from 1. 0; -1 when the model has no such port. */
int TEBOExternalEsataPortGet(int index, char *name, int size);

/* Wakes the disks of all md arrays at once. 0; -1 when there is no array. */
int TEBODiskFastWake(void);

/* 1 when a known extension card sits in one of the machine's slots, else 0. */
int TEBOHWIsPCIExtensionDeviceExist(void);

/* 1 when a PCI device whose name begins like this sits below an extension slot, 0 when not, -1 on failure. */
int TEBOExternalHWIsDeviceOnPCIExtensionPort(const char *name);

/* Writes the PCI device name of a network interface. 0 or -1. */
int TEBOExternalHWFindNICPCIName(const char *interface, char *name, size_t size);

TEBO_API_END
#endif
