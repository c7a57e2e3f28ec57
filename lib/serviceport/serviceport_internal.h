#pragma once

#include <tebosdk/serviceport.h>

#include <string>

#include "common/owned.h"
#include "common/port_ranges.h"
#include "common/time_limit.h"
#include "common/turn.h"

using ServiceFiles = Owned<TEBO_SERVICE_CONF, TEBOServiceConfFree>;
using ServiceSections = Owned<TEBO_SERVICE_CONF_SECTION, TEBOServiceConfSectionFree>;
using ServicePorts = Owned<TEBO_SERVICE_CONF_PORT, TEBOServiceConfPortsFree>;

template <class Record>
Record *NewRecord(Place caller = Here()) {
  auto *record = static_cast<Record *>(calloc(1, sizeof(Record)));
  if (!record) FAIL_AT(caller, kErrNoMemory, "Failed to allocate for service");
  return record;
}
template <class Owner, class Record>
void PutFirst(Owner record, Record **list) {
  record->next = *list;
  *list = record.release();
}

PortRange RangeOf(const TEBO_SERVICE_CONF_PORT &port);
// Puts each before the last one. 0 or -1, recorded.
int PutPorts(const PortRanges &ranges, uint32_t direction, uint32_t protocol, TEBO_SERVICE_CONF_PORT **list,
             Place caller = Here());

struct PortTexts {
  std::string ports, protocols;
};
std::optional<PortTexts> PrintPorts(const TEBO_SERVICE_CONF_PORT *list, Place caller = Here());

const char *PortFolder(int folder);

// A name that stays in its folder and is no hidden one; and one that a section is found by again.
inline bool IsFileName(std::string_view name) {
  return !name.empty() && name[0] != '.' && name.find_first_of("/\n") == std::string_view::npos;
}
bool IsSectionName(std::string_view name);
bool HasTexts(const TEBO_SERVICE_CONF_SECTION &section);  // all of its fields end

// Whoever changes definitions looks at all of them first: one at a time.
struct PortsLock : Turn {
  explicit PortsLock(Place caller = Here()) : Turn("/run/serviceport", 30, caller) {}
};

std::string PathOf(const TEBO_SERVICE_CONF_SET_INFO &change);  // of its file
bool IsSoundChange(const TEBO_SERVICE_CONF_SET_INFO *change);

constexpr char kRouterTool[] = "/usr/tebo/sbin/teboroutertool";
constexpr int kRouterSeconds = 60;  // it may never answer, and others wait for the lock
