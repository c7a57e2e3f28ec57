#include "common/common.h"

#include <tebosdk/log.h>

#include "log/log_internal.h"

namespace {

// An event's text, "" when it has none; NULL on failure. A process looks once, so that a missing text is logged once.
const char *EventText(unsigned int event, const char *language) {
  static PTLIBSZHASH known;
  if (!known && !(known = TLIBCSzHashAlloc(2048))) return FAILED("malloc event hash failed"), nullptr;
  const std::string path = EventTexts(language), key = Format("%X", event);
  const std::string place = path + ' ' + key;
  if (const char *text = TLIBCSzHashGetValue(known, place.c_str())) return text;

  const std::string section = Format("%X", event & 0xFFF00000);
  StringHash texts;
  if (TLIBCFileGetSection(path.c_str(), section.c_str(), &texts.get) < 1)
    return FAIL(kErrSectionAbsent, "section %s not found in %s", section.c_str(), path.c_str()), nullptr;
  const char *text = texts[key.c_str()];
  if (!text) LOG(LOG_ERR, "event %s not found in %s", key.c_str(), section.c_str());
  if (TLIBCSzHashSetValue(&known, place.c_str(), text ? text : "") < 0) return nullptr;
  return TLIBCSzHashGetValue(known, place.c_str());
}

}  // namespace

char *TEBOLogConvertEventKey(unsigned int event, const char *language, const char *text1, const char *text2,
                             const char *text3, const char *text4) {
  const AsRoot root;
  if (INVALID(!language)) return nullptr;
  const char *text = EventText(event, language);
  if (!text) return nullptr;
  if (!*text) return RECORD(kErrKeyAbsent), nullptr;
  const char *const texts[] = {text1, text2, text3, text4};
  std::string filled;
  for (; *text; text++) {
    const char *place = text[0] == '@' && text[1] >= '1' && text[1] <= '4' ? texts[text[1] - '1'] : nullptr;
    if (place && *place) {
      filled += place;
      text++;
    } else {
      filled += *text;
    }
  }
  char *result = strdup(filled.c_str());
  if (!result) RECORD(kErrNoMemory);
  return result;
}
