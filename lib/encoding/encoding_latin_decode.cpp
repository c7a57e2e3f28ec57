#include "common/common.h"

#include <tebosdk/encoding.h>

const char *const rgszLatinCode[96] = {
    "nbsp",   "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",   "ordf",
    "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",   "sup3",   "acute",  "micro",
    "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",  "frac14", "frac12", "frac34", "iquest", "Agrave",
    "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",
    "Igrave", "Iacute", "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
    "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",  "agrave", "aacute",
    "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave", "eacute", "ecirc",  "euml",   "igrave",
    "iacute", "icirc",  "iuml",   "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
    "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml",
};

int TLIBILatinDecode(char *text) {
  if (INVALID(!text)) return -1;
  for (char *at = text; (at = strchr(at, '&')); at++) {
    const char *end = strchr(at, ';');
    if (!end) break;
    const std::string_view name(at + 1, static_cast<size_t>(end - at - 1));
    const auto *found = std::find(std::begin(rgszLatinCode), std::end(rgszLatinCode), name);
    if (found == std::end(rgszLatinCode)) continue;
    *at = static_cast<char>(0xA0 + (found - rgszLatinCode));
    memmove(at + 1, end + 1, strlen(end + 1) + 1);
  }
  return 0;
}
