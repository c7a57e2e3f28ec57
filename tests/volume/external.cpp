#include <linux/cdrom.h>
#include <scsi/scsi_ioctl.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>
#include <tebosdk/sata.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>
#include <tebosdk/usbcopy.h>
#include <tebosdk/volume.h>

#include "tests/machine/disks.h"
#include "tests/served_disk.h"
#include "tests/share/shares.h"
#include "tests/volume/writer.h"

namespace {

// The folder of a USB disk in /sys, by its serial number.
std::string DeviceOf(const char *serial) {
  return std::string(Trim(Shell(Format("dirname $(grep -lx %s /sys/bus/usb/devices/*/serial)", serial))));
}

// The disk is known by its bus and device number, such as "/2/3".
int MountUsb(const char *disk = "sdh", const char *serial = "USB0") {
  const std::string device = DeviceOf(serial);
  const auto attribute = [&](const char *name) { return std::string(Trim(Text(device + name))); };
  return TLIBVolumeExternalMount(disk,
                                 Format("/%s/%s", attribute("/busnum").c_str(), attribute("/devnum").c_str()).c_str(),
                                 Format("GUID-%s", serial).c_str());
}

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
}

}  // namespace

KERNEL_TEST("a USB disk's partitions are mounted as shares, formatted and ejected, and no other disk is touched") {
  Prepare();
  MountEsata();
  Shell(
      "printf '2048,150M,c\n,150M,7\n,,83\n' | sfdisk -q -X dos /dev/sdh && udevadm settle && "
      "mkfs.vfat -F 32 /dev/sdh1 && mkfs.ntfs -Q -F /dev/sdh2 && mkfs.ext4 -q -F /dev/sdh3");
  const mode_t old = umask(077);
  EQUAL(MountUsb(), 0);
  umask(old);
  const std::string parts =
      "usbshare1-1 vfat /volumeUSB1/usbshare1-1 [USB Disk 1 Partition 1]; "
      "usbshare1-2 ntfs /volumeUSB1/usbshare1-2 [USB Disk 1 Partition 2]; "
      "usbshare1-3 ext4 /volumeUSB1/usbshare1-3 [USB Disk 1 Partition 3]";
  EQUAL(Parts("sdh"), parts);
  // A program of a foreign disk gets no rights from it, and everybody can write.
  Shell("cp /usr/bin/id /volumeUSB1/usbshare1-3 && chmod 4755 /volumeUSB1/usbshare1-3/id");
  EQUAL(Shell("setpriv --reuid=1024 --clear-groups /volumeUSB1/usbshare1-3/id -u"), "1024\n");
  Shell("cd /volumeUSB1/usbshare1-3 && mknod -m 666 null c 1 3 && ! echo > null");
  for (const char *part : {"1", "2", "3"})
    Shell(Format("setpriv --reuid=1024 --regid=100 --clear-groups touch /volumeUSB1/usbshare1-%s/mine", part));

  // A partition that somebody uses stays, with a clear answer, and so do the others and the disk's number.
  Fd ours = Open("/volumeUSB1/usbshare1-1/ours", O_WRONLY | O_CREAT);
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), -1);
  EQUAL(TLIBCErrGet(), kErrUnmount);
  EQUAL(Parts("sdh"), parts);
  CHECK(write(ours.Get(), "kept", 4) == 4);
  int number;
  EQUAL(TEBOIDevGetPostfixNumber("sdh", &number, EXTERNAL_USB_DEVICE), 0);
  CHECK(Text("/tmp/usbdiskapplying").find("used=\"1\"") != std::string::npos);
  EQUAL(TLIBVolumeExternalVolInit("sdh", FS_EXT4), -1);  // nor is it formatted
  EQUAL(Text("/volumeUSB1/usbshare1-1/ours"), "kept");
  ours.Reset();

  // Other processes are asked to end.
  pid_t writers[3];
  for (int i = 0; i < 3; i++) writers[i] = StartWriter(Format("/volumeUSB1/usbshare1-%d/growing", i + 1));
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
  for (const pid_t writer : writers) EQUAL(waitpid(writer, nullptr, 0), writer);
  EQUAL(Parts("sdh"), "");
  CHECK(access("/volumeUSB1/usbshare1-1", F_OK) != 0);
  Shell("fsck.vfat -n /dev/sdh1 && ntfsfix -n /dev/sdh2 && e2fsck -fn /dev/sdh3");  // they were left in order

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

