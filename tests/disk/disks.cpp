#include <sys/wait.h>
#include <tebosdk/disk.h>

#include "tests/ebox/expansion_units.h"
#include "tests/machine/played_disk.h"
#include "tests/system_log.h"

namespace {

// The emulated machine's disks are told in tests/machine/disks.h. One more USB port is free.
void PutModel() {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x5f\"\nesataportcfg=\"0x20\"\nusbportcfg=\"0x180\"\n");
}

uint64_t Sectors(const char *path) {
  return ParseNumber<uint64_t>(Shell(Format("blockdev --getsz %s", path))).value_or(0);
}

std::string Names(const DISK_FILTER *filter) {
  DISK_LIST *list = nullptr;
  const int count = DiskInfoEnum(filter, &list);
  if (count < 0) return "failed";
  std::string names;
  int seen = 0;
  for (const DISK_LIST *each = list; each; each = each->next, seen++)
    names += Format("%s%s", seen ? " " : "", each->info->device + 5);
  DiskInfoEnumFree(list);
  EQUAL(count, seen);
  return names;
}

std::string NamesIn(int32_t containers) {
  const DISK_FILTER filter{&containers};
  return Names(&filter);
}

}  // namespace

KERNEL_TEST("disks are listed by what holds them") {
  PutModel();
  EQUAL(Names(nullptr), "sda sdb sdc sdd sde sdg sdh sdf");
  EQUAL(seteuid(1000), 0);  // a program that acts for a user
  EQUAL(Names(nullptr), "sda sdb sdc sdd sde sdg sdh sdf");
  EQUAL(seteuid(0), 0);
  EQUAL(NamesIn(DISK_CONTAINER_USB | DISK_CONTAINER_ESATA), "sdh sdf");
  PutExpansionPorts();
  PutChip(5, "/dev/sdf", "deviceid=\"3726\"\nEMID=\"0\"\nUnique=\"EU5\"\n");
  EQUAL(Names(nullptr), "sda sdb sdc sdd sde sdg sdf sdh");
  EQUAL(NamesIn(DISK_CONTAINER_EUNIT), "sdf");
}

KERNEL_TEST("a disk that has no S.M.A.R.T. is nothing to tell the log, but one that fails is") {
  PutModel();
  const SystemLog log;
  EQUAL(NamesIn(DISK_CONTAINER_USB), "sdh");  // its bridge passes no such command on
  EQUAL(log.Lines(), "");
  EQUAL(TLIBCErrGet(), 0);
  for (const bool answers : {true, false}) {
    PlayDisk([answers](const uint8_t *registers, uint8_t *) { return answers && registers[0] == 0xEC; });
    CHECK(Names(nullptr).starts_with("sda "));
    EQUAL(log.Lines().empty(), answers);
  }
}

KERNEL_TEST("a machine without internal disks is a failure unless it has two heads") {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x1000\"\nusbportcfg=\"0x80\"\n");
  EQUAL(Names(nullptr), "failed");
  EQUAL(NamesIn(DISK_CONTAINER_USB), "sdh");
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x1000\"\nusbportcfg=\"0x80\"\nsupportdualhead=\"yes\"\n");
  EQUAL(Names(nullptr), "sdh");
}

KERNEL_TEST("a disk's record holds what the disk tells") {
  PutModel();
  DISK_INFO *info;
  EQUAL(DiskInfoGet("/dev/sde1", &info), 1);
  EQUAL(info->path.disk, 5);
  EQUAL(info->path.partition, 1);
  EQUAL(info->device, "/dev/sde");
  EQUAL(Trim(info->model), "QEMU HARDDISK");
  EQUAL(info->size, Sectors("/dev/sde") * 512);
  EQUAL(info->temperature, 31);
  EQUAL(info->secureErasing, 0);
  EQUAL(info->blockSize, 512);
  DiskInfoFree(info);
}

KERNEL_TEST("a disk that is being erased is left alone") {
  PutModel();
  Put("/tmp/diskerasingpid", Format("/dev/sda=%d\n/dev/sdb=999999\n/dev/sdc=%d\n", getpid(), getpid()));
  EQUAL(TLIBDiskSecureEraseNumGet(), 2);
  EQUAL(TLIBDiskIsSecureErasing("/dev/sdb"), 0);
  DISK_INFO *info;
  EQUAL(DiskInfoGet("sda", &info), 1);
  EQUAL(info->secureErasing, 1);
  EQUAL(info->device, "/dev/sda");
  EQUAL(info->size, 0);
  DiskInfoFree(info);
}

