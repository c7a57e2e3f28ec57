/*
 * Checks how services are started, stopped, paused and restarted with regard to what they need,
 * share and conflict with. Most tests run against a scripted initctl that PutInit sets up and
 * PutService describes services to the library; Done returns the jobs started (+) and stopped (-)
 * since it was last asked, so its text proves the order too. A job's override file in /etc/init
 * keeps it from starting with the system, and removing /run/teboservice plays a restart of the
 * system. Some tests use the real initctl of this tree instead, with real processes. The calls
 * return 0 for success, -1 for an error and -2 when a service has to wait or others stand in the
 * way.
 */
#include <tebosdk/home.h>
#include <tebosdk/servicectl.h>

#include "base/deadline.h"
#include "tests/faults.h"
#include "tests/service/services.h"

TEST("a service starts after those it requires, and stops with those that require it, when that is wanted") {
  PutInit();
  PutService("web", "\"net\", \"db\"");
  PutService("db", "\"net\"");
  PutService("net");
  // Restarting a service that is off succeeds and does nothing.
  EQUAL(TLIBServiceRestart("web"), 0);
  EQUAL(Done(), "");
  // What was switched off stays off unless force is used; until then the service waits.
  EQUAL(TLIBServiceStart("web", 0), -2);
  EQUAL(TLIBCErrGet(), kErrDependency);
  int status;
  EQUAL(TLIBServiceStatusGet("web", &status), 0);
  EQUAL(status, SERVICE_STATUS_PAUSED);
  EQUAL(TLIBServiceStart("web", 1), 0);
  // web names net before db, but db needs net as well, so the order follows from the requirements:
  // net, db, web.
  EQUAL(Done(), "+net +db +web ");
  EQUAL(TLIBServiceIsRunning("db"), 1);
  // Starting what runs changes nothing: the next Done shows the restart alone.
  EQUAL(TLIBServiceStart("web", 0), 0);
  EQUAL(TLIBServiceRestart("web"), 0);
  EQUAL(Done(), "-web +web ");
  EQUAL(TLIBServiceStop("net", 0), -2);
  EQUAL(Done(), "");
  EQUAL(TLIBServiceStop("net", 1), 0);
  EQUAL(TLIBServiceStop("net", 0), 0);
  // Stopping goes the opposite way, with what needs net first. The second stop found nothing left
  // to do.
  EQUAL(Done(), "-web -db -net ");
  EQUAL(TLIBServiceIsEnabled("web"), 0);
  EQUAL(access("/etc/init/net.override", F_OK), 0);
  // The last name would lead back to the existing file of net, so it has to be refused as a name
  // and not because a file is absent.
  for (const char *none : {"nothing", "system", "../teboservice.d/net"}) EQUAL(TLIBServiceStart(none, 0), -1);
}

TEST("services that may not run together, and what they need, are looked at before a start") {
  PutInit();
  PutService("nis", "", nullptr, ", \"conflict_teboservice\": [\"ldap\"]");
  PutService("ldap");
  PutService("backup", "", nullptr, ", \"required_resource\": {\"volume\": [\"volume7\"]}");
  EQUAL(TLIBServiceStart("ldap", 0), 0);
  EQUAL(TLIBServiceStart("nis", 0), -1);
  EQUAL(TLIBCErrGet(), kErrConflict);
  // Force stops ldap, with which nis may not run, before it starts nis.
  EQUAL(TLIBServiceStart("nis", 1), 0);
  EQUAL(Done(), "+ldap -ldap +nis ");
  // A forced start that fails doesn't cost what may not run beside it, nor what needs that.
  PutService("users", "\"ldap\"");
  EQUAL(TLIBServiceStart("users", 1), 0);
  EQUAL(TLIBServiceStop("nis", 0), 0);
  Done();
  const std::string init = Text("/sbin/initctl");
  // Puts a branch for nis before the general ones, so that starting this one job fails.
  Put("/sbin/initctl", std::string(init).insert(init.find("  list,*)"), "  start,nis) exit 1 ;;\n"));
  EQUAL(TLIBServiceStart("nis", 1), -1);
  // users needs ldap, so it is stopped first and comes back last. Both are running again although
  // the forced start failed.
  EQUAL(Done(), "-users -ldap +ldap +users ");
  EQUAL(TLIBServiceIsEnabled("nis"), 0);
  Put("/sbin/initctl", init);
  // Leaves a lasting override, which the refused start below has to turn into a temporary one.
  EQUAL(TLIBServicectlJobDisable("backup"), 0);  // it was off
  EQUAL(TLIBServiceStart("backup", 1), -2);
  EQUAL(TLIBCErrGet(), kErrNotReady);
  // The link's target lies in /run, which is empty after a restart of the system. The link then
  // leads nowhere, and access, which follows links, reports that there is no override.
  EQUAL(Shell("readlink /etc/init/backup.override"), "/run/teboservice/manual/backup\n");  // until the system starts
  // Another share doesn't make it forget its volume.
  EQUAL(TLIBServiceShareRegister("backup", "Photo"), 0);
  EQUAL(TLIBServicecfgInfoFind("backup", "volume7", TLIB_SERVICECFG_VOLUME), 1);
  // Differs from the share above in case alone and is taken for the same one, as the count below
  // shows.
  EQUAL(TLIBServiceShareRegister("backup", "photo"), 0);
  // Nor does another caller's.
  const pid_t other = fork();
  // Parent and child register 20 shares each at the same time. Changes made without a lock would
  // overwrite each other.
  for (int i = 0; i < 20; i++)
    EQUAL(TLIBServiceShareRegister("backup", Format("%s%d", other ? "a" : "b", i).c_str()), 0);
  if (other == 0) _exit(0);
  waitpid(other, nullptr, 0);
  PTLIBSZLIST shares = TLIBCSzListAlloc(0);
  EQUAL(TLIBServicecfgInfoGet("backup", TLIB_SERVICECFG_SHARE, &shares), 0);
  // Twenty from each of the two processes and the one Photo make 41.
  EQUAL(shares->count, 41);
  TLIBCSzListFree(shares);
  EQUAL(TLIBServiceResourceRename("Photo", "Pictures", TLIB_SERVICECFG_SHARE), 0);
  EQUAL(TLIBServicecfgInfoFind("backup", "Pictures", TLIB_SERVICECFG_SHARE), 1);
  EQUAL(TLIBServicecfgInfoFind("backup", "Photo", TLIB_SERVICECFG_SHARE), 0);
}

