/*
 * Checks where the data of services lies while disks come, go and fill up: it is set on a volume,
 * moved, looked for, stopped with its disk and removed. Some tests put scripts in the place of
 * /bin/cp or /sbin/initctl that fail, wait or change a link, which catches a call in the middle of
 * its work. The outcome is read through Database(), from the files themselves, and through Done(),
 * the log of what was started and stopped; a bare Done() drops what the preparation has logged.
 */
#include <tebosdk/home.h>

#include "base/deadline.h"
#include "tests/copy/copy_test.h"
#include "tests/emulated.h"
#include "tests/service/services.h"
#include "tests/user/accounts.h"

namespace {

void PutExternalDisks() {
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  MountNew("ext4", "/volumeUSB1/usbshare");
  MountNew("ext4", "/volumeUSB2/usbshare");
  MountNew("ext4", "/volumeUSB3/usbshare", "20M");
  Put("/usr/tebo/etc/volume_uuid.map",
      "/volumeUSB1/usbshare=\"one\"\n/volumeUSB2/usbshare=\"two\"\n/volumeUSB3/usbshare=\"three\"\n");
}

// Puts the result and three fields into one string, so that one comparison covers the whole state.
// Without a volume the path is empty, which leaves the two spaces in "0 0  0".
std::string Database() {
  TEBO_SERVICE_SETTING setting;
  const int found = TEBOServiceSettingGet(SERVICE_DATA_PGSQL, &setting);
  return Format("%d %u %s %u", found, setting.onVolume, setting.volumePath, setting.external);
}

}  // namespace

TEST("a database moves to another disk as a whole, or stays where it is") {
  if (IsEmulated()) TestSkipped("the emulator can't read the folders of every file system");
  PutExternalDisks();
  EQUAL(Database(), "0 0  0");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
  // Owner 55:55 and mode 700 are there so that a copy which loses them is noticed. The file old
  // lies just where the database will go on the second disk, and must survive that.
  Shell(
      "cd /var/services/pgsql/ && mkdir -m 700 data && head -c 30M /dev/urandom > data/table && echo 15 > data/version "
      "&& chown -R 55:55 data && mkdir -p /volumeUSB2/usbshare/@sharebin/@database/pgsql && "
      "echo precious > /volumeUSB2/usbshare/@sharebin/@database/pgsql/old");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB3/usbshare"), -1);
  EQUAL(TLIBCErrGet(), kErrNoRoom);
  EQUAL(Text("/var/services/pgsql/data/version"), "15\n");
  // This cp makes the folder named by its fourth argument and then fails, like a copy that breaks
  // off early. The single quotes keep the outer shell from filling in $4 itself.
  Shell("mv /bin/cp /tmp/cp && printf '#!/bin/sh\nmkdir $4; exit 1' > /bin/cp && chmod +x /bin/cp");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), -1);  // not all has arrived
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
  Shell("mv /tmp/cp /bin/cp; ls /volumeUSB1/usbshare/@sharebin/@database/pgsql/data/table");
  // The sleep writes nothing, but its redirected output holds the file log open for writing. The
  // number that comes back is for the kill below.
  const std::string writer = Shell("sleep 100 > /var/services/pgsql/log 2>&1 & echo $!");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), -1);  // what it will write can't arrive
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
  Shell("kill " + writer);
  Shell("cd /var/services/pgsql/ && mkdir archive && mount -t tmpfs disk archive");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), -1);  // nor can another disk
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
  Shell("cd /var/services/pgsql/ && umount archive && rmdir archive");

  // A path below a volume is accepted, but the setting then names the volume itself, without the
  // last part.
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare/any"), 0);
  EQUAL(Database(), "1 1 /volumeUSB2/usbshare 1");
  // The image is copied while it is mounted, so the copy has only what has been written out to it
  // by now. Data that was still waiting in memory would be missing from it.
  Shell(
      "cp /volumeUSB2/usbshare.img /tmp/cut && mkdir /tmp/after && mount -o loop /tmp/cut /tmp/after");  // a power cut
  EQUAL(Text("/tmp/after/@sharebin/@database/pgsql/data/version"), "15\n");
  Shell("umount /tmp/after");
  EQUAL(Shell("cd /var/services/pgsql/data && stat -c '%a %u:%g' . && stat -c %s table"), "700 55:55\n31457280\n");
  EQUAL(Shell("ls /volumeUSB1/usbshare/@sharebin/@database"), "");
  EQUAL(Shell("cat /volumeUSB2/usbshare/@sharebin/@database/pgsql.*/old"), "precious\n");
  CHECK(Text("/etc/teboinfo.conf").find("pgsql_fs_uuid=\"two\"") != std::string::npos);
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), 0);  // it is there
  EQUAL(Text("/var/services/pgsql/data/version"), "15\n");

  // What somebody has added on another machine opens no disk of this one.
  Shell(
      "cd /var/services/pgsql/data && mknod disk b 8 0 && cp /usr/bin/id . && chmod 4755 id && cd / && mount -o "
      "remount,nodev,nosuid /volumeUSB2/usbshare");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);
  // The device node disk is missing from the list, and id has 755 where it had 4755. grep -x wants
  // the whole line, so the pgsql.* folder that was set aside doesn't match, and the colon gives
  // exit status 0 when nothing is found.
  EQUAL(Shell("cd /var/services/pgsql/data && stat -c '%n %a %u:%g' . *; ls /volumeUSB2/usbshare/@sharebin/@database | "
              "grep -x pgsql; :"),
        ". 700 55:55\nid 755 0:0\ntable 644 55:55\nversion 644 55:55\n");

  TEBO_SERVICE_SETTING setting;
  for (const int none : {0, 12}) EQUAL(TEBOServiceSettingGet(none, &setting), -1);
  Shell("rm /var/services/pgsql && mkdir /var/services/pgsql");
  EQUAL(TEBOServiceSettingGet(SERVICE_DATA_PGSQL, &setting), -1);
  EQUAL(TLIBCErrGet(), kErrNotLink);
}

