#include "common/common.h"

#include <tebosdk/service.h>

#include "base/change.h"
#include "common/accounts/extra_admins.h"
#include "common/json.h"
#include "group/group_internal.h"

namespace {

// A category is part of a file's name.
bool IsCategory(const char *category) { return category && *category && !strchr(category, '/'); }

// The ids of an array, with a 0 behind them, in a heap array that may have been there before. Numbers that are no id are
// left out: cut to 32 bits they would be somebody else's.
int ReadIds(json_object *all, const char *key, uint32_t **ids) {
  json_object *array = nullptr;
  json_object_object_get_ex(all, key, &array);
  const size_t count = json_object_is_type(array, json_type_array) ? json_object_array_length(array) : 0;
  auto *next = static_cast<uint32_t *>(realloc(*ids, (count + 1) * sizeof(uint32_t)));
  if (!next) return RECORD(kErrNoMemory);
  *ids = next;
  for (size_t i = 0; i < count; i++) {
    const int64_t id = json_object_get_int64(json_object_array_get_idx(array, i));
    if (id > 0 && id < UINT32_MAX) *next++ = static_cast<uint32_t>(id);
  }
  *next = 0;
  return 0;
}

}  // namespace

int TLIBGroupExtraAdminGet(const char *category, uint32_t **localUid, uint32_t **localGid, uint32_t **directoryUid,
                           uint32_t **directoryGid) {
  if (INVALID(!IsCategory(category))) return -1;
  const AsRoot root;
  const auto text = ReadFile(ExtraAdminPath(category));
  if (!text && errno == ENOENT) return 0;
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", ExtraAdminPath(category).c_str());
  const Json all(json_tokener_parse(text->c_str()));
  if (!json_object_is_type(all.get(), json_type_object)) return RECORD(kErrMalformed), 0;
  const struct {
    const char *key;
    uint32_t **ids;
  } wanted[] = {{"local_uid", localUid},
                {"local_gid", localGid},
                {"directory_uid", directoryUid},
                {"directory_gid", directoryGid}};
  for (const auto &[key, ids] : wanted)
    if (ids && ReadIds(all.get(), key, ids) < 0) return 0;
  return 1;
}

int TLIBGroupExtraAdminSet(const char *category, const uint32_t *localUid, const uint32_t *localGid,
                           const uint32_t *directoryUid, const uint32_t *directoryGid) {
  if (INVALID(!IsCategory(category))) return -1;
  const Json all(json_object_new_object());
  if (!all) return RECORD(kErrNoMemory);
  const struct {
    const char *key;
    const uint32_t *ids;
  } given[] = {{"local_uid", localUid},
               {"local_gid", localGid},
               {"directory_uid", directoryUid},
               {"directory_gid", directoryGid}};
  for (const auto &[key, ids] : given) {
    json_object *array = json_object_new_array();
    for (const uint32_t *id = ids; id && *id; id++) json_object_array_add(array, json_object_new_int64(*id));
    json_object_object_add(all.get(), key, array);
  }
  const AsRoot root;
  const std::string path = ExtraAdminPath(category);
  const auto write = [&](std::string &text) {
    text = json_object_to_json_string_ext(all.get(), JSON_C_TO_STRING_PLAIN);
    return true;
  };
  if (const int code = ChangeFile(path, write, {.create = true}))
    return FAIL(code, "Failed to write %s, errno=%m", path.c_str());
  TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL);
  return 0;
}
