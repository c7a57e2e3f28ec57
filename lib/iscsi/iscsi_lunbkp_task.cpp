/*
 * Keeps the backup tasks of LUNs, one section per task name, with the server's password
 * enciphered. Calls take a TaskLock around their work on the file, and Read and Write turn
 * sections into LUNBKP_TASK and back. When a LUN is renamed, resized or removed,
 * lunbkp_taskconfig_update carries this over to the tasks that name it. Read leaves most fields
 * alone when their keys are missing, so callers decide what such fields start with.
 */
#include "common/common.h"

#include <tebosdk/crypt.h>
#include <tebosdk/log.h>

#include "iscsi/iscsi_internal.h"

namespace {

constexpr char kTasks[] = "/usr/tebo/etc/lunbkp/lunbkptask.conf";

// lunbkp_taskconfig_update calls lunbkp_taskconfig_remove while it holds one of these, so a second
// one in the same process has to be granted.
class TaskLock : public FileLock {
 public:
  explicit TaskLock(int seconds = 5, Place caller = Here()) : FileLock(0x4000000 | TLIBC_LOCK_EXCLUSIVE, seconds) {
    if (!*this) LogLine(LOG_ERR, caller.file, caller.line, "lock %s fail", kTasks);
    IscsiHide(kTasks);
  }
};

constexpr const char *kPlaces[] = {"unknown", "network", "internal", "external"};

// A type outside 1 to 3 is written as "unknown", which PlaceNumber reads back as 0: a 7 doesn't
// survive being stored.
const char *PlaceName(int type) { return kPlaces[type >= 1 && type <= 3 ? type : 0]; }

int PlaceNumber(std::string_view name) {
  for (int type = 1; type <= 3; type++)
    if (name == PlaceName(type)) return type;
  return 0;
}

bool IsText(const char *text) {
  // The letters are taken as unsigned: the bytes of longer UTF-8 characters could be negative as
  // plain char and would pass for control characters.
  return TLIBCUnicodeIsUTF8(text) == 1 &&
         std::none_of(text, text + strlen(text), [](unsigned char letter) { return letter < ' ' || letter == 0x7F; });
}

// Old releases stored the password as it is. Deciphered, it is no text.
std::string DecipherKey(const std::string &stored) {
  std::vector<char> plain(stored.size() + 4);
  const KeepRecord keep;
  // The stored text itself is returned when it can't be deciphered, or when the outcome is empty
  // or no text.
  return !stored.empty() && TLIBCryptSzDecrypt(stored.c_str(), plain.data(), static_cast<int>(plain.size())) &&
                 plain[0] && IsText(plain.data())
             ? plain.data()
             : stored;
}

std::optional<std::string> EncipherKey(const char *password) {
  // Four characters for every three bytes begun, and one for the end: a password of 10 bytes gets
  // 12 / 3 * 4 + 1 = 17. The buffer starts as zeros, so an empty password gives an empty text.
  std::vector<char> enciphered((strlen(password) + 2) / 3 * 4 + 1);
  if (*password && !TLIBCryptSzEncrypt(password, enciphered.data(), static_cast<int>(enciphered.size())))
    return std::nullopt;
  return enciphered.data();
}

// Fields whose keys are missing stay as they are.
void Read(const Section &section, LUNBKP_TASK &task) {
  // field is a reference to the array itself, so sizeof gives its full size and not that of a
  // pointer.
  const auto text = [&section](const char *key, auto &field) {
    if (section.Find(key)) CopyText(field, sizeof field, IscsiText(section, key));
  };
  const auto number = [&section](const char *key, int32_t &field) {
    if (section.Find(key)) field = IscsiNumber(section, key);
  };
  text("lunname", task.lunname);
  text("full_path", task.full_path);
  text("backup_user", task.backup_user);
  text("last_bkp_time", task.last_bkp_time);
  text("bkp_server", task.bkp_server);
  text("bkp_ip", task.bkp_ip);
  if (section.Find("server_passwd"))
    CopyText(task.server_passwd, sizeof task.server_passwd,
             DecipherKey(std::string(IscsiText(section, "server_passwd"))));
  number("last_bkp_result", task.last_bkp_result);
  number("stage", task.stage);
  number("schedule_id", task.schedule_id);
  if (section.Find("dest_type")) task.dest_type = PlaceNumber(IscsiText(section, "dest_type"));
  if (section.Find("lunsize")) task.lunsize = ParseNumber<uint64_t>(IscsiText(section, "lunsize")).value_or(0);
  // Unlike the others this is set even when its key is missing, because Write leaves the key out
  // for 512.
  task.blocksize = IscsiNumber(section, "blocksize") == 4096 ? 4096 : 512;
}

int Write(const char *name, const LUNBKP_TASK &task, Place caller = Here()) {
  const auto ends = [](const auto &text) { return memchr(text, '\0', sizeof text) != nullptr; };
  // Each text must end within its array, as it is read as a string from here on.
  if (!ends(task.lunname) || !ends(task.full_path) || !ends(task.backup_user) || !ends(task.last_bkp_time) ||
      !ends(task.bkp_server) || !ends(task.bkp_ip) || !ends(task.server_passwd))
    return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  const auto password = EncipherKey(task.server_passwd);
  if (!password) return -1;
  // Keeps the first three characters at most: 100 stays whole, 1234 would become 123.
  const auto number = [](int value) { return std::to_string(value).substr(0, 3); };
  // full_path loses its leading slashes, so "/a/b" is stored as "a/b", and Read doesn't put them
  // back.
  IscsiKeys keys = {{"dest_type", PlaceName(task.dest_type)},
                    {"last_bkp_result", number(task.last_bkp_result)},
                    {"stage", number(task.stage)},
                    {"full_path", task.full_path + strspn(task.full_path, "/")},
                    {"backup_user", task.backup_user},
                    {"lunname", task.lunname},
                    {"last_bkp_time", task.last_bkp_time},
                    {"bkp_server", task.bkp_server},
                    {"bkp_ip", task.bkp_ip},
                    {"server_passwd", *password},
                    {"schedule_id", std::to_string(task.schedule_id)},
                    {"lunsize", std::to_string(task.lunsize)}};
  if (task.blocksize == 4096) keys.emplace_back("blocksize", "4096");
  return IscsiSectionWrite(kTasks, 0600, name, keys, caller);
}

}  // namespace

