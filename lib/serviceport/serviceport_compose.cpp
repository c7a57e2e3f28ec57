#include "common/common.h"

#include "common/lines.h"
#include "serviceport/serviceport_internal.h"

static bool IsSoundPort(const TEBO_SERVICE_CONF_PORT &port) {
  return port.direction <= SERVICE_PORT_DESTINATION && port.kind <= 1 &&
         port.protocol & (SERVICE_PORT_TCP | SERVICE_PORT_UDP) && (port.kind == 0 || port.end >= port.begin);
}

// In their order.
static int CopyPorts(const TEBO_SERVICE_CONF_PORT *ports, TEBO_SERVICE_CONF_PORT **end) {
  for (; ports; ports = ports->next, end = &(*end)->next) {
    *end = NewRecord<TEBO_SERVICE_CONF_PORT>();
    if (!*end) return -1;
    **end = *ports;
    (*end)->next = nullptr;
  }
  return 0;
}

bool HasTexts(const TEBO_SERVICE_CONF_SECTION &section) {
  return IsText(section.name) && IsText(section.title) && IsText(section.titleSection) && IsText(section.titleKey) &&
         IsText(section.desc) && IsText(section.descSection) && IsText(section.descKey);
}

int TEBOServiceComposePortInfo(const TEBO_SERVICE_CONF_PORT *port, TEBO_SERVICE_CONF_PORT **list) {
  if (!port || !list || !IsSoundPort(*port)) return FAIL(kErrBadParameter, "Bad Parameters!");
  ServicePorts copy(NewRecord<TEBO_SERVICE_CONF_PORT>());
  if (!copy) return -1;
  *copy = *port;
  PutFirst(std::move(copy), list);
  return 0;
}

int TEBOServiceComposeSectionInfo(const TEBO_SERVICE_CONF_SECTION *section, TEBO_SERVICE_CONF_SECTION **list) {
  if (INVALID(!section || !list || !HasTexts(*section))) return -1;
  ServiceSections copy(NewRecord<TEBO_SERVICE_CONF_SECTION>());
  if (!copy) return -1;
  *copy = *section;
  copy->srcPorts = copy->dstPorts = nullptr;
  copy->next = nullptr;
  if (CopyPorts(section->srcPorts, &copy->srcPorts) < 0 || CopyPorts(section->dstPorts, &copy->dstPorts) < 0) return -1;
  PutFirst(std::move(copy), list);
  return 0;
}