TEST("data that moves to another volume stays there, whoever looked for it before") {
  if (IsEmulated()) TestSkipped("the emulator can't read the folders of every file system");
  PutInit();
  PutExternalDisks();
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);
  Shell("mv /bin/cp /tmp/cp");
  // The script tells that copying has begun and then waits a second, so that the parent's
  // TEBOServiceShareSet() falls into the middle of the move. If that call wrote the old place
  // back, it would undo the move.
  Put("/bin/cp", "#!/bin/sh\ntouch /tmp/moving; sleep 1; exec /tmp/cp \"$@\"\n");
  const pid_t mover = fork();
  if (mover == 0) _exit(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare") < 0);
  while (access("/tmp/moving", F_OK) != 0) usleep(1000);
  EQUAL(TEBOServiceShareSet(SERVICE_DATA_PGSQL), 0);
  int status;
  CHECK(waitpid(mover, &status, 0) == mover && status == 0);
  EQUAL(Database(), "1 1 /volumeUSB2/usbshare 1");

  // It moves on while its old volume is cleared.
  PutService("pgsql");
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  Shell("mv /sbin/initctl /tmp/initctl; mkdir -p /volumeUSB1/usbshare/@sharebin/@database/pgsql");
  // When the removal stops pgsql, this initctl first points the link to the other disk, as a move
  // that ends just then would. Without -n, ln would follow the old link and put the new one inside
  // its folder. The removal then has to leave the new link alone.
  Put("/sbin/initctl",
      "#!/bin/sh\n[ $1 = stop ] && ln -sfn /volumeUSB1/usbshare/@sharebin/@database/pgsql /var/services/pgsql\n"
      "exec /tmp/initctl \"$@\"\n");
  EQUAL(TEBOServiceRemovebyVolume("/volumeUSB2/usbshare"), 0);
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
}

// Different things tie the services to a disk: package_volume.map for chat and wiki, a setting for
// the printer, a link for the web folder that siteport needs. Nothing is tied to the third disk.
TEST("what runs from a USB disk stops before that goes, and only that") {
  PutInit();
  PutExternalDisks();
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $1-$2 >> /tmp/done\n");
  Put("/usr/tebo/etc/package_volume.map", "chat=\"one\"\nwiki=\"two\"\n");
  Put("/usr/tebo/etc/rc.d/S55cupsd.sh", "#!/bin/sh\n");
  PutService("siteport", "");
  EQUAL(TLIBServiceStart("siteport", 0), 0);
  EQUAL(TEBOServiceSet(SERVICE_DATA_PRINTER, "/volumeUSB1/usbshare"), 0);
  Shell("mkdir /volumeUSB2/usbshare/web && ln -s /volumeUSB2/usbshare/web /var/services/web");
  Done();
  EQUAL(TEBOServiceStopbyVolume("/volumeUSB1/usbshare"), 0);
  EQUAL(Done(), "");  // a model whose services never lie there
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\nsupport_usb_volume=\"yes\"\n");
  EQUAL(TEBOServiceStopbyVolume("/volumeUSB1/usbshare"), 0);
  EQUAL(Done(), "pause-chat S55cupsd:stop ");
  EQUAL(TEBOServiceStopbyVolume("/volumeUSB2/usbshare"), 0);
  EQUAL(Done(), "pause-wiki -siteport ");
  EQUAL(TEBOServiceStopbyVolume("/volumeUSB3/usbshare"), 0);
  EQUAL(Done(), "");
}

