#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/usbcopy.h>

#include "tests/meanwhile.h"
#include "tests/share/shares.h"

namespace {

std::string Destination() {
  char name[64];
  return USBCopyGetDestFolder(COPY_FROM_USB, name, sizeof name) == 0 ? name : "?";
}
void RemoveShare(const char *name) {
  EQUAL(ChangeShares([name](TEBOSHARE_DB *db) { return TEBOShareDBDelete(db, name); }), 0);
}

// An appliance that copies, and writes its lights down.
void PrepareLights() {
  Put("/etc.defaults/teboinfo.conf", "usbcopy=\"yes\"\n");
  Put("/etc/teboinfo.conf", "");
  Put("/usr/tebo/bin/tebo_hwevd_connector", "#!/bin/sh\necho $2 >> /tmp/lights\n");
}

}  // namespace

TEST("copies go to a share that is there") {
  PrepareLights();
  Shell("mkdir -p /tmp/from /tmp/to");
  EQUAL(StoreShare("photos", "/tmp/to"), 0);
  EQUAL(Destination(), "");  // there is no share "public"
  EQUAL(StoreShare("Public", "/tmp/to"), 0);
  EQUAL(Destination(), "");  // that was chosen when there was none
  Put("/etc/teboinfo.conf", "");
  EQUAL(Destination(), "Public");

  Shell("mount -t tmpfs -o size=8M from /tmp/from && head -c 1M /dev/zero > /tmp/from/photo; rm -f /tmp/lights");
  Put("/tmp/usbdiskapplying", "usbcopydev=\"sdq\"\nusbcopypath=\"/tmp/from\"\nsdq=\"usbcopy\"\n");
  EQUAL(USBCopySetDestFolder(COPY_FROM_USB, ReadShare("photos").get()), 0);
  EQUAL(Text("/tmp/lights"), "10\n");
  EQUAL(Destination(), "photos");
  char brief[4];
  EQUAL(USBCopyGetDestFolder(COPY_FROM_USB, brief, sizeof brief), -1);
  EQUAL(Destination(), "photos");
  EQUAL(USBCopyResetShareFolder(COPY_FROM_USB, "Public", "photos"), 0);
  Shell("mkdir /tmp/full && mount -t tmpfs -o size=8M full /tmp/full && head -c 7500K /dev/zero > /tmp/full/film");
  EQUAL(StoreShare("full", "/tmp/full"), 0);
  EQUAL(USBCopySetDestFolder(COPY_FROM_USB, ReadShare("full").get()), 0);
  EQUAL(Text("/tmp/lights"), "10\n");
  EQUAL(USBCopySetDestFolder(COPY_FROM_USB, ReadShare("photos").get()), 0);
  Put("/tmp/lights", "10\n");
  EQUAL(USBCopyResetShareFolder(COPY_FROM_USB, "full", "full"), 0);  // another one was chosen meanwhile
  EQUAL(Destination(), "photos");
  RemoveShare("photos");
  EQUAL(Destination(), "Public");
  EQUAL(USBCopyResetShareFolder(COPY_FROM_USB, "public", "public"), 1);
  EQUAL(Text("/tmp/lights"), "10\n10\n12\n");
  EQUAL(Destination(), "");

  // The source is pulled out while it is copied.
  Shell(
      "sh -c 'trap \"echo stopped > /tmp/stopped; exit\" USR2; echo $$ > /var/run/tebousbcopy.pid; "
      "while :; do sleep 0.1; done' > /dev/null 2>&1 & sleep 0.5");
  EQUAL(USBCOPYIsCopyPerforming(), 1);
  EQUAL(TLIBUSBCopyDevRemove("sdq"), 0);
  Shell("for i in $(seq 50); do [ -e /tmp/stopped ] && break; sleep 0.1; done");
  EQUAL(Text("/tmp/stopped"), "stopped\n");
  EQUAL(Text("/tmp/usbdiskapplying"), "usbcopydev=\"\"\nusbcopypath=\"\"\nsdq=\"usbcopy\"\n");
}

