/*
 * Lays out files as the kernel shows them for expansion units, then checks how TEBOEBoxInfoEnum
 * joins chips into units, numbers them and asks for their power. PutExpansionPorts comes first,
 * then a PutChip for each host; what the enumeration returns has to be freed. Two further tests
 * need no such files: one works with the semaphores that guard a chip, the other with an empty
 * handle.
 */
#include <sys/ipc.h>
#include <sys/sem.h>
#include <tebosdk/ebox.h>

#include "tests/ebox/expansion_units.h"
#include "tests/test.h"

namespace {

// One unit on a line: its number, host, disks, and how many chips it has.
std::string Units() {
  EBOX_INFO *list;
  const int count = TEBOEBoxInfoEnum(&list);
  std::string text;
  int seen = 0;
  for (const EBOX_INFO *unit = list; unit; unit = unit->next, seen++) {
    text += Format("%u: host%u", unit->sequence, unit->host);
    for (int i = 0; i < unit->disks->count; i++) text += Format(" %s", unit->disks->items[i]);
    int chips = 0;
    // The first handle stands for the unit as a whole, so the chips are counted from the one after
    // it.
    for (const EBOX_UNIT_HANDLE *chip = unit->handle->next; chip; chip = chip->next) chips++;
    text += Format(", %d\n", chips);
  }
  TEBOEBoxInfoEnumFree(list);
  EQUAL(count, seen);
  return text;
}

constexpr char kSingle[] = "deviceid=\"3726\"\nEMID=\"0\"\nUnique=\"EU5\"\n";

}  // namespace

TEST("a machine without the BIOS device has no expansion units") {
  EQUAL(SupportEBox(), 0);
  char label[32];
  EQUAL(TEBOEBoxUnitUniqueGetByDevPath("/dev/sda", label, sizeof label), -1);
}

KERNEL_TEST("the chips of expansion units are put together") {
  PutExpansionPorts();
  EQUAL(Units(), "");
  const std::string model = "deviceid=\"9705\"\nUnique=\"EU12S\"\n";
  PutChip(2, "/dev/sdca,/dev/sdcb", model + "EMID=\"0\"\nsata_host=\"2\"\nport_no=\"1\"\n");
  PutChip(3, "/dev/sdda", model + "EMID=\"0\"\nsata_host=\"3\"\nport_no=\"2\"\n");
  // It shares its port_no with host2 but its sata_host with host3, and goes to host3. The next one
  // shares just the port_no with host3, and that will do.
  PutChip(4, "/dev/sddg", model + "EMID=\"10\"\nsata_host=\"3\"\nport_no=\"1\"\n");
  PutChip(5, "/dev/sddd", model + "EMID=\"2\"\nsata_host=\"9\"\nport_no=\"2\"\n");
  PutChip(6, "/dev/sdxa", model + "EMID=\"3\"\nsata_host=\"9\"\nport_no=\"9\"\n");
  PutChip(7, "", model + "EMID=\"0\"\n");
  PutChip(8, "/dev/sdya", "EMID=\"0\"\nUnique=\"EU5\"\ndeviceid=\"1234\"\n");
  // The disks follow EMID as a number, 0, 2, 10. Hosts 6 to 8 are left out: one belongs to no main
  // chip, one has no disks, one has an unknown deviceid.
  EQUAL(Units(), "1: host2 /dev/sdca /dev/sdcb, 1\n1: host3 /dev/sdda /dev/sddd /dev/sddg, 3\n");
}

