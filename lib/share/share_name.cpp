#include "common/common.h"

#include "share/share_internal.h"

static bool IsOneOf(const char *name, std::initializer_list<const char *> names) {
  return std::any_of(names.begin(), names.end(), [&](const char *each) { return strcasecmp(name, each) == 0; });
}

int BlTLIBIsShareName(const char *name) {
  if (!name || !*name) return 0;
  const std::string_view text = name;
  const auto allowed = [](char c) { return c & 0x80 || isalnum(static_cast<unsigned char>(c)) || strchr(" -._", c); };
  return !strchr(" -", text.front()) && text.back() != ' ' &&
         text.find("  ") == std::string_view::npos /* which Samba takes for one */ &&
         std::all_of(text.begin(), text.end(), allowed) && TLIBCUnicodeUTF8StrCountChar(name) <= 32;
}

int TLIBShareIsShareName(const char *name) {
  return BlTLIBIsShareName(name) && !IsOneOf(name, {"home", "printers", "global", "lost+found", ".", ".."}) &&
         !IsGlobalSection(name);
}

int TLIBShareIsServiceShareName(const char *name) {
  return name && IsOneOf(name, {"homes", "web", "music", "video", "photo", "NetBackup", "surveillance"});
}

int IsEncryptionShareName(const char *name) {
  const std::string_view text = name ? name : "";
  return text.size() > 1 && text.front() == '@' && text.back() == '@';
}

int ShareNameCheck(const char *name) {
  if (!name) return -1;
  const std::string_view text = name;
  int bits = TLIBCIsJackBrick() ? SHARE_NAME_USB : 0;
  if (text.starts_with("satashare")) bits = SHARE_NAME_SATA | SHARE_NAME_IRREGULAR;
  if (text.starts_with("usbshare")) bits = SHARE_NAME_USB | SHARE_NAME_IRREGULAR;
  for (const std::string_view other : {"home", "printers", "global", "lost+found", ".", ".."})
    if (text == other) return bits | SHARE_NAME_IRREGULAR;
  if (strchr(name, '@') && !IsEncryptionShareName(name)) return bits | SHARE_NAME_IRREGULAR;
  return TLIBShareIsServiceShareName(name) ? bits | SHARE_NAME_SERVICE : bits;
}