// The marks of such arrays lie behind the file systems, which each half shows as if it were alone.
KERNEL_TEST("half of somebody's mirror stays as the other half is, until it is formatted") {
  Prepare();
  Put("/tmp/satatab", "");
  Shell(
      "make() { mdadm -q -C /dev/md5$1 -R -e $2 -l1 -n2 /dev/sdf$1 missing && shift 2 && \"$@\" > /dev/null 2>&1; }; "
      "printf '2048,64M,fd\n,150M,fd\n,64M,fd\n' | sfdisk -q -X dos /dev/sdf && udevadm settle && "
      "make 1 1.0 mkfs.ext4 -q /dev/md51 && debugfs -w -R 'feature needs_recovery' /dev/md51 > /dev/null 2>&1 && "
      "make 2 0.90 mkfs.btrfs -q /dev/md52 && make 3 1.0 mkfs.vfat /dev/md53 && "
      // Pulled out while it was written to, and a LUN's client has a younger copy.
      "mkdir -p /mnt/pc && mount -t btrfs /dev/md52 /mnt/pc && echo new | dd of=/mnt/pc/file conv=fsync && "
      "dd if=/dev/md52 of=/tmp/pulled bs=1M conv=sparse && umount /mnt/pc && dd if=/dev/md52 of=/dev/sda bs=1M && "
      "dd if=/tmp/pulled of=/dev/md52 bs=1M && rm /tmp/pulled && "
      "btrfs inspect-internal dump-super /dev/md52 | grep -q 'log_root[[:blank:]]*[1-9]' && "
      "mdadm -qS /dev/md51 /dev/md52 /dev/md53 && udevadm settle && "
      "btrfs device scan --forget && btrfs device scan /dev/sda");
  const auto sums = [] { return Shell("sha1sum /dev/sdf1 /dev/sdf2"); };
  const auto writable = [](const char *volume, int count) {
    std::string text;
    for (int i = 1; i <= count; i++) text += std::to_string(TEBOVolumeIsWritable(Format("%s-%d", volume, i).c_str()));
    return text;
  };
  const std::string before = sums();
  constexpr char kEsata[] = "/volumeSATA1/satashare1", kUsb[] = "/volumeUSB1/usbshare1";
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  EQUAL(writable(kEsata, 3), "001");
  const auto readUuid = [](const std::string &volume) {
    char uuid[64];
    EQUAL(TEBOUSBPartsUuidGen(volume.c_str()), 0);
    EQUAL(TEBOFSUuidGet(volume.c_str(), uuid, sizeof uuid), 0);
    return std::string(uuid);
  };
  for (const char *part : {"-1", "-2"})
    EQUAL(readUuid(kEsata + std::string(part)), readUuid(kEsata + std::string(part)));
  EQUAL(TLIBVolumeExternalUnmount("sdf", 1), 0);
  EQUAL(sums(), before);
  EQUAL(TLIBVolumeExternalMount("sdf", "ata6", "GUID-E"), 0);
  EQUAL(TLIBVolumeExternalVolInit("sdf1", FS_EXT4), 0);
  EQUAL(writable(kEsata, 3), "101");
  EQUAL(TLIBVolumeExternalUnmount("sdf", 1), 0);

  // Whole disks are in arrays, too, with partitions inside.
  Shell(
      "wipefs -qa /dev/sdf?; mdadm -q -C /dev/md54 -R -e 1.0 -l1 -n2 /dev/sdh missing && "
      "printf '2048,64M,83\n,64M,83\n' | sfdisk -q -X dos /dev/md54 && udevadm settle && mkfs.ext4 -q /dev/md54p1 && "
      "mkfs.ext4 -q /dev/md54p2 && mdadm -qS /dev/md54 && blockdev --rereadpt /dev/sdh && udevadm settle");
  EQUAL(MountUsb(), 0);
  EQUAL(writable(kUsb, 2), "00");
  Fd user = Open("/volumeUSB1/usbshare1-2", O_RDONLY);
  Shell("umount -l /volumeUSB1/usbshare1-2");
  EQUAL(TLIBVolumeExternalVolInit("sdh2", FS_EXT4), -1);
  Shell("wipefs /dev/sdh | grep raid");
  user.Reset();
  EQUAL(TLIBVolumeExternalVolInit("sdh2", FS_EXT4), 0);
  EQUAL(writable(kUsb, 2), "01");
  Shell("! wipefs /dev/sdh | grep raid");  // the other half takes it back as a new disk alone
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);

  // The marks of an array that is gone lie on between the partitions of a new table and its copy.
  Shell(
      "wipefs -qa /dev/sdh? /dev/sdh; mdadm -q -C /dev/md55 -R -e 0.90 -l1 -n2 /dev/sdh missing && "
      "mdadm -qS /dev/md55 && echo 2048 | sfdisk -q -w never -X gpt /dev/sdh && udevadm settle && "
      "mkfs.ext4 -q /dev/sdh1 && wipefs /dev/sdh | grep raid");
  EQUAL(MountUsb(), 0);
  EQUAL(TEBOVolumeIsWritable("/volumeUSB1/usbshare"), 1);
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);

  // The copy of a table that the disk had before the array lies behind the marks, and says nothing about what is in it: a file
  // system, or another table, beside which the old one's header may be left.
  for (const char *content : {"mkfs.ext4 -q -F /dev/md56", "table gpt", "table dos"}) {
    Shell(Format(
        "table() { echo 2048 | sfdisk -q -w never -X $1 /dev/md56 && udevadm settle && mkfs.ext4 -q /dev/md56p1; }; "
        "wipefs -qa /dev/sdh? /dev/sdh; echo 2048 | sfdisk -q -X gpt /dev/sdh && udevadm settle && "
        "mdadm -q -C /dev/md56 -R -e 0.90 -l1 -n2 /dev/sdh missing && %s && mdadm -qS /dev/md56 && "
        "blockdev --rereadpt /dev/sdh && udevadm settle",
        content));
    EQUAL(MountUsb(), 0);
    EQUAL(content + Shell("findmnt -rno OPTIONS /volumeUSB1/usbshare | cut -d, -f1"), Format("%sro\n", content));
    EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
  }

  // Nor does the first write of a format bring the array back, however fast the device manager is.
  EQUAL(MountUsb(), 0);
  AssembleArrays(true);
  Shell("mv /sbin/wipefs /sbin/wipefs.real");
  Put("/sbin/wipefs", "#!/bin/sh\nudevadm settle\nexec /sbin/wipefs.real \"$@\"\n");
  EQUAL(TLIBVolumeExternalVolInit("sdh", FS_EXT4), 0);
  Shell("mv /sbin/wipefs.real /sbin/wipefs");
  AssembleArrays(false);
  EQUAL(TEBOVolumeIsWritable("/volumeUSB1/usbshare"), 1);
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
}

