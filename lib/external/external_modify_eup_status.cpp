/*
 * Keeps the EuP mode off while wake-on-LAN or an enabled power-on entry is to wake the machine,
 * and turns it on otherwise. The check for wake-on-LAN turns it off at the first port that has it,
 * and leaves all other cases to TEBOModifyEUPStatus.
 */
#include "common/common.h"

#include <tebosdk/net.h>

#include "common/kernel/bios.h"
#include "external/external_power_schedule.h"

// What wakes the machine needs the standby power that the EuP mode cuts.
static std::optional<bool> IsWokenBySchedule() {
  SCHEDULE_ENTRY entries[AUTO_POWERON_ENTRIES];
  const int count = TEBOAutoPowerConfGet(0, AUTO_POWERON_ENTRIES, entries);
  // A schedule that can't be read is kept apart from one without enabled entries, as the latter
  // lets the mode go on.
  if (count < 0) return std::nullopt;
  return std::any_of(entries, entries + count, [](const SCHEDULE_ENTRY &entry) { return entry.enabled; });
}

static bool IsWokenByNetwork(int ports) {
  for (int i = 0; i < ports; i++)
    if (TEBONetWOLIsEnabled(Format("eth%d", i).c_str())) return true;
  return false;
}

int TEBOModifyEUPStatus() {
  const AsRoot root;
  constexpr int kNotToBeChanged = 2;
  const Fd bios(OpenBiosDev());
  if (!bios) return RECORD(kErrOpen);
  int32_t unused = 0;
  const int state = ioctl(bios.Get(), BIOS_EUP_STATE, &unused);
  if (state == kNotToBeChanged) return 0;
  const PowerOnLock lock;
  if (!lock) return -1;
  const int ports = TEBONetInternalLanNumGet();
  if (ports < 1) return RECORD(kErrCommand);
  bool isWoken = IsWokenByNetwork(ports);
  // With a state of 0 the network alone decides. A failed ioctl gives -1, so the schedule is read
  // then too.
  if (!isWoken && state != 0) {
    const auto bySchedule = IsWokenBySchedule();
    if (!bySchedule) return -1;
    isWoken = *bySchedule;
  }
  TEBOSuperioEUPControl(!isWoken);
  return 0;
}

int TEBOSuperioCheckAllWakeOnLanEnabled() {
  const AsRoot root;
  const int ports = TEBONetInternalLanNumGet();
  if (ports < 1) return FAIL(kErrCommand, "failed to get internal lan number ");
  // TEBOModifyEUPStatus takes this lock again while it is held here, so the code relies on
  // nesting.
  const PowerOnLock lock;
  if (!lock) return -1;
  if (IsWokenByNetwork(ports))
    TEBOSuperioEUPControl(0);
  else
    TEBOModifyEUPStatus();
  return 0;
}
