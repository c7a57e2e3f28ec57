// Files that define the ports of services.
#include "common/common.h"

#include "serviceport/serviceport_internal.h"

namespace {

constexpr char kGlobal[] = "global";

// "section:key" of a file of translations.
template <size_t sectionSize, size_t keySize>
void TakeLabel(const char *text, char (&section)[sectionSize], char (&key)[keySize]) {
  const std::string_view label(text ? text : "");
  const size_t colon = label.find(':');
  if (colon == std::string_view::npos) return;
  CopyText(section, sectionSize, Trim(label.substr(0, colon)));
  CopyText(key, keySize, Trim(label.substr(colon + 1)));
}

// Ports that can't be read make the service's section invalid.
int TakePorts(const StringHash &keys, const char *key, int direction, TEBO_SERVICE_CONF_PORT **list) {
  return keys[key] ? TEBOServiceConfPortsGet(keys[key], direction, list) : 0;
}

void ReadGlobals(const char *path, TEBO_SERVICE_CONF *file) {
  StringHash keys;
  if (TLIBCFileGetSection(path, kGlobal, &keys.get) < 1)
    return (void)FAILED_BY("Failed to TLIBCFileGetSection, file: %s, section name: %s", path, kGlobal);
  file->version = keys["version"] ? atoi(keys["version"]) : 1;
  CopyText(file->supportKey, sizeof file->supportKey, keys["support_key"] ? keys["support_key"] : "");
  CopyText(file->runKey, sizeof file->runKey, keys["run_key"] ? keys["run_key"] : "");
}

}  // namespace

const char *PortFolder(int folder) {
  return folder & SERVICE_PORT_SYSTEM ? "/usr/tebo/etc/services.d" : "/usr/local/etc/services.d";
}

bool IsSectionName(std::string_view name) {
  constexpr char kLetters[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_.";
  return !name.empty() && name.find_first_not_of(kLetters) == std::string_view::npos;
}

int TEBOServiceConfSectionGet(const char *path, const char *name, TEBO_SERVICE_CONF_SECTION **list) {
  if (INVALID(!path || !name || !list)) return -1;
  StringHash keys;
  const int count = TLIBCFileGetSection(path, name, &keys.get);
  if (count == 0) RECORD(kErrSectionAbsent);
  if (count < 1) return FAILED_BY("Failed to TLIBCFileGetSection, file: %s, section name: %s", path, name);
  ServiceSections section(NewRecord<TEBO_SERVICE_CONF_SECTION>());
  if (!section) return -1;
  for (const char *key : {"title", "desc"})
    if (!keys[key]) return FAIL(kErrMalformed, "Get key \"%s\" fail! (file: %s, section name: %s)", key, path, name);
  CopyText(section->name, sizeof section->name, name);
  CopyText(section->title, sizeof section->title, keys["title"]);
  CopyText(section->desc, sizeof section->desc, keys["desc"]);
  TakeLabel(keys["title_key"], section->titleSection, section->titleKey);
  TakeLabel(keys["desc_key"], section->descSection, section->descKey);
  section->portForward = keys["port_forward"] && strcasecmp(keys["port_forward"], "yes") == 0;
  if (TakePorts(keys, "src.ports", SERVICE_PORT_SOURCE, &section->srcPorts) < 0 ||
      TakePorts(keys, "dst.ports", SERVICE_PORT_DESTINATION, &section->dstPorts) < 0)
    return FAILED_BY("Service get port error, filepath: %s, section name: %s", path, name);
  if (!section->dstPorts)
    return FAIL(kErrMalformed, "Service get port error, filepath: %s, section name: %s, target: dstPort", path, name);
  PutFirst(std::move(section), list);
  return 0;
}

int TEBOServiceConfGet(const char *path, TEBO_SERVICE_CONF **list) {
  if (INVALID(!path || !list)) return -1;
  StringList names;
  if (TLIBCFileEnumSection(path, &names.get) < 0) return FAILED_BY("Failed to TLIBCFileEnumSection %s", path);
  ServiceFiles file(NewRecord<TEBO_SERVICE_CONF>());
  if (!file) return -1;
  for (const char *name : names) {
    if (strcmp(name, kGlobal) == 0)
      ReadGlobals(path, file.get());
    else if (!IsSectionName(name))
      FAIL(kErrMalformed, "Section name format error (File: %s, Section Name: [%s])!", path, name);
    else
      TEBOServiceConfSectionGet(path, name, &file->sections);
  }
  if (!file->sections) return FAIL(kErrMalformed, "Get service section fail. (file: %s)", path);
  PutFirst(std::move(file), list);
  return 0;
}

int TEBOServiceConfEnum(TEBO_SERVICE_CONF **list, int folders) {
  if (INVALID(!list || !(folders & (SERVICE_PORT_SYSTEM | SERVICE_PORT_PACKAGES)))) return -1;
  int count = 0;
  for (const int folder : {SERVICE_PORT_SYSTEM, SERVICE_PORT_PACKAGES}) {
    const auto paths = folders & folder ? Glob(std::string(PortFolder(folder)) + "/*") : std::nullopt;
    for (const std::string &path : paths.value_or(std::vector<std::string>()))
      if (TEBOServiceConfGet(path.c_str(), list) == 0) count++;
  }
  return count;
}

void TEBOServiceConfPortsFree(TEBO_SERVICE_CONF_PORT *list) {
  while (list) free(std::exchange(list, list->next));
}

void TEBOServiceConfSectionFree(TEBO_SERVICE_CONF_SECTION *list) {
  while (list) {
    TEBOServiceConfPortsFree(list->srcPorts);
    TEBOServiceConfPortsFree(list->dstPorts);
    free(std::exchange(list, list->next));
  }
}

void TEBOServiceConfFree(TEBO_SERVICE_CONF *list) {
  while (list) {
    TEBOServiceConfSectionFree(list->sections);
    free(std::exchange(list, list->next));
  }
}
