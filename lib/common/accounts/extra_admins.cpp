#include "common/common.h"

#include "common/accounts/extra_admins.h"

#include <tebosdk/service.h>

#include "base/change.h"
#include "common/background.h"
#include "common/json.h"

std::string ExtraAdminPath(const char *category) { return Format("/usr/tebo/etc/extra-admin-%s", category); }

// Changes the lists of one category while others wait: change(lists) says whether it did. 1 when they are others now, 0, or -1
// recorded.
template <class Change>
static int ChangeLists(const std::string &path, const Change &change, Place caller) {
  int isChanged = 0;
  const int code = ChangeFile(path, [&](std::string &text) {
    const Json all(json_tokener_parse(text.c_str()));
    if (!json_object_is_type(all.get(), json_type_object) || !change(all.get())) return false;
    text = json_object_to_json_string_ext(all.get(), JSON_C_TO_STRING_PLAIN);
    isChanged = 1;
    return true;
  });
  return code && errno != ENOENT ? FAIL_AT(caller, code, "Failed to change %s, errno=%m", path.c_str()) : isChanged;
}

int ForgetDirectoryAdmins(Place caller) {
  const AsRoot root;
  const auto forget = [](json_object *all) {
    for (const char *key : {"directory_uid", "directory_gid"})
      json_object_object_add(all, key, json_object_new_array());
    return true;
  };
  const int changed = ChangeLists(ExtraAdminPath("KRL"), forget, caller);
  if (changed > 0) TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL);
  return changed < 0 ? -1 : 0;
}

int ReplaceLocalAdmin(const char *list, uint32_t id, uint32_t now, Place caller) {
  const auto replace = [&](json_object *all) {
    json_object *ids = nullptr;
    bool isListed = false;
    json_object_object_get_ex(all, list, &ids);
    for (size_t i = json_object_is_type(ids, json_type_array) ? json_object_array_length(ids) : 0; i-- > 0;) {
      if (json_object_get_int64(json_object_array_get_idx(ids, i)) != id) continue;
      now ? json_object_array_put_idx(ids, i, json_object_new_int64(now)) : json_object_array_del_idx(ids, i, 1);
      isListed = true;
    }
    return isListed;
  };
  const AsRoot root;
  const auto paths = Glob(ExtraAdminPath("*"));
  if (!paths) return -1;
  bool isChanged = false;
  for (const std::string &path : *paths) {
    const int changed = ChangeLists(path, replace, caller);
    if (changed < 0) return -1;
    isChanged |= changed > 0;
  }
  // The caller has the locks that services need.
  return isChanged ? InBackground([] { TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL); }, -1, caller) : 0;
}
