// Who writes to the folders of shares beside the back-ends that move them: somebody who stands in one, a container and an NFS
// client.
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>

#include <random>

#include "common/files.h"
#include "tests/monkey/monkey.h"

namespace monkey {
namespace {

constexpr uid_t kGuestUid = 65000;  // not root, who gets into copies that don't count yet
constexpr char kAlone[] = "/srv/alone";

bool IsOver() { return access(Format("%s/stop", kFolder).c_str(), F_OK) == 0; }

std::string NotesOf(const std::string &guest) { return Format("%s/guest.%s", kFolder, guest.c_str()); }

struct Guest {
  std::string name, volume;  // as it sees that
  int files;                 // that it writes before it goes to another share
  useconds_t open;           // how long each of them is open
  bool isContainer = false;
};

// Writes files in a share until it hears of an error, or has had enough. What it was told is stored is noted: a file and its text,
// or "-" as long as it may be any.
void Work(const Guest &guest, const std::string &share, int notes) {
  static int count = 0;
  if ((mkdir("desk", 0755) != 0 && errno != EEXIST) || chdir("desk") != 0) return;
  for (int i = 0; i < guest.files && !IsOver(); i++, usleep(50'000)) {
    const std::string name = Format("%s%d", guest.name.c_str(), i % 20), text = Format("text %d", ++count);
    const auto note = [&](const std::string &is) {
      WriteAll(notes, Format("%s/desk/%s\t%s\n", share.c_str(), name.c_str(), is.c_str()));
    };
    note("-");
    Fd file = Open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC);
    if (!file || !WriteAll(file.Get(), text.substr(0, 5))) return;
    usleep(guest.open);
    if (!WriteAll(file.Get(), text.substr(5)) || fsync(file.Get()) != 0 || close(file.Release()) != 0) return;
    note(text);
  }
}

constexpr char kInvitation[] = "/tmp/monkey/invitation";

// Goes where a share is about to move.
void GoFromShareToShare(const Guest &guest) {
  const Fd notes = Open(NotesOf(guest.name).c_str(), O_WRONLY | O_CREAT | O_APPEND);
  std::mt19937 random(static_cast<unsigned>(getpid()));
  for (std::string last; !IsOver(); usleep(20'000)) {
    const std::string share = ReadFile(kInvitation).value_or(""), folder = guest.volume + '/' + share;
    if (share == std::exchange(last, share) || access(folder.c_str(), F_OK) != 0) continue;
    // Some containers have nothing but the share.
    const bool isAlone =
        guest.isContainer && random() % 2 && mount(folder.c_str(), kAlone, nullptr, MS_BIND, nullptr) == 0;
    if (chdir(isAlone ? kAlone : folder.c_str()) == 0 && seteuid(kGuestUid) == 0) Work(guest, share, notes.Get());
    if (seteuid(0) != 0 || chdir("/") != 0 || (isAlone && umount(kAlone) != 0))
      Complain(Format("%s can't leave %s: %m", guest.name.c_str(), share.c_str()));
  }
}

pid_t StartGuest(const Guest &guest) {
  fflush(stdout);
  const pid_t process = fork();
  if (process) return process;
  if (guest.isContainer &&
      (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
       mount("/volumeUSB2/usbshare", guest.volume.c_str(), nullptr, MS_BIND, nullptr) != 0))
    Complain(Format("there is no container: %m"));
  GoFromShareToShare(guest);
  _exit(0);
}

// All of the first volume, for NFS 4.
void ServeVolume() {
  Put("/etc/exports", "/volumeUSB1/usbshare 127.0.0.1(rw,insecure,no_subtree_check,fsid=0)\n");
  Put("/tmp/monkey/serve",
      "#!/bin/sh\nmodprobe -a nfsd nfs\nmkdir -p /run/lock /var/lib/nfs/v4recovery\nexportfs -r\n"
      "mount -t nfsd nfsd /proc/fs/nfsd\necho 10 > /proc/fs/nfsd/nfsv4gracetime\n"
      "rpc.nfsd -N 3 --no-udp 4\nrpc.mountd -N 2 -N 3\n");
  Shell("/tmp/monkey/serve > /dev/null 2>&1 < /dev/null; mount -t nfs4 -o soft 127.0.0.1:/ /mnt/guest");
}

}  // namespace

void InviteGuests(const std::string &folder) {
  Put(kInvitation, BaseName(folder));
  usleep(300'000);
}

std::vector<pid_t> StartGuests() {
  Shell(Format("mkdir -p %s /srv/box /mnt/guest", kAlone));
  std::vector<pid_t> guests = {StartGuest({"stander", "/volumeUSB1/usbshare", 100, 0}),
                               StartGuest({"container", "/srv/box", 20, 100'000, true})};
  if (!kKernel) return guests;
  ServeVolume();
  guests.push_back(StartGuest({"nfs", "/mnt/guest", 40, 0}));
  return guests;
}

void JudgeGuests(const std::vector<Diary> &diaries) {
  for (const char *guest : {"stander", "container", "nfs"}) {
    std::map<std::string, std::string> files;
    const std::string notes = ReadFile(NotesOf(guest)).value_or("");
    for (const std::string_view line : Split(std::string_view(notes), "\n"))
      files[std::string(line.substr(0, line.find('\t')))] = line.substr(line.find('\t') + 1);
    int stored = 0;
    for (const auto &[file, text] : files) {
      int worker = 0, id = 0;
      sscanf(file.c_str(), "folder%d-%d", &worker, &id);
      const Thing share = diaries[static_cast<size_t>(worker)].Get(id);
      if (text == "-" || share.empty()) continue;  // the share was deleted
      stored++;
      // What comes late after a kill stands beside what is there, as "stander1 (1)"; what finds no room on a full disk stays in
      // "SHARE.TIME", beside the share's old place.
      const std::string folder = PathOf(worker, id, share), name = file.substr(file.find('/')), path = folder + name,
                        is = ReadFile(path).value_or("gone");
      if (is != text && Shell(Format("grep -lx '%s' '%s ('* /volumeUSB?/usbshare/%s.*%s* 2> /dev/null || true",
                                     text.c_str(), path.c_str(), BaseName(folder), name.c_str()))
                            .empty())
        Complain(Format("%s has stored %s: it is \"%s\", not \"%s\"", guest, file.c_str(), is.c_str(), text.c_str()));
    }
    printf("%s: %d files, ", guest, stored);
  }
  if (kKernel) Shell("umount -l /mnt/guest; rpc.nfsd 0; pkill rpc.mountd; true");
}

}  // namespace monkey
