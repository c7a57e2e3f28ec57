#include "common/common.h"

#include "common/accounts/extra_admins.h"

#include <tebosdk/service.h>

#include "base/change.h"
#include "common/json.h"

std::string ExtraAdminPath(const char *category) { return Format("/usr/tebo/etc/extra-admin-%s", category); }

int ForgetDirectoryAdmins(Place caller) {
  const AsRoot root;
  const std::string path = ExtraAdminPath("KRL");
  const int code = ChangeFile(path, [](std::string &text) {
    const Json all(json_tokener_parse(text.c_str()));
    if (!json_object_is_type(all.get(), json_type_object)) return false;
    for (const char *key : {"directory_uid", "directory_gid"})
      json_object_object_add(all.get(), key, json_object_new_array());
    text = json_object_to_json_string_ext(all.get(), JSON_C_TO_STRING_PLAIN);
    return true;
  });
  if (code && errno == ENOENT) return 0;
  if (code) return FAIL_AT(caller, code, "Failed to change %s, errno=%m", path.c_str());
  TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL);
  return 0;
}
