#include "common/common.h"

#include "common/json.h"
#include "common/plain_locale.h"
#include "pushservice/pushservice_internal.h"

int TEBOPushserviceGetResponseValue(const char *reply, const char *key, char *value, size_t size) {
  if (INVALID(!reply || !key || !value || size == 0)) return -1;
  const Json object(json_tokener_parse(reply));
  if (!object) return FAIL(kErrMalformed, "Non-Json format: %s", reply);
  json_object *found = nullptr;
  if (!json_object_object_get_ex(object.get(), key, &found)) return 0;
  const PlainLocale plain;
  std::string text;
  switch (const json_type type = json_object_get_type(found)) {
    case json_type_boolean:
      text = json_object_get_boolean(found) ? "true" : "false";
      break;
    case json_type_double:
      text = Format("%lf", json_object_get_double(found));
      break;
    case json_type_int:
      text = std::to_string(json_object_get_int64(found));
      break;
    case json_type_string:
      text = json_object_get_string(found);
      break;
    default:
      return FAIL(kErrMalformed, "Type(%d) is inaccessible", type);
  }
  CopyText(value, size, text);
  return 1;
}
