/*
 * Checks how SMART data is fetched from a disk and made sense of. The first three tests feed
 * hand-made attributes to the parsers and need no disk. The kernel tests send commands to emulated
 * disks through the different command functions, and check that the function is chosen by a disk's
 * port. The last one goes from a device path to values and thresholds.
 */
#include <tebosdk/smart.h>

#include "tests/test.h"

namespace {

// The emulated machine's disks are told in tests/machine/disks.h.
void PutModel() { Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x5f\"\nusbportcfg=\"0x80\"\n"); }

std::string Hex(const uint8_t *bytes, size_t size) {
  std::string text;
  for (size_t i = 0; i < size; i++) text += Format("%02x", bytes[i]);
  return text;
}

}  // namespace

TEST("an attribute's raw value is read by its format") {
  // The lowest byte comes first. For 194 and 5 all above the low 16 bits is dropped, so {2, 0, 1,
  // 0, 0, 0} is 2. With raw64 the current and worst values come before the raw bytes, and 0x12 and
  // 0x34 give 0x3412. Attribute 241 keeps everything: raw48 takes six bytes, msec24hour32 the
  // seventh, too.
  const struct {
    SMART_ATTRIBUTE attribute;
    const char *format;
    int64_t value;
    const char *text;
  } cases[] = {
      {{194, {}, 100, 100, {0x26, 0, 0x0F, 0, 0x30, 0}, 0}, "raw48", 38, "38"},
      {{9, {}, 0, 0, {0x10, 0x27, 0, 0, 1, 0}, 0}, "raw48", 10000, "10000"},
      {{5, {}, 0x12, 0x34, {2, 0, 1, 0, 0, 0}, 0}, "raw48", 2, "2"},
      {{5, {}, 0x12, 0x34, {2, 0, 1, 0, 0, 0}, 0}, "raw64", 0x3412, "13330"},
      {{241, {}, 0, 0, {1, 2, 3, 4, 5, 6}, 7}, "raw48", 0x060504030201, "6618611909121"},
      {{241, {}, 0, 0, {1, 2, 3, 4, 5, 6}, 7}, "msec24hour32", 0x07060504030201, "1976943448883713"},
      {{241, {}, 0xFF, 0xFF, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 0}, "hex64", -1, "-1"},
  };
  for (const auto &each : cases) {
    // Room for the longest 64-bit number: a sign, 19 digits and the end.
    char text[21];
    EQUAL(SmartAttribRawValueParseByFormat(text, &each.attribute, each.format), each.value);
    EQUAL(text, each.text);
  }
  char text[21];
  // Without a format nothing is dropped: the fifth byte of the same attribute adds 1 << 32 here,
  // 4294967296 + 10000.
  EQUAL(SmartAttribRawValueParse(text, &cases[1].attribute), 0x100002710);
  EQUAL(text, "4294977296");
  EQUAL(SmartAttribRawValueParse(text, nullptr), -1);
}

TEST("the temperature is found among the attributes") {
  uint8_t values[512] = {};
  EQUAL(SmartTemperatureGet(values), -1);
  const SMART_ATTRIBUTE last{194, {}, 100, 100, {0x26, 0, 0x0F, 0, 0x30, 0}, 0}, air{190, {}, 0, 0, {31, 1}, 0};
  // Entries of 12 bytes follow two bytes of header. The thirtieth and last, at 2 + 29 * 12 = 350,
  // must still be found.
  memcpy(values + 2 + 29 * 12, &last, 12);
  memcpy(values + 2, &air, 12);
  EQUAL(SmartTemperatureGet(values), 38);
  // Only the low byte is the temperature; 31 and 1 together would be 287.
  EQUAL(SmartAirflowTempGet(values), 31);
}

TEST("attributes have names") {
  EQUAL(SmartID2Attri(194), "Temperature_Celsius");
  EQUAL(SmartID2Attri(221), "G-Sense_Error_Rate");
  EQUAL(SmartID2Attri(14), nullptr);
}