namespace {

void Plug(const std::string &command) { Shell("echo '" + command + "' > /dev/ttyS2"); }

// Gives the disk's name when its partitions are there.
std::string PlugIn(const char *serial, const char *port, const char *properties = "") {
  Plug(Format("device_add usb-storage,id=%s,drive=%s,serial=%s,port=%s%s", serial, serial, serial, port, properties));
  return std::string(Trim(Shell(
      Format("for i in $(seq 600); do disk=$(ls -d $(dirname $(grep -lx %s /sys/bus/usb/devices/*/serial))/*/host*/"
             "target*/*/block/*) && break; sleep 0.1; done 2> /dev/null; udevadm settle; basename $disk",
             serial))));
}

std::string KeyOf(const char *name) {
  char value[64] = "";
  TLIBCFileGetKeyValue("/tmp/usbdiskapplying", name, value, sizeof value, 0);
  return value;
}

void PullOut(const char *serial, const std::string &disk) {
  Plug(Format("device_del %s", serial));
  Shell(Format("for i in $(seq 600); do [ -e /sys/block/%s ] || exit 0; sleep 0.1; done; exit 1", disk.c_str()));
}

}  // namespace

KERNEL_TEST("half of a mirror is told from a disk that has left one also where sectors are large") {
  Prepare();
  Put("/tmp/satatab", "");
  Shell("sed -i 's/^esataportcfg=.*/esataportcfg=\"0x320\"/' /etc.defaults/teboinfo.conf");  // also what comes as sdi
  const ServedDisk disk(256 << 20, 4096);
  const std::string name = disk.path.substr(strlen("/dev/"));
  for (const auto &[commands, options] :
       {std::pair("table && make && mkfs.ext4 -q -F /dev/md5 && mdadm -qS /dev/md5", "ro\n"),
        std::pair("make && mdadm -qS /dev/md5 && table && mkfs.ext4 -q ${disk}1", "rw\n")}) {
    Shell(
        Format("disk=%s; table() { echo 256 | sfdisk -q -w never -X gpt $disk && udevadm settle; }; "
               "make() { mdadm -q -C /dev/md5 -R -e 0.90 -l1 -n2 $disk missing; }; wipefs -qa $disk; %s; "
               "blockdev --rereadpt $disk; udevadm settle; wipefs $disk | grep raid",
               disk.path.c_str(), commands));
    EQUAL(TLIBVolumeExternalMount(name.c_str(), "ata6", "GUID-E"), 0);
    EQUAL(Shell("findmnt -rno OPTIONS /volumeSATA*/satashare* | cut -d, -f1"), options);
    EQUAL(TLIBVolumeExternalUnmount(name.c_str(), 1), 0);
  }
}

