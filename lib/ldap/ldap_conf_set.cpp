#include "common/common.h"

#include <atomic>

#include "base/change.h"
#include "common/lines.h"
#include "ldap/ldap_internal.h"

std::optional<std::string> ReadConfOrTemplate(const char *file, const char *fileTemplate, Place caller) {
  for (const char *path : {file, fileTemplate}) {
    if (!path) continue;
    if (auto text = ReadFile(path)) return text;
    if (errno != ENOENT) return FAIL_AT(caller, kErrOpen, "Failed to read %s, errno=%m", path), std::nullopt;
  }
  return "";
}

int TEBOLDAPConfSet(const char *file, const char *fileTemplate, PTLIBSZHASH values, int remove) {
  if (INVALID(!file || !values || TLIBCSzHashPairNum(values) < 1)) return -1;
  StringList keys;
  if (!keys || TLIBCSzHashEnumKey(values, &keys.get) < 0) return RECORD(kErrNoMemory);
  const AsRoot root;
  FileChange change(file, {.create = true});
  if (!change) return FAIL(change.Code(), "Failed to change %s, errno=%m", file);
  auto text = ReadConfOrTemplate(file, fileTemplate);
  if (!text) return -1;
  for (const char *key : keys) {
    const std::string line = Format("%s %s", key, TLIBCSzHashGetValue(values, key));
    if (!*key || line.find_first_of("\r\n") != std::string::npos)
      return FAIL(kErrBadParameter, "Not a setting: [%s]", key);
    text = WithLine(
        *text, [key](std::string_view old) { return ValueInLine(old, key).has_value(); },
        remove ? nullptr : line.c_str());
  }
  change.text = std::move(*text);
  const int code = change.Save();
  return code ? FAIL(code, "Failed to replace %s, errno=%m", file) : 0;
}

int TEBOLDAPConfSetOne(const char *file, const char *fileTemplate, const char *key, const char *value, int remove) {
  if (INVALID(!file || !key || !value)) return -1;
  StringHash values;
  if (!values || !values.Set(key, value)) return RECORD(kErrNoMemory);
  return TEBOLDAPConfSet(file, fileTemplate, values.get, remove);
}

int TEBOLDAPNslcdConfSetOne(const char *key, const char *value, int remove) {
  return TEBOLDAPConfSetOne(kClientConf, kClientTemplate, key, value, remove);
}

int TEBOLDAPClientConfSet(const char *uri, const char *baseDN, const char *bindDN) {
  if (INVALID(!uri || !baseDN || !bindDN)) return -1;
  StringHash values;
  if (!values || !values.Set("uri", uri) || !values.Set("base", baseDN) || !values.Set("binddn", bindDN))
    return RECORD(kErrNoMemory);
  return TEBOLDAPConfSet(kClientConf, kClientTemplate, values.get, 0);
}

int TEBOLDAPGenTmpConf(const char *file, const char *fileTemplate, char *copy, size_t size) {
  if (INVALID(!file || !copy || size == 0)) return -1;
  static std::atomic<int> count;
  const std::string path = Format("%s.%d.%d", file, getpid(), count++);
  if (!CopyText(copy, size, path)) return RECORD(kErrBufferTooSmall);
  const AsRoot root;
  const auto text = ReadConfOrTemplate(file, fileTemplate);
  if (!text) return -1;
  const int code = ReplaceFile(path, *text, 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to write %s, errno=%m", path.c_str()) : 0;
}
