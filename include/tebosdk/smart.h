/* S.M.A.R.T.: commands to a disk, its identity, and the attributes by which it watches itself.
 *
 * Sectors that a disk fills stay as it sent them: numbers in them have their lowest byte first. */
#ifndef TEBOSDK_SMART_H
#define TEBOSDK_SMART_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>

/* Commands that a disk can be sent. Those that read fill 512 bytes. */
enum {
  SMART_CMD_ENABLE = 0,
  SMART_CMD_READ_VALUES = 1,
  SMART_CMD_READ_THRESHOLDS = 2,
  SMART_CMD_READ_SELFTEST_LOG = 3,
  SMART_CMD_CHECK_POWER = 4,       /* gives one byte: 0 standby, 0x80 idle, 0xFF active */
  SMART_CMD_SET_STANDBY_TIMER = 5, /* takes one byte; only marvell_command_interface has it */
  SMART_CMD_STANDBY = 6,
  SMART_CMD_IDENTIFY = 7,
  SMART_CMD_IDENTIFY_PACKET = 8,
  SMART_CMD_PROBE = 9, /* does nothing */
  SMART_CMD_READ_LOG_DIRECTORY = 26
};

/* Sends one of these commands to an open disk. 0 or -1. */
typedef int (*SMART_COMMAND_INTERFACE)(int fd, int command, void *data);

/* One of the 30 attributes that the values hold from byte 2 on. */
typedef struct SMART_ATTRIBUTE {
  uint8_t id; /* 0: the entry is empty */
  uint8_t flags[2];
  uint8_t current;
  uint8_t worst;
  uint8_t raw[6];
  uint8_t reserved;
} SMART_ATTRIBUTE;

/* How a self-test ended. */
enum {
  SMART_TEST_UNKNOWN = 0,
  SMART_TEST_PASSED = 1,
  SMART_TEST_ABORTED = 2,
  SMART_TEST_INTERRUPTED = 3,
  SMART_TEST_FAILED = 4,
  SMART_TEST_RUNNING = 5,
  SMART_TEST_NEVER = 6
};

/* A disk's self-tests in short. */
typedef struct SMART_SELFTEST_LOG {
  int32_t shortFailedBefore, extendedFailedBefore; /* 1 when one before the newest of its kind failed */
  char shortMinutes[32], extendedMinutes[32];      /* how long they take */
  char progress[32];                               /* of a running one: "70%" */
  int32_t shortResult, extendedResult;             /* of the newest of each kind: SMART_TEST_... */
  int32_t state;                                   /* of the last one */
} SMART_SELFTEST_LOG;

/* An attribute as the tool smartctl prints it. */
typedef struct SMART_ATTR_INFO {
  char *name, *id, *current, *worst, *threshold, *raw;
  int32_t status; /* 1 when it once reached its threshold, 2 when it has now, else 0 */
  struct SMART_ATTR_INFO *next;
} SMART_ATTR_INFO;

/* A disk's health. */
enum { SMART_UNKNOWN = 0, SMART_NORMAL = 1, SMART_WAS_BAD = 2, SMART_FAILING = 3, SMART_TESTING = 4 };

TEBO_API_BEGIN

/* The ways to a disk: the kernel's ATA commands; ATA inside SCSI, as USB needs it; the processor's own SATA driver; and
 * SAS, which refuses every command. */
int ata_command_interface(int fd, int command, void *data);
int sat_command_interface(int fd, int command, void *data);
int marvell_command_interface(int fd, int command, void *data);
int sas_command_interface(int fd, int command, void *data);

/* The way that suits a disk. */
SMART_COMMAND_INTERFACE TEBOSmartctlCommandInterfaceGet(const char *disk);

/* Reads 512 bytes: the disk's identity; or the attributes' values, from the open disk. 0 or -1. */
int SmartIdentifyRead(const char *disk, void *identity);
int SmartValuesRead(const char *disk, int fd, void *values);

/* Reads the attributes' values and, unless the buffer is NULL, their thresholds, 512 bytes each. 0 or -1. */
int SmartDataRead(const char *disk, void *values, void *thresholds);

/* Writes the firmware's revision and the serial number, for which there must be room for 8 and 20 characters. 0 or -1. */
int SmartFirmAndSerialRead(const char *disk, char *firmware, size_t firmwareSize, char *serial, size_t serialSize);

/* The disk's temperature, or that of the air around it, from the attributes' values: degrees Celsius, or -1. */
int SmartTemperatureGet(const void *values);
int SmartAirflowTempGet(const void *values);

/* An attribute's raw value, which is also written as text of up to 21 bytes. The formats "raw64", "hex64" and
 * "msec24hour32" take it from more bytes than the six that any other format names. */
int64_t SmartAttribRawValueParse(char *text, const SMART_ATTRIBUTE *attribute);
int64_t SmartAttribRawValueParseByFormat(char *text, const SMART_ATTRIBUTE *attribute, const char *format);

const char *SmartID2Attri(int id); /* an attribute's name, or NULL */

int TEBOSmartChecksum(const void *sector); /* the sum of 512 bytes modulo 256: 0 when their checksum is right */
void TEBOSmartEndianSwap2(void *word);     /* exchanges two bytes */

/* ---- Self-tests and health ---- */

/* Its health: SMART_NORMAL, ... The text gets the progress of a running self-test. */
int SmartTotalStatusGet(const char *disk, char *progress, int size);
int SMARTIsSelftesting(const char *disk); /* 1 while a self-test runs, else 0 */

/* Reads what a disk keeps of its self-tests, also from the open disk. 0 or -1. SCSI disks keep it elsewhere, where this
 * system can't read it. */
int SMARTSelfTestLogRead(const char *disk, SMART_SELFTEST_LOG *log);
int SMARTAtaSelfTestLogRead(int fd, const char *disk, SMART_SELFTEST_LOG *log);
int SMARTScsiSelfTestLogRead(int fd, SMART_SELFTEST_LOG *log);
int SMARTScsiSelfTestTimeGet(int fd, SMART_SELFTEST_LOG *log);
/* The same from two sectors: the attributes' values, and the disk's log of self-tests unless that is NULL. */
void SmartSelfTestsParse(const void *values, const void *selfTests, SMART_SELFTEST_LOG *log);
int SmartTestResultTransfer(int status,
                            int *result); /* a status as the disk gives it; 1 when it means a failure, else 0 */

/* The attributes by their names, released with TEBODiskSmartInfoFree. 0 or -1. */
int TEBODiskAtaSmartInfoParse(const char *disk, SMART_ATTR_INFO **list);
void TEBODiskSmartInfoFree(SMART_ATTR_INFO *list);

TEBO_API_END
#endif