KERNEL_TEST("a disk answers the same on both ways") {
  const Fd disk = Open("/dev/sda", O_RDONLY | O_NONBLOCK);
  const struct {
    int command;
    size_t size;
  } cases[] = {{SMART_CMD_IDENTIFY, 512},
               {SMART_CMD_READ_VALUES, 512},
               {SMART_CMD_READ_THRESHOLDS, 512},
               {SMART_CMD_READ_SELFTEST_LOG, 512},
               {SMART_CMD_CHECK_POWER, 1}};
  for (const auto &each : cases) {
    uint8_t ata[512] = {}, sat[512] = {}, none[512] = {};
    EQUAL(ata_command_interface(disk.Get(), each.command, ata), 0);
    EQUAL(sat_command_interface(disk.Get(), each.command, sat), 0);
    EQUAL(Hex(ata, each.size), Hex(sat, each.size));
    // Two buffers left at zero would be equal, too.
    CHECK(memcmp(ata, none, each.size) != 0);
  }
  for (const auto send : {ata_command_interface, sat_command_interface}) {
    EQUAL(send(disk.Get(), SMART_CMD_ENABLE, nullptr), 0);
    EQUAL(send(disk.Get(), SMART_CMD_STANDBY, nullptr), 0);
    EQUAL(send(disk.Get(), SMART_CMD_PROBE, nullptr), 0);
    EQUAL(send(disk.Get(), SMART_CMD_SET_STANDBY_TIMER, nullptr), -1);
  }
}

KERNEL_TEST("what a disk refuses is a failure on every way") {
  const Fd disk = Open("/dev/sda", O_RDONLY | O_NONBLOCK), usb = Open("/dev/sdh", O_RDONLY | O_NONBLOCK);
  uint8_t data[512];
  for (const auto send :
       {ata_command_interface, sat_command_interface, marvell_command_interface, sas_command_interface}) {
    EQUAL(send(disk.Get(), SMART_CMD_IDENTIFY_PACKET, data), -1);
    EQUAL(send(usb.Get(), SMART_CMD_IDENTIFY, data), -1);
  }
}

KERNEL_TEST("the way to a disk follows from its port") {
  PutModel();
  CHECK(TEBOSmartctlCommandInterfaceGet("/dev/sda") == ata_command_interface);
  CHECK(TEBOSmartctlCommandInterfaceGet("/dev/sdh") == sat_command_interface);
  Shell("mount -t tmpfs block /sys/block && mkdir -p /sys/block/a/b /sys/block/scsi_host/host0");
  // The link leads to /sys/block/a/b, so two levels above its target is /sys/block, where
  // scsi_host stands.
  Shell("mkdir -p /sys/block/sda && ln -s ../a/b /sys/block/sda/device");
  Put("/sys/block/scsi_host/host0/proc_name", "mvSata\n");
  CHECK(TEBOSmartctlCommandInterfaceGet("/dev/sda") == marvell_command_interface);
}

KERNEL_TEST("a disk tells its firmware, serial number, values and thresholds") {
  PutModel();
  char firmware[9], serial[21];
  EQUAL(SmartFirmAndSerialRead("/dev/sdb", firmware, sizeof firmware, serial, sizeof serial), 0);
  EQUAL(serial, Trim(Shell("lsblk -dno SERIAL /dev/sdb")));
  CHECK(strlen(firmware) > 0);
  // A buffer of 19 bytes can't hold a serial number of up to 20 characters, so the call fails.
  EQUAL(SmartFirmAndSerialRead("/dev/sdb", firmware, sizeof firmware, serial, 19), -1);
  EQUAL(SmartFirmAndSerialRead("/dev/sdy", firmware, sizeof firmware, serial, sizeof serial), -1);
  EQUAL(TLIBCErrGet(), kErrOpen);
  uint8_t values[512], thresholds[512];
  EQUAL(SmartDataRead("/dev/sdb", values, thresholds), 0);
  EQUAL(SmartAirflowTempGet(values), 31);
  EQUAL(thresholds[2], values[2]);  // both begin with the same attribute
}
