#include "common/common.h"

#include <tebosdk/ebox.h>

#include "common/tmp_files.h"

namespace {

using Unit = Owned<EBOX_INFO, TEBOEBoxInfoEnumFree>;
using Chip = Owned<EBOX_UNIT_HANDLE, TEBOEBoxHandleListFree>;

// Appends to a list linked by "next".
template <class Record>
void Append(Record **list, Record *record) {
  while (*list) list = &(*list)->next;
  *list = record;
}

bool AppendDisks(EBOX_INFO *unit, const EBOX_INFO &host) {
  for (int i = 0; i < host.disks->count; i++)
    if (TLIBCSzListPush(&unit->disks, host.disks->items[i]) < 0) return false;
  return true;
}

// The place, from 1, of the first entry that the disk's name begins with; 0 when there is none.
uint32_t Sequence(const StringList &order, std::string_view disk) {
  if (disk.starts_with("/dev/")) disk.remove_prefix(5);
  for (int i = 0; i < order.size(); i++)
    if (disk.starts_with(order[i])) return static_cast<uint32_t>(i) + 1;
  return 0;
}

Unit MakeUnit(const EBOX_INFO &host, const StringList &order) {
  Unit unit(static_cast<EBOX_INFO *>(malloc(sizeof(EBOX_INFO))));
  if (!unit) return unit;
  *unit = host;
  unit->next = nullptr;
  unit->disks = TLIBCSzListAlloc(host.disks->count);
  unit->handle = static_cast<EBOX_UNIT_HANDLE *>(calloc(1, sizeof(EBOX_UNIT_HANDLE)));
  const bool made = unit->disks && unit->handle && host.disks->count > 0 && AppendDisks(unit.get(), host) &&
                    TEBOEBoxUnitHandleGet(host.hostPath, unit->handle, host.host) &&
                    TEBOEBoxHandleGet(host.hostPath, unit->handle->next, host.host);
  if (!made)
    unit.reset();
  else if (order.size() > 0)
    unit->sequence = Sequence(order, unit->disks->items[0]);
  return unit;
}

// The first unit whose main chip has the same answer to a question as another chip.
EBOX_INFO *FindUnit(EBOX_INFO *units, EBOX_UNIT_HANDLE *chip, int (*ask)(EBOX_UNIT_HANDLE *, char *, int)) {
  char own[32], other[32];
  if (!ask(chip, own, sizeof own)) return nullptr;
  for (; units; units = units->next)
    if (ask(units->handle->next, other, sizeof other) && strcmp(own, other) == 0) return units;
  return nullptr;
}

void GiveToUnit(EBOX_INFO *units, const EBOX_INFO &host) {
  Chip chip(static_cast<EBOX_UNIT_HANDLE *>(calloc(1, sizeof(EBOX_UNIT_HANDLE))));
  if (!chip || !TEBOEBoxHandleGet(host.hostPath, chip.get(), host.host)) return;
  EBOX_INFO *unit = FindUnit(units, chip.get(), TEBOEBoxHostInfoDeviceSataHostGet);
  if (!unit) unit = FindUnit(units, chip.get(), TEBOEBoxHostInfoDevicePortNOGet);
  if (unit && AppendDisks(unit, host)) Append(&unit->handle, chip.release());
}

}  // namespace

EBOX_INFO *TEBOEBoxHostInfoMerge(EBOX_INFO *hosts) {
  const AsRoot root;
  StringList order;
  if (!order) return FAIL(kErrNoMemory, "no mem space available."), nullptr;
  if (TLIBCStrTok(OwnKeyValue("/tmp/eunitseq", "eunitseq").value_or("").c_str(), ",", &order.get) < 0)
    return FAILED("failed to parse host sequence."), nullptr;

  EBOX_INFO *units = nullptr;
  std::vector<std::pair<int, const EBOX_INFO *>> others;  // chips beside a unit's main one, by their number
  for (const EBOX_INFO *host = hosts; host; host = host->next) {
    char number[32];
    if (!TEBOEBoxHostInfoDeviceEMIDGet(host->handle, number, sizeof number)) {
      LOG(LOG_ERR, "Failed to get EMID of %s", host->hostPath);
    } else if (strcmp(number, "0") != 0) {
      others.emplace_back(ParseNumber(number).value_or(0), host);
    } else if (Unit unit = MakeUnit(*host, order)) {
      Append(&units, unit.release());
    } else {
      LOG(LOG_ERR, "failed to merge host %u", host->host);
    }
  }
  std::stable_sort(others.begin(), others.end(), [](const auto &a, const auto &b) { return a.first < b.first; });
  for (const auto &[number, host] : others) GiveToUnit(units, *host);
  return units;
}
