#include "tests/machine/disks.h"

#include <linux/fs.h>
#include <sys/ioctl.h>

namespace {

// Overwrites where tables, superblocks and file systems begin, and the end, where old arrays have their marks.
void Wipe(const std::string &device) {
  static const std::vector<char> zeros(4 << 20);
  constexpr int kEnd = 128 << 10;
  const Fd disk = Open(device.c_str(), O_WRONLY);
  // An extended partition has two sectors.
  if (!disk || (!WriteAll(disk.Get(), {zeros.data(), zeros.size()}) && errno != ENOSPC) ||
      (lseek(disk.Get(), -kEnd, SEEK_END) >= 0 && !WriteAll(disk.Get(), {zeros.data(), kEnd})) ||
      fsync(disk.Get()) != 0)
    TestFailed(__FILE__, __LINE__, device + ": " + strerror(errno));
}

// The device manager may still be looking at what was wiped.
void ForgetPartitions(const std::string &device) {
  const Fd table = Open(device.c_str(), O_RDONLY);
  for (int i = 0; i < 100; i++, usleep(100'000))
    if (ioctl(table.Get(), BLKRRPART) == 0) return;
  TestFailed(__FILE__, __LINE__, device + " is in use");
}

bool AllThere() {
  for (char disk = 'a'; disk <= 'h'; disk++)
    if (access(Format("/dev/sd%c", disk).c_str(), F_OK) != 0) return false;
  return true;
}

}  // namespace

void DescribeMachine() {
  Put("/etc.defaults/teboinfo.conf",
      "supportraid=\"yes\"\ninternalportcfg=\"0x5f\"\nesataportcfg=\"0x20\"\nusbportcfg=\"0x80\"\nmaxdisks=\"6\"\n");
  Shell("mkdir -p /usr/libexec/tebosdk && ln -sf \"$PWD/platform/tools/sfdisk\" /usr/libexec/tebosdk/sfdisk");
}

void PrepareDisks() {
  DescribeMachine();
  AssembleArrays(false);
  // A case may have slowed arrays down: these are the limits that the driver starts with.
  for (const auto &[limit, speed] : {std::pair("min", "1000"), {"max", "200000"}}) {
    const std::string file = Format("/proc/sys/dev/raid/speed_limit_%s", limit);
    if (access(file.c_str(), F_OK) == 0) Put(file, speed);
  }
  // Starting a program takes long in an emulated machine: none runs where nothing is left. A loop device keeps what is below
  // it until what is above it has gone.
  Shell(
      "for i in 1 2 3; do ls /dev/mapper 2> /dev/null | grep -qv control && dmsetup remove_all; done; for md in "
      "/dev/md?*; do "
      "[ ! -b $md ] || mdadm -qS $md; done");
  // A case that failed may have left disks pulled out, or under the names that they got when they came back.
  for (int look = 0; !AllThere() && look < 20; look++)
    Shell(
        "for disk in /sys/block/sd[i-z]; do [ ! -e $disk ] || echo 1 > $disk/device/delete; done; "
        "echo '- - -' | tee /sys/class/scsi_host/*/scan > /dev/null; sleep 0.5; udevadm settle");
  for (const char *disk : {"sda", "sdb", "sdc", "sdd", "sde", "sdf", "sdg", "sdh"}) {
    const std::string device = Format("/dev/%s", disk);
    for (int number = 1; number < 10; number++) {
      const std::string partition = device + std::to_string(number);
      if (access(partition.c_str(), F_OK) == 0) Wipe(partition);
    }
    Wipe(device);
    ForgetPartitions(device);
  }
  Shell("udevadm settle");
}

// The machine's settings for the tool keep the rule from doing anything: here it runs without them.
void AssembleArrays(bool isOn) {
  const std::string name = "/udev/rules.d/64-md-raid-assembly.rules", own = "/run" + name;
  if (isOn)
    Shell(Format("mkdir -p /run/udev/rules.d && sed 's/--incremental/& --config=none/' /lib%s > %s", name.c_str(),
                 own.c_str()));
  else if (unlink(own.c_str()) != 0)
    return;
  Shell("udevadm control --reload");
}

PTLIBSZLIST MakePartitions(const std::string &disks, int mebibytes) {
  PTLIBSZLIST partitions = TLIBCSzListAlloc(8);
  for (std::string_view name : Split(disks)) {
    const std::string disk = Format("/dev/%s", std::string(name).c_str());
    Shell(Format("printf '2048,%dM,fd\\n' | sfdisk -q --wipe always -X dos %s && udevadm settle", mebibytes,
                 disk.c_str()));
    TLIBCSzListPush(&partitions, (disk + "1").c_str());
  }
  return partitions;
}

void FillFolder(const std::string &folder) {
  Shell("cd '" + folder +
        "' && for i in $(seq 40); do head -c $((i * 30000)) /dev/urandom > file$i; done && "
        "sha256sum file* > sums && sync");
}

void CheckFolder(const std::string &folder) {
  Shell("echo 3 > /proc/sys/vm/drop_caches; cd '" + folder + "' && sha256sum -c --quiet sums");
}
