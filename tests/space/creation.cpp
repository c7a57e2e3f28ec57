#include <sys/wait.h>
#include <tebosdk/space.h>

#include "tests/space/requests.h"

namespace {

// Each tool that changes disks is replaced by one that counts its runs. The chosen one fails, or kills the library.
void PutFaultyTools() {
  Shell("mkdir /opt/real; mv /sbin/mdadm /opt/real/; mv /usr/libexec/tebosdk/sfdisk /opt/real/; echo > /tmp/fault");
  const std::string counting = R"(#!/bin/sh
read count < /tmp/runs; count=$((count + 1)); echo $count > /tmp/runs
read -r fault < /tmp/fault
case "$count $0 $*" in $fault)
  echo > /tmp/fault
  read worker < /tmp/worker; [ ! "$worker" ] || kill -9 $worker
  exit 1 ;;
esac
exec )";
  Put("/sbin/mdadm", counting + "/opt/real/mdadm \"$@\"\n");
  Put("/usr/libexec/tebosdk/sfdisk", counting + "/opt/real/sfdisk \"$@\"\n");
  for (const char *tool : {"pvcreate", "vgcreate", "lvcreate", "vgremove", "pvremove"}) {
    Shell(Format("rm /sbin/%s", tool));
    Put(Format("/sbin/%s", tool), counting + "/sbin/lvm " + tool + " \"$@\"\n");
  }
}

// Creates a space in a process of its own, which a run of a tool spoils. Whether it has come to that run.
bool CreateSpoiled(const RequestedSpace &kind, const std::string &run, bool isKilled) {
  Put("/tmp/runs", "0\n");
  Put("/tmp/worker", "\n");
  Put("/tmp/fault", run + '\n');
  const pid_t worker = fork();
  if (worker == 0) {
    if (isKilled) Put("/tmp/worker", std::to_string(getpid()) + '\n');
    const Request request(kind);
    char path[128];
    _exit(TEBOSpaceCreate(&request.input, path, sizeof path) == 0 ? 0 : 1);
  }
  int status;
  waitpid(worker, &status, 0);
  return Text("/tmp/fault") == "\n";
}

std::string Listed() {
  SPACE_INFO *spaces = nullptr;
  if (TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces) < 0) return "a failure";
  std::string paths;
  for (const SPACE_INFO *space = spaces; space; space = space->next) paths += Format("%s ", space->path);
  TEBOSpaceInfoFree(spaces);
  return paths;
}

std::string Arrays() { return Shell("ls /sys/block | grep ^md"); }

}  // namespace

TEST("a request that can't become a space is refused before anything is touched") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  const RequestedSpace mirror = {"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdx sdy"};
  const struct {
    const char *name;
    void (*spoil)(SPACE_CREATE_INPUT &);
  } cases[] = {
      {"an expansion unit's array", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_EUNIT_RAID; }},
      {"too few disks", [](SPACE_CREATE_INPUT &input) { input.level = RAID_5; }},
      {"spares alone", [](SPACE_CREATE_INPUT &input) { input.spares = 2; }},
      {"no protection", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_VXR; }},
      {"no groups", [](SPACE_CREATE_INPUT &input) { input.deviceType = SPACE_DEV_RAID_GROUP; }},
      {"two lines", [](SPACE_CREATE_INPUT &input) { strcpy(input.description, "a\n[/dev/md3]"); }},
      {"a text without end", [](SPACE_CREATE_INPUT &input) { memset(input.reference, 'a', sizeof input.reference); }},
      {"no group's path", [](SPACE_CREATE_INPUT &input) { strcpy(input.vgPath, "/dev/sda"); }},
  };
  for (const auto &each : cases) {
    Request request(mirror);
    each.spoil(request.input);
    char path[128];
    if (TEBOSpaceCreate(&request.input, path, sizeof path) != -1 || TLIBCErrGet() != 0x0D00 ||
        access("/tmp/space", F_OK) == 0)
      TestFailed(__FILE__, __LINE__, each.name);
  }
}

