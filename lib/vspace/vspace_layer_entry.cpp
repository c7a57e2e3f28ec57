/*
 * Turns the text of an entry, name:value pairs with commas between them, into pairs, a hash or a
 * linked list, and turns a hash back into text. SplitEntry does the parsing for
 * LayerConfEntryParse, and LayerConfEntryToStr writes what it can read back. Both rely on the
 * reference standing last, since only its value may hold a comma.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

// "SPACE:/dev/sda,REFERENCE:a,b" gives SPACE with "/dev/sda" and REFERENCE with "a,b". A part
// without a colon ends the parsing, but the pairs before it are kept.
LayerPairs SplitEntry(std::string_view text, Place caller) {
  LayerPairs pairs;
  while (!text.empty()) {
    const size_t colon = text.find(':'), comma = std::min(text.find(','), text.size());
    if (colon > comma) {
      const std::string bad(text.substr(0, comma));
      LogLine(LOG_ERR, caller.file, caller.line, "bad entry [%s]", bad.c_str());
      break;
    }
    const std::string_view name = text.substr(0, colon);
    const size_t end = name == kReference ? text.size() : comma;  // the name of a LUN may hold a comma: it comes last
    pairs.emplace_back(name, text.substr(colon + 1, end - colon - 1));
    // After the last pair end equals the size, and removing one character more would be undefined.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return pairs;
}

int LayerConfInit(const SPACE_INFO *space, PTLIBSZHASH *entry) {
  if (!space || !entry || !*entry) return RECORD(kErrBadParameter);
  TLIBCHashRemoveAll(*entry);
  const bool isSet = TLIBCSzHashSetValue(entry, kReference, space->reference) == 0 &&
                     TLIBCSzHashSetValue(entry, kSpace, space->path) == 0;
  return isSet ? 0 : RECORD(kErrNoMemory);
}

// Both outputs are optional. With no pairs in the text *pairs stays as it was, so the caller sets
// it to null first; after a failure the list made so far is still the caller's, to be freed with
// LayerConfFree.
int LayerConfEntryParse(const char *text, PTLIBSZHASH *entry, VSPACE_PAIR **pairs) {
  if (!text || (entry && !*entry)) return RECORD(kErrBadParameter);
  VSPACE_PAIR **end = pairs;
  for (const auto &[name, value] : SplitEntry(text)) {
    if (entry && TLIBCSzHashSetValue(entry, name.c_str(), value.c_str()) < 0) return RECORD(kErrNoMemory);
    if (!end) continue;
    auto *pair = static_cast<VSPACE_PAIR *>(calloc(1, sizeof(VSPACE_PAIR)));
    if (!pair) return RECORD(kErrNoMemory);
    // Stays -1 for names that aren't layers, such as SPACE and REFERENCE.
    pair->type = -1;
    for (const VSPACE_IMP &layer : Layers())
      if (name == layer.name) pair->type = layer.type;
    pair->name = strdup(name.c_str());
    pair->value = strdup(value.c_str());
    *end = pair;
    end = &pair->next;
  }
  return 0;
}

void LayerConfFree(VSPACE_PAIR **pairs) {
  while (pairs && *pairs) {
    VSPACE_PAIR *pair = std::exchange(*pairs, (*pairs)->next);
    free(pair->name);
    free(pair->value);
    free(pair);
  }
}

// The caller frees the text. Names without a value are left out.
char *LayerConfEntryToStr(PTLIBSZHASH entry) {
  if (!entry || TLIBCSzHashPairNum(entry) < 1) return nullptr;
  std::string text;
  const auto add = [&](const char *name) {
    const char *value = TLIBCSzHashGetValue(entry, name);
    if (value) text += Format("%s%s:%s", text.empty() ? "" : ",", name, value);
    return !value || name == kReference || !strchr(value, ',');  // what follows a comma would be a layer
  };
  bool isSound = add(kSpace);
  for (const VSPACE_IMP &layer : Layers()) isSound &= add(layer.name);
  isSound &= add(kReference);
  return isSound ? strdup(text.c_str()) : RECORD(kErrBadParameter);
}
