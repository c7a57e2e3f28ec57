/*
 * Writes, updates and removes the file that holds the state of a build task as key=value lines,
 * the form that TEBOSpaceBuildFileGet reads back. The file name is made of pid and sequence, so
 * neither may change between writing and removing. The whole text is gathered and checked before
 * the folder or the file is touched.
 */
#include "common/common.h"

#include "space/space_internal.h"

namespace {

std::string TaskFile(const SPACE_BUILD_FILE_OBJ &task) {
  return Format("%s/space_building_%d_%d", kSpaceFolder, task.pid, task.sequence);
}

std::string Joined(PTLIBSZLIST list) {
  std::string text;
  // Items "a" and "b" become "a,b"; the reader splits the text at the commas again.
  for (int i = 0; i < list->count; i++) text += (i ? "," : "") + std::string(list->items[i]);
  return text;
}

}  // namespace

int TEBOSpaceBuildFileSet(const SPACE_BUILD_FILE_OBJ *task) {
  const AsRoot root;
  if (!task) return FAIL(kErrBadParameter, "Parameter error");
  std::string text;
  bool isSound = true;
  const auto add = [&](const char *key, const std::string &value) {
    // A line break inside a value would let its remainder be read as another key. The flag stays
    // false once set, and the task is refused after the last field.
    isSound = isSound && value.find('\n') == std::string::npos;
    text += Format("%s=%s\n", key, value.c_str());
  };
  add("pid", std::to_string(task->pid));
  add("path", task->path);
  add("space_type", std::to_string(task->spaceType));
  add("device_type", std::to_string(task->deviceType));
  add("step", std::to_string(task->step));
  add("build_task", std::to_string(task->task));
  // A null list leaves its key out, which the reader takes as empty text.
  if (task->buildingDevices) add("building_devices", Joined(task->buildingDevices));
  add("raid_level", std::to_string(task->raidLevel));
  add("is_add_spare", std::to_string(task->addsSpare));
  add("pool_path", task->poolPath);
  add("reuse_space_id", task->reuseId);
  add("target_space_path", task->targetPath);
  if (task->disks) add("disks", Joined(task->disks));
  if (!isSound) return FAIL(kErrBadParameter, "A line break in the task of '%s'", task->path);
  if (TEBOSpaceTmpFolderCreate() < 0) return FAILED("Failed to create '%s'", kSpaceFolder);
  const std::string path = TaskFile(*task);
  if (const int code = ReplaceFile(path, text)) return FAIL(code, "Failed to fopen %s, errno=%m", path.c_str());
  return 0;
}

int TEBOSpaceBuildFileUpdate(int step, const char *device, SPACE_BUILD_FILE_OBJ *task) {
  if (!task) return FAIL(kErrBadParameter, "bad parameter");
  // The record changes before the file does, so after a failed write it already has the new step.
  // A null device keeps the present list.
  task->step = step;
  if (device) {
    TLIBCSzListRemoveAll(task->buildingDevices);
    TLIBCSzListPush(&task->buildingDevices, device);
  }
  return TEBOSpaceBuildFileSet(task);
}

int TEBOSpaceBuildFileRemove(const SPACE_BUILD_FILE_OBJ *task) {
  const AsRoot root;
  if (!task) return FAIL(kErrBadParameter, "Parameter error");
  // A file that is gone already counts as removed, so a second call also succeeds.
  return unlink(TaskFile(*task).c_str()) == 0 || errno == ENOENT ? 0 : RECORD(kErrUnlink);
}