TEST("a copy ends with its own source, and then its light does") {
  PrepareLights();
  EQUAL(StoreShare("public", "/tmp"), 0);
  Put("/tmp/usbdiskapplying", "usbcopydev=\"sdq\"\nsdcopydev=\"sdr\"\nsdr=\"usbcopy\"\n");
  static volatile sig_atomic_t asked = 0;
  signal(SIGUSR2, [](int) { asked = 1; });
  Put("/var/run/tebousbcopy.pid", std::to_string(getpid()));
  EQUAL(TLIBUSBCopyDevRemove("sdq"), 0);
  EQUAL(static_cast<int>(asked), 0);
  EQUAL(access("/tmp/lights", F_OK), -1);
  EQUAL(TLIBUSBCopyDevRemove("sdr"), 0);
  EQUAL(static_cast<int>(asked), 1);
  EQUAL(Text("/tmp/lights"), "12\n");
}

TEST("a process that has got the number of a copy that crashed is left alone") {
  const pid_t other = fork();
  if (other == 0) execl("/bin/sleep", "sleep", "1000", nullptr);
  while (Text(Format("/proc/%d/comm", other)) != "sleep\n") usleep(1000);
  Put("/var/run/tebousbcopy.pid", std::to_string(other));
  EQUAL(USBCOPYIsCopyPerforming(), 0);
  EQUAL(USBCOPYCancelTask(), 0);
  kill(other, SIGKILL);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, SIGKILL);  // and no earlier signal
}

TEST("a share that was noted goes where its disk is now, not to the one that has the disk's old number") {
  Put("/etc.defaults/teboinfo.conf", "usbportcfg=\"0xffff0\"\nusbcopy=\"yes\"\n");
  Put("/usr/tebo/etc/usbno_guid.map", "1=\"B\"\n2=\"A\"\n");
  Put("/tmp/usbguidtab", "sdg=\"B\"\nsdh=\"A\"\n");
  Put("/usr/tebo/etc/share_right.map",
      "[A|]\n\tpath=/volumeUSB1/usbshare/photos\n\tdisplay name=mine\n[mine]\n\tguid=A|\n");
  Shell("mkdir -p /volumeUSB1/usbshare /volumeUSB2/usbshare");
  const auto mount = [](const std::string &mounts) {
    Put("/tmp/mountinfo", mounts);
    Shell(Format("mount --bind /tmp/mountinfo /proc/%d/mountinfo", getpid()));
  };
  const std::string other = "100 1 8:97 / /volumeUSB1/usbshare rw - ext4 /dev/sdg1 rw\n";
  mount(other + "101 1 8:113 / /volumeUSB2/usbshare rw - ext4 /dev/sdh1 rw\n");
  USB_DEV_INFO atFront = {};
  atFront.port = 99;
  TLIBUSBCopyStartup("sdh", &atFront);
  char path[128] = "";
  TLIBCFileGetKeyValue("/tmp/usbdiskapplying", "usbcopypath", path, sizeof path, 0);
  EQUAL(path, "/volumeUSB2/usbshare/photos");
  TEBOSHARE *share = nullptr;
  EQUAL(ShareMapGet("mine", &share), 1);
  EQUAL(TestShare(share)->szPath, "/volumeUSB2/usbshare/photos");
  mount(other);
  EQUAL(ShareMapGet("mine", &share), -1);
}

TEST("a disk that goes leaves the copy to the one that was just plugged in") {
  Put("/etc/teboinfo.conf", "");
  Put("/tmp/usbdiskapplying", "");
  const auto plugIn = [](const char *disk) {
    EQUAL(TLIBCFileSetKeyValue("/tmp/usbdiskapplying", "usbcopydev", disk, "%s=\"%s\"\n"), 1);
  };
  const Meanwhile others([] { TLIBUSBCopyDevRemove("sdq"); });
  for (int i = 0; i < 200; i++) {
    plugIn("sdq");
    plugIn("sdr");
    usleep(1500);
    char disk[8];
    TLIBCFileGetKeyValue("/tmp/usbdiskapplying", "usbcopydev", disk, sizeof disk, 0);
    EQUAL(disk, "sdr");
  }
}
