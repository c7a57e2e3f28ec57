#include "common/common.h"

#include "common/alerts/mail_texts.h"
#include "common/json.h"
#include "sysnotify/sysnotify_internal.h"

const TEBO_NOTIFY_TITLE gNoTitleTable[9] = {
    {"Important", "notification:category_important"},
    {"Information", "notification:category_information"},
    {"System", "notification:category_system"},
    {"Storage", "notification:category_storage"},
    {"Backup/Restore", "notification:category_backup_restore"},
    {"Power System", "notification:category_power"},
    {"External Storage", "notification:category_external_storage"},
    {"KRL", "notification:krl_title"},
    {nullptr, nullptr},
};

namespace {

const char *TextOf(json_object *object, const char *key) {
  json_object *text = nullptr;
  return json_object_object_get_ex(object, key, &text) ? json_object_get_string(text) : nullptr;
}

std::optional<std::string> GroupOf(const char *tag) {
  const std::string path = std::string(kSystemTexts) + "enu/notification_category";
  if (access(path.c_str(), F_OK) != 0) RunForNotification({kNotificationTool, "--gen_category_file", "enu"});
  const Json events(json_tokener_parse(ReadFile(path).value_or("").c_str()));
  json_object *all = nullptr;
  if (!events) return LOG(LOG_ERR, "Can get category description from %s", path.c_str()), std::nullopt;
  if (!json_object_object_get_ex(events.get(), "All", &all) || !json_object_is_type(all, json_type_array))
    return LOG(LOG_ERR, "Category description formate error. %s", path.c_str()), std::nullopt;
  for (size_t i = 0; i < json_object_array_length(all); i++) {
    json_object *event = json_object_array_get_idx(all, i);
    const char *name = TextOf(event, "name"), *group = TextOf(event, "group");
    if (name && group && strcmp(name, tag) == 0) return group;
  }
  return std::nullopt;
}

}  // namespace

const char *TEBOSysNotifyGetTitleKeyByTag(const char *tag) {
  const AsRoot root;
  const auto group = tag ? GroupOf(tag) : std::nullopt;
  return TEBOSysNotifyGetTitleKeyByGroup(group ? group->c_str() : nullptr);
}

const char *TEBOSysNotifyGetTitleKeyByGroup(const char *group) {
  if (!group) return "pxmnotify:system_event";
  for (const TEBO_NOTIFY_TITLE *title = gNoTitleTable; title->group; title++)
    if (strcmp(title->group, group) == 0) return title->key;
  return nullptr;
}
