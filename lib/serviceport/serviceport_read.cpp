// Files that define the ports of services.
#include "common/common.h"

#include "common/sections.h"
#include "serviceport/serviceport_internal.h"

namespace {

constexpr char kGlobal[] = "global";

// The size comes from the array itself, so it can't disagree with the field. A missing key gives
// an empty text.
template <size_t size>
void TakeText(const Section &section, std::string_view key, char (&text)[size]) {
  const std::string_view *value = section.Find(key);
  CopyText(text, size, value ? *value : std::string_view());
}

// "section:key" of a file of translations.
template <size_t sectionSize, size_t keySize>
void TakeLabel(const Section &from, std::string_view name, char (&section)[sectionSize], char (&key)[keySize]) {
  const std::string_view *label = from.Find(name);
  const size_t colon = label ? label->find(':') : std::string_view::npos;
  // Without a colon both fields stay as they are, empty in a record fresh from calloc. Otherwise
  // the first colon parts them: "app:title" gives section "app" and key "title".
  if (colon == std::string_view::npos) return;
  CopyText(section, sectionSize, Trim(label->substr(0, colon)));
  CopyText(key, keySize, Trim(label->substr(colon + 1)));
}

// A missing key is no failure and leaves the list untouched. TakeService decides which ports may
// be missing.
int TakePorts(const Section &section, std::string_view key, int direction, TEBO_SERVICE_CONF_PORT **list) {
  const std::string_view *text = section.Find(key);
  return text ? TEBOServiceConfPortsGet(std::string(*text).c_str(), direction, list) : 0;
}

// The record stays with its owner until it is complete, so a failure on the way frees it with its
// ports and leaves the list as it was.
int TakeService(const char *path, const Section &from, TEBO_SERVICE_CONF_SECTION **list) {
  const std::string name(from.name);
  ServiceSections section(NewRecord<TEBO_SERVICE_CONF_SECTION>());
  if (!section) return -1;
  // The keys must be there, but their values may be empty.
  for (const char *key : {"title", "desc"})
    if (!from.Find(key))
      return FAIL(kErrMalformed, "Get key \"%s\" fail! (file: %s, section name: %s)", key, path, name.c_str());
  CopyText(section->name, sizeof section->name, name);
  TakeText(from, "title", section->title);
  TakeText(from, "desc", section->desc);
  TakeLabel(from, "title_key", section->titleSection, section->titleKey);
  TakeLabel(from, "desc_key", section->descSection, section->descKey);
  char forward[8];
  TakeText(from, "port_forward", forward);
  // Only "yes", in capitals or not, turns it on; a missing key means no.
  section->portForward = strcasecmp(forward, "yes") == 0;
  // Source ports are optional. Destination ports aren't, hence the extra test for a list that
  // stayed null.
  if (TakePorts(from, "src.ports", SERVICE_PORT_SOURCE, &section->srcPorts) < 0 ||
      TakePorts(from, "dst.ports", SERVICE_PORT_DESTINATION, &section->dstPorts) < 0 || !section->dstPorts)
    return FAIL(kErrMalformed, "Service get port error, filepath: %s, section name: %s", path, name.c_str());
  PutFirst(std::move(section), list);
  return 0;
}

void TakeGlobals(const Section &section, TEBO_SERVICE_CONF *file) {
  const std::string_view *version = section.Find("version");
  // A file without a version counts as 1, one with a version that can't be parsed as 0.
  file->version = version ? ParseNumber(*version).value_or(0) : 1;
  TakeText(section, "support_key", file->supportKey);
  TakeText(section, "run_key", file->runKey);
}

}  // namespace

const char *PortFolder(int folder) {
  // A mask with both bits gives the system's folder; one without the system bit gives that of
  // packages.
  return folder & SERVICE_PORT_SYSTEM ? "/usr/tebo/etc/services.d" : "/usr/local/etc/services.d";
}

// Letters, digits and "-_." only: "http-alt" passes, "my app" doesn't. Brackets and line ends,
// which would upset the syntax of sections, are kept out as well.
bool IsSectionName(std::string_view name) {
  constexpr char kLetters[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_.";
  return !name.empty() && name.find_first_not_of(kLetters) == std::string_view::npos;
}

// Takes the first section of that name and puts it before what the list holds.
int TEBOServiceConfSectionGet(const char *path, const char *name, TEBO_SERVICE_CONF_SECTION **list) {
  const AsRoot root;
  if (INVALID(!path || !name || !list)) return -1;
  const auto text = ReadFile(path);
  if (!text) return FAIL(kErrOpen, "Failed to read %s, errno=%m", path);
  for (const Section &section : SectionsOf(*text))
    if (section.name == name) return TakeService(path, section, list);
  return FAIL(kErrSectionAbsent, "%s has no section %s", path, name);
}

int TEBOServiceConfGet(const char *path, TEBO_SERVICE_CONF **list) {
  const AsRoot root;
  if (INVALID(!path || !list)) return -1;
  const auto text = ReadFile(path);
  if (!text) return FAIL(kErrOpen, "Failed to read %s, errno=%m", path);
  ServiceFiles file(NewRecord<TEBO_SERVICE_CONF>());
  if (!file) return -1;
  // A bad section is recorded and passed over, so the others still count. The file fails only when
  // no service is left at the end.
  for (const Section &section : SectionsOf(*text)) {
    if (section.name == kGlobal)
      TakeGlobals(section, file.get());
    else if (!IsSectionName(section.name))
      FAIL(kErrMalformed, "Section name format error (File: %s, Section Name: [%s])!", path,
           std::string(section.name).c_str());
    else
      TakeService(path, section, &file->sections);
  }
  if (!file->sections) return FAIL(kErrMalformed, "Get service section fail. (file: %s)", path);
  PutFirst(std::move(file), list);
  return 0;
}

// Returns how many files were read, which may be 0. A file that fails isn't counted and doesn't
// stop the rest. Since each goes to the front, the last one read heads the list.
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

// std::exchange moves `list` on and hands back the old record, so the next one is read before its
// holder is freed. The two functions below do the same. All three accept null.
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
