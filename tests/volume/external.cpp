#include <signal.h>
#include <sys/mount.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>
#include <tebosdk/sata.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>
#include <tebosdk/volume.h>

#include "tests/machine/disks.h"
#include "tests/volume/writer.h"

namespace {

// "/2/3": the bus and the device number of the machine's USB disk.
std::string DeviceNumber() {
  return Shell(
      "for d in /sys/bus/usb/devices/*/serial; do [ $(cat $d) != USB0 ] || "
      "printf '/%d/%d' $(cat ${d%serial}busnum) $(cat ${d%serial}devnum); done");
}

int MountUsb(const char *guid = "GUID-A") { return TLIBVolumeExternalMount("sdh", DeviceNumber().c_str(), guid); }

// What is mounted from a disk: "usbshare1-1 vfat /volumeUSB1/usbshare1-1 [USB Disk 1 Partition 1]; ..."
std::string Parts(const char *disk, bool isUsb = true) {
  static EXT_DISK_VOL_INFO info;
  EQUAL(TEBODiskDevPartsGetVolInfo(disk, &info, isUsb), 0);
  std::string text;
  for (int i = 0; i < info.count; i++) {
    const EXT_PART_VOL_INFO &part = info.parts[i];
    EQUAL(info.shares[i], part.share);
    CHECK(part.total > 0 && part.used <= part.total);
    text += Format("%s%s %s %s [%s]", i ? "; " : "", part.share, part.fsType, part.path, part.name);
  }
  return text;
}

// Another disk, which nothing that happens to the first one may touch.
void MountEsata() {
  Put("/tmp/satatab", "");
  Shell("printf '2048,,83\n' | sfdisk -q /dev/sdf && udevadm settle && mkfs.ext4 -q -F /dev/sdf1");
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  EQUAL(Parts("sdf", false), "satashare ext4 /volumeSATA/satashare [External SATA Disk1 Partition 1]");
  FillFolder("/volumeSATA/satashare");
}

void Prepare() {
  PrepareDisks();
  Shell("echo 'supportntfswrite=\"yes\"' >> /etc.defaults/teboinfo.conf; mkdir -p /usr/tebo/etc");
  Shell("touch /usr/tebo/etc/usbno_guid.map /usr/tebo/etc/esatano_guid.map");
  MountEsata();
}

}  // namespace