TEST("a configuration that is none is put aside, and a malformed decision of the user is made anew") {
  PutInit();
  PutService("web");
  // An empty list of jobs makes this configuration invalid, so it is moved to the error folder and
  // not counted.
  Put("/usr/tebo/etc/teboservice.d/old.cfg", "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": []}}");
  // The text breaks off in the middle. The start has to write the decision anew instead of failing
  // on it.
  Put("/usr/tebo/etc/teboservice.override/web.cfg", "{\"auto_start\"");
  EQUAL(TLIBServiceStart("web", 0), 0);
  PTLIBSZLIST services = TLIBCSzListAlloc(0);
  EQUAL(TLIBServiceEnum(&services), 0);
  EQUAL(services->count, 1);
  TLIBCSzListRemoveAll(services);
  EQUAL(access("/usr/tebo/etc/teboservice.d/error/old.cfg", F_OK), 0);
  // One that a package is just writing is no such.
  const std::string text = Text("/usr/tebo/etc/teboservice.d/web.cfg");
  // The file is empty for 200 milliseconds, as when a package has opened it and not yet written.
  // The listing below must wait for the content and count web, instead of putting the file aside.
  Put("/usr/tebo/etc/teboservice.d/web.cfg", "");
  const pid_t package = fork();
  if (package == 0) {
    usleep(200000);
    const Fd file = Open("/usr/tebo/etc/teboservice.d/web.cfg", O_WRONLY);
    _exit(!WriteAll(file.Get(), text));
  }
  EQUAL(TLIBServiceListByType(SERVICE_TYPE_APPLICATION, &services), 1);
  waitpid(package, nullptr, 0);
  TLIBCSzListFree(services);
  // A folder in the file's place makes reading fail even for root, whom file modes wouldn't stop.
  Shell("cd /usr/tebo/etc/teboservice.override && rm web.cfg && mkdir web.cfg");
  EQUAL(TLIBServiceStop("web", 0), -1);  // what can't be read is no empty one
}

TEST("a stop that failed is made up for by the next one, and a pause ends with the next start of the system") {
  PutInit();
  PutService("web");
  EQUAL(TLIBServiceStart("web", 0), 0);
  // Renames the branch for stopping so that it no longer matches, and adds a last one that fails
  // for all that is left.
  Shell("sed -i 's/  stop,/  no-stop,/; s/^esac/*) exit 1; esac/' /sbin/initctl");
  EQUAL(TLIBServiceStop("web", 0), -1);
  Shell("sed -i 's/  no-stop,/  stop,/' /sbin/initctl");
  EQUAL(TLIBServiceStop("web", 0), 0);
  // The failed attempt left no trace, and the second one did the work.
  EQUAL(Done(), "+web -web ");
  EQUAL(TLIBServiceStart("web", 0), 0);
  EQUAL(TLIBServicePause("web"), 0);
  EQUAL(access("/etc/init/web.override", F_OK), 0);
  // A pause's override leads into this folder, so it loses its effect here. The stop further down
  // must replace it by one that stays.
  Shell("rm -r /run/teboservice");
  EQUAL(access("/etc/init/web.override", F_OK), -1);
  EQUAL(TLIBServicePause("web"), 0);
  EQUAL(TLIBServiceStop("web", 0), 0);  // which is for good
  Shell("rm -r /run/teboservice");
  EQUAL(access("/etc/init/web.override", F_OK), 0);
  EQUAL(TLIBServiceStart("web", 0), 0);
  // The next pause is another service's.
  PutService("mail", "\"system\"");
  EQUAL(TLIBServiceValidate("mail"), 0);
  EQUAL(TLIBServiceResourceTraversal("mail", TLIB_SERVICECFG_VOLUME, nullptr), 1);
  EQUAL(TLIBServiceStart("mail", 0), 0);
  EQUAL(TLIBServicePause("mail"), 0);
  EQUAL(access("/etc/init/web.override", F_OK), -1);
}