KERNEL_TEST("a creation that fails or is killed at any step touches no other space and is mended by the next one") {
  const struct {
    const char *run;  // "make test-faults" spoils each one
    bool isKilled;
  } faults[] = {
      {"*mdadm -C /dev/md4 *", true},        // between two arrays
      {"*mdadm --zero-superblock *", true},  // while the next one takes apart what is left
      {"*lvcreate *", false},
  };
  const RequestedSpace kind = {"two groups", SPACE_DEV_RAID_GROUP, SPACE_REF_VOLUME, RAID_1, 0, "sdb|sdc"};
  PrepareDisks();
  MakeSystemArrays();
  PutFaultyTools();
  // On the system's only disk: what is taken apart is not the system.
  const RequestedSpace first = {"another space", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sda"};
  CHECK(CreateSpoiled(first, "*pvremove *", true));
  const std::string bystander = Create(first);
  Shell("mkfs.ext4 -q -F -E nodiscard " + bystander + " 500M; mkdir -p /tmp/data; mount " + bystander + " /tmp/data");
  FillFolder("/tmp/data");
  const std::string others = Listed(), arrays = Arrays();
  const auto spoil = [&](const std::string &run, bool isKilled) {
    const bool isSpoiled = CreateSpoiled(kind, run, isKilled);
    if (!isSpoiled) return false;
    if (Listed() == others + "/dev/vg1000/lv ") EQUAL(TEBOSpaceDelete("/dev/vg1000/lv"), 0);  // it could do without
    EQUAL(Listed(), others);
    if (!isKilled) EQUAL(Arrays(), arrays);
    return true;
  };
  if (getenv("EVERY_FAULT")) {
    for (const bool isKilled : {true, false}) {
      int run = 1;
      while (spoil(Format("%d *", run), isKilled)) run++;
      EQUAL(TEBOSpaceDelete("/dev/vg1000/lv"), 0);
    }
  }
  for (const auto &fault : faults) CHECK(spoil(fault.run, fault.isKilled));
  const std::string path = Create(kind);
  EQUAL(Listed(), others + path + ' ');
  EQUAL(TEBOSpaceDelete(path.c_str()), 0);
  EQUAL(Listed(), others);
  EQUAL(Arrays(), arrays);
  EQUAL(Shell("ls /etc/space | grep -c creating_ || true"), "0\n");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
}

KERNEL_TEST("two processes create spaces at a time, and each listing meanwhile is whole") {
  const RequestedSpace kinds[] = {{"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"},
                                  {"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd sde"}};
  PrepareDisks();
  MakeSystemArrays();
  pid_t makers[2];
  for (int i = 0; i < 2; i++) {
    makers[i] = fork();
    if (makers[i] == 0) _exit(Create(kinds[i]).empty());
  }
  int running = 2, most = 0;
  while (running > 0) {
    for (pid_t &maker : makers) {
      int status;
      if (maker == 0 || waitpid(maker, &status, WNOHANG) != maker) continue;
      EQUAL(status, 0);
      maker = 0;
      running--;
    }
    SPACE_INFO *spaces = nullptr;
    const int count = TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces);
    CHECK(count >= most);  // none is ever missing
    most = count;
    for (const SPACE_INFO *space = spaces; space; space = space->next) {
      EQUAL(space->status, 0);
      EQUAL(space->reference, space->referenceType == SPACE_REF_POOL ? "/dev/vg1" : "/volume1");
      CHECK(space->raids && RAIDDiskCount(space->raids->info->disks, RAID_DISK_IN_SYNC) == 2);
    }
    TEBOSpaceInfoFree(spaces);
  }
  EQUAL(most, 2);
  EQUAL(Shell("ls /etc/space | grep -c creating_ || true"), "0\n");
}
