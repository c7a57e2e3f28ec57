/*
 * Plays the registers of expansion unit chips and checks the words that the chip functions send.
 * PlayedChip puts PlayRead and PlayWrite into a handle; a test fills registers, calls a function
 * and compares given, which gathers the words until it is cleared. Both players insist that the
 * chip's semaphore is held. The last two tests go without them: one reads a word's steps from a
 * pipe, the other enumerates units laid out as files and checks what they offer and pass on.
 */
#include <signal.h>
#include <sys/sem.h>
#include <tebosdk/ebox.h>

#include <map>

#include "tests/ebox/expansion_units.h"
#include "tests/test.h"

namespace {

// A chip whose registers are played: what it is asked for comes from here, and the words that it is given are kept.
std::map<uint32_t, uint32_t> registers, registersLater;  // the first time, and from then on
std::string given;

// The chip's semaphore is taken: no other process may come between.
void CheckIsHeld(const EBOX_UNIT_HANDLE *chip) { EQUAL(semctl(chip->semaphore, 0, GETVAL), 0); }

// A register that isn't in the map can't be read: the result is 0 and the value stays untouched.
int PlayRead(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value) {
  CheckIsHeld(chip);
  if (!registers.contains(chipRegister)) return 0;
  *value = registers[chipRegister];
  // This comes after the value was taken, so the first read still gives the earlier content.
  if (registersLater.contains(chipRegister)) registers[chipRegister] = registersLater[chipRegister];
  return 1;
}
int PlayWrite(EBOX_UNIT_HANDLE *chip, uint32_t value) {
  CheckIsHeld(chip);
  given += Format("%x ", value);
  return 1;
}

// The handles share /tmp/chip, so the one made last decides what that file says. A semaphore of -1
// means that none has been fetched yet. Words gathered earlier are dropped here.
EBOX_UNIT_HANDLE PlayedChip(const std::string &model, bool is9705, int number = 0) {
  EBOX_UNIT_HANDLE chip{};
  chip.semaphore = -1;
  Put("/tmp/chip", Format("EMID=\"%d\"\nUnique=\"%s\"\n", number, model.c_str()));
  CopyText(chip.infoPath, sizeof chip.infoPath, "/tmp/chip");
  chip.operations.ReadGpio = PlayRead;
  chip.operations.WriteGpio = PlayWrite;
  chip.operations.UniqueGet = is9705 ? TEBOEBox9705UniqueGet : TEBOEBox3xxxUniqueGet;
  chip.operations.IsPowerBtnDisabled = is9705 ? TEBOEBox9705IsPowerBtnDisabled : TEBOEBox3826IsPowerBtnDisabled;
  given.clear();
  return chip;
}

// Chips whose disks the kernel has trouble with: from the start, and since the caller waited for its turn.
std::vector<EBOX_UNIT_HANDLE> BusyChips(const std::string &model, bool is9705) {
  std::vector<EBOX_UNIT_HANDLE> chips(2, PlayedChip(model, is9705));
  // The comma first stores 1 as the answer and then returns 1 for success.
  chips[0].operations.EHProcessGet = [](EBOX_UNIT_HANDLE *, uint32_t *busy) { return *busy = 1, 1; };
  // This one is not busy until the semaphore is taken. A function that asks just before it waits
  // for its turn would miss that, and send its word.
  chips[1].operations.EHProcessGet = [](EBOX_UNIT_HANDLE *chip, uint32_t *busy) {
    *busy = chip->semaphore >= 0 && semctl(chip->semaphore, 0, GETVAL) == 0;
    return 1;
  };
  return chips;
}

}  // namespace