TEST("a service whose start was refused doesn't run without what it requires after a restart") {
  PutInit();
  PutService("pgsql");
  PutService("photo", "\"pgsql\"");
  // Starts and stops each of them once, so that both have a recorded decision to be off.
  for (const char *service : {"photo", "pgsql"}) {
    EQUAL(TLIBServiceStart(service, 1), 0);
    EQUAL(TLIBServiceStop(service, 1), 0);
  }
  for (int i = 0; i < 2; i++) {
    // photo is wanted now, but pgsql stays off after a restart too. Its override therefore has to
    // last, or photo would come up alone.
    EQUAL(TLIBServiceStart("photo", 0), -2);
    EQUAL(TLIBCErrGet(), kErrDependency);
    Shell("rm -r /run/teboservice");  // the system starts anew
    EQUAL(access("/etc/init/photo.override", F_OK), 0);
  }
  EQUAL(TLIBServiceStart("photo", 0), -2);
  // Now that pgsql starts with the system, photo's override must become a temporary one, though
  // photo itself isn't touched.
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  Shell("rm -r /run/teboservice");
  EQUAL(access("/etc/init/photo.override", F_OK), -1);  // now it may

  // Or it waits for one that waits itself.
  for (const char *service : {"photo", "pgsql"}) EQUAL(TLIBServiceStop(service, 1), 0);
  EQUAL(TLIBServicePauseByReason("pgsql", "no-volume"), 0);
  // pgsql is both off and paused. That it is off decides: photo's override has to last.
  EQUAL(TLIBServiceStart("photo", 0), -2);
  EQUAL(access("/etc/init/photo.override", F_OK), 0);
  // pgsql is switched on but still held by its reason. A restart clears the reason, so neither job
  // may keep an override.
  EQUAL(TLIBServiceStart("pgsql", 0), -2);
  Shell("rm -r /run/teboservice");
  for (const char *job : {"photo", "pgsql"}) {
    EQUAL(TLIBServiceIsEnabled(job), 1);
    EQUAL(access(Format("/etc/init/%s.override", job).c_str(), F_OK), -1);
  }
}

TEST("a service can be paused when the system's disk is full") {
  PutInit();
  PutService("web", "", nullptr, ", \"auto_start\": \"yes\"");  // nobody has decided on it yet
  // Makes the job look running without a start, which would have recorded a decision.
  Put("/tmp/running/web", "");
  // A file system of one page, filled to the end, lies over the folder for the user's decisions,
  // so that nothing can be written there.
  Shell(
      "cd /usr/tebo/etc && mkdir -p teboservice.override && mount -t tmpfs -o size=4k full teboservice.override && "
      "head -c 4096 /dev/zero > teboservice.override/full");
  // A pause needs no more than /run. A stop has to record its decision in the full folder and
  // fails below.
  EQUAL(TLIBServicePause("web"), 0);
  EQUAL(Done(), "-web ");
  EQUAL(TLIBServiceStart("web", 0), 0);
  EQUAL(TLIBServiceStop("web", 0), -1);  // that couldn't last
}

TEST("a stop or a pause whose hook failed is made up for by the next one") {
  PutInit();
  // Does nothing for a status and succeeds. Otherwise it notes its argument in Done's file, or
  // fails while /tmp/refuse exists.
  Put("/tmp/hook", "#!/bin/sh\n[ $1 = status ] || { [ ! -e /tmp/refuse ] && echo hook:$1 >> /tmp/done; }\n");
  PutService("ftp", "", nullptr, ", \"start_hook\": \"/tmp/hook\", \"stop_hook\": \"/tmp/hook\"");
  // The plus signs turn both lambdas into plain function pointers, so that the list has one type.
  for (const auto stop : {+[] { return TLIBServiceStop("ftp", 0); }, +[] { return TLIBServicePause("ftp"); }}) {
    EQUAL(TLIBServiceStart("ftp", 0), 0);
    Put("/tmp/refuse", "");
    EQUAL(stop(), -1);
    Shell("rm -f /tmp/refuse /tmp/done");
    // The first round makes up for the failed call and the second has nothing to do, so the hook
    // is noted once.
    for (int i = 0; i < 2; i++) EQUAL(stop(), 0);
    EQUAL(Done(), "hook:stop ");
  }
  // A pause that completes a stop doesn't bring the service back later.
  EQUAL(TLIBServiceStart("ftp", 0), 0);
  Put("/tmp/refuse", "");
  EQUAL(TLIBServiceStop("ftp", 0), -1);
  Shell("rm /tmp/refuse");
  // The stop failed, but the decision behind it stands. The pause does the remaining work and must
  // not turn "off" into "paused".
  EQUAL(TLIBServicePause("ftp"), 0);
  EQUAL(TLIBServiceIsEnabled("ftp"), 0);
  // It stops also when its job can't be kept from starting with the system, which does so then.
  EQUAL(TLIBServiceStart("ftp", 0), 0);
  Done();
  // A folder at the override's place keeps the library from writing the override there.
  Shell("mkdir /etc/init/ftp.override");
  // The result is an error because the job would come back with the system, yet the hook has run.
  EQUAL(TLIBServiceStop("ftp", 0), -1);
  EQUAL(Done(), "hook:stop ");
  // Plays the restart: the obstacle is gone, and the job has started since nothing held it back.
  // The next stop must notice that and run the hook again.
  Shell("rmdir /etc/init/ftp.override && rm -r /run/teboservice && touch /tmp/running/ftp");
  EQUAL(TLIBServiceStop("ftp", 0), 0);
  EQUAL(Done(), "hook:stop ");
  EQUAL(access("/etc/init/ftp.override", F_OK), 0);
}