// Returns how many keys the task's section has. 0 means that there is no such task or that its
// section is empty, and *task is untouched then.
int lunbkp_taskconfig_get(const char *name, LUNBKP_TASK *task) {
  constexpr int kPatience = 300;
  if (!name || !task) return FAIL(kErrBadParameter, "bad parameter");
  const TaskLock lock(kPatience);
  if (!lock) return -1;
  const IscsiSections sections(kTasks);
  if (!sections) return -1;
  for (const Section &section : sections) {
    if (section.name != name) continue;
    if (!section.keys.empty()) Read(section, *task);
    return static_cast<int>(section.keys.size());
  }
  return 0;
}

int lunbkp_taskconfig_set(const char *name, const LUNBKP_TASK *task) {
  if (!name || !*name || !task) return FAIL(kErrBadParameter, "Bad parameters");
  const TaskLock lock;
  if (!lock) return -1;
  const AsRoot root;
  // The file can't be made without its folder; one that exists already is fine.
  if (mkdir("/usr/tebo/etc/lunbkp", 0755) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir %s, errno=%m", "/usr/tebo/etc/lunbkp");
  return Write(name, *task);
}

int lunbkp_taskconfig_remove(const char *name) {
  if (!name) return FAIL(kErrBadParameter, "bad parameter");
  const TaskLock lock;
  return lock ? IscsiSectionsRemove(kTasks, [name](const Section &section) { return section.name == name; }) : -1;
}

// Without lun, the LUN old is gone and its tasks are removed; otherwise they follow its new name
// and size. Several tasks may name the same LUN, so the loop doesn't stop at the first. A failure
// ends it, with the tasks before that already changed.
int lunbkp_taskconfig_update(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old) {
  if (!old) return FAIL(kErrBadParameter, "bad parameter");
  const TaskLock lock;
  if (!lock) return -1;
  // A copy of the file as it was, so removing and rewriting sections below doesn't disturb the
  // loop.
  const IscsiSections sections(kTasks);
  if (!sections) return -1;
  for (const Section &section : sections) {
    if (IscsiText(section, "lunname") != old->name) continue;
    const std::string name(section.name);
    LUNBKP_TASK task{};
    // Write stores all fields, so the task is read in full first to carry over those that don't
    // change. The password is deciphered here and enciphered again there.
    Read(section, task);
    if (!lun) {
      if (lunbkp_taskconfig_remove(name.c_str()) < 0) return -1;
      // A network destination has its own event, the other known ones share one, and an unknown
      // one is removed without an entry in the log.
      if (task.dest_type == 1)
        TEBOLogSet1(7, 1, 0x12900307, name.c_str(), "", "", "");
      else if (task.dest_type != 0)
        TEBOLogSet1(5, 1, 0x12400204, name.c_str(), "", "", "");
    } else if (strcmp(lun->name, old->name) != 0 || lun->bytes != old->bytes) {
      CopyText(task.lunname, sizeof task.lunname, lun->name);
      task.lunsize = lun->bytes;
      // The last result belongs to the LUN under its former name or size, so it doesn't carry
      // over.
      task.last_bkp_result = 0;
      if (Write(name.c_str(), task) < 0) return -1;
    }
  }
  return 0;
}

int TEBOiSCSIGetTaskByLunName(const char *lun, LUNBKP_TASK *task) {
  if (!lun || !task) return FAIL(kErrBadParameter, "bad parameter");
  const TaskLock lock;
  if (!lock) return -1;
  const IscsiSections sections(kTasks);
  if (!sections) return -1;
  for (const Section &section : sections) {
    if (IscsiText(section, "lunname") != lun) continue;
    // The first task that names the LUN wins. Fields without a key keep what the caller put there.
    Read(section, *task);
    return 0;
  }
  return RECORD(kErrNotFound);
}

int TEBOiSCSILunTaskGetSchIDByName(const char *lun) {
  // Starts as zeros, so a task without a schedule_id gives 0, while -1 stands for no task or a
  // failure.
  LUNBKP_TASK task{};
  if (!lun) return FAIL(kErrBadParameter, "bad parameter");
  return TEBOiSCSIGetTaskByLunName(lun, &task) == 0 ? task.schedule_id : -1;
}