KERNEL_TEST("a USB disk pulled out while it is copied comes back at another port, and other disks stay") {
  Prepare();
  Put("/tmp/copy",
      "#!/bin/sh\ntrap 'echo stopped > /tmp/stopped; exit' USR2\necho $$ > /var/run/tebousbcopy.pid\n"
      "while :; do cp /volumeUSB2/usbshare/photo /srv/copy; done\n");
  Shell(
      "sed -i 's/^usbportcfg=.*/usbportcfg=\"0xf80\"\\nusbcopy=\"yes\"/' /etc.defaults/teboinfo.conf; mkdir /srv/copy; "
      "touch /etc/teboinfo.conf; printf '2048,,83\n' | sfdisk -q /dev/sdh && udevadm settle && mkfs.ext4 -q -F "
      "/dev/sdh1");
  EQUAL(StoreShare("public", "/srv/copy"), 0);

  // A card's reader behind a hub.
  Plug("device_add usb-hub,id=hub,port=2");
  const std::string card = PlugIn("CARD", "2.1", ",removable=on");
  Put("/tmp/cardreader", Shell(Format("readlink -f /sys/block/%s/device | cut -c5-", card.c_str())));
  Shell(Format("mkfs.vfat -I /dev/%s", card.c_str()));
  EQUAL(MountUsb(card.c_str(), "CARD"), 0);
  const std::string onCard = "sdshare1 vfat /volumeUSB1/usbshare1 [SD Card 1]";
  EQUAL(Parts(card.c_str()), onCard);
  EQUAL(KeyOf("sdcopydev"), "");  // it isn't at the front
  Put("/volumeUSB1/usbshare1/photo", "kept");

  // The disk's port is at the front, where copies begin.
  Put("/tmp/port", "1.99\n");
  Shell(Format("mount --bind /tmp/port %s/devpath", DeviceOf("USB0").c_str()));
  EQUAL(MountUsb(), 0);
  Shell("head -c 3M /dev/urandom | tee /tmp/photo > /volumeUSB2/usbshare/photo; sync");
  EQUAL(KeyOf("usbcopydev"), "sdh");
  USB_DEV_INFO info;
  EQUAL(TEBOUSBDevGetInfo("sdh", &info), 0);
  Shell("mount -t tmpfs -o size=1M none /srv/copy");
  EQUAL(TLIBUSBCopyStartup("sdh", &info), -1);  // it wouldn't fit
  Shell("mount -o remount,size=8M /srv/copy");  // less than the disk keeps back for root
  EQUAL(TLIBUSBCopyStartup("sdh", &info), 0);
  Shell("umount /srv/copy");
  // An image that lies there is attached as a drive: the disk has to stay, and is as useful as it was.
  Shell("modprobe loop; truncate -s 1M /volumeUSB2/usbshare/image && losetup /dev/loop7 /volumeUSB2/usbshare/image");
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), -1);
  EQUAL(KeyOf("usbcopydev"), "sdh");
  Shell("losetup -d /dev/loop7; rm /volumeUSB2/usbshare/image");
  CHECK(TLIBCFileSetKeyValue("/tmp/usbdiskapplying", "sdh", "usbcopy", "%s=\"%s\"\n") > 0);
  Shell("/tmp/copy > /dev/null 2>&1 & until [ -e /srv/copy/photo ]; do sleep 0.1; done");
  const pid_t writer = StartWriter("/volumeUSB2/usbshare/growing");
  PullOut("USB0", "sdh");
  EQUAL(TEBOUSBCheckAllDevUnmount(), 1);
  EQUAL(TEBOUSBCheckAllDevUnmount(), 0);
  Shell("until [ -e /tmp/stopped ]; do sleep 0.1; done");
  EQUAL(KeyOf("usbcopydev"), "");
  CHECK(Text("/proc/mounts").find("/volumeUSB2") == std::string::npos);
  EQUAL(Parts(card.c_str()), onCard);
  EQUAL(Text("/volumeUSB1/usbshare1/photo"), "kept");

  // It has another name now, because somebody still holds the old one, but its own number.
  const std::string disk = PlugIn("USB0", "2.3");
  CHECK(disk != "sdh");
  EQUAL(MountUsb(disk.c_str()), 0);
  EQUAL(Parts(disk.c_str()), "usbshare2 ext4 /volumeUSB2/usbshare [USB Disk 2 Partition 1]");
  Shell("cmp /tmp/photo /volumeUSB2/usbshare/photo");
  kill(writer, SIGKILL);
  waitpid(writer, nullptr, 0);

  // A reader without its card is there, but no disk.
  EQUAL(TLIBVolumeExternalUnmount(card.c_str(), 1), 0);
  const Fd reader = Open(("/dev/" + card).c_str(), O_RDONLY | O_NONBLOCK);
  EQUAL(ioctl(reader.Get(), SCSI_IOCTL_DOORUNLOCK), 0);
  for (const auto &[request, result] : {std::pair(CDROMEJECT, -1), std::pair(CDROMCLOSETRAY, 0)}) {
    EQUAL(ioctl(reader.Get(), request), 0);
    EQUAL(TEBOUSBDevGetInfo(card.c_str(), &info), result);
    EQUAL(TEBOUSBCheckAllDevUnmount(), 0);
  }

  PullOut("hub", disk);
  EQUAL(TEBOUSBCheckAllDevUnmount(), 1);
  EQUAL(Text("/tmp/usbtab"), "");
  CHECK(Text("/proc/mounts").find("/volumeUSB") == std::string::npos);
  for (std::string back; (back = PlugIn("USB0", "1")) != "sdh";) PullOut("USB0", back);  // as other tests know it
}

TEST("disks of one identifier keep their number until the last one is gone") {
  Put("/etc.defaults/teboinfo.conf", "usbportcfg=\"0xf80\"\n");
  Put("/usr/tebo/etc/usbno_guid.map", "3=\"SAME\"\n4=\"OTHER\"\n");
  Put("/tmp/usbguidtab", "sdh=\"SAME\"\nsdi=\"SAME\"\nsdj=\"OTHER\"\n");
  Put("/tmp/usbdiskapplying", "used=\"3,4\"\n");
  Put("/tmp/mountinfo", "100 1 8:129 / /volumeUSB3/usbshare rw - ext4 /dev/sdi1 rw\n");
  Shell(Format("mount --bind /tmp/mountinfo /proc/%d/mountinfo", getpid()));
  EQUAL(TLIBVolumeExternalUnmount("sdh", 1), 0);
  EQUAL(KeyOf("used"), "3,4");
  Shell(Format("umount /proc/%d/mountinfo", getpid()));
  EQUAL(TLIBVolumeExternalUnmount("sdi", 1), 0);
  EQUAL(KeyOf("used"), "4");
}
