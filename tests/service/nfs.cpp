/*
 * Runs the kernel's NFS server as a service that is controlled by hooks, since there is no process
 * whose state could be asked for. The test sets up a chain in which index needs nfsd and nfsd
 * needs rpcbind, then mounts the export from the same machine to see that it is served. Clients
 * shows who is connected, and the end checks how the server and a volume that it holds get along.
 */
#include <tebosdk/curconn.h>
#include <tebosdk/volume.h>

#include "base/deadline.h"
#include "tests/machine/disks.h"
#include "tests/service/services.h"
#include "tests/volume/writer.h"

namespace {

// Waits for so many clients to be connected: "address type", each in a line.
std::string Clients(int expected) {
  std::string clients;
  // Connections come and go with some delay, so the list is read again for up to a minute. The
  // last one is returned even if the count never fits, so that the caller's comparison shows it.
  for (Deadline end(60);;) {
    TEBO_CURCONN *all;
    const int count = TEBOCurConnGet(&all);
    clients.clear();
    for (int i = 0; i < count; i++) clients += Format("%s%s %d\n", all[i].user, all[i].address, all[i].type);
    free(all);
    if (count == expected || !end.Sleep()) return clients;
  }
}

}  // namespace

// Its daemons are threads of the kernel's: the init daemon knows no more than the job that loads them.
KERNEL_TEST("the NFS server lives by the hooks of its service") {
  PrepareDisks();
  Shell(
      "mkdir -p /etc/init /run/lock /srv/photos /mnt/photos && install platform/tools/initctl /sbin/initctl && "
      "ip link set lo up && mkfs.ext4 -q /dev/sda && mount /dev/sda /srv/photos && touch /srv/photos/first");
  // A task is done when its command ends, so this job isn't running while the server is.
  Put("/etc/init/nfsd-modules.conf", "task\nexec modprobe nfsd\n");
  // One script serves as all five hooks and tells them apart by its argument. The status succeeds
  // if the number of threads isn't 0, and a stop also sets that number to 0.
  Put("/tmp/nfs",
      "#!/bin/sh\n[ $1 = status ] && exec grep -qsv '^0$' /proc/fs/nfsd/threads\n"
      "/etc/init.d/nfs-kernel-server $1 > /dev/null && { [ $1 != stop ] || rpc.nfsd 0; }\n");
  std::string hooks;
  for (const char *hook : {"status", "start", "stop", "restart", "reload"})
    hooks += Format(", \"%s_hook\": \"/tmp/nfs\"", hook);
  Put("/etc/init/rpcbind.conf", "pre-start exec mkdir -p /run/rpcbind\nexec rpcbind -f -w\n");
  PutService("rpcbind");
  PutService("nfsd", "\"rpcbind\"", "nfsd-modules", hooks.c_str());
  PutService("index", "\"nfsd\"");
  Put("/etc/init/index.conf", "exec sleep 1000\n");
  const auto listed = [] {
    return Shell("mount -t nfs4 127.0.0.1:/ /mnt/photos && ls /mnt/photos && umount /mnt/photos");
  };

  EQUAL(TLIBServiceStart("rpcbind", 0), 0);
  Shell("until rpcinfo -p > /dev/null 2>&1; do sleep 0.1; done");
  Put("/etc/exports", "");
  // Nothing is exported and no threads run, so the failure has to come from asking the status hook
  // after the start.
  EQUAL(TLIBServiceStart("nfsd", 0), -1);  // its script says that all is well
  Put("/etc/exports", "/srv/photos 127.0.0.1(rw,fsid=0,insecure,no_subtree_check)\n");
  for (const char *service : {"nfsd", "index"}) EQUAL(TLIBServiceStart(service, 0), 0);
  EQUAL(listed(), "first\nlost+found\n");
  // Version 4 sees the export marked fsid=0 as its root, while version 3 names the full path.
  // Clients(0) first waits until the mount before it is forgotten.
  for (const char *mounted : {"nfs4 127.0.0.1:/", "nfs -o nolock,vers=3 127.0.0.1:/srv/photos"}) {
    EQUAL(Clients(0), "");
    Shell(Format("mount -t %s /mnt/photos", mounted));
    EQUAL(Clients(1), "127.0.0.1 12\n");
    Shell("umount /mnt/photos");
  }
  for (const auto call : {TLIBServiceReload, TLIBServiceRestart}) EQUAL(call("nfsd"), 0);
  EQUAL(listed(), "first\nlost+found\n");
  // The pause takes index along because it needs nfsd, and the resume brings both back.
  EQUAL(TLIBServicePause("nfsd"), 0);
  for (const char *service : {"nfsd", "index"}) EQUAL(TLIBServiceIsRunning(service), 0);
  EQUAL(Text("/proc/fs/nfsd/threads"), "0\n");
  EQUAL(TLIBServiceResume("nfsd"), 0);
  for (const char *service : {"nfsd", "index"}) EQUAL(TLIBServiceIsRunning(service), 1);
  EQUAL(listed(), "first\nlost+found\n");
  // The server holds what it has served: nobody else ends for nothing.
  const pid_t writer = StartWriter("/srv/photos/growing");
  // The server's hold makes the unmount fail, and that must be known before the writer is ended: a
  // result of 0 from waitpid with WNOHANG means it still lives.
  EQUAL(VolumeUnmount("/srv/photos"), -1);
  EQUAL(waitpid(writer, nullptr, WNOHANG), 0);
  EQUAL(TLIBServiceStop("rpcbind", 0), -2);
  // Force stops nfsd as well, which lets go of the volume for the unmount below.
  EQUAL(TLIBServiceStop("rpcbind", 1), 0);
  EQUAL(VolumeUnmount("/srv/photos"), 0);
}