KERNEL_TEST("a USB disk's partitions are mounted as shares, formatted and ejected, and no other disk is touched") {
  Prepare();
  Shell(
      "printf '2048,150M,c\n,150M,7\n,,83\n' | sfdisk -q -X dos /dev/sdh && udevadm settle && "
      "mkfs.vfat -F 32 /dev/sdh1 && mkfs.ntfs -Q -F /dev/sdh2 && mkfs.ext4 -q -F /dev/sdh3");
  EQUAL(MountUsb(), 0);
  EQUAL(Parts("sdh"),
        "usbshare1-1 vfat /volumeUSB1/usbshare1-1 [USB Disk 1 Partition 1]; "
        "usbshare1-2 ntfs /volumeUSB1/usbshare1-2 [USB Disk 1 Partition 2]; "
        "usbshare1-3 ext4 /volumeUSB1/usbshare1-3 [USB Disk 1 Partition 3]");
  // A program of a foreign disk gets no rights from it, and everybody can write.
  Shell("cp /usr/bin/id /volumeUSB1/usbshare1-3 && chmod 4755 /volumeUSB1/usbshare1-3/id");
  EQUAL(Shell("setpriv --reuid=1024 --clear-groups /volumeUSB1/usbshare1-3/id -u"), "1024\n");
  for (const char *part : {"1", "2", "3"})
    Shell(Format("setpriv --reuid=1024 --regid=100 --clear-groups touch /volumeUSB1/usbshare1-%s/mine", part));

  // A partition that somebody uses stays, with a clear answer, and so does the disk's number.
  Fd ours = Open("/volumeUSB1/usbshare1-1/ours", O_WRONLY | O_CREAT);
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), -1);
  EQUAL(TLIBCErrGet(), kErrUnmount);
  CHECK(write(ours.Get(), "kept", 4) == 4);
  int number;
  EQUAL(TEBOIDevGetPostfixNumber("sdh", &number, EXTERNAL_USB_DEVICE), 0);
  CHECK(Text("/tmp/usbdiskapplying").find("used=\"1\"") != std::string::npos);
  EQUAL(TLIBVolumeExternalVolInit("sdh", FS_EXT4), -1);  // nor is it formatted
  EQUAL(Text("/volumeUSB1/usbshare1-1/ours"), "kept");
  ours.Reset();

  // Other processes are asked to end.
  const pid_t writer = StartWriter("/volumeUSB1/usbshare1-1/growing");
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
  EQUAL(waitpid(writer, nullptr, 0), writer);
  EQUAL(Parts("sdh"), "");
  CHECK(access("/volumeUSB1/usbshare1-1", F_OK) != 0);
  Shell("fsck.vfat -n /dev/sdh1");  // it was left in order

  EQUAL(MountUsb(), 0);
  ours = Open("/volumeUSB1/usbshare1-1/ours", O_RDONLY);
  Shell("umount -l /volumeUSB1/usbshare1-1");  // which only hides that it is in use
  for (const char *name : {"sdh1", "sdh"}) EQUAL(TLIBVolumeExternalVolInit(name, FS_VFAT), -1);
  ours.Reset();
  EQUAL(MountUsb(), 0);
  EQUAL(Text("/volumeUSB1/usbshare1-1/ours"), "kept");
  EQUAL(TLIBVolumeExternalVolInit("sdh2", FS_EXT4), 0);
  CHECK(Parts("sdh").find("usbshare1-2 ext4 /volumeUSB1/usbshare1-2 ") != std::string::npos);
  EQUAL(Text("/volumeUSB1/usbshare1-1/ours"), "kept");

  for (const int impossible : {5, 9, 13}) EQUAL(TLIBVolumeExternalVolInit("sdh", impossible), -1);
  EQUAL(TLIBVolumeExternalVolInit("sda", FS_EXT4), -1);
  EQUAL(Text("/volumeUSB1/usbshare1-1/ours"), "kept");
  EQUAL(TLIBVolumeExternalVolInit("sdh", FS_VFAT), 0);
  EQUAL(Parts("sdh"), "usbshare1 vfat /volumeUSB1/usbshare [USB Disk 1 Partition 1]");
  EQUAL(Shell("sfdisk -d /dev/sdh | sed -n 's/^.dev.sdh//p' | tr -d ' ' | cut -d, -f1,3"), "1:start=256,type=b\n");
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
  CheckFolder("/volumeSATA/satashare");

  // The kernel forgets a SATA disk that is ejected, until it is plugged in again.
  EQUAL(TEBOSATAHotPullOut("sdf"), 0);
  CHECK(access("/sys/block/sdf", F_OK) != 0 && access("/volumeSATA/satashare", F_OK) != 0);
  EQUAL(Text("/tmp/satatab"), "");
  Shell("for host in /sys/class/scsi_host/*; do echo '- - -' > $host/scan; done; udevadm settle");
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  CheckFolder("/volumeSATA/satashare");
  EQUAL(TLIBVolumeExternalUnmount("sdf", 1), 0);
}

KERNEL_TEST("a USB disk pulled out while it is written to leaves its place to the next") {
  Prepare();
  Shell("printf '2048,,83\n' | sfdisk -q /dev/sdh && udevadm settle && mkfs.ext4 -q -F /dev/sdh1");
  EQUAL(MountUsb(), 0);
  FillFolder("/volumeUSB1/usbshare");
  const pid_t writer = StartWriter("/volumeUSB1/usbshare/growing");
  const std::string controller = Shell("basename $(readlink -f /sys/bus/usb/devices/usb1/..)");
  const auto plug = [&](const char *action) {
    Shell(Format("printf %s > /sys/bus/pci/drivers/xhci_hcd/%s", std::string(Trim(controller)).c_str(), action));
  };
  plug("unbind");
  EQUAL(TEBOUSBCheckAllDevUnmount(), 1);
  EQUAL(TEBOUSBCheckAllDevUnmount(), 0);
  CHECK(Text("/proc/mounts").find("/volumeUSB1") == std::string::npos);
  CheckFolder("/volumeSATA/satashare");
  kill(writer, SIGKILL);
  waitpid(writer, nullptr, 0);

  plug("bind");
  Shell("for i in $(seq 100); do [ ! -b /dev/sdh1 ] || break; sleep 0.1; done; udevadm settle; [ -b /dev/sdh1 ]");
  EQUAL(MountUsb(), 0);
  EQUAL(Parts("sdh"), "usbshare1 ext4 /volumeUSB1/usbshare [USB Disk 1 Partition 1]");
  CheckFolder("/volumeUSB1/usbshare");
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
}
