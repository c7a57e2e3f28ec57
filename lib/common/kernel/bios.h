// The requests of the BIOS device and their records.
#pragma once

#include <stdint.h>
#include <sys/ioctl.h>
#include <tebosdk/external.h>

struct BiosControl {
  int32_t code, length;
  char data[128];
};

struct BiosClock {
  uint8_t second, minute, hour, weekday, day, month, year;  // UTC; Sunday and January are 0, 1900 is year 0
};

struct BiosCapability {
  int32_t id, value;
};

struct BiosPowerSupplies {
  int32_t first, second;  // 0 when the supply works
};

struct BiosPowerModule {
  uint8_t type[12];
};

struct BiosStatus {
  uint32_t words[6];
};

struct SuperIoRegister {
  uint8_t device, number, value;
};

#define BIOS_CONTROL _IOWR('K', 1, BiosControl)
#define BIOS_EVENT _IOWR('K', 2, int32_t)
#define BIOS_CLOCK_WRITE _IOWR('K', 6, BiosClock)
#define BIOS_MODEL _IOWR('K', 13, int32_t)
#define BIOS_POWERON_READ _IOWR('K', 18, AUTO_POWERON_RECORD)
#define BIOS_POWERON_WRITE _IOWR('K', 19, AUTO_POWERON_RECORD)
#define BIOS_CAPABILITY _IOWR('K', 23, BiosCapability)
#define BIOS_POWER_SUPPLIES _IOWR('K', 25, BiosPowerSupplies)
#define BIOS_STATUS_READ _IOWR('K', 28, BiosStatus)
#define BIOS_STATUS_WRITE _IOWR('K', 29, uint32_t)
#define BIOS_POWER_MODULE _IOWR('K', 30, BiosPowerModule)
#define BIOS_SUPERIO_READ _IOWR('K', 216, SuperIoRegister)
#define BIOS_SUPERIO_WRITE _IOWR('K', 217, SuperIoRegister)
#define BIOS_EUP_STATE _IOWR('K', 218, int32_t)  // the state is the result, the argument unused
