/*
 * Checks what ejecting an external disk does to the database, the printers' queue and the packages
 * that use it, and which mounts count as belonging to a disk. Three tests build a machine with
 * PutMachine, eject its first disk through Remove and compare the words gathered in /tmp/done, so
 * the order of events matters as much as the result. The last two need no services: they set up
 * misleading mounts and call the library directly.
 */
#include <tebosdk/volume.h>

#include "tests/copy/copy_test.h"
#include "tests/service/services.h"

namespace {

constexpr char kFirst[] = "/volumeUSB1/usbshare", kSecond[] = "/volumeUSB2/usbshare";

// A machine that has its database and the queue of its printers on the first of two external disks.
void PutMachine(const char *settings) {
  PutInit();
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  Put("/etc/teboinfo.conf", settings);
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $1 >> /tmp/done\n");
  Put("/usr/tebo/etc/rc.d/S55cupsd.sh", "#!/bin/sh\n");
  MountNew("ext4", kFirst);
  MountNew("ext4", kSecond);
  Put("/usr/tebo/etc/volume_uuid.map", Format("%s=\"one\"\n%s=\"two\"\n", kFirst, kSecond));
  PutService("pgsql", "");
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  for (const int data : {SERVICE_DATA_PGSQL, SERVICE_DATA_PRINTER}) EQUAL(TEBOServiceSet(data, kFirst), 0);
  // The log goes last, because starting the service and placing its data may already have written
  // to it.
  Shell("echo 15 > /var/services/pgsql/version; rm /tmp/done");
}

// The folder has to be mounted, since the device's name is what findmnt prints without its leading
// /dev/: /dev/sdx1 is passed on as sdx1.
int Remove(const char *folder) {
  const std::string device(Trim(Shell(Format("findmnt -no SOURCE %s", folder))));
  EXT_PART_VOL_INFO part = {};
  part.number = -1;
  CopyText(part.path, sizeof part.path, folder);
  return TLIBVolumeExternalPartUnmount(device.c_str() + strlen("/dev/"), &part, 1, 1, 1, 1);
}

// Waits up to 50 times 0.1 seconds, as services may come back after the call has returned. If the
// word never comes, the log is returned as it is, for the caller's comparison to show.
std::string DoneWith(const char *last) {
  Shell(Format("for i in $(seq 50); do grep -q '%s' /tmp/done && break; sleep 0.1; done", last));
  return Done();
}

}  // namespace

TEST("the database and the printers' queue leave an external disk before it goes") {
  PutMachine("pgsql_autoselect=\"yes\"\n");
  EQUAL(Remove(kFirst), 0);
  EQUAL(DoneWith("start-depend"), "stop-depend -pgsql S55cupsd:stop S55cupsd:start +pgsql start-depend ");
  EQUAL(Text("/var/services/pgsql/version"), "15\n");
  EQUAL(Shell("readlink /var/services/printer"), std::string(kSecond) + "/@sharebin/@spool\n");
  CHECK(access(kFirst, F_OK) != 0);
}

TEST("a database that may not move waits for its disk, and goes on at once when that has to stay") {
  PutMachine("");
  {
    const Fd ours = Open("/volumeUSB1/usbshare/ours", O_WRONLY | O_CREAT);
    EQUAL(Remove(kFirst), -1);
    EQUAL(DoneWith("start-depend"), "stop-depend -pgsql S55cupsd:stop S55cupsd:start +pgsql start-depend ");
  }
  EQUAL(Remove(kFirst), 0);
  // Only the words since the last reading are expected. The print service isn't restarted again,
  // which fits a queue that went to the other disk at the first attempt.
  EQUAL(Done(), "stop-depend -pgsql ");
  int runKey;
  EQUAL(TLIBServicecfgRunKeyGet("pgsql", &runKey), 0);
  EQUAL(runKey, TLIB_SERVICE_RUNKEY_PAUSE);
  EQUAL(Shell("ls /volumeUSB2/usbshare/@sharebin"), "@spool\n");
}

TEST("what was stopped for a disk runs again when the disk has to stay") {
  PutMachine("");
  Shell("echo 'support_usb_volume=\"yes\"' >> /etc.defaults/teboinfo.conf");
  const std::string uuid(Trim(Shell(Format("findmnt -no UUID %s", kFirst))));
  Put("/usr/tebo/etc/volume_uuid.map", Format("%s=\"%s\"\n", kFirst, uuid.c_str()));
  Put("/usr/tebo/etc/package_volume.map", Format("chat=\"%s\"\n", uuid.c_str()));
  const Fd ours = Open("/volumeUSB1/usbshare/ours", O_WRONLY | O_CREAT);
  EQUAL(Remove(kFirst), -1);
  const std::string done = DoneWith("start-depend");  // the database comes back beside
  // The database comes back independently of the package, so only the order of pause and resume is
  // checked, not the whole log.
  CHECK(done.starts_with("pause ") && done.find(" resume ") != std::string::npos);
}

TEST("a disk that another one was mounted over takes nothing with it") {
  MountNew("ext4", kFirst);
  // Read before the other disk is moved here, because afterwards the folder leads to that one.
  const std::string lower(Trim(Shell(Format("findmnt -no SOURCE %s", kFirst))));
  MountNew("ext4", "/tmp/other");
  Shell(Format("mount --move /tmp/other %s && echo kept > %s/file", kFirst, kFirst));
  EXT_PART_VOL_INFO part = {};
  part.number = -1;
  CopyText(part.path, sizeof part.path, kFirst);
  EQUAL(TLIBVolumeExternalPartUnmount(lower.c_str() + strlen("/dev/"), &part, 1, 1, 0, 0), -1);
  EQUAL(TLIBCErrGet(), kErrCommand);
  EQUAL(Text(std::string(kFirst) + "/file"), "kept\n");
}

TEST("a disk is told from one whose name goes on") {
  Shell("mkdir -p /volumeUSB1/usbshare /volumeUSB2/usbshare2-1 /volumeUSB3/usbshare");
  Put("/tmp/usbguidtab", "sdq=\"A\"\n");
  Put("/usr/tebo/etc/usbno_guid.map", "2=\"A\"\n");
  // Only the second is a partition of sdq: sdqa1 belongs to sdqa, and the third merely ends in the
  // same name.
  for (const char *mount : {"/dev/sdqa1 /volumeUSB1/usbshare", "/dev/sdq1 /volumeUSB2/usbshare2-1",
                            "/dev/mapper/sdq1 /volumeUSB3/usbshare"})
    Shell(Format("mount -t tmpfs %s", mount));
  EXT_DISK_VOL_INFO info;
  EQUAL(TEBODiskDevPartsGetVolInfo("sdq", &info, 1), 0);
  EQUAL(Format("%d %s %s", info.count, info.parts[0].path, info.parts[0].name),
        "1 /volumeUSB2/usbshare2-1 USB Disk 2 Partition 1");
  USB_DISK_VOL_INFO first;
  EQUAL(TEBODiskUSBDevGetVolInfo("sdq", &first), 0);
  EQUAL(first.path, "/volumeUSB2/usbshare2-1");
}
