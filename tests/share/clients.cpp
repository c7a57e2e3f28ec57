// Who uses a share while it moves: what he was told is stored has to be there afterwards.
#include <signal.h>

#include "tests/copy/copy_test.h"
#include "tests/share/shares.h"
#include "tests/system_log.h"
#include "tests/volume/writer.h"

namespace {

void PutShare() {
  for (const char *volume : {"/volumeUSB1/usbshare", "/volumeUSB2/usbshare"}) MountNew("ext4", volume, "60M");
  Shell(Format("mkdir -p /srv/data /srv/more %s/sub && chmod 777 %s", kOld, kOld));
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  EQUAL(StoreShare("web", kOld), 0);
}

// Writes one file after the other into a folder, and keeps a copy of each that it was told is stored.
pid_t StartStoring(const std::string &folder) {
  Shell("rm -rf /tmp/stored /tmp/stop && mkdir /tmp/stored");
  const pid_t client = fork();
  for (int i = 0; client == 0; i++, usleep(20'000)) {
    const std::string text = std::string(3000, static_cast<char>('a' + i % 26)) + std::to_string(i);
    Fd file = Open(Format("%s/%d", folder.c_str(), i).c_str(), O_WRONLY | O_CREAT | O_TRUNC);
    if (file && WriteAll(file.Get(), text) && fsync(file.Get()) == 0 && close(file.Release()) == 0)
      Put(Format("/tmp/stored/%d", i), text);
    if (access("/tmp/stop", F_OK) == 0) _exit(0);
  }
  return client;
}

void WaitForMore() {
  Shell("was=$(ls /tmp/stored | wc -l); until [ $(ls /tmp/stored | wc -l) -gt $((was + 5)) ]; do sleep 0.1; done");
}

void EndStoring(pid_t client, const std::string &folder) {
  Put("/tmp/stop", "");
  waitpid(client, nullptr, 0);
  Shell("cd /tmp/stored && for i in *; do cmp $i " + folder + "/$i || exit; done");
}

bool CanStore(const Fd &file) { return WriteAll(file.Get(), "more") && fsync(file.Get()) == 0; }

void ShareByNfs(const std::string &root, const std::string &other = "/volumeUSB2/usbshare") {
  constexpr char kRights[] = "127.0.0.1(rw,insecure,no_root_squash,no_subtree_check,fsid=";
  Put("/etc/exports", root + ' ' + kRights + "0)\n" + other + ' ' + kRights + "1)\n");
  Shell("exportfs -r");
}

}  // namespace

TEST("a share stays while somebody would go on writing to its old folder, and moves beside those who don't") {
  PutShare();
  const std::string container = "exec unshare -m sh -c 'mount --make-rprivate /; ",
                    volume = container + "mount --bind /volumeUSB1/usbshare /srv/data; cd /srv/data/web; ",
                    rest = "; echo > /srv/ready; exec sleep 99";
  const struct {
    std::string who;
    const char *named;  // in the log; nobody when the share moves
  } cases[] = {
      {container + "mount --bind /volumeUSB1/usbshare/web /srv/data" + rest + "'", "whom it is on /"},
      {container + "mount --bind /volumeUSB1/usbshare/web/sub /srv/data" + rest + "'", "whom it is on /"},
      {volume + "exec perl -e \"chroot q(/srv); open F, q(>/data/web/sub/log); open G, q(>/ready); sleep 99\"'",
       "use by perl"},
      {volume + "truncate -s 9M image; mkfs.ext4 -q image; mount -o loop image /srv/more" + rest + "'", "web/image"},
      {"mount --bind /volumeUSB1/usbshare/web/sub /srv/more" + rest, "mounted on /srv/more"},
      {"umount /srv/more; cd /volumeUSB1/usbshare/web; mkdir upper work; mount -t overlay layers -o "
       "lowerdir=/run,upperdir=$PWD/upper,workdir=$PWD/work /srv/more" +
           rest,
       "mounted on /srv/more"},
      // Idle ones, who see the whole volume or have the share mounted on itself, and one who writes beside it.
      {"umount /srv/more; (" + container + "mount -t tmpfs new /tmp; exec sleep 99') & (" + container +
           "mount --bind /volumeUSB1/usbshare/web /volumeUSB1/usbshare/web; exec sleep 99') & (" + volume +
           "exec sleep 99 > /srv/data/log') & sleep 1; exec perl -e 'open F, q(>/srv/ready); chroot "
           "q(/volumeUSB1/usbshare/web); "
           "sleep 99'",
       nullptr}};
  const SystemLog log;
  for (const auto &each : cases) {
    const pid_t user = fork();
    if (user == 0) execl("/bin/sh", "sh", "-c", each.who.c_str(), nullptr);
    while (unlink("/srv/ready") != 0) usleep(10'000);
    log.Lines();
    EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), each.named ? -1 : 0);
    const std::string lines = log.Lines();
    if (each.named && lines.find(each.named) == std::string::npos)
      TestFailed(__FILE__, __LINE__, each.who + ": " + lines);
    EQUAL(Shell(std::string("stat -c %a ") + (each.named ? kOld : kNew)), "777\n");
    EQUAL(access(kOld, F_OK), each.named ? 0 : -1);
    kill(user, SIGKILL);
    waitpid(user, nullptr, 0);
  }
}

