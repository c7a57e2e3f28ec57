#include "common/common.h"

#include "sms/sms_internal.h"

static constexpr int kLeastParameters = 4;  // a user, a password, a phone and a text

int TEBOSmsTemplatePairParse(const char *urlTemplate, PTLIBSZHASH *pairs) {
  if (!urlTemplate || !pairs) return RECORD(kErrBadParameter);
  if (!*pairs && !(*pairs = TLIBCSzHashAlloc(0))) return RECORD(kErrNoMemory);
  std::string_view query = urlTemplate;
  const size_t start = query.find('?');
  if (start == std::string_view::npos) return RECORD(kErrMalformed);
  query.remove_prefix(start + 1);
  const bool isWhole = !query.empty() && !query.ends_with('&');
  const auto parameters = Split(query, "&");
  for (const std::string_view parameter : parameters) {
    const size_t end = std::min(parameter.find('='), parameter.size());
    const std::string_view value = parameter.substr(std::min(end + 1, parameter.size()));
    const std::string name(parameter.substr(0, end));
    if (TLIBCSzHashSetValue(pairs, name.c_str(), std::string(value.substr(0, value.find(' '))).c_str()) < 0) return -1;
  }
  return isWhole && parameters.size() < kLeastParameters ? RECORD(kErrMalformed) : 0;
}

int TEBOSmsTemplatePairValueParse(const char *query, PTLIBSZLIST *values) {
  if (!query || !values) return RECORD(kErrBadParameter);
  if (!*values && !(*values = TLIBCSzListAlloc(0))) return RECORD(kErrNoMemory);
  for (std::string_view rest = query;;) {
    const size_t equals = rest.find('=');
    if (equals == std::string_view::npos) return (*values)->count < kLeastParameters ? RECORD(kErrMalformed) : 0;
    const size_t end = rest.find('&', equals);
    const std::string value(rest.substr(equals + 1, end - equals - 1));
    if (!value.empty() && TLIBCSzListPush(values, value.c_str()) < 0) return -1;
    if (end == std::string_view::npos) return 0;
    rest.remove_prefix(end + 1);
  }
}