TEST("services pause while their disk is away, and a pause of all leaves some alone") {
  PutInit();
  MountNew("ext4", "/volumeUSB1/usbshare");
  constexpr char kDisk[] = "/volumeUSB1/usbshare";
  PutService("net", "", nullptr, ", \"is_file_protocol\": \"yes\"");
  PutService("web", "", nullptr,
             ", \"is_file_protocol\": \"yes\", \"required_resource\": {\"volume\": [\"/volumeUSB1/usbshare\"]}");
  // A reload of these two becomes a restart, which shows in the log, and a pause for the reason
  // update passes net by.
  Put("/usr/tebo/etc/teboservice.d/global.setting",
      "{\"hup-replace-by-restart-job\": [\"net\", \"web\"], \"skip-action-service\": {\"update\": [\"net\"]}}");
  for (const char *service : {"net", "web"}) EQUAL(TLIBServiceStart(service, 0), 0);
  Done();
  EQUAL(TLIBServiceResourceForbid(kDisk, TLIB_SERVICECFG_VOLUME), 0);
  EQUAL(TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL), 0);
  // The first entry comes from forbidding the disk, the other two from the reload. web is of the
  // same type but isn't restarted, as it has to wait for its disk.
  EQUAL(Done(), "-web -net +net ");
  EQUAL(TLIBServiceResourcePermit(kDisk, TLIB_SERVICECFG_VOLUME), 0);
  EQUAL(Done(), "+web ");
  EQUAL(TLIBServicePauseAllByReason("update", "update", 1), 0);
  EQUAL(TLIBServiceResumeAllByReason("update"), 0);
  EQUAL(Done(), "-web +web ");
  EQUAL(TLIBServiceIsRunning("web"), 1);
  Shell("umount /volumeUSB1/usbshare");
  EQUAL(TLIBServiceIsRunning("web"), 0);  // its daemon has lost its data
}