TEST("a paused service comes back with the system, whoever else has its job") {
  PutInit();
  for (const char *service : {"web", "photo"}) PutService(service, "", "httpd");
  // Tells whether httpd may start after a restart of the system. It expects an override to be
  // there first, and starts web again so that it can be used twice.
  const auto comesBack = [] {
    EQUAL(access("/etc/init/httpd.override", F_OK), 0);
    Shell("rm -r /run/teboservice");
    const bool isOff = access("/etc/init/httpd.override", F_OK) == 0;
    EQUAL(TLIBServiceStart("web", 0), 0);
    return !isOff;
  };
  for (const char *service : {"web", "photo"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(TLIBServicePause("web"), 0);
  // photo has the same job and is switched off for good. That must not make the override lasting,
  // since web is merely paused.
  EQUAL(TLIBServiceStop("photo", 0), 0);
  CHECK(comesBack());
  EQUAL(TLIBServicePauseAllByReason("upgrade", nullptr, 0), 0);
  EQUAL(TLIBServiceIsEnabled("photo"), 0);  // the user's decision stays
  CHECK(comesBack());
}

TEST("a volume that goes for good switches off what needs it, and one that is away only pauses it") {
  PutInit();
  // The root is a volume that is there, so the requirement is met until a call below takes it
  // away.
  PutService("backup", "", nullptr, ", \"required_resource\": {\"volume\": [\"/\"]}");
  // Both calls stop the service; they differ in whether it is still switched on afterwards.
  const struct {
    int (*call)(const char *, int);
    int isEnabled;
  } cases[] = {{TLIBServiceResourceForbid, 1}, {TLIBServiceResourceRemove, 0}};
  for (const auto &each : cases) {
    EQUAL(TLIBServicecfgRunKeySet("backup", TLIB_SERVICE_RUNKEY_ENABLE), 0);
    EQUAL(each.call("/", TLIB_SERVICECFG_VOLUME), 0);
    EQUAL(TLIBServiceIsRunning("backup"), 0);
    EQUAL(TLIBServiceIsEnabled("backup"), each.isEnabled);
  }
}

TEST("a change that is interrupted leaves each service on or off, and the next one completes it") {
  PutInit();
  PutService("db", "");
  PutService("web", "\"db\"", nullptr, ", \"required_resource\": {\"volume\": [\"volume7\"]}");
  // An earlier decision with a share in it, so that a spoiled write which loses the old content is
  // noticed.
  Put("/usr/tebo/etc/teboservice.override/web.cfg",
      "{\"required_resource\": {\"share\": [\"photo\"]}, \"auto_start\": \"no\"}");
  int runKey;
  // Whatever state the interruption left, a further stop and start must work. The recorded
  // decision is certain only if the stop reported success.
  const auto checkStopped = [&](bool, bool done) {
    EQUAL(TLIBServicecfgRunKeyGet("db", &runKey), 0);
    if (done) EQUAL(runKey, TLIB_SERVICE_RUNKEY_DISABLE);
    EQUAL(TLIBServiceStop("db", 0), 0);
    CHECK(access("/tmp/running/db", F_OK) != 0);
    EQUAL(TLIBServiceStart("db", 0), 0);
    EQUAL(TLIBServiceIsRunning("db"), 1);
  };
  // The old share must have survived, and the same change must succeed when it is made again. It
  // is taken back so that the next round begins alike.
  const auto checkShares = [&](bool, bool) {
    EQUAL(TLIBServicecfgInfoFind("web", "photo", TLIB_SERVICECFG_SHARE), 1);  // what was decided before
    EQUAL(TLIBServiceShareRegister("web", "music"), 0);
    EQUAL(TLIBServicecfgInfoFind("web", "music", TLIB_SERVICECFG_SHARE), 1);
    EQUAL(TLIBServiceShareUnregister("web", "music"), 0);
  };
  EQUAL(TLIBServiceStart("db", 0), 0);
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(
        fault, [&] { return TLIBServiceStop("db", 0) == 0; },
        [&](bool ended, bool done) {
          // A killed process can't tidy up. If the job is down, its override must already exist,
          // so it has to be written before the job is stopped.
          const bool isDown = access("/tmp/running/db", F_OK) != 0;
          if (fault == kKilled && isDown)
            EQUAL(access("/etc/init/db.override", F_OK), 0);  // the next start is the system's
          checkStopped(ended, done);
        },
        3, true);
    SpoilEachWrite(
        fault, [&] { return TLIBServiceShareRegister("web", "music") == 0; }, checkShares);
  }
}

TEST("a service whose start is interrupted runs, or is off now and after each start of the system") {
  PutInit();
  PutService("db");
  EQUAL(TLIBServiceStart("db", 0), 0);
  for (const Fault fault : {kKilled, kRefused}) {
    // Each round begins with the service off, and the check below ends with a stop for the same
    // reason.
    EQUAL(TLIBServiceStop("db", 0), 0);
    SpoilEachWrite(
        fault, [&] { return TLIBServiceStart("db", 0) == 0; },
        [&](bool ended, bool) {
          const bool isOff = TLIBServiceIsEnabled("db") == 0;
          // If the call came to its end and the service counts as off, the job must be down and
          // its override in place. A killed call may leave them apart, which the next start has to
          // repair.
          if (ended && isOff) CHECK(access("/tmp/running/db", F_OK) != 0 && access("/etc/init/db.override", F_OK) == 0);
          EQUAL(TLIBServiceStart("db", 0), 0);
          EQUAL(TLIBServiceIsRunning("db"), 1);
          EQUAL(access("/etc/init/db.override", F_OK), -1);
          EQUAL(TLIBServiceStop("db", 0), 0);
        },
        3, true);
    EQUAL(TLIBServiceStart("db", 0), 0);
  }
}

TEST("a restart doesn't stop what can't start again, and whatever happens the service starts with the system") {
  PutInit();
  PutService("print", "", "cupsd");
  // Stands in for the daemon's own check of its settings, which fails while /tmp/fault exists.
  Put("/usr/sbin/cupsd", "#!/bin/sh\n[ $1 = -t ] && [ ! -e /tmp/fault ]\n");
  EQUAL(TLIBServiceStart("print", 0), 0);
  Put("/tmp/fault", "");
  EQUAL(TLIBServiceRestart("print"), -1);
  EQUAL(TLIBServicectlRestart("cupsd", SERVICE_JOB_UPSTART), -1);
  // Both restarts found the fault before stopping anything, so the first start is all there is.
  EQUAL(Done(), "+cupsd ");
  // Other services restart all the same.
  PutService("samba", "", "smbd");
  EQUAL(TLIBServiceStart("samba", 0), 0);
  // The error comes from print, whose check still fails; samba is restarted nevertheless.
  EQUAL(TLIBServiceTypeRestart(SERVICE_TYPE_APPLICATION), -1);
  EQUAL(Done(), "+smbd -smbd +smbd ");
  EQUAL(TLIBServiceStop("samba", 0), 0);
  Done();
  // The settings are sound again, but starting a job fails now. The check can't foresee that, so
  // the stop goes ahead.
  Shell("rm /tmp/fault && sed -i 's/  start,\\*/  no-start,*/; s/^esac/*) exit 1; esac/' /sbin/initctl");
  EQUAL(TLIBServiceRestart("print"), -1);
  EQUAL(Done(), "-cupsd ");
  // The job is down, but without an override it gets another chance when the system starts.
  EQUAL(access("/etc/init/cupsd.override", F_OK), -1);
  // The second of two jobs doesn't stop: the first one isn't left down.
  PutInit();
  // The quotes inside the text close one job's name and open the next, which gives the service two
  // jobs.
  PutService("mail", "", "smtpd\", \"imapd");
  EQUAL(TLIBServiceStart("mail", 0), 0);
  // A folder in place of the mark makes the scripted stop of imapd fail, after smtpd has already
  // gone down.
  Shell("rm /tmp/running/imapd; mkdir /tmp/running/imapd; rm /tmp/done");
  EQUAL(TLIBServiceRestart("mail"), -1);
  EQUAL(Done(), "-smtpd +smtpd ");
}

TEST("services that require each other are not started") {
  PutInit();
  PutService("hen", "\"egg\"");
  PutService("egg", "\"hen\"");
  EQUAL(TLIBServiceStart("hen", 0), -1);
  EQUAL(TLIBCErrGet(), kErrServiceLoop);
  EQUAL(Done(), "");
}

// The administration's pages are made by programs that the web server runs: it takes them along when it stops.
TEST("what one of its own programs does to the web server is done to the end") {
  // The job below runs this very case again by its name, so the text has to match the title above.
  constexpr char kName[] = "service/service: what one of its own programs does to the web server is done to the end";
  // Set when the case runs inside the web job. It makes the one call that was asked for, which may
  // end its own process, and leaves without going on to the test itself.
  if (const char *inside = getenv("INSIDE")) {
    const std::string_view what = inside;
    what == "one"   ? TLIBServiceRestart("web")
    : what == "all" ? TLIBServiceTypeRestart(SERVICE_TYPE_IP_SENSITIVE)
                    : TLIBServiceStop("web", 0);
    _exit(0);
  }
  Shell("mkdir -p /etc/init && install platform/tools/initctl /sbin/initctl");
  for (const char *service : {"ssh", "web"}) PutService(service, "", nullptr, ", \"ip_sensitive\": \"yes\"");
  Put("/etc/init/ssh.conf", "exec sleep 1000\n");
  // The job waits for a request in /tmp/ask and passes it on in INSIDE. The program it then runs
  // belongs to the job and would be ended along with it. It changes to the test's folder first.
  Put("/etc/init/web.conf", Format("script\nuntil [ -e /tmp/ask ]; do sleep 0.1; done\nexport INSIDE=$(cat /tmp/ask)\n"
                                   "rm /tmp/ask\ncd %s\n%s '%s'\nsleep 1000\nend script\n",
                                   std::string(Trim(Shell("pwd"))).c_str(), CaseCommand().c_str(), kName));
  for (const char *service : {"ssh", "web"}) EQUAL(TLIBServiceStart(service, 0), 0);
  // The last number of the status is the process. Without one grep fails, and the "true" turns
  // that into an empty text.
  const auto process = [](const char *job) {
    return Shell(Format("initctl status %s | grep -o '[0-9]*$' || true", job));
  };
  // Another process number proves that the job was stopped and started again, not merely that it
  // still runs.
  const auto restarts = [&](const char *job, const std::string &old) {
    for (Deadline end(60); end.Sleep();)
      if (const std::string now = process(job); !now.empty() && now != old) return true;
    return false;
  };
  std::string ssh = process("ssh"), web = process("web");
  Put("/tmp/ask", "one");
  CHECK(restarts("web", web));
  web = process("web");
  Put("/tmp/ask", "all");
  // web is restarted by its own child, and ssh must get its turn all the same.
  CHECK(restarts("web", web) && restarts("ssh", ssh));
  Put("/tmp/ask", "stop");
  // The child can't report a result, so the override is taken as the sign that the stop was
  // carried out.
  Shell("for i in $(seq 600); do [ -e /etc/init/web.override ] && exit; sleep 0.1; done; exit 1");
}

TEST("services start after those that they request, and a circle of requests is cut") {
  PutInit();
  const auto request = [](const char *name, const char *requested) {
    PutService(name, "", nullptr, Format(", \"request_service\": [\"%s\"]", requested).c_str());
  };
  request("web", "db"), request("db", "disk"), request("mail", "web"), request("hen", "egg"), request("egg", "hen");
  // mail requests web, and web requests db: the order of mail and db holds although web itself
  // isn't in the list. In the circle egg comes first, as hen is looked at first. A list that names
  // a service twice is refused and stays as it was.
  const struct {
    std::vector<const char *> services;
    int result;
    const char *sorted;
  } cases[] = {{{"web", "db"}, 0, "db web"},
               {{"db", "web"}, 0, "db web"},
               {{"mail", "db"}, 0, "db mail"},
               {{"hen", "egg"}, 0, "egg hen"},
               {{"web", "web"}, -1, "web web"}};
  for (const auto &each : cases) {
    PTLIBSZLIST list = TLIBCSzListAlloc(0);
    for (const char *service : each.services) TLIBCSzListPush(&list, service);
    EQUAL(TLIBServiceSortStartList(&list), each.result);
    EQUAL(Format("%s %s", list->items[0], list->items[1]), each.sorted);
    TLIBCSzListFree(list);
  }
}

TEST("a paused service goes on when its last reason is gone, with those that need it and nothing else") {
  PutInit();
  PutService("db", "");
  PutService("web", "\"db\"");
  PutService("mail", "\"db\"");
  for (const char *service : {"db", "web", "mail"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(TLIBServiceStop("mail", 0), 0);
  Done();
  EQUAL(TLIBServicePauseByReason("db", "no-volume"), 0);
  // A second reason on a service that is already down stops nothing more, but from now on both
  // have to go.
  EQUAL(TLIBServicePauseByReason("db", "repair"), 0);
  EQUAL(Done(), "-web -db ");
  EQUAL(TLIBServiceStart("web", 0), -2);
  EQUAL(TLIBCErrGet(), kErrNotReady);
  // Restarting a paused service succeeds without starting it; the empty Done further down confirms
  // that.
  EQUAL(TLIBServiceRestart("db"), 0);
  int runKey;
  // Switching the service on doesn't lift the pause: the key that is read back is still the paused
  // one.
  EQUAL(TLIBServicecfgRunKeySet("db", TLIB_SERVICE_RUNKEY_ENABLE), 0);
  EQUAL(TLIBServicecfgRunKeyGet("db", &runKey), 0);
  EQUAL(runKey, TLIB_SERVICE_RUNKEY_PAUSE);
  EQUAL(TLIBServiceResumeByReason("db", "no-volume"), 0);
  EQUAL(Done(), "");
  EQUAL(TLIBServiceIsEnabled("web"), 1);
  EQUAL(TLIBServiceResumeByReason("db", "repair"), 0);
  // web returns after db because the pause had taken it along. mail was stopped by the user and
  // stays off.
  EQUAL(Done(), "+db +web ");
  EQUAL(TLIBServiceResumeByReason("db", "repair"), 0);
  EQUAL(Done(), "");
  EQUAL(TLIBServicePauseByReason("nothing", "repair"), -1);
  // A pause that failed has stopped only what needs the service.
  EQUAL(TLIBServicePause("web"), 0);
  // db has been running all the while. The resume still looks after web, which needs it.
  EQUAL(TLIBServiceResume("db"), 0);
  EQUAL(Done(), "-web +web ");

  // After a restart of the system nothing has a reason any more.
  EQUAL(TLIBServicePauseByReason("db", "repair"), 0);
  Shell("rm -r /run/teboservice");
  EQUAL(TLIBServicecfgRunKeyGet("web", &runKey), 0);
  EQUAL(runKey, TLIB_SERVICE_RUNKEY_ENABLE);
}

TEST("a job that two services share runs as long as one of them is on") {
  PutInit();
  PutService("web", "", "httpd");
  PutService("photo", "", "httpd");
  for (const char *service : {"web", "photo"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(TLIBServiceStop("web", 0), 0);
  // httpd was started once for both and wasn't stopped with web, as photo still needs it.
  EQUAL(Done(), "+httpd ");
  EQUAL(TLIBServicePause("photo"), 0);
  EQUAL(Done(), "-httpd ");
  // A hook that stops one of them doesn't keep the other one's job off.
  PutService("ftp", "", "httpd", ", \"stop_hook\": \"/bin/true\"");
  for (const char *service : {"web", "ftp"}) EQUAL(TLIBServiceStart(service, 0), 0);
  for (const char *service : {"ftp", "web"}) {
    // While one of the two is still on, the shared job must be free to start with the system. The
    // override appears after the last stop.
    EQUAL(access("/etc/init/httpd.override", F_OK), -1);
    EQUAL(TLIBServiceStop(service, 0), 0);
  }
  EQUAL(access("/etc/init/httpd.override", F_OK), 0);
  Done();
  // One that reads only when it starts whom it serves begins anew each time.
  Put("/usr/tebo/etc/teboservice.d/global.setting", "{\"brand-new-start-stop-job\": [\"named\"]}");
  for (const char *service : {"dhcp", "dns"}) PutService(service, "", "named");
  for (const auto change : {TLIBServiceStart, TLIBServiceStop})
    for (const char *service : {"dhcp", "dns"}) EQUAL(change(service, 0), 0);
  // The first start gives +named. The second start and the first stop each change whom it serves,
  // so each gives -named +named. The last stop gives -named.
  EQUAL(Done(), "+named -named +named -named +named -named ");
  // Nobody knows whether one is on whose settings can't be read.
  for (const char *service : {"web", "photo"}) EQUAL(TLIBServiceStart(service, 0), 0);
  Done();
  // Since photo can't be read, it might be on. The stop of web therefore fails and leaves httpd
  // running.
  Shell("cd /usr/tebo/etc/teboservice.override && rm photo.cfg && mkdir photo.cfg");
  EQUAL(TLIBServiceStop("web", 0), -1);
  EQUAL(Done(), "");
}

TEST("jobs are reloaded, or restarted where the settings say so") {
  PutInit();
  Put("/usr/tebo/etc/teboservice.d/global.setting", "{\"hup-replace-by-restart-job\": [\"b\"]}");
  // Teaches the script to reload, noted as "=", and marks both jobs as running.
  Shell(
      "sed -i 's/^esac/  reload,*) echo \"=$2\" >> \\/tmp\\/done ;;\\n esac/' /sbin/initctl && touch /tmp/running/a "
      "/tmp/running/b");
  PTLIBSZLIST jobs = TLIBCSzListAlloc(0);
  for (const char *job : {"a", "b"}) TLIBCSzListPush(&jobs, job);
  EQUAL(ServicecfgInitJobReload(jobs, 0), 0);
  EQUAL(Done(), "=a -b +b ");
  // The reload has taken a out of the list; b, which had to be restarted, is left, as the next
  // calls show.
  EQUAL(jobs->count, 1);
  // Changes just the effective user, so the library can become root again for the calls to the
  // init daemon.
  EQUAL(seteuid(1000), 0);  // a program that acts for a user
  EQUAL(ServicecfgInitJobStop(jobs, 1), 0);
  EQUAL(ServicecfgInitJobStart(jobs, 1), 0);
  EQUAL(seteuid(0), 0);
  EQUAL(Done(), "-b +b ");
  // Starting b now reports success but leaves no mark that it runs, which must count as a failure.
  Shell("sed -i 's/^  start,\\*/  start,b) ;;\\n&/' /sbin/initctl");  // it ends at once
  EQUAL(ServicecfgInitJobReload(jobs, 0), -1);
  TLIBCSzListFree(jobs);
  // One that is starting has not started.
  Put("/sbin/initctl",
      "#!/bin/sh\necho >> /tmp/asked\n[ $(wc -l < /tmp/asked) = 2 ] && echo 'a start/running' || echo 'a "
      "start/pre-start'\n");
  // The script says start/running at its second call and start/pre-start at the others. Two lines
  // in /tmp/asked mean that the library asked again and then stopped asking.
  EQUAL(TLIBServicectlJobStart("a"), 0);
  EQUAL(Text("/tmp/asked"), "\n\n");
}

TEST("nslcd begins anew when it is to read its settings: a signal would end it") {
  PutInit();
  PutService("nslcd");
  EQUAL(TLIBServiceStart("nslcd", 0), 0);
  EQUAL(TLIBServiceReload("nslcd"), 0);
  EQUAL(Done(), "+nslcd -nslcd +nslcd ");
}

TEST("users' pages go off the network with their homes, whatever else fails") {
  PutInit();
  Shell("mkdir -p /run/lock");  // which Apache's own test takes
  PutService("httpd-user");
  EQUAL(TLIBServiceStart("httpd-user", 0), 0);
  Put("/etc/teboinfo.conf", "supportweblocaluser=\"yes\"\n");
  // The result is an error, but the setting is written and the web server restarted, so the pages
  // are gone.
  EQUAL(TLIBServiceHomeReload(0), -1);  // there is no file server
  EQUAL(Text("/etc/teboinfo.conf"), "supportweblocaluser=\"no\"\n");
  EQUAL(Done(), "+httpd-user -httpd-user +httpd-user ");
}

TEST("packages and applications are stopped together, and only what ran comes back") {
  PutInit();
  for (const char *service : {"samba", "ftp", "net"}) PutService(service, "");
  // net is declared to be no application, so it keeps running below. ftp was never started and
  // must not come up at the end.
  Put("/usr/tebo/etc/teboservice.override/net.cfg", "{\"is_application\": \"no\"}");
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $2-packages >> /tmp/done\n");
  for (const char *service : {"samba", "net"}) EQUAL(TLIBServiceStart(service, 0), 0);
  Done();
  // 1 stops and 2 starts. Packages go first and come back last, since they may rely on the
  // services.
  EQUAL(TEBOServiceOnOffALL(1), 0);
  EQUAL(Done(), "stop-packages -samba ");
  EQUAL(TEBOServiceOnOffALL(2), 0);
  EQUAL(Done(), "+samba start-packages ");
}

TEST("a real daemon runs, and one that ends at once is no success") {
  Shell("mkdir -p /etc/init /tmp/samba && install platform/tools/initctl /sbin/initctl");
  Put("/tmp/samba/smb.conf",
      "[global]\nstate directory = /tmp/samba\ncache directory = /tmp/samba\nlock directory = /tmp/samba\n"
      "pid directory = /tmp/samba\nprivate dir = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\nlog file = "
      "/tmp/samba/log\n");
  Put("/etc/init/smbd.conf", "exec smbd -F --no-process-group -s /tmp/samba/smb.conf\n");
  // Runs on if /tmp/sound exists, otherwise ends after a tenth of a second, when the init daemon
  // has already called it running.
  Put("/etc/init/broken.conf", "exec sh -c '[ -e /tmp/sound ] && exec sleep 1000; sleep 0.1; exit 1'\n");
  Put("/etc/init/slow.conf", "exec timeout 1 sh -c 'while :; do :; done'\n");  // it reads much before it finds a fault
  Put("/etc/init/modules.conf", "task\nexec true\n");
  for (const char *service : {"smbd", "broken", "slow"}) PutService(service);
  // Two jobs again by way of the quotes: a task that ends at once and a daemon that stays.
  PutService("iscsi", "", "modules\", \"smbd");
  EQUAL(TLIBServiceStart("smbd", 0), 0);
  EQUAL(TLIBServiceIsRunning("smbd"), 1);
  // The file can exist before it has content, so the wait is for a size above zero.
  const std::string first = Shell("while [ ! -s /tmp/samba/smbd.pid ]; do sleep 0.1; done; cat /tmp/samba/smbd.pid");
  EQUAL(TLIBServiceReload("smbd"), 0);
  EQUAL(TLIBServiceRestart("smbd"), 0);
  // A new process number in the file shows that the restart replaced the daemon.
  Shell("for i in $(seq 100); do [ \"$(cat /tmp/samba/smbd.pid)\" != " + std::string(Trim(first)) +
        " ] && exit; sleep 0.1; done; exit 1");
  EQUAL(TLIBServicePause("smbd"), 0);
  EQUAL(TLIBServiceIsRunning("smbd"), 0);
  // Nobody collects the ended ones in a copy of the machine.
  Shell("for i in $(seq 100); do pgrep -x -r R,S,D smbd || exit 0; sleep 0.1; done; exit 1");
  for (const char *service : {"broken", "slow", "none"}) EQUAL(TLIBServiceStart(service, 0), -1);
  Put("/tmp/sound", "");
  EQUAL(TLIBServiceStart("broken", 0), 0);
  Shell("rm /tmp/sound");
  // The service ran until now. The stop succeeds and the new process ends soon after its start,
  // which the restart must report.
  EQUAL(TLIBServiceRestart("broken"), -1);
  EQUAL(TLIBServiceTypeRestart(SERVICE_TYPE_APPLICATION), -1);
  EQUAL(TLIBServiceStart("iscsi", 0), 0);  // one of its jobs does something, and has ended
}
