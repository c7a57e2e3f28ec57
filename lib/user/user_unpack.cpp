#include "common/common.h"

#include "user/user_internal.h"

namespace {

// A record with its line's fields behind it, each closed. Nothing, recorded, when their number is another.
template <class Record>
Heap<Record> Unpack(const char *line, size_t count, char **fields) {
  if (INVALID(!line)) return nullptr;
  const size_t size = strlen(line) + 1;
  Heap<Record> record(static_cast<Record *>(calloc(1, sizeof(Record) + size)));
  if (!record) return RECORD(kErrNoMemory);
  char *text = static_cast<char *>(memcpy(record.get() + 1, line, size));
  size_t found = 0;
  while (text && found < count) fields[found++] = strsep(&text, ":");
  if (found != count || text) return RECORD(kErrMalformed);
  if (!*fields[0]) return RECORD(kErrBadUserName);
  return record;
}

}  // namespace

passwd *TEBOUserUnpackPasswd(const char *line) {
  char *field[7];
  auto record = Unpack<passwd>(line, 7, field);
  if (!record) return nullptr;
  const auto uid = CachedId(field[2]), gid = CachedId(field[3]);
  if (!uid || !gid) return RECORD(kErrMalformed);
  *record = {.pw_name = field[0],
             .pw_passwd = field[1],
             .pw_uid = *uid,
             .pw_gid = *gid,
             .pw_gecos = field[4],
             .pw_dir = field[5],
             .pw_shell = field[6]};
  return record.release();
}

spwd *TEBOUserUnpackShadow(const char *line) {
  char *field[9];
  auto record = Unpack<spwd>(line, 9, field);
  if (!record) return nullptr;
  const auto number = [](const char *text, long none) { return *text ? atol(text) : none; };
  *record = {.sp_namp = field[0],
             .sp_pwdp = field[1],
             .sp_lstchg = number(field[2], 1),
             .sp_min = number(field[3], 0),
             .sp_max = number(field[4], 99999),
             .sp_warn = number(field[5], 0),
             .sp_inact = number(field[6], 0),
             .sp_expire = number(field[7], -1),
             .sp_flag = 0};
  return record.release();
}

SMBPASSWD_ENTRY *TEBOUserUnpackSmbPasswd(const char *line) {
  char *field[7];
  auto record = Unpack<SMBPASSWD_ENTRY>(line, 7, field);
  if (!record) return nullptr;
  const auto uid = AccountId(field[1]);
  if (!uid) return RECORD(kErrMalformed);
  *record = {.name = field[0], .uid = *uid, .lm = field[2], .nt = field[3], .flags = field[4], .lastChange = field[5]};
  return record.release();
}