TEST("a service's data gets a place that suits it, is found again, and goes with its volume") {
  PutInit();
  Put("/etc.defaults/teboinfo.conf", "supportweb=\"yes\"\nsupport_download=\"yes\"\nsupportraidcross=\"yes\"\n");
  MountNew("ext4", "/volumeUSB1/usbshare");
  MountNew("ext4", "/volumeUSB2/usbshare");
  Put("/run/tebostorage/volumetab",
      "/dev/sdy1 /volumeUSB1/usbshare normal not-building loc-usb cnr-none\n"
      "/dev/sdz1 /volumeUSB2/usbshare normal not-building loc-usb cnr-none\n");
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  constexpr char kDisk[] = "/volumeUSB1/usbshare";
  TEBO_SERVICE_SETTING setting;
  char volume[64];
  EQUAL(TEBOServiceSettingGet(SERVICE_DATA_DOWNLOAD, &setting), 0);
  // The first disk stands first in volumetab, but a folder that is already there decides for the
  // second.
  Shell("mkdir /volumeUSB2/usbshare/@download");  // from an earlier life
  EQUAL(TEBOServiceNewVolumeDecide(&setting, volume, sizeof volume), 1);
  EQUAL(volume, "/volumeUSB2/usbshare");
  EQUAL(TEBOServiceRestore(volume), 1);
  EQUAL(TEBOServiceIsOnVolume(SERVICE_DATA_DOWNLOAD, volume), 1);
  EQUAL(TEBOServiceSettingGet(SERVICE_DATA_WEB, &setting), 0);
  EQUAL(TEBOServiceNewVolumeDecide(&setting, volume, sizeof volume), 0);  // no external disk for a share
  EQUAL(TLIBCErrGet(), kErrNoVolume);

  EQUAL(TEBOServiceSet(SERVICE_DATA_WEB, kDisk), 0);
  Put("/var/services/web/index.html", "hello\n");
  EQUAL(Text("/volumeUSB1/usbshare/web/index.html"), "hello\n");
  EQUAL(TEBOServiceShareSetByName("web"), 0);
  EQUAL(TEBOServiceSet(SERVICE_DATA_DOWNLOAD, kDisk), 0);
  int ids[2], count = 1;
  // count goes in as the room in ids and comes out as the number found. Two services lie on this
  // disk, so room for 1 is an error.
  EQUAL(TEBOServiceGetbyVolume(ids, &count, kDisk), -1);
  count = 2;
  EQUAL(TEBOServiceGetbyVolume(ids, &count, kDisk), 0);
  EQUAL(Format("%d %d %d", count, ids[0], ids[1]), "2 1 4");
  Shell("rm -r /volumeUSB1/usbshare/@download");
  // The answer 2 stands for a service that is set to this volume while its folder is gone; with
  // the folder there it was 1.
  EQUAL(TEBOServiceIsOnVolume(SERVICE_DATA_DOWNLOAD, kDisk), 2);

  for (const char *package : {"chat", "wiki"}) Shell(Format("mkdir -p /var/packages/%s", package));
  // The target of wiki begins with the same characters as the volume but lies under usbshare2.
  // Comparing bare beginnings would uninstall it, too.
  Shell(
      "ln -s /volumeUSB1/usbshare/@app/chat /var/packages/chat/target && ln -s /volumeUSB1/usbshare2/wiki "
      "/var/packages/wiki/target");
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $* >> /tmp/done\n");
  // As a beginning, "" or "/" would fit the targets of both packages, so such paths have to be
  // refused.
  for (const char *none : {"", "/", "/etc"}) EQUAL(TEBOServiceThirdPartyRemovebyVolume(none), -1);
  EQUAL(TEBOServiceThirdPartyRemovebyVolume(kDisk), 0);
  EQUAL(Done(), "uninstall chat ");
  EQUAL(TEBOServiceRemovebyVolume(kDisk), 0);
  EQUAL(Shell("ls /var/services"), "");
}

TEST("what ran from a USB disk runs again when the disk is back") {
  PutInit();
  PutExternalDisks();
  constexpr char kDisk[] = "/volumeUSB1/usbshare";
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\nsupport_usb_volume=\"yes\"\nsupportweb=\"yes\"\n");
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $1-$2 >> /tmp/done\n");
  Put("/usr/tebo/etc/rc.d/S55cupsd.sh", "#!/bin/sh\n");
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  PutService("siteport", "");
  for (const int id : {SERVICE_DATA_WEB, SERVICE_DATA_PRINTER}) EQUAL(TEBOServiceSet(id, kDisk), 0);
  // The registration is what brings web back with the disk: once it is withdrawn below, +siteport
  // is missing from the log. The printer service is started without a call to register it here.
  EQUAL(TEBOServiceVolumeRegister("web", kDisk, SERVICE_ON_VOLUME), 0);
  EQUAL(TEBOServiceVolumeRegister("chat", kDisk, PACKAGE_ON_VOLUME), 0);
  EQUAL(TEBOWebService(1), 0);
  Done();
  EQUAL(TEBOServiceStopbyVolume(kDisk), 0);
  EQUAL(Done(), "pause-chat -siteport S55cupsd:stop ");
  EQUAL(TEBOServiceStartbyVolume(kDisk), 0);
  EQUAL(Done(), "+siteport S55cupsd:start resume-chat ");
  EQUAL(TEBOServiceVolumeUnregister("web", SERVICE_ON_VOLUME), 0);
  EQUAL(TEBOServiceStopbyVolume(kDisk), 0);
  Done();
  EQUAL(TEBOServiceStartbyVolume(kDisk), 0);
  EQUAL(Done(), "S55cupsd:start resume-chat ");

  const auto homes = [] { return Shell("readlink /var/services/homes"); };
  PutMachine({"ann"});
  EQUAL(TEBOUserHomeEnable(kDisk, nullptr), 0);
  EQUAL(TEBOServiceVolumeRegister("userhome", kDisk, SERVICE_ON_VOLUME), 0);
  const std::string there = homes();
  CHECK(there.starts_with(kDisk));
  EQUAL(TEBOServiceStopbyVolume(kDisk), 0);
  EQUAL(homes(), "/volume1/@fake_home_link\n");
  EQUAL(TEBOServiceStartbyVolume(kDisk), 0);
  EQUAL(homes(), there);
}