KERNEL_TEST("a disk tells what it is") {
  PutModel();
  int ssds = 0;
  const std::string table = Shell("lsblk -dbnro PATH,TRAN,SERIAL,SIZE,LOG-SEC,ROTA /dev/sd[a-h]");
  for (const std::string_view line : Split(table, "\n")) {
    const std::vector<std::string_view> known = Split(line);
    const std::string path(known[0]);
    const bool sata = known[1] == "sata";  // the one on USB takes no ATA commands
    const uint64_t bytes = ParseNumber<uint64_t>(known[3]).value_or(0);
    char text[64];
    EQUAL(DiskSerialGet(path.c_str(), text, sizeof text), 0);
    EQUAL(text, known[2]);
    EQUAL(TEBOLnxDiskGetVendor(path.c_str(), text, sizeof text), 0);
    EQUAL(Trim(text), sata ? "ATA" : "QEMU");
    EQUAL(TEBOLnxDiskGetModel(path.c_str(), text, sizeof text), 0);
    EQUAL(Trim(text), "QEMU HARDDISK");
    uint64_t size;
    EQUAL(DiskSizeGet(path.c_str(), &size), 1);
    EQUAL(size, bytes / 512);
    EQUAL(TEBODiskUSBGetInfo(path.c_str() + 5, &size), 0);
    EQUAL(size, bytes >> 20);
    int32_t block;
    EQUAL(DiskLogicalBlockSizeGet(path.c_str(), &block), 1);
    EQUAL(block, ParseNumber(known[4]).value_or(0));
    const int ssd = TEBODiskIsSSD(path.c_str());
    EQUAL(ssd, !sata ? -1 : known[5] == "0");
    if (ssd == 1) ssds++;
    EQUAL(TEBODiskTemperatureGet(path.c_str()), sata ? 31 : -1);
    EQUAL(TEBODiskIsRunning(path.c_str()), 1);
    EQUAL(DiskIsExist(path.c_str()), 1);
    EQUAL(TEBODiskIsMvSocDriver(path.c_str()), 0);
  }
  EQUAL(ssds, 1);
  EQUAL(DiskIsExist("/dev/sdy"), 0);
  EQUAL(TEBODiskIsRunning("/dev/sdy"), 0);
}

KERNEL_TEST("a card reader without a card is no disk and no failure") {
  PutModel();
  Shell("modprobe -a dummy_hcd libcomposite && mount -t configfs config /sys/kernel/config 2>&1 || true");
  Shell(
      "cd /sys/kernel/config/usb_gadget && mkdir -p reader/configs/c.1 reader/functions/mass_storage.0 && cd reader &&"
      "echo 0x1d6b > idVendor && echo 0x0104 > idProduct && echo 1 > functions/mass_storage.0/lun.0/removable &&"
      "ln -sf $PWD/functions/mass_storage.0 configs/c.1/ && ls /sys/class/udc > UDC");
  for (int i = 0; i < 100 && access("/dev/sdi", F_OK) != 0; i++) usleep(100000);
  DISK_INFO *info = nullptr;
  uint64_t sectors;
  const int record = DiskInfoGet("sdi", &info), size = DiskSizeGet("/dev/sdi", &sectors);
  const std::string names = NamesIn(DISK_CONTAINER_USB);
  Shell("echo > /sys/kernel/config/usb_gadget/reader/UDC");
  EQUAL(record, 0);
  EQUAL(info, nullptr);
  EQUAL(size, 0);
  EQUAL(names, "sdh");
}

KERNEL_TEST("a SATA disk's maker is told by its model") {
  Shell("mount -t tmpfs block /sys/block");
  Put("/sys/block/sda/device/vendor", "ATA     \n");
  const struct {
    const char *model, *vendor;
  } cases[] = {{"ST4000VN008-2DR1\n", "Seagate"},
               {"wdc WD10EZEX-08W\n", "Western Digital"},
               {"Hitachi HDS72101\n", "Hitachi"},
               {"QUANTUM FIREBALL\n", "Quantum"},
               {"SOMETHING ELSE\n", "ATA"}};
  for (const auto &each : cases) {
    Put("/sys/block/sda/device/model", each.model);
    char vendor[32];
    EQUAL(TEBOLnxDiskGetVendor("/dev/sda", vendor, sizeof vendor), 0);
    EQUAL(Trim(vendor), each.vendor);
  }
}

KERNEL_TEST("processes that change the list of swap disks at once lose nothing") {
  PutModel();
  Put("/etc/teboinfo.conf", "swap_disks=\"7\"\n");
  for (const char *disk : {"sda", "sdb", "sdc", "sdd"})
    if (fork() == 0) {
      for (const int remove : {0, 1, 0, 1, 0, 1, 0})
        if (TEBODiskAssignToSwap(disk, remove) != 0) _exit(1);
      _exit(0);
    }
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
  EQUAL(Shell("grep -o '[0-9]' /etc/teboinfo.conf | sort | tr -d '\\n'"), "12347");
}