TEST("a change of one output of the 3726 family keeps the others") {
  // Disk lights 0 and 2, the fans' first line, the RAID light's second state, a locked button. A killed process has
  // left the power button pressed: it must not stay so.
  registers = {{3, 0x114}, {4, 0x08}, {5, 0x18}, {6, 0x08}};
  // The fans have the bits 400 and 20: speed 3 sets the first, 1 both, 9 neither. RAID state 1
  // puts 800 in place of 1000. Disk 4 adds 10, and putting out disk 2 takes away 4. The buzzer is
  // muted by a pulse of 2000, and unlocking takes away 8000.
  const struct {
    int (*change)(EBOX_UNIT_HANDLE *);
    const char *words;
  } cases[] = {
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxFanCTL(chip, 3); }, "9405 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxFanCTL(chip, 1); }, "9425 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxFanCTL(chip, 9); }, "9005 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxLedRaidReadyCTL(chip, 1); }, "8825 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxLedDiskStatCTL(chip, 4, 4); }, "9035 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxLedDiskStatCTL(chip, 3, 2); }, "9021 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxLedDiskStatAllCTL(chip, 3); }, "9020 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3xxxPSUBuzzerMute(chip); }, "9025 b025 9025 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3826PowerBtnDisableSet(chip, 0); }, "1025 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox3826PowerBtnDisableSet(chip, 1); }, ""},  // it is locked
  };
  for (const auto &each : cases) {
    EBOX_UNIT_HANDLE chip = PlayedChip("EU5L", false);
    // A chip whose disks the kernel is busy with gets no word at all, whichever change is asked
    // for.
    for (EBOX_UNIT_HANDLE &busy : BusyChips("EU5L", false)) each.change(&busy);
    EQUAL(given, "");
    EQUAL(each.change(&chip), 1);
    EQUAL(given, each.words);
  }
  EBOX_UNIT_HANDLE second = PlayedChip("EU12", false, 1);  // its lights are echoed elsewhere
  EQUAL(TEBOEBox3xxxLedDiskStatCTL(&second, 4, 2), 1);
  // For this chip the same registers mean other lights: light 1 is on in place of light 0, hence 6
  // and not 5 at the end.
  EQUAL(given, "9026 ");
  EBOX_UNIT_HANDLE chip = PlayedChip("EU5", false);
  // Its disks count from 0 to 4.
  EQUAL(TEBOEBox3xxxLedDiskStatCTL(&chip, 4, 5), 0);  // it has five disks
  EQUAL(TEBOEBox3xxxFanCTL(&chip, 10), 0);
  registers.erase(5);  // what can't be read is not overwritten
  EQUAL(TEBOEBox3xxxFanCTL(&chip, 1), 0);
  EQUAL(given, "");
}

TEST("the fans and the power of the 3726 family are told apart") {
  EBOX_UNIT_HANDLE chip = PlayedChip("EU12RP", false);
  registers = {{1, 0x3C}, {4, 0x68}, {6, 0x04}};
  uint32_t supplies;
  // The result has a bit for each failing fan; 4 is the bit of the third.
  EQUAL(TEBOEBox3xxxWhichFanErr(&chip, nullptr), 4);  // the first fan, which counts as the third
  EQUAL(TEBOEBox3xxxRedundantPowerStatGet(&chip, &supplies), 2);
  EQUAL(supplies, 3);
  EQUAL(TEBOEBox3xxxFanSpeedGet(&chip), 4);
  registers[4] = 0x61;
  EQUAL(TEBOEBox3xxxFanSpeedGet(&chip), 1);  // a fan fails
  EQUAL(TEBOEBox3xxxIsFanErr(&chip, nullptr), 1);
  // A status that the caller already has is used in place of register 4. That one still tells of a
  // failing fan, but bit 2 in this one says that the unit is off, and then standing fans are no
  // fault.
  const uint32_t off = 3;
  EQUAL(TEBOEBox3xxxIsFanErr(&chip, &off), 0);
  EBOX_UNIT_HANDLE single = PlayedChip("EU5L", false);
  // The register gives 0 once and 0x3C from then on.
  registers[1] = 0;
  registersLater = {{1, 0x3C}};  // a fan that fails at times
  EQUAL(TEBOEBox3xxxWhichFanErr(&single, nullptr), 3);
  registers = {{1, 0x3E}, {4, 0x0A}};  // the unit is off: its fans stand still
  // Otherwise the first read would put 0x3C back into register 1.
  registersLater.clear();
  EQUAL(TEBOEBox3xxxWhichFanErr(&single, nullptr), 0);
  EQUAL(TEBOEBox3xxxFanSpeedGet(&single), 1);
}

