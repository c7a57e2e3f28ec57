#include "common/common.h"

#include "sms/sms_internal.h"

namespace {

constexpr std::string_view kApiId = "api_id=";

// Where the id stands in a URL; nothing when it has none.
std::optional<std::pair<size_t, size_t>> FindApiId(const std::string &url) {
  const size_t name = url.find(kApiId), start = name + kApiId.size();
  if (name == std::string::npos) return std::nullopt;
  return std::pair(start, std::min(url.find('&', start), url.size()) - start);
}

}  // namespace

int TEBOSmsTemplateReplaceApiId(const char *provider, const char *apiId) {
  const AsRoot root;
  if (INVALID(!provider) || INVALID(!apiId)) return -1;
  const SmsLock lock;
  if (!lock) return -1;
  const SmsProvider old(TEBOSmsProviderGet(provider));
  if (!old) return FAILED_BY("Failed to get sms provider [%s] configuration!!", provider);
  std::string url = old->url, urlTemplate = old->urlTemplate;
  const auto place = FindApiId(url), other = FindApiId(urlTemplate);
  if (!place) return FAIL(kErrKeyAbsent, "Failed to Get Api_id: [%s]", provider);
  // The template may have a token there.
  if (other && urlTemplate.substr(other->first, other->second) == url.substr(place->first, place->second))
    urlTemplate.replace(other->first, other->second, apiId);
  url.replace(place->first, place->second, apiId);
  TEBOSMS_PROVIDER changed = *old;
  changed.url = url.data();
  changed.urlTemplate = urlTemplate.data();
  if (TEBOSmsProviderSet(&changed, provider) < 0)
    return FAILED_BY("Fail to add provider configuration!! szProvider=[%s]", provider);
  return 0;
}
