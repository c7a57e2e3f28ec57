// The power goes at five moments of each long change. After the restart all files are there, and the change goes on when it
// is asked for again. Each cut ends an emulated machine of its own; the next one gets its disks.
//
// "make test-power-cuts" plays all of them, with CHANGE="a RAID 5 gets" those of one change, and a plain run one cut.
#include <sys/wait.h>

#include "tests/emulated.h"
#include "tests/spacechange/volumes.h"

namespace {

struct LongChange {
  const char *name;
  RequestedSpace space;
  const char *before;  // a disk that is pulled, "-sdc", or added, "/dev/sdc", before the change begins; or NULL
  const char *disks;
  int task;
  const char *state;  // when it is done
};

constexpr char kTitle[] = "a change that a power cut ends loses no file and goes on when it is asked for again";
constexpr char kDisks[] = "4800M 4800M 4800M 4800M 4800M";

const LongChange kChanges[] = {
    {"a mirror becomes a RAID 5",
     {"", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"},
     nullptr,
     "/dev/sdd",
     SPACE_TASK_RAID1_TO_RAID5,
     "4 3/3 0"},
    {"a RAID 5 becomes a RAID 6",
     {"", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_5, 0, "sdb sdc sdd"},
     nullptr,
     "/dev/sde",
     SPACE_TASK_RAID5_TO_RAID6,
     "8 4/4 0"},
    {"a RAID 5 gets a disk",
     {"", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_5, 0, "sdb sdc sdd"},
     nullptr,
     "/dev/sde",
     SPACE_TASK_ADD_DISK,
     "4 4/4 0"},
    {"a RAID 5 is repaired",
     {"", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_5, 0, "sdb sdc sdd"},
     "-sdc",
     "/dev/sde",
     SPACE_TASK_REPAIR,
     "4 3/3 0"},
    {"a flexible space gets a mirror",
     {"", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, "sdb"},
     nullptr,
     "/dev/sdc",
     SPACE_TASK_ADD_DISK,
     "2 2/2 0"},
    {"a flexible space gets a third disk",
     {"", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, "sdb"},
     "/dev/sdc",
     "/dev/sdd",
     SPACE_TASK_ADD_DISK,
     "4 3/3 0"},
};

const char *const kMoments[] = {"before", "early", "middle", "late", "after"};

void CutThePower() {
  Put("/proc/sysrq-trigger", "b");
  pause();
}

// Early: the tool that brings the disk into use ends the machine in the place of its work.
void CutEarly(const LongChange &change) {
  const bool isLacking = change.task == SPACE_TASK_REPAIR || change.task == SPACE_TASK_RAID5_TO_RAID6;
  Shell("mkdir -p /opt/real && mv /sbin/mdadm /opt/real/");
  Put("/sbin/mdadm",
      Format("#!/bin/sh\ncase \" $* \" in *' %s '*) case \"$*\" in */dev/md2*) echo b > /proc/sysrq-trigger; "
             "sleep 9;; esac;; esac\nexec /opt/real/mdadm \"$@\"\n",
             isLacking ? "-a" : "--grow"));
}

// While the driver copies: when it has come so far.
void CutAt(double percent) {
  Put("/proc/sys/dev/raid/speed_limit_max", "8000");
  if (fork() != 0) return;
  for (;; usleep(20'000)) {
    const std::string state = Text("/proc/mdstat");
    const size_t array = state.find("\nmd2 "), percentage = state.find("% (", array);
    if (array == std::string::npos || percentage == std::string::npos || percentage > state.find("\nmd", array + 1))
      continue;
    if (atof(state.c_str() + state.rfind(' ', percentage)) >= percent) CutThePower();
  }
}

int Do(const LongChange &change, const SPACE_ADD_DISK_INPUT &request) {
  if (change.task == SPACE_TASK_REPAIR) return TEBOSpaceRepair(&request);
  return change.task == SPACE_TASK_ADD_DISK ? TEBOSpaceExpand(&request) : TEBOSpaceMigrate(&request, change.task);
}

int Ask(const LongChange &change, const std::string &path, const char *names) {
  const Words disks(names);
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  request.disks = disks;
  const int result = Do(change, request);
  TEBOSpaceInfoFree(request.space);
  return result;
}

std::string PathOf(const LongChange &change) {
  return change.space.deviceType == SPACE_DEV_VXR ? "/dev/vg1000/lv" : "/dev/md2";
}

void Begin(const LongChange &change, std::string_view moment) {
  DescribeMachine();
  MakeSystemArrays();
  EQUAL(MakeVolume(change.space), PathOf(change));
  Shell("while grep -q 'recovery\\|resync' /proc/mdstat; do sleep 0.2; done");
  if (change.before && *change.before == '-') Pull(change.before + 1);
  if (change.before && *change.before == '/') EQUAL(Ask(change, PathOf(change), change.before), 0);
  if (fork() == 0)
    execl("/bin/dd", "dd", "if=/dev/urandom", "of=/volume1/growing", "bs=64k", nullptr);  // a writer at work
  if (moment == "before") CutThePower();
  if (moment == "early") CutEarly(change);
  if (moment == "middle") CutAt(40);
  if (moment == "late") CutAt(85);
  const int result = Ask(change, PathOf(change), change.disks);
  if (moment != "after") TestFailed(__FILE__, __LINE__, Format("the power did not go; the change gave %d", result));
  CutThePower();
}

// What the appliance does when it starts.
void Start() {
  Shell(
      "mdadm --examine --scan | sed -n 's/^ARRAY .*UUID=\\([^ ]*\\).*name=[^ ]*:\\([0-9]*\\).*/\\2 \\1/p' | "
      "while read -r number uuid; do mdadm -q -A /dev/md$number --run -u $uuid; done; "
      "vgchange -qay > /dev/null; udevadm settle");
  CHECK(TEBOSpaceMapFileDump() >= 1);
}

void GoOn(const LongChange &change) {
  DescribeMachine();
  Start();
  const std::string path = PathOf(change);
  Shell("mkdir -p /volume1 && mount " + path + " /volume1");
  CheckFolder("/volume1");
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  EQUAL(TEBOSpaceExpandUnalloc(&request), 0);  // waits for what goes on by itself
  TEBOSpaceInfoFree(request.space);
  if (State(path) != change.state) EQUAL(Ask(change, path, change.disks), 0);
  EQUAL(State(path), change.state);
  CheckFolder("/volume1");
  Shell("umount /volume1 && fsck.ext4 -fn " + path);
}

int RunMachine(const LongChange &change, const char *moment, const char *phase) {
  const std::string command = Format(
      "tests/machine/kernel -t 900 -k /tmp/disks -d '%s' env POWER_CUT='%s %d %s' %s 'spacechange/power_cuts: %s' > "
      "/tmp/console 2>&1",
      kDisks, phase, static_cast<int>(&change - kChanges), moment, CaseCommand().c_str(), kTitle);
  return WEXITSTATUS(system(command.c_str()));
}

void Cut(const LongChange &change, const char *moment) {
  Shell("rm -rf /tmp/disks && mkdir /tmp/disks");
  constexpr int kEndedAtOnce = 125;
  for (const auto &[phase, status] : {std::pair("begin", kEndedAtOnce), std::pair("go-on", 0)})
    if (RunMachine(change, moment, phase) != status)
      TestFailed(__FILE__, __LINE__,
                 Format("%s, %s, %s:\n%s", change.name, moment, phase, Text("/tmp/console").c_str()));
  printf("%s, cut off %s\n", change.name, moment);
}

}  // namespace

TEST(kTitle) {
  if (const char *part = getenv("POWER_CUT")) {
    const auto words = Split(part);
    const LongChange &change = kChanges[atoi(words[1].data())];
    return words[0] == "begin" ? Begin(change, words[2]) : GoOn(change);
  }
  if (IsEmulated() || getenv("NO_KERNEL")) TestSkipped("it starts machines of its own");
  const char *const all = getenv("POWER_CUTS");
  if (!all) return Cut(kChanges[0], "middle");
  for (const LongChange &change : kChanges) {
    if (!strstr(change.name, all)) continue;
    for (const char *moment : kMoments) Cut(change, moment);
  }
}
