#include "common/common.h"

#include <tebosdk/space.h>

namespace {

constexpr char kFolder[] = "/tmp/space";

struct FreeTasks {
  void operator()(SPACE_BUILD_FILE_OBJ *tasks) const { TEBOSpaceBuildFileObjFree(tasks); }
};
using Tasks = std::unique_ptr<SPACE_BUILD_FILE_OBJ, FreeTasks>;

int Number(const StringHash &values, const char *key) { return values[key] ? atoi(values[key]) : 0; }

template <size_t size>
void Copy(const StringHash &values, const char *key, char (&text)[size]) {
  CopyText(text, size, values[key] ? values[key] : "");
}

Tasks ReadTask(const std::string &path, int pid, int sequence) {
  StringHash values;
  if (TLIBCFileGetKeys(path.c_str(), nullptr, &values.get, "=") <= 0) {
    return FAIL(kErrVanished, "Failed to alloc open %s, errno=%m", path.c_str()), nullptr;
  }
  Tasks task(static_cast<SPACE_BUILD_FILE_OBJ *>(calloc(1, sizeof(SPACE_BUILD_FILE_OBJ))));
  if (!task) return FAIL(kErrNoMemory, "Failed to alloc space building object, errno=%m"), nullptr;
  task->pid = pid;
  task->sequence = sequence;
  task->spaceType = Number(values, "space_type");
  task->deviceType = Number(values, "device_type");
  task->task = Number(values, "build_task");
  task->step = Number(values, "step");
  task->raidLevel = Number(values, "raid_level");
  task->addsSpare = Number(values, "is_add_spare");
  Copy(values, "path", task->path);
  Copy(values, "pool_path", task->poolPath);
  Copy(values, "reuse_space_id", task->reuseId);
  Copy(values, "target_space_path", task->targetPath);
  task->buildingDevices = TLIBCSzListAlloc(0);
  task->disks = TLIBCSzListAlloc(0);
  if (!task->buildingDevices || !task->disks) return nullptr;
  if (values["building_devices"]) TLIBCStrTok(values["building_devices"], ",", &task->buildingDevices);
  if (values["disks"]) TLIBCStrTok(values["disks"], ",", &task->disks);
  return task;
}

}  // namespace

int TEBOSpaceBuildFileGet(SPACE_BUILD_FILE_OBJ **tasks) {
  if (!tasks || *tasks) return FAIL(kErrBadParameter, "Parameter error");
  const Dir folder(opendir(kFolder));
  if (!folder) return errno == ENOENT ? 0 : FAIL(kErrOpen, "Failed to alloc open dir %s, errno=%m", kFolder);
  Tasks found;
  while (const dirent *entry = readdir(folder.get())) {
    int pid, sequence;
    if (sscanf(entry->d_name, "space_building_%d_%d", &pid, &sequence) != 2) continue;
    const std::string path = Format("%s/%s", kFolder, entry->d_name);
    if (!TLIBCProcAlive(pid)) {
      unlink(path.c_str());
      continue;
    }
    Tasks task = ReadTask(path, pid, sequence);
    if (!task) return -1;
    // The first one stays the head, the others follow it, the newest first.
    if (found) {
      task->next = found->next;
      found->next = task.release();
    } else {
      found = std::move(task);
    }
  }
  *tasks = found.release();
  return 0;
}

void TEBOSpaceBuildFileObjFree(SPACE_BUILD_FILE_OBJ *tasks) {
  while (tasks) {
    SPACE_BUILD_FILE_OBJ *next = tasks->next;
    TLIBCSzListFree(tasks->buildingDevices);
    TLIBCSzListFree(tasks->disks);
    free(tasks);
    tasks = next;
  }
}