KERNEL_TEST("expansion units are numbered by their order") {
  PutExpansionPorts();
  PutChip(2, "/dev/sdaa", kSingle);
  PutChip(3, "/dev/sdq,/dev/sdr", kSingle);
  // A unit's number is the place of its disk in this list: sdq is first, sdaa second.
  Put("/tmp/eunitseq", "eunitseq=\"sdq,sdaa\"\n");
  EQUAL(Units(), "2: host2 /dev/sdaa, 1\n1: host3 /dev/sdq /dev/sdr, 1\n");
  char label[32] = "";
  EQUAL(TEBOEBoxUnitUniqueGetByDevPath("/dev/sdaa", label, sizeof label), 0);
  EQUAL(label, "EU5-2");
  // The result is the disk's place in its unit, from 0: sdr comes after sdq.
  EQUAL(TEBOEBoxUnitUniqueGetByDevPath("/dev/sdr", label, sizeof label), 1);
  EQUAL(label, "EU5-1");
  EQUAL(TEBOEBoxUnitUniqueGetByDevPath("/dev/sda", label, sizeof label), -1);
  // A disk of no unit leaves the label as it was.
  EQUAL(label, "EU5-1");
  Put("/tmp/eunitseq", "eunitseq=\"sdx\"\n");
  // A unit that the list doesn't name gets 0, while without a list it gets 1.
  EQUAL(Units(), "0: host2 /dev/sdaa, 1\n0: host3 /dev/sdq /dev/sdr, 1\n");
  Shell("chown nobody /tmp/eunitseq");  // anybody may have put it there
  EQUAL(Units(), "1: host2 /dev/sdaa, 1\n1: host3 /dev/sdq /dev/sdr, 1\n");
}

KERNEL_TEST("an expansion unit tells whether it is powered on") {
  // For the 3826 a set bit 0x2 means off. For the 9705 a set bit 0x20 means on, and 0xdf is every
  // other bit of that byte.
  const struct {
    const char *chip, *answer, *errors;
    bool on;
    const char *lastCommand;
  } cases[] = {
      {"3826", "0x0", "no", true, "0x200"},   {"3826", "0x2", "no", false, "0x200"},
      {"3826", "0x2", "yes", true, "      "},  // the chip is left alone
      {"9705", "0x20", "no", true, "0xb00"},  {"9705", "0xdf", "no", false, "0xb00"},
      {"9705", "0x0", "yes", true, "      "}, {"9705", "?", "no", true, "0xb00"},  // it can't be asked
  };
  PutExpansionPorts();
  const std::string gpio = "/sys/class/scsi_host/host2/tebo_pm_gpio";
  for (const auto &each : cases) {
    PutChip(2, "/dev/sdaa",
            Format("deviceid=\"%s\"\nEMID=\"0\"\nUnique=\"EU5\"\nerror_handle=\"%s\"\n", each.chip, each.errors));
    // The spaces give the command room: written at the start of the file, it leaves the answer on
    // the second line whole.
    Put(gpio, Format("          \ngpio=\"%s\"\n", each.answer));
    EBOX_INFO *unit;
    EQUAL(TEBOEBoxInfoEnum(&unit), 1);
    EQUAL(TEBOEBoxIsPoweron(unit), each.on);
    CHECK(Text(gpio).starts_with(each.lastCommand));
    TEBOEBoxInfoEnumFree(unit);
  }
}

TEST("a program that ended while it made a chip's semaphore keeps nobody from the chip") {
  constexpr int kKey = 0x10953726;
  for (const int members : {1, 2}) {  // the older programs' sets have one
    EBOX_UNIT_HANDLE chip{};
    chip.host = static_cast<uint32_t>(members);
    chip.semaphore = -1;
    // A new set has the value 0, which looks like a semaphore that somebody holds. The program
    // that made it ended before it could set it free.
    CHECK(semget(kKey + members, members, IPC_CREAT | 0666) >= 0);
    for (int use = 0; use < 2; use++) {
      // If the wait never ends, the signal ends the test.
      alarm(5);
      EQUAL(TEBOEBox3xxxWait(&chip), 1);
      EBOX_UNIT_HANDLE other{};
      other.host = chip.host;
      EQUAL(TEBOEBox3xxxSemGet(&other, &other.semaphore), 1);
      EQUAL(semctl(other.semaphore, 0, GETVAL), 0);  // asking again does not free it
      EQUAL(TEBOEBox3xxxSignal(&chip), 1);
    }
  }
}

TEST("a register that a chip doesn't have gives no value") {
  EBOX_UNIT_HANDLE chip{};
  uint32_t value;
  EQUAL(TEBOEBoxGPIOInfoGet(4, &chip, &value, 1), 0);
}