TEST("a change of one register of the 9705 family keeps its other bits") {
  // The words for register 20 start with 10 and those for 17 with 4, followed by the register's
  // lower byte. From 0x3E the pressed button, 10, is dropped, which leaves 102e; from 0x65 the
  // buzzer's 20 is dropped, which leaves 445.
  registers = {{17, 0xF65}, {18, 0xE2}, {19, 1}, {20, 0xF3E}};  // the power button, too, is still pressed
  // The fans' two lowest bits fall as the speed number rises: 1 is 11, 4 is 10, 5 is 01, 6 is 00.
  // RAID state 1 clears 8 and unlocking clears 20. In the other word, disk 1 adds 2, the lights'
  // brightness clears 40, and deep sleep adds 80.
  const struct {
    int (*change)(EBOX_UNIT_HANDLE *);
    const char *words;
  } cases[] = {
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705FanCTL(chip, 1); }, "102f "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705FanCTL(chip, 4); }, "102e "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705FanCTL(chip, 5); }, "102d "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705FanCTL(chip, 6); }, "102c "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705LedRaidReadyCTL(chip, 1); }, "1026 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705LedDiskStatCTL(chip, 4, 1); }, "447 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705LedDiskStatAllCTL(chip, 3); }, "440 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705LedDiskLightCTL(chip, 1); }, "405 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705DeepSleepLedCTL(chip, 1); }, "4c5 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705PSUBuzzerMute(chip); }, "445 465 445 "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705PowerBtnDisableSet(chip, 0); }, "100e "},
      {[](EBOX_UNIT_HANDLE *chip) { return TEBOEBox9705PowerBtnDisableSet(chip, 1); }, ""},
  };
  for (const auto &each : cases) {
    EBOX_UNIT_HANDLE chip = PlayedChip("EU12SP", true);
    for (EBOX_UNIT_HANDLE &busy : BusyChips("EU12SP", true)) each.change(&busy);
    EQUAL(given, "");
    EQUAL(each.change(&chip), 1);
    EQUAL(given, each.words);
  }
  EBOX_UNIT_HANDLE chip = PlayedChip("EU12S2", true);
  uint32_t supplies;
  EQUAL(TEBOEBox9705WhichFanErr(&chip, nullptr), 2);  // of its two fans
  EQUAL(TEBOEBox9705RedundantPowerStatGet(&chip, &supplies), 2);
  EQUAL(TEBOEBox9705SwitchModeGet(&chip), 1);
  EQUAL(TEBOEBox9705FanSpeedGet(&chip), 1);
  // Register 20 ends in the bits 10, which stand for speed 4. With 0xE2 the answer was 1 all the
  // same, since a fan was failing.
  registers[18] = 0x20;
  EQUAL(TEBOEBox9705FanSpeedGet(&chip), 4);
  registers[18] = 0x03;
  EQUAL(TEBOEBox9705WhichFanErr(&chip, nullptr), 0);  // the unit is off
  registers.erase(18);
  EQUAL(TEBOEBox9705WhichFanErr(&chip, nullptr), -1);  // a unit that can't be asked is not well
}

TEST("a unit's power button is pressed only when that changes something") {
  // The 3726 family is on while bit 2 of register 4 is clear, the 9705 family while bit 0x20 of
  // register 18 is set.
  registers = {{4, 0}, {18, 0x20}};  // both on
  EBOX_UNIT_HANDLE chip = PlayedChip("EU5", false), other = PlayedChip("EU4S", true);
  EQUAL(TEBOEBox3xxxPowerCTL(&chip, 1), 0);
  EQUAL(TEBOEBox9705PowerCTL(&other, 1), 0);
  // Switching off would press the button here, but not while the kernel is busy with the disks.
  for (EBOX_UNIT_HANDLE &busy : BusyChips("EU5", false)) TEBOEBox3xxxPowerCTL(&busy, 0);
  for (EBOX_UNIT_HANDLE &busy : BusyChips("EU4S", true)) TEBOEBox9705PowerCTL(&busy, 0);
  EQUAL(given, "");
  signal(SIGALRM, [](int) {});  // a caller that handles signals
  // The signal comes in the middle of the press and cuts a sleep short. The press has to last its
  // full time nevertheless.
  alarm(1);
  const time_t start = time(nullptr);
  EQUAL(TEBOEBox9705PowerCTL(&other, 0), 1);
  // The button is let go, pressed with 10, and let go again, so a press left over from before
  // doesn't count.
  EQUAL(given, "1000 1010 1000 ");
  CHECK(time(nullptr) - start >= 6);  // a shorter press is no wish to switch it off
  // Now the unit is off, and the wish to switch it on does press the button.
  registers[4] = 2;
  given.clear();
  EQUAL(TEBOEBox3xxxPowerCTL(&chip, 1), 1);
  EQUAL(given, "0 40 0 ");
}

