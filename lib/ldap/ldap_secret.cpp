#include "common/common.h"

#include "ldap/ldap_internal.h"

namespace {

constexpr char kSecret[] = "/usr/tebo/etc/private/ldap.secret";

}  // namespace

int TEBOLDAPSecretSet(const char *password) {
  const AsRoot root;
  if (!password) {
    if (unlink(kSecret) == 0 || errno == ENOENT) return 0;
    return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", kSecret);
  }
  if (INVALID(strpbrk(password, "\r\n"))) return -1;  // it would come back cut
  const int code = ReplaceFile(kSecret, Format("%s\n", password), 0600, Links::kReplace);
  return code ? FAIL(code, "Failed to write %s, errno=%m", kSecret) : 0;
}

int TEBOLDAPSecretGet(char *password, size_t size) {
  if (INVALID(!password || size == 0)) return -1;
  const AsRoot root;
  const auto text = ReadFile(kSecret);
  if (!text) return RECORD(kErrOpen);
  if (text->empty()) return RECORD(kErrRead);
  const std::string_view line = std::string_view(*text).substr(0, text->find('\n'));
  if (line.size() + 1 >= size) return RECORD(kErrFailure);
  CopyText(password, size, line);
  return 0;
}
