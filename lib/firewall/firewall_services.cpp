// The services that rules can name.
#include "common/common.h"

#include <tebosdk/firewall.h>
#include <tebosdk/serviceport.h>

#include "common/owned.h"

namespace {

// Builds the list of services that firewall rules can name. TEBOFwServiceEnum takes the rows of
// rgServices through OwnService and the sections of service files through DefinedService; both
// start from NewService and fill the port lists with a TakePorts. A service that can't be built is
// left out, and the enumeration goes on. The caller owns the list and frees it with
// TEBOFwServiceFree, while TEBOFWServiceFind returns a pointer into it.
constexpr uint32_t kTcp = SERVICE_PORT_TCP, kUdp = SERVICE_PORT_UDP;
// With 0 in hasPorts, TakePorts succeeds and leaves the list null, which users of a service test
// for.
constexpr TEBO_FW_PORT_DEF kNone = {};

constexpr TEBO_FW_PORT_DEF Ports(uint32_t protocol, const char *ports) { return {1, protocol, ports, nullptr}; }
constexpr TEBO_FW_PORT_DEF Ports(uint32_t protocol, TEBO_FW_PORT_GETTER getter) { return {1, protocol, "", getter}; }

using Services = Owned<TEBO_FW_SERVICE, TEBOFwServiceFree>;

Services NewService(const char *name, const char *supportKey, bool supported, int portForward) {
  // Zeroed memory leaves the texts empty and the pointers null, so a half filled service can be
  // freed at any point.
  Services service(static_cast<TEBO_FW_SERVICE *>(calloc(1, sizeof(TEBO_FW_SERVICE))));
  if (!service) return FAIL(kErrNoMemory, "Failed to allocate for service, errno=%m");
  CopyText(service->name, sizeof service->name, name);
  const bool hasKey = supportKey && *supportKey;
  // A key wins over the argument: for "supportMFP" the value in kDefaults decides, and supported
  // isn't looked at.
  service->supported = hasKey ? TLIBCFileCheckKeyValue(kDefaults, supportKey, "yes", 1) == 1 : supported;
  service->portForward = portForward;
  return service;
}

// 1; 0 when there are none now; -1.
int TakePorts(const TEBO_FW_PORT_DEF &from, uint32_t *protocol, PTLIBSZLIST *ports) {
  if (!from.hasPorts) return 1;
  *protocol = from.protocol;
  // A getter that succeeds with an empty list gives 0, not -1: OwnService then leaves the service
  // out without recording a failure.
  if (from.getter) return from.getter(ports) < 0 ? -1 : *ports && (*ports)->count > 0;
  *ports = TLIBCSzListAlloc(0);
  for (const std::string_view port : Split(std::string_view(from.ports), ","))
    if (!*ports || TLIBCSzListPush(ports, std::string(port).c_str()) < 0) return -1;
  return 1;
}

bool TakePorts(const TEBO_SERVICE_CONF_PORT *from, uint32_t *protocol, PTLIBSZLIST *ports) {
  if (!from) return true;
  *protocol = from->protocol;
  *ports = TLIBCSzListAlloc(0);
  // Kind 0 is a single port, as "80"; other kinds are written as a range, as "6000-6010". The loop
  // runs at least once, so its first test notices a failed allocation.
  for (; from; from = from->next)
    if (!*ports ||
        TLIBCSzListPush(
            ports, (from->kind == 0 ? Format("%u", from->begin) : Format("%u-%u", from->begin, from->end)).c_str()) < 0)
      return false;
  return true;
}

Services OwnService(const TEBO_FW_SERVICE_DEF &row) {
  Services service = NewService(row.name, row.supportKey, row.supported, row.portForward);
  if (!service) return nullptr;
  CopyText(service->titleSection, sizeof service->titleSection, row.titleSection);
  CopyText(service->titleKey, sizeof service->titleKey, row.titleKey);
  CopyText(service->descSection, sizeof service->descSection, row.descSection);
  CopyText(service->descKey, sizeof service->descKey, row.descKey);
  const int source = TakePorts(row.src, &service->srcProtocol, &service->srcPorts);
  const int destination = TakePorts(row.dst, &service->dstProtocol, &service->dstPorts);
  if (source < 0 || destination < 0) return FAILED_BY("Failed to enum ports in firewall services: %s", row.name);
  // Null also stands for a service that has no ports at present. The move is written out because a
  // conditional expression would otherwise copy the owner.
  return source && destination ? std::move(service) : nullptr;
}

// The support key belongs to the file and so holds for each of its sections; without one they
// count as supported. Title and description can come as ready texts here, besides the keys that
// table rows have.
Services DefinedService(const TEBO_SERVICE_CONF &file, const TEBO_SERVICE_CONF_SECTION &section) {
  Services service = NewService(section.name, file.supportKey, true, section.portForward);
  if (!service) return nullptr;
  CopyText(service->titleSection, sizeof service->titleSection, section.titleSection);
  CopyText(service->titleKey, sizeof service->titleKey, section.titleKey);
  CopyText(service->title, sizeof service->title, section.title);
  CopyText(service->descSection, sizeof service->descSection, section.descSection);
  CopyText(service->descKey, sizeof service->descKey, section.descKey);
  CopyText(service->desc, sizeof service->desc, section.desc);
  const bool hasPorts = TakePorts(section.srcPorts, &service->srcProtocol, &service->srcPorts) &&
                        TakePorts(section.dstPorts, &service->dstProtocol, &service->dstPorts);
  return hasPorts ? std::move(service) : nullptr;
}

}  // namespace

