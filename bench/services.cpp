// The status of many services, and ports among many definitions. It starts jobs: run it in a copy of the machine.
#include <sys/stat.h>
#include <tebosdk/service.h>
#include <tebosdk/serviceport.h>

#include "bench/measure.h"

namespace {

// Starts 60 jobs that only sleep and writes port definitions for 100 packages, then times asking
// for all states in one call and finding a port that is taken. One name ties together a job's
// file, its service's file and its entry in the list. initctl has to be installed before the first
// job is started.
constexpr int kServices = 60, kDefinitions = 100;

void Write(const std::string &path, const std::string &text) {
  const Fd file = Open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC);
  Require(file && WriteAll(file.Get(), text), path.c_str());
}

}  // namespace

int main() {
  Require(system("mkdir -p /etc/init /usr/tebo/etc/teboservice.d /usr/local/etc/services.d && "
                 "install platform/tools/initctl /sbin/initctl") == 0,
          "mkdir");
  PTLIBSZLIST services = TLIBCSzListAlloc(0);
  for (int i = 0; i < kServices; i++) {
    // The shell loop of the rival builds the same names, from service00 to service59. A change of
    // kServices has to be made there, too.
    const std::string name = Format("service%02d", i);
    Write("/etc/init/" + name + ".conf", "exec sleep 1000\n");
    Write("/usr/tebo/etc/teboservice.d/" + name + ".cfg",
          "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"" + name + "\"]}}");
    Require(system(("initctl start " + name + " > /dev/null").c_str()) == 0, "start");
    TLIBCSzListPush(&services, name.c_str());
  }
  // The ports run from 20000 to 20099, so package099 alone has the one that is looked for.
  for (int i = 0; i < kDefinitions; i++)
    Write(Format("/usr/local/etc/services.d/package%03d.sc", i),
          Format("[package%03d]\ntitle=\"Package\"\ndesc=\"A package\"\ndst.ports=\"%d/tcp\"\n", i, 20000 + i));

  PrintHeading();
  Compare(
      9, "status of 60 services", "initctl status",
      [&](int) {
        PTLIBSZLIST running = TLIBCSzListAlloc(0);
        // The count is read here because the list is freed before the lambda returns.
        const bool all =
            TLIBServiceStateSelect(services, SERVICE_STATUS_RUNNING, &running) == 0 && running->count == kServices;
        TLIBCSzListFree(running);
        return all;
      },
      [](int) {
        // This starts initctl once for each service; grep -qx then accepts only a count of exactly
        // 60.
        return system(
                   "for i in $(seq 0 59); do initctl status $(printf service%02d $i); done | grep -c running | "
                   "grep -qx 60") == 0;
      });
  Compare(
      101, "a port among 100 packages", "grep",
      [](int) {
        TEBO_SERVICE_CONF_PORT *conflicts = nullptr;
        // The result must be 1: the port is expected to be taken.
        const int taken = TLIBIsPortConflict("", "20099", "tcp", SERVICE_PORT_FILE, &conflicts);
        TEBOServiceConfPortsFree(conflicts);
        return taken == 1;
      },
      [](int) { return system("grep -rqw 20099 /usr/local/etc/services.d") == 0; });
}