KERNEL_TEST(
    "what an NFS client was told is stored is there after a share has moved, or that stays, or he hears of it") {
  Shell("modprobe -a loop ext4 nfsd nfs");
  PutShare();
  Shell("mkdir -p /run/rpcbind /run/lock /var/lib/nfs/v4recovery /mnt/4 /mnt/3 /volumeUSB1/usbshare/other");
  ShareByNfs(kOld, "/volumeUSB1/usbshare/other");
  Shell(
      "(rpcbind -w; mount -t nfsd nfsd /proc/fs/nfsd; cd /proc/fs/nfsd; echo 10 > nfsv4gracetime; echo 10 > "
      "nfsv4leasetime; rpc.nfsd 4; rpc.mountd) > /dev/null 2>&1 < /dev/null");
  const auto mount = [](const char *folder) {
    Shell(
        Format("umount -l /mnt/3 /mnt/4 2> /dev/null; mount -t nfs4 -o soft,timeo=20,retrans=1 127.0.0.1:/ /mnt/4 && "
               "mount -t nfs -o vers=3,nolock,soft,timeo=20,retrans=1 127.0.0.1:%s /mnt/3",
               folder));
  };
  const auto move = [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); };

  // Clients of the folder itself are refused, though not for good when it has to stay. Another share's notice nothing.
  mount("/volumeUSB1/usbshare/other");
  const Fd other = Open("/mnt/3/file", O_WRONLY | O_CREAT);
  const pid_t client = StartStoring("/mnt/4"), writer = StartWriter(std::string(kOld) + "/growing");
  EQUAL(move(), -1);
  kill(writer, SIGKILL);
  WaitForMore();
  EQUAL(move(), 0);
  EndStoring(client, kNew);
  CHECK(CanStore(other));

  // Those of the folder above go on: it stays while they are at work, or have a file open.
  Shell(Format("rm -r %s && mkdir -m 777 %s", kNew, kOld));
  ShareByNfs("/volumeUSB1/usbshare");
  mount("/volumeUSB1/usbshare");
  const pid_t busy = StartStoring("/mnt/3/web");
  WaitForMore();
  EQUAL(move(), -1);
  EndStoring(busy, kOld);
  const Fd idle3 = Open("/mnt/3/web/late3", O_WRONLY | O_CREAT), idle4 = Open("/mnt/4/web/late4", O_WRONLY | O_CREAT);
  CHECK(CanStore(idle3) && CanStore(idle4));
  EQUAL(move(), -1);
  CHECK(CanStore(idle3) && CanStore(idle4));
  EQUAL(Text(std::string(kOld) + "/late4"), "moremore");
  // But not when they are gone, until they come back.
  Shell("ip link set lo down; until grep -q courtesy /proc/fs/nfsd/clients/*/info; do sleep 1; done");
  EQUAL(move(), 0);
  Shell("ip link set lo up");
  CHECK(!CanStore(idle3) && !CanStore(idle4));
}
