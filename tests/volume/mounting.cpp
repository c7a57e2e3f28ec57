/*
 * Small ext4 images on loop devices play the volumes here, and a mapping file written by hand
 * tells the library which device belongs where. MakeDevice gives the devices, PutSpaces hands out
 * volume numbers by position, and MountedFiles reads the outcome back from the folders and from
 * fstab. The tests mount with several processes at once, with the work cut short, and with records
 * that root doesn't own.
 */
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "tests/faults.h"

namespace {

// A file system with a file named after its number, on a device that goes when it is unmounted for good.
std::string MakeDevice(int number) {
  return std::string(
      Trim(Shell(Format("mkdir -p /tmp/files%d && touch /tmp/files%d/file%d && truncate -s 8M /tmp/image%d && "
                        "mkfs.ext4 -q -d /tmp/files%d /tmp/image%d && losetup -f --show /tmp/image%d",
                        number, number, number, number, number, number, number))));
}

// The place in the list gives the number, so /dev/none as the third stands for /volume3, and the
// devices around it keep the numbers of their files.
void PutSpaces(std::initializer_list<std::string> devices) {
  std::string spaces;
  int number = 0;
  for (const std::string &device : devices)
    spaces += Format("<space path=\"%s\" reference=\"/volume%d\"></space>", device.c_str(), ++number);
  Put("/tmp/space/space_mapping.xml", "<spaces>" + spaces + "</spaces>");
}

// What is mounted, and what fstab says of it.
std::string MountedFiles() {
  return Shell("ls -d /volume?/file* 2> /dev/null | xargs; awk '$2 ~ /^.volume/ { print $2 }' /etc/fstab | xargs");
}

}  // namespace

TEST("one volume that can't be mounted keeps no other one from it, also when the work is killed or done by several") {
  const std::string first = MakeDevice(1), damaged = MakeDevice(2), hidden = MakeDevice(4), displaced = MakeDevice(5),
                    last = MakeDevice(6);
  // The ext4 superblock fills bytes 1024 to 2047 and stays whole; the zeros go to 2048 to 3071,
  // right behind it.
  Shell("dd if=/dev/zero of=" + damaged + " bs=1k seek=2 count=1 2> /dev/null");
  Put("/volume4", "a file");
  Shell("mkdir /volume5 && mount -t tmpfs other /volume5 && touch /volume5/file-of-others");
  PutSpaces({first, damaged, "/dev/none", hidden, displaced, last});
  const auto mountTogether = [] {
    for (int i = 0; i < 3; i++)
      if (fork() == 0) _exit((TEBOVolumeMountAll(), 0));
    while (waitpid(-1, nullptr, 0) > 0) continue;
  };
  const auto check = [](bool = true, bool = true) {
    TEBOVolumeMountAll();
    // Volume 5 shows the tmpfs of others, which must neither be covered nor get into fstab. With
    // volumes 1 and 6 it makes the 3 mounts counted below.
    EQUAL(MountedFiles(), "/volume1/file1 /volume5/file-of-others /volume6/file6\n/volume1 /volume6\n");
    EQUAL(Shell("grep -c ' /volume[0-9] ' /proc/mounts; stat -c %a /volume1/@tmp /volume6/@tmp | xargs"),
          "3\n1777 1777\n");
    EQUAL(VolumeUnmount("/volume1"), 0);
    EQUAL(VolumeUnmount("/volume6"), 0);
  };
  mountTogether();
  check();
  SpoilEachWrite(
      kKilled, [] { return TEBOVolumeMountAll(), true; }, check, 15);
  EQUAL(Text("/volume4"), "a file");
  Shell(Format("umount /volume5; losetup -d %s %s %s %s %s", first.c_str(), damaged.c_str(), hidden.c_str(),
               displaced.c_str(), last.c_str()));
}

TEST("a volume whose mounting goes on without the killed caller is mounted for the next one") {
  const std::string device = MakeDevice(1);
  // The first tool ends its caller, and mounts only once the second one has begun.
  Shell("mkdir /tmp/real && mv /bin/mount /tmp/real");
  // mkdir succeeds for one process alone, which makes that tool the first. Field 4 of a stat file
  // is the parent's number, so the signal goes past the tool's own parent to the process above it,
  // the forked caller.
  Put("/bin/mount",
      "#!/bin/sh\nif mkdir /tmp/first 2> /dev/null; then\n  kill -9 $(cut -d ' ' -f 4 /proc/$PPID/stat)\n"
      "  while [ ! -e /tmp/second ]; do sleep 0.05; done\n  /tmp/real/mount \"$@\"; touch /tmp/mounted\nelse\n"
      "  touch /tmp/second\n  while [ ! -e /tmp/mounted ]; do sleep 0.05; done\n  exec /tmp/real/mount \"$@\"\nfi\n");
  const pid_t killed = fork();
  if (killed == 0) _exit(VolumeMount(device.c_str(), "/volume1"));
  int status;
  waitpid(killed, &status, 0);
  EQUAL(status, SIGKILL);
  EQUAL(VolumeMount(device.c_str(), "/volume1"), 0);
  EQUAL(MountedFiles(), "/volume1/file1\n/volume1\n");
  EQUAL(VolumeUnmount("/volume1"), 0);
  Shell("losetup -d " + device);
}

TEST("nobody but root says which volumes there are") {
  const std::string device = MakeDevice(1);
  Put("/etc.defaults/teboinfo.conf", "supportraidgroup=\"yes\"\n");
  PutSpaces({device});
  Put(Format("/tmp/space/space_building_%d_1", getpid()),
      Format("space_type=%d\nbuild_task=%d\npath=/volume2\npool_path=%s\n", SPACE_REF_VOLUME, SPACE_TASK_CREATE,
             device.c_str()));
  Shell("chown -R nobody /tmp/space");
  TEBOVolumeMountAll();
  // xargs prints an empty line when it gets nothing, so two bare line ends mean no files and no
  // fstab entries.
  EQUAL(MountedFiles(), "\n\n");
  // The mapping counts once root owns it, while .no_volume, being nobody's, must not stop the
  // mounting.
  Shell("chown -R root /tmp/space; rm /tmp/space/space_building*; touch /tmp/.no_volume; chown nobody /tmp/.no_volume");
  TEBOVolumeMountAll();
  EQUAL(MountedFiles(), "/volume1/file1\n/volume1\n");
  EQUAL(VolumeUnmount("/volume1"), 0);
  Shell("losetup -d " + device);
}
