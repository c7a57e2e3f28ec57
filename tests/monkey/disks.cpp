#include <signal.h>
#include <sys/wait.h>

#include "tests/iscsi/initiator.h"
#include "tests/monkey/monkey.h"
#include "tests/spacechange/volumes.h"

namespace monkey {

// ---- Initiators ----

constexpr int kBlocks = 64;
using Block = std::array<char, 4096>;

// What the initiator of a LUN writes as its next one.
static Block BlockOf(const std::string &lid, long number) {
  Block block{};
  const std::string text = Format("initiator %s, %ld\n", lid.c_str(), number);
  for (size_t i = 0; i < block.size(); i++) block[i] = text[i % text.size()];
  return block;
}

// Writes one block after the other, and begins again at the first one. It goes on only when it was told that a block is
// written: while a LUN moves it may be told of errors.
static pid_t StartWriter(const std::string &lid, const std::string &disk) {
  fflush(stdout);
  const pid_t process = fork();
  if (process) return process;
  alignas(4096) static Block block;
  const Fd file = Open(disk.c_str(), O_RDWR | O_DIRECT);
  const auto place = [](long number) { return off_t{number % kBlocks} * 4096; };
  const std::string stop = Format("%s/stop", kFolder);
  long number = 0;
  for (; access(stop.c_str(), F_OK) != 0; number++) {
    const long earlier = number - kBlocks;
    if (earlier >= 0 && pread(file.Get(), block.data(), block.size(), place(number)) == 4096 &&
        block != BlockOf(lid, earlier))
      Complain(Format("LUN %s shows %.30s, not block %ld", lid.c_str(), block.data(), earlier));
    block = BlockOf(lid, number);
    for (Deadline end(kPatience); pwrite(file.Get(), block.data(), block.size(), place(number)) != 4096;)
      if (!end.Sleep()) Complain(Format("an initiator can't write to LUN %s: %m", lid.c_str())), _exit(0);
    usleep(20'000);
  }
  Put(Format("%s/written%s", kFolder, lid.c_str()), std::to_string(number));
  _exit(0);
}

std::vector<pid_t> StartInitiators() {
  ISCSI_TARGET_STRUCT target = ATarget("disks");
  target.enabled = 1;
  EQUAL(TEBOiSCSITargetCreate(&target), 0);
  ISCSI_ACL_STRUCT acl = AnAcl(target.tid, kPc, ISCSI_TARGET_AUTH_RW);
  EQUAL(TEBOiSCSIMaskingCreate(&acl), 0);
  std::vector<std::string> lids;
  for (const int worker : {1, 2}) {
    ISCSI_LUN_STRUCT lun = ALun(Format("disk%d", worker));
    EQUAL(TEBOiSCSILunCreate(&lun), 0);
    EQUAL(TEBOiSCSIMappingAdd(target.tid, lun.lid, lun.lid), 0);
    lids.push_back(std::to_string(lun.lid));
    Diary(worker).Have(1, {"disk", lun.name, lids.back(), "1", "1", "-"});
  }
  EQUAL(Login(kPc, target.iqn), "0");
  EQUAL(Disks(), lids[0] + "= " + lids[1] + "=");
  std::vector<pid_t> writers;
  writers.reserve(lids.size());
  for (const std::string &lid : lids)
    writers.push_back(StartWriter(
        lid, "/dev/" + std::string(Trim(
                           Shell("basename /sys/class/iscsi_session/session*/device/target*/*:" + lid + "/block/*")))));
  return writers;
}

std::string AgainstInitiator(const Thing &lun, const std::string &data) {
  const long count = atol(ReadFile(Format("%s/written%s", kFolder, lun[kNumber].c_str())).value_or("0").c_str());
  std::string faults = count > 0 ? "" : "nothing was written; ";
  for (long number = std::max(0L, count - kBlocks); number < count; number++) {
    const Block wanted = BlockOf(lun[kNumber], number);
    const size_t place = static_cast<size_t>(number % kBlocks) * wanted.size();
    const std::string is = data.substr(std::min(data.size(), place), wanted.size());
    if (is != std::string_view(wanted.data(), wanted.size()))
      faults += Format("block %ld of %ld is %.30s; ", number, count, is.c_str());
  }
  return faults;
}

// ---- Disks that are pulled ----

static std::string PulledFile(int pull) { return Format("/volume3/pull%d", pull); }

pid_t StartMirror() {
  constexpr char kModel[] = "/etc.defaults/teboinfo.conf";
  const std::string model = Text(kModel);
  fflush(stdout);
  const pid_t process = fork();
  if (process) return process;
  PrepareDisks();
  MakeSystemArrays();
  Request request({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  CopyText(request.input.reference, sizeof request.input.reference, "/volume3");
  char path[128];
  EQUAL(TEBOSpaceCreate(&request.input, path, sizeof path), 0);
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOVolumeCreate(space, FS_EXT4), 0);
  TEBOSpaceInfoFree(space);
  FillFolder("/volume3");
  Put(kModel, Text(kModel) + model);
  ListVolumes();
  // Each repair lists the volumes anew, and would leave out the others, which lie on no space.
  Shell("cd /run/tebostorage && mount --bind volumetab volumetab && mount -o remount,bind,ro volumetab");
  Diary(0).Have(1, {"mirror", path, "sdb", "sdc", "0"});
  _exit(0);
}

// A disk is pulled, files are written without it, and it comes back. It or another one takes its place.
int ChangeMirror(const Thing &old, const Thing &now) {
  const std::string &path = now[kName], &pulled = old[old[kStays] == now[kStays] ? kNew : kStays];
  const std::string file = PulledFile(atoi(now[kPulls].c_str()));
  if (ReadFile(file) != Content(file)) {  // else it was pulled by an earlier worker, which was killed
    Shell(Format("[ ! -e /sys/block/%s ] || echo 1 > /sys/block/%s/device/delete", pulled.c_str(), pulled.c_str()));
    const Fd written = Open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    if (!WriteAll(written.Get(), Content(file)) || fsync(written.Get()) != 0) return -1;
  }
  if (access(("/dev/" + pulled).c_str(), F_OK) != 0) GiveBack(pulled.c_str());
  return Ask(path, "/dev/" + now[kNew], TEBOSpaceRepair);
}

// In the end the disk that came last has to have everything by itself.
std::string AgainstMirror(const Thing &mirror) {
  const std::string state = State(mirror[kName]);
  std::string faults = state == "2 2/2 0" ? "" : "it is " + state + "; ";
  Shell(Format("echo 1 > /sys/block/%s/device/delete", mirror[kStays].c_str()));
  CheckFolder("/volume3");
  for (int pull = 1; pull <= atoi(mirror[kPulls].c_str()); pull++)
    if (ReadFile(PulledFile(pull)) != Content(PulledFile(pull))) faults += PulledFile(pull) + " isn't whole; ";
  return faults;
}

}  // namespace monkey
