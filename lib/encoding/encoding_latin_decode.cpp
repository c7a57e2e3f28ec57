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
  constexpr size_t kLongestName = 6;
  char *out = text;
  for (const char *in = text; *in; in++, out++) {
    *out = *in;
    if (*in != '&') continue;
    const std::string_view next(in + 1, strnlen(in + 1, kLongestName + 1));
    const size_t length = next.find(';');
    const std::string_view name = next.substr(0, length);
    const auto *found = std::find(std::begin(rgszLatinCode), std::end(rgszLatinCode), name);
    if (length == std::string_view::npos || found == std::end(rgszLatinCode)) continue;
    *out = static_cast<char>(0xA0 + (found - rgszLatinCode));
    in += length + 1;
  }
  *out = '\0';
  return 0;
}