TEST("a database whose disk is away for a while is there again when the disk is") {
  PutInit();
  PutExternalDisks();
  Put("/run/tebostorage/volumetab",
      "/dev/sdy1 /volumeUSB1/usbshare normal not-building loc-usb cnr-none\n"
      "/dev/sdz1 /volumeUSB2/usbshare normal not-building loc-usb cnr-none\n");
  PutService("pgsql");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), 0);
  Put("/var/services/pgsql/rows", "all photos\n");
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  Shell("umount /volumeUSB2/usbshare");
  // The link still names the second disk while the first is mounted and listed. Settling there
  // would begin an empty database beside the real one, so the call has to fail.
  EQUAL(TEBOServiceRestartfromVolumeNone(3), -1);  // the other disk is there first
  EQUAL(TLIBCErrGet(), kErrNoVolume);
  Shell("mount -o loop /volumeUSB2/usbshare.img /volumeUSB2/usbshare");
  EQUAL(TEBOServiceShareSet(SERVICE_DATA_PGSQL), 0);
  EQUAL(Text("/var/services/pgsql/rows"), "all photos\n");
  Shell("umount /volumeUSB2/usbshare");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);  // somebody wants it so
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
}

TEST("a database that could not be stopped for a move goes on, and one that a killed move has stopped runs again") {
  PutInit();
  PutExternalDisks();
  PutService("pgsql");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  // The case arm for stop gets another name and a last arm is added that exits with 1, so initctl
  // fails when it is asked to stop something.
  Shell("sed -i 's/  stop,/  no-stop,/; s/^esac/*) exit 1; esac/' /sbin/initctl");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"), -1);
  EQUAL(Database(), "1 1 /volumeUSB1/usbshare 1");
  EQUAL(TLIBServiceIsRunning("pgsql"), 1);
  PutInit();
  // This is the state in which a move leaves the service if it is killed after stopping it. The
  // next call finds the data in its place already and still has to lift the pause.
  EQUAL(TLIBServicePauseByReason("pgsql", "data-move"), 0);
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB1/usbshare"), 0);
  EQUAL(TLIBServiceIsRunning("pgsql"), 1);

  // What a caller has begun goes on without him.
  Shell("mv /bin/cp /tmp/cp");
  // The copy can't go on before /tmp/killed exists, and that is written only after the caller is
  // dead, so something else must complete the move.
  Put("/bin/cp", "#!/bin/sh\ntouch /tmp/moving; until [ -e /tmp/killed ]; do sleep 0.1; done; exec /tmp/cp \"$@\"\n");
  const pid_t mover = fork();
  if (mover == 0)
    _exit(TEBOServiceShareSet(SERVICE_DATA_PGSQL) || TEBOServiceSet(SERVICE_DATA_PGSQL, "/volumeUSB2/usbshare"));
  while (access("/tmp/moving", F_OK) != 0) usleep(1000);
  kill(mover, SIGKILL);
  waitpid(mover, nullptr, 0);
  Put("/tmp/killed", "");
  for (Deadline end(60); TLIBServiceIsRunning("pgsql") != 1;) CHECK(end.Sleep());
  EQUAL(Database(), "1 1 /volumeUSB2/usbshare 1");
}

TEST("a database that had no volume runs when there is one") {
  PutInit();
  PutExternalDisks();
  // Three disks are mounted but only the second is listed, so that is the one to be chosen.
  Put("/run/tebostorage/volumetab", "/dev/sdy1 /volumeUSB2/usbshare normal not-building loc-usb cnr-none\n");
  PutService("pgsql");
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  EQUAL(TEBOServiceDisableSet(SERVICE_DATA_PGSQL), 0);
  EQUAL(TEBOServiceRestartfromVolumeNone(1), -1);
  EQUAL(Done(), "+pgsql -pgsql ");
  EQUAL(TEBOServiceRestartfromVolumeNone(3), 0);
  EQUAL(Done(), "+pgsql ");
  EQUAL(Database(), "1 1 /volumeUSB2/usbshare 1");
}
