/*
 * Stores backup tasks of LUNs, reads them back by the task's or the LUN's name, and checks how
 * they follow a change of the LUN. ATask fills in values that differ from zero and from the
 * defaults, so a field that gets lost on the way shows up.
 */
#include "tests/iscsi/records.h"

namespace {

constexpr char kTasks[] = "/usr/tebo/etc/lunbkp/lunbkptask.conf";

LUNBKP_TASK ATask(const char *lun, const char *password, int place = 1) {
  LUNBKP_TASK task{};
  CopyText(task.lunname, sizeof task.lunname, lun);
  CopyText(task.full_path, sizeof task.full_path, "//backups/luns");
  CopyText(task.server_passwd, sizeof task.server_passwd, password);
  task.dest_type = place;
  task.last_bkp_result = 5;
  task.lunsize = 6ULL << 40;
  // 6 << 40 doesn't fit into 32 bits, so a size that is cut on the way to the file or back is
  // noticed.
  task.schedule_id = 12345;
  task.blocksize = 4096;
  return task;
}

}  // namespace

TEST("the backup task of a LUN keeps its password for itself") {
  Put("/usr/tebo/etc/x", "");
  const LUNBKP_TASK first = ATask("data", "key of the server"), second = ATask("other", "", 2);
  EQUAL(lunbkp_taskconfig_set("nightly", &first), 0);
  EQUAL(lunbkp_taskconfig_set("weekly", &second), 0);
  EQUAL(Shell("stat -c %a " + std::string(kTasks)), "600\n");
  CHECK(Text(kTasks).find("key of") == std::string::npos);

  LUNBKP_TASK task{};
  CHECK(lunbkp_taskconfig_get("nightly", &task) > 0);
  EQUAL(task.lunname, "data");
  EQUAL(task.full_path, "backups/luns");
  EQUAL(task.server_passwd, "key of the server");
  EQUAL(task.dest_type, 1);
  EQUAL(task.lunsize, 6ULL << 40);
  EQUAL(task.schedule_id, 12345);
  EQUAL(task.blocksize, 4096);
  EQUAL(TEBOiSCSIGetTaskByLunName("other", &task), 0);
  // task still holds the first task's password, so the empty string shows that the call replaces
  // it.
  EQUAL(task.server_passwd, "");
  EQUAL(task.dest_type, 2);
  EQUAL(lunbkp_taskconfig_get("never", &task), 0);
  EQUAL(TEBOiSCSILunTaskGetSchIDByName("none"), -1);

  // As releases before the cipher left it.
  Put(kTasks, "[old]\n\tlunname=data\n\tserver_passwd=password\n");
  EQUAL(TEBOiSCSIGetTaskByLunName("data", &task), 0);
  EQUAL(task.server_passwd, "password");
  // A task without a block size gets 512, and a password that was stored in the clear is returned
  // as it is.
  EQUAL(task.blocksize, 512);
}

TEST("backup tasks follow their LUN's name and size, and go with it") {
  Put("/usr/tebo/etc/x", "");
  for (const char *name : {"a", "b"}) {
    const LUNBKP_TASK task = ATask("data", "key");
    EQUAL(lunbkp_taskconfig_set(name, &task), 0);
  }
  // data2 begins with data, so comparing just the beginning of the names would change this task
  // too.
  const LUNBKP_TASK others = ATask("data2", "key");
  EQUAL(lunbkp_taskconfig_set("c", &others), 0);
  const ISCSI_LUN_STRUCT old = ALun("data"), renamed = ALun("new");
  EQUAL(lunbkp_taskconfig_update(&renamed, &old), 0);
  LUNBKP_TASK task{};
  for (const char *name : {"a", "b"}) {
    CHECK(lunbkp_taskconfig_get(name, &task) > 0);
    EQUAL(task.lunname, "new");
    // The change sets the last result from 5 back to 0; task c still has its 5 at the end.
    EQUAL(task.last_bkp_result, 0);
    EQUAL(task.server_passwd, "key");
  }
  // Without a new LUN, the tasks of the old one are removed.
  EQUAL(lunbkp_taskconfig_update(nullptr, &renamed), 0);
  EQUAL(lunbkp_taskconfig_get("a", &task), 0);
  EQUAL(lunbkp_taskconfig_get("b", &task), 0);
  CHECK(lunbkp_taskconfig_get("c", &task) > 0);
  EQUAL(task.last_bkp_result, 5);
}
