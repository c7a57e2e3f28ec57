#include "common/common.h"

#include "system/system_image.h"

std::optional<std::string> ImageInformation(const char *root, const char *file, const char *what) {
  if (!root) return std::nullopt;
  const std::string path = Format("%s/.system_info/%s", root, file);
  const auto text = ReadFile(path);
  if (!text && errno == ENOENT)
    LOG(LOG_ERR, "[%s] doesn't exist, check model name for %s", path.c_str(), what);
  else if (!text)
    LOG(LOG_ERR, "failed to open [%s], errno=%m", path.c_str());
  else if (text->empty())
    LOG(LOG_ERR, "failed to fgets contents from [%s], errno=%m", path.c_str());
  else
    return text->substr(0, text->find('\n'));
  return std::nullopt;
}

std::optional<int> ImageNumber(const char *root, const char *file, const char *what) {
  const auto text = ImageInformation(root, file, what);
  const auto number = ParseNumber(text.value_or(""));
  if (text && !number) LOG(LOG_ERR, "unknown %s number [%s]", what, text->c_str());
  return number;
}

bool BeginsWithOneOf(const char *platform, std::initializer_list<const char *> prefixes) {
  return std::any_of(prefixes.begin(), prefixes.end(),
                     [platform](const char *prefix) { return std::string_view(platform).starts_with(prefix); });
}
