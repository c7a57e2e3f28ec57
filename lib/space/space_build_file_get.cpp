/*
 * Collects the tasks that are building spaces from the files in kSpaceFolder, one file per task.
 * An entry must pass the checks of its name, its owner and its process before ReadTask parses it.
 * One file that can't be read fails the whole call, and the caller's pointer, which must be null
 * on entry, is then left alone.
 */
#include "common/common.h"

#include "common/tmp_files.h"
#include "space/space_internal.h"

namespace {

// Reads a task's file; false when the task has ended meanwhile, nothing on a failure.
std::optional<bool> ReadTask(const std::string &path, SPACE_BUILD_FILE_OBJ &task) {
  StringHash values;
  if (!values) return RECORD(kErrNoMemory);
  // No keys and no file means that the file was removed after readdir saw it, which is no error. A
  // file that still exists but yields no keys is one.
  if (TLIBCFileGetKeys(path.c_str(), nullptr, &values.get, "=") <= 0) {
    if (!TLIBCFileExist(path.c_str())) return false;
    return FAIL(kErrVanished, "Failed to alloc open %s, errno=%m", path.c_str());
  }
  const auto text = [&values](const char *key) { return values[key] ? values[key] : ""; };
  const std::pair<const char *, int32_t &> kNumbers[] = {
      {"pid", task.pid},         {"space_type", task.spaceType}, {"device_type", task.deviceType}, {"step", task.step},
      {"build_task", task.task}, {"raid_level", task.raidLevel}, {"is_add_spare", task.addsSpare}};
  // A missing or malformed number becomes 0 and doesn't fail the read.
  for (const auto &[key, number] : kNumbers) number = ParseNumber(text(key)).value_or(0);
  CopyText(task.path, sizeof task.path, text("path"));
  CopyText(task.poolPath, sizeof task.poolPath, text("pool_path"));
  CopyText(task.reuseId, sizeof task.reuseId, text("reuse_space_id"));
  CopyText(task.targetPath, sizeof task.targetPath, text("target_space_path"));
  TLIBCStrTok(text("building_devices"), ",", &task.buildingDevices);
  TLIBCStrTok(text("disks"), ",", &task.disks);
  return true;
}

}  // namespace

int TEBOSpaceBuildFileGet(SPACE_BUILD_FILE_OBJ **tasks) {
  const AsRoot root;
  if (!tasks || *tasks) return FAIL(kErrBadParameter, "Parameter error");
  const Dir folder(opendir(kSpaceFolder));
  if (!folder) return errno == ENOENT ? 0 : FAIL(kErrOpen, "Failed to alloc open dir %s, errno=%m", kSpaceFolder);
  BuildTasks found;
  while (const dirent *entry = readdir(folder.get())) {
    // length takes the count of characters matched: "space_building_12_3" gives 19, where the name
    // ends. A longer name still has a character there and is skipped.
    int pid, sequence, length = 0;
    // The whole name: half-written files have longer ones.
    if (sscanf(entry->d_name, "space_building_%d_%d%n", &pid, &sequence, &length) != 2 || entry->d_name[length])
      continue;
    const std::string path = Format("%s/%s", kSpaceFolder, entry->d_name);
    if (!IsOwnFile(path.c_str())) continue;
    // The file of a dead process is stale and is deleted here, so this query also tidies the
    // folder.
    if (!TLIBCProcAlive(pid)) {
      unlink(path.c_str());
      continue;
    }
    BuildTasks task(TEBOSpaceBuildFileObjAlloc());
    if (!task) return FAILED("Failed to alloc space building object, errno=%m");
    const auto isThere = ReadTask(path, *task);
    if (!isThere) return -1;
    if (!*isThere) continue;
    // The pid in the name overrides the one in the text, and the sequence stands in the name
    // alone. Both are needed to form the same file name again.
    task->pid = pid;
    task->sequence = sequence;
    TEBOSpaceBuildFileObjPush(Out(found), task.release());
  }
  *tasks = found.release();
  return 0;
}