// 16 services and an empty row, whose null name ends the loop in TEBOFwServiceEnum. A new service
// goes before that row, and the size grows with it.
extern const TEBO_FW_SERVICE_DEF rgServices[17] = {
    {"ssh", nullptr, 1, 1, "router_firewall", "firewall_service_desc_ssh", "firewall", "firewall_service_opt_ssh",
     kNone, Ports(kTcp, TEBOFwPortsSSH)},
    {"qmx", nullptr, 1, 1, "router_firewall", "firewall_service_desc_pxm_http", "firewall",
     "firewall_service_opt_pxm_http", kNone, Ports(kTcp, TEBOFwPortsPXMHttp)},
    {"qmx_https", nullptr, 1, 1, "router_firewall", "firewall_service_desc_pxm_https", "firewall",
     "firewall_service_opt_pxm_https", kNone, Ports(kTcp, TEBOFwPortsPXMHttps)},
    {"http", nullptr, 0, 1, "firewall", "router_firewall_service_desc_http", "firewall", "firewall_service_opt_http",
     kNone, Ports(kTcp, "80")},
    {"https", nullptr, 0, 1, "firewall", "router_firewall_service_desc_http", "firewall", "firewall_service_opt_https",
     kNone, Ports(kTcp, "443")},
    {"webdav_http", nullptr, 1, 1, "tree", "leaf_webdav", "tree", "leaf_webdav", kNone,
     Ports(kTcp, TEBOFwPortsWebDAVHTTP)},
    {"webdavs_https", nullptr, 1, 1, "tree", "leaf_webdav", "firewall", "firewall_service_opt_https", kNone,
     Ports(kTcp, TEBOFwPortsWebDAVHTTPS)},
    {"cifs", nullptr, 1, 1, "firewall", "firewall_service_desc_smb", "firewall", "firewall_service_opt_smb",
     Ports(kUdp, "137,138"), Ports(kTcp, "137,138,139,445")},
    {"afp", nullptr, 1, 1, "firewall", "firewall_service_desc_afp", "network", "apple_subject", kNone,
     Ports(kTcp, "548")},
    {"ftp", nullptr, 1, 1, "firewall", "firewall_service_desc_ftp", "tree", "leaf_ftp", kNone,
     Ports(kTcp, TEBOFwPortsFTP)},
    {"snmp", nullptr, 1, 0, "firewall", "firewall_service_desc_snmp", "tree", "leaf_snmp", kNone, Ports(kUdp, "161")},
    {"surveillance_ipcam", nullptr, 1, 0, "firewall", "firewall_service_desc_upnp_msearch", "firewall",
     "firewall_service_opt_upnp_msearch", kNone, Ports(kUdp, TEBOFwPortsSurveillanceCamSearch)},
    {"mfp", "supportMFP", 1, 0, "firewall", "firewall_service_desc_mfp", "firewall", "firewall_service_opt_mfp", kNone,
     Ports(kTcp, TEBOFwPortsMFP)},
    {"bonjour", nullptr, 1, 0, "firewall", "firewall_service_opt_bonjour", "firewall", "firewall_service_desc_bonjour",
     kNone, Ports(kUdp, "5353")},
    {"lpr", nullptr, 1, 0, "firewall", "firewall_service_desc_lpr", "firewall", "firewall_service_opt_lpr", kNone,
     Ports(kTcp, "515")},
    {"ipp", nullptr, 1, 0, "firewall", "firewall_service_desc_ipp", "firewall", "firewall_service_opt_ipp", kNone,
     Ports(kTcp, "631")},
    {}};

int TEBOFwServiceEnum(TEBO_FW_SERVICE **list) {
  const AsRoot root;
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  Services services;
  int count = 0;
  // Each service goes in front, so the list runs backwards, with those from files before those of
  // the table. As TEBOFWServiceFind stops at the first match, a file's service hides a table row
  // of the same name.
  const auto add = [&](Services service) {
    if (!service) return;
    // The old list moves to next first. services is empty by then, so the assignment below frees
    // nothing.
    service->next = services.release();
    services = std::move(service);
    count++;
  };
  for (const TEBO_FW_SERVICE_DEF *row = rgServices; row->name; row++) add(OwnService(*row));
  Owned<TEBO_SERVICE_CONF, TEBOServiceConfFree> files;
  TEBOServiceConfEnum(Out(files), SERVICE_PORT_SYSTEM | SERVICE_PORT_PACKAGES);
  for (const TEBO_SERVICE_CONF *file = files.get(); file; file = file->next)
    for (const TEBO_SERVICE_CONF_SECTION *section = file->sections; section; section = section->next)
      add(DefinedService(*file, *section));
  *list = services.release();
  return count;
}

TEBO_FW_SERVICE *TEBOFWServiceFind(TEBO_FW_SERVICE *list, const char *name) {
  // A null list or name is recorded as an error, but a name that isn't found just gives null. Case
  // counts. The result stays part of the list and must not be freed by itself.
  if (!list || !name) return FAIL(kErrBadParameter, "Bad parameters");
  while (list && strcmp(list->name, name) != 0) list = list->next;
  return list;
}

void TEBOFwServiceFree(TEBO_FW_SERVICE *list) {
  while (list) {
    TLIBCSzListFree(list->srcPorts);
    TLIBCSzListFree(list->dstPorts);
    // exchange moves list on and gives back the node just left, so next is read before its memory
    // goes.
    free(std::exchange(list, list->next));
  }
}

// 1 to 3 pass as they are; anything else, such as 4, becomes 0.
int TEBOProtocolMapping(int protocol) { return protocol >= 1 && protocol <= 3 ? protocol : 0; }
