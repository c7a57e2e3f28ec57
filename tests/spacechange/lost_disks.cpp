// A disk that has died answers nothing more, and may still be in its bay.
#include <sys/wait.h>

#include "tests/spacechange/volumes.h"

namespace {

void Die(const char *disk) {
  Put(Format("/sys/block/%s/device/state", disk), "offline\n");
  FillFolder("/volume1");
}

// The new disk has been put into the bay of the dead one.
void Replace(const char *disk) {
  Shell(Format("echo running > /sys/block/%s/device/state; echo 1 > /sys/block/%s/device/delete", disk, disk));
  GiveBack(disk);
}

// "2/2 2/2": what each array of the space has of its members, in the order of their partitions.
std::string Arrays(const std::string &path) {
  SPACE_INFO *space = ReadSpace(path);
  std::vector<std::string> arrays;
  for (const RAID_LIST *node = space->raids; node; node = node->next)
    arrays.push_back(Format("%s %d/%d; ", node->info->path, RAIDDiskCount(node->info->disks, RAID_DISK_IN_SYNC),
                            node->info->raidDisks));
  TEBOSpaceInfoFree(space);
  std::sort(arrays.begin(), arrays.end());
  std::string text;
  for (const std::string &array : arrays) text += array;
  return text;
}

}  // namespace

KERNEL_TEST("a flexible space gets a new disk for one that is dead, and all of its room, also when that is cut off") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"one disk", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, "sdb"});
  EQUAL(Ask(path, "/dev/sde", TEBOSpaceExpand), 0);
  EQUAL(Arrays(path), "/dev/md2 2/2; ");
  Die("sdb");
  EQUAL(State(path), "2 1/2 2");

  // The new disk is larger, like one that is there: both have room for another array, which the cut prevents.
  SPACE_SIZE_ESTIMATE_INPUT input = {};
  const Words larger("/dev/sdg");
  uint64_t promised = 0;
  input.task = SPACE_TASK_REPAIR;
  input.space = ReadSpace(path);
  input.disks = larger;
  EQUAL(TEBOSpaceSizeEstimate(&input, &promised, nullptr), 0);
  TEBOSpaceInfoFree(input.space);
  Shell("mkdir -p /opt/real && mv /sbin/mdadm /opt/real/");
  Put("/sbin/mdadm",
      "#!/bin/sh\n[ \"$1\" != -C ] || { read worker < /tmp/worker; kill -9 $worker; exit 1; }\n"
      "exec /opt/real/mdadm \"$@\"\n");
  const pid_t worker = fork();
  if (worker == 0) {
    Put("/tmp/worker", std::to_string(getpid()) + '\n');
    _exit(Ask(path, "/dev/sdg", TEBOSpaceRepair) == 0 ? 0 : 1);
  }
  int status;
  waitpid(worker, &status, 0);
  CHECK(WIFSIGNALED(status));
  Shell("mv /opt/real/mdadm /sbin/");
  EQUAL(Arrays(path), "/dev/md2 2/2; ");
  EQUAL(Ask(path, "/dev/sdg", TEBOSpaceRepair), 0);
  EQUAL(Arrays(path), "/dev/md2 2/2; /dev/md3 2/2; ");
  SPACE_INFO *space = ReadSpace(path);
  CHECK(space->size > promised / 10 * 9 && space->size <= promised);
  TEBOSpaceInfoFree(space);
  CheckFolder("/volume1");

  // The second array is idle: nothing has told it of the dead disk. A disk for the first alone is too small.
  Replace("sdb");
  Die("sde");
  EQUAL(Ask(path, "/dev/sdb", TEBOSpaceRepair), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(Arrays(path), "/dev/md2 1/2; /dev/md3 1/2; ");
  CheckFolder("/volume1");
  Replace("sde");
}

KERNEL_TEST(
    "a repair that is killed goes on when it is asked for again, its disk tells what the space is called now, and what "
    "could not be read is not passed over") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  Pull("sdc");
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOSpaceReferencePathChg(space, "/volume5", 1), 0);
  TEBOSpaceInfoFree(space);
  GiveBack("sdc");
  Put(Format("/sys/block/%s/md/sync_speed_max", path.c_str() + strlen("/dev/")), "10000");
  // The disk that is left has two sectors that it can't read, behind all files.
  Shell(
      Format("cd /sys/block/%s/md; echo $(($(cat dev-sdb3/offset) + $(cat component_size) * 2 - 1024)) 8 > "
             "dev-sdb3/bad_blocks",
             path.c_str() + strlen("/dev/")));
  Shell("mkdir -p /opt/real && mv /sbin/mdadm /opt/real/");
  Put("/sbin/mdadm",
      Format("#!/bin/sh\n/opt/real/mdadm \"$@\" || exit\ncase \"$*\" in \"%s -a\"*) read worker < /tmp/worker; "
             "kill -9 $worker;; esac\n",
             path.c_str()));
  const pid_t worker = fork();
  if (worker == 0) {
    Put("/tmp/worker", std::to_string(getpid()) + '\n');
    _exit(Ask(path, "/dev/sdc", TEBOSpaceRepair) == 0 ? 0 : 1);
  }
  int status;
  waitpid(worker, &status, 0);
  CHECK(WIFSIGNALED(status));
  Shell("mv /opt/real/mdadm /sbin/");
  for (const char *isNew : {"", "/dev/sdc3"}) {
    if (*isNew) EQUAL(RAIDRemoveDisk(path.c_str(), isNew, 1), 0);
    EQUAL(Ask(path, "/dev/sdc", TEBOSpaceRepair), -1);
    EQUAL(TLIBCErrGet(), kErrLostBlocks);
    EQUAL(State(path), "2 2/2 0");
  }
  // The array could not be reshaped: no disk is taken for that.
  const auto migrate = [](const SPACE_ADD_DISK_INPUT *request) {
    return TEBOSpaceMigrate(request, SPACE_TASK_RAID1_TO_RAID5);
  };
  EQUAL(Ask(path, "/dev/sdd", migrate), -1);
  EQUAL(Shell("ls /dev/sdd*"), "/dev/sdd\n");
  CHECK(TEBOSpaceMapFileDump() == 1);
  space = ReadSpace(path);
  EQUAL(space->reference, "/volume5");
  TEBOSpaceInfoFree(space);
  CheckFolder("/volume1");
}