TEST("a word reaches a chip of the 9705 family in three steps") {
  EBOX_UNIT_HANDLE chip{};
  CopyText(chip.gpioPath, sizeof chip.gpioPath, "/tmp/gpio");
  Shell("mkfifo /tmp/gpio");
  // Opened for both directions, the pipe doesn't make the writer wait for a reader. Without
  // blocking, a read finds nothing and returns if no step was written.
  const Fd line = Open(chip.gpioPath, O_RDWR | O_NONBLOCK);
  EQUAL(TEBOEBox9705WriteGpio(&chip, 0x102D), 1);
  char steps[64] = "";
  CHECK(read(line.Get(), steps, sizeof steps - 1) > 0);
  // The word's own bits stay the same in all three steps. 300 is added first, then 100 goes down
  // and comes up again, while 200 stays set.
  EQUAL(steps, "0x132d0x122d0x132d");
}

KERNEL_TEST("what an expansion unit offers follows from its model") {
  PutExpansionPorts();
  // Number is the chip's EMID. A chip with another number than 0 has disks and lights, but no
  // power control, lock or supplies: those belong to the unit's main chip.
  const struct {
    const char *chip, *model;
    int disks, fans, number;
    bool lock, supplies, isMoved;
  } cases[] = {
      {"3726", "EU5", 5, 1, 0, false, false, true},   {"3826", "EU2L", 2, 1, 0, true, false, true},
      {"3826", "EU12RP", 3, 4, 0, false, true, true}, {"3826", "EU12RP", 3, 4, 1, false, false, false},
      {"9705", "EU12SP", 3, 4, 0, true, true, true},  {"9705", "EU12S2", 3, 2, 2, false, false, false},
  };
  for (const auto &each : cases) {
    PutChip(2, "/dev/sdaa",
            Format("deviceid=\"%s\"\nEMID=\"%d\"\nUnique=\"%s\"\n", each.chip, each.number, each.model));
    EBOX_UNIT_HANDLE chip;
    EQUAL(TEBOEBoxHandleGet("/sys/class/scsi_host/host2/", &chip, 2), 1);
    const EBOX_OPERATIONS &offered = chip.operations;
    EQUAL(offered.MaxDiskGet(&chip), each.disks);
    EQUAL(TEBOEBoxFanNumberGet(&chip), each.fans);
    // An operation that a model lacks is a null pointer, so whoever calls a chip directly has to
    // look first.
    EQUAL(offered.PowerBtnDisableSet != nullptr, each.lock);
    EQUAL(offered.PSUBuzzerMute != nullptr, each.supplies);
    EQUAL(offered.PowerCTL != nullptr, each.isMoved);
    CHECK(offered.LedDiskStatCTL);
  }

  const std::string model = "deviceid=\"9705\"\nUnique=\"EU12S\"\nsata_host=\"1\"\n";
  PutChip(2, "/dev/sdaa,/dev/sdab", model + "EMID=\"0\"\n");
  PutChip(3, "/dev/sdac", model + "EMID=\"1\"\n");
  EBOX_INFO *unit;
  EQUAL(TEBOEBoxInfoEnum(&unit), 1);
  EBOX_OPERATIONS &second = unit->handle->next->next->operations;
  // The answer shows both arguments, so that the disk's number as the second chip gets it can be
  // seen.
  second.LedDiskStatCTL = [](EBOX_UNIT_HANDLE *, int state, int disk) { return state * 10 + disk; };
  // The unit counts its disks from 0 through its chips: disk 4 less the first chip's three is disk
  // 1 of the second, and 4 * 10 + 1 = 41.
  EQUAL(TEBOEBoxUnitLedDiskStatCTL(unit->handle, 4, 4), 41);  // the first chip has three
  EQUAL(TEBOEBoxUnitMaxDiskGet(unit->handle), 6);
  char text[128];
  EQUAL(TEBOEBoxUnitDiskPathGet(unit->handle, text, sizeof text), 1);
  EQUAL(text, "/dev/sdaa,/dev/sdab,/dev/sdac");
  int slot;
  // Disk indexes count from 1: sda is 1, sdz 26, sdaa 27, so 29 is sdac, the third disk of the
  // unit.
  EQUAL(TEBOEBoxIndexGetByDiskIndex(unit, 29, &slot, text, sizeof text), 1);
  EQUAL(slot, 3);
  EQUAL(text, "Tebomark-EU12S");
  EQUAL(TEBOEBoxIndexGetByDiskIndex(nullptr, 1, nullptr, nullptr, 0), 0);
  EQUAL(TEBOEBoxUnitUniqueGetByDiskIndex(28, text, sizeof text), 1);
  EQUAL(text, "EU12S-1");
  EQUAL(TEBOEBoxIsActive(2), 1);
  EQUAL(TEBOEBoxIsActive(3), 0);

  // The unit passes each wish on to its main chip.
  EBOX_OPERATIONS &main = unit->handle->next->operations, &whole = unit->handle->operations;
  main.FanCTL = [](EBOX_UNIT_HANDLE *, int speed) { return 10 + speed; };
  main.PowerCTL = [](EBOX_UNIT_HANDLE *, int on) { return 20 + on; };
  main.LedRaidReadyCTL = [](EBOX_UNIT_HANDLE *, int state) { return 30 + state; };
  main.PowerBtnDisableSet = [](EBOX_UNIT_HANDLE *, int disable) { return 40 + disable; };
  main.DeepSleepLedCTL = [](EBOX_UNIT_HANDLE *, int on) { return 50 + on; };
  main.FanSpeedGet = [](EBOX_UNIT_HANDLE *) { return 60; };
  main.IsPowerBtnDisabled = [](EBOX_UNIT_HANDLE *) { return 61; };
  main.SwitchModeGet = [](EBOX_UNIT_HANDLE *) { return 62; };
  main.FanErr = [](EBOX_UNIT_HANDLE *, const uint32_t *) { return 63; };
  EQUAL(whole.FanCTL(unit->handle, 1), 11);
  EQUAL(whole.PowerCTL(unit->handle, 1), 21);
  EQUAL(whole.LedRaidReadyCTL(unit->handle, 1), 31);
  EQUAL(whole.PowerBtnDisableSet(unit->handle, 1), 41);
  EQUAL(whole.DeepSleepLedCTL(unit->handle, 1), 51);
  EQUAL(whole.FanSpeedGet(unit->handle), 60);
  EQUAL(whole.IsPowerBtnDisabled(unit->handle), 61);
  EQUAL(whole.SwitchModeGet(unit->handle), 62);
  EQUAL(whole.FanErr(unit->handle, nullptr), 63);
  // The whole unit has the operation even so, and answers -1 where its main chip has a null
  // pointer.
  EQUAL(whole.PSUBuzzerMute(unit->handle), -1);  // this model doesn't have it
  TEBOEBoxInfoEnumFree(unit);

  PutChip(2, "/dev/sda,/dev/sdzz", model + "EMID=\"0\"\n");  // one is there
  EQUAL(TEBOEBoxDiskWriteCacheSet(0), 0);
  // The answer is -1 while the cache is off and 0 once it is on.
  EQUAL(TEBOEBoxDiskWriteCacheGet(), -1);
  EQUAL(TEBOEBoxDiskWriteCacheSet(1), 0);
  EQUAL(TEBOEBoxDiskWriteCacheGet(), 0);
}
