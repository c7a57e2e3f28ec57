#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/fs.h>
#include <tebosdk/quota.h>
#include <tebosdk/user.h>

#include "tests/machine/disks.h"

namespace {

constexpr char kDisk[] = "/dev/sda1";

// What the system's own report says of a user: bytes used, and the limits in KiB and files.
std::string Reported(const char *user) {
  return Shell(Format("repquota -u /volume1 | awk '$1 == \"%s\" { print $3 * 1024, $5, $8 }'", user));
}

std::string Told(const char *user, int files) {
  TEBO_QUOTA quota{};
  EQUAL(TEBOQuotaGet(user, kDisk, &quota), 0);
  return Format("%llu %.0f %d\n", static_cast<unsigned long long>(quota.used), static_cast<double>(quota.quota) * 1024,
                files);
}

void Mount() {
  char options[256];
  int type;
  EQUAL(TEBOFSMountOptsDetect(kDisk, options, sizeof options, &type), 0);
  Shell(Format("mkdir -p /volume1 && mount -t %s -o %s %s /volume1", rgszFsType[type], options, kDisk));
}

}  // namespace

KERNEL_TEST("a user writes up to the limit, which outlives lost files, an interrupted count and a power cut") {
  PrepareDisks();
  Put("/etc.defaults/teboinfo.conf", "supportquota=\"yes\"\n");
  TLIBCSzListFree(MakePartitions("sda", 100));
  Shell("useradd -u 1500 ann && useradd -u 1501 bob");
  EQUAL(FSCreate(kDisk, FS_EXT4), 0);
  Mount();
  TEBO_QUOTA quota{};
  EQUAL(TEBOQuotaGet("ann", kDisk, &quota), -1);
  EQUAL(TLIBCErrGet(), kErrQuotaOff);
  Put("/volume1/aquota.user.new", "");  // from a count that was interrupted
  EQUAL(TEBOQuotaInit("/volume1"), 0);
  EQUAL(TEBOQuotaInit("/volume1"), 0);
  EQUAL(TEBOQuotaFmtGet(kDisk), 2);

  constexpr float kLimit = 10.5, kMore = 12, kTooMuch = 4194304;
  Shell("chmod 777 /volume1 && setquota -u ann 0 0 0 7 /volume1");
  EQUAL(TEBOQuotaSet("ann", kDisk, &kLimit, 1), 0);
  EQUAL(TEBOQuotaSet("ann", kDisk, &kTooMuch, 1), -1);
  EQUAL(TLIBCErrGet(), kErrQuota);
  Shell("! su ann -c 'dd if=/dev/zero of=/volume1/big bs=64k count=400' 2> /tmp/said; grep -i quota /tmp/said; sync");
  EQUAL(Told("ann", 7), Reported("ann"));
  EQUAL(Told("ann", 7), "11010048 10752 7\n");
  Shell("su bob -c 'dd if=/dev/zero of=/volume1/bob bs=64k count=400' 2> /dev/null; sync");
  EQUAL(Told("bob", 0), Reported("bob"));
  Put("/etc/tebouser.conf", "");
  EQUAL(TEBOQuotaGet("Ann", kDisk, &quota), 0);  // as everywhere else
  EQUAL(quota.quota, kLimit);
  Put("/run/tebostorage/volumetab", "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  EQUAL(TEBOUserQuotaIsEnough(1500, "/volume1/more", 0), 1);  // her quota is full to the last byte
  EQUAL(TEBOUserQuotaIsEnough(1500, "/volume1/more", 1), 0);
  EQUAL(TEBOUserQuotaIsEnough(1501, "/volume1/more", 1), 1);

  // The disk as a power cut leaves it just after a change.
  EQUAL(TEBOQuotaSet("ann", kDisk, &kMore, 1), 0);
  Shell(
      "dd if=/dev/sda1 of=/tmp/copy bs=1M iflag=direct 2> /dev/null; umount /volume1; "
      "dd if=/tmp/copy of=/dev/sda1 bs=1M oflag=direct 2> /dev/null; rm /tmp/copy");
  Mount();
  EQUAL(QuotaOn("/volume1"), 0);
  EQUAL(Told("ann", 7), "11010048 12288 7\n");

  // Without one of its files the volume is counted anew, while somebody writes.
  Shell("quotaoff /volume1 && chattr -i /volume1/aquota.group; rm /volume1/aquota.group");
  {
    const Fd open = Open("/volume1/open", O_WRONLY | O_CREAT);
    EQUAL(TEBOQuotaInit("/volume1"), 0);
  }
  EQUAL(Told("ann", 7), "11010048 12288 7\n");
  PTLIBSZLIST users = TLIBCSzListAlloc(3);
  for (const char *name : {"nobody7", "ann"}) TLIBCSzListPush(&users, name);
  EQUAL(TEBOQuotaClean(users, kDisk), -1);  // there is no nobody7
  EQUAL(Told("ann", 7), "11010048 0 7\n");

  // The limits of deleted users are removed from every volume that can be written.
  Shell("mkdir /volume2 && mount -t tmpfs -o ro none /volume2");
  Put("/run/tebostorage/volumetab",
      "/dev/md9 /volume2 normal not-building loc-internal cnr-internal\n"
      "/dev/md8 /volume3 normal not-building loc-internal cnr-internal\n"
      "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  EQUAL(TEBOQuotaSet("ann", kDisk, &kLimit, 0), 0);
  EQUAL(TEBOQuotaCleanAllVols(users), -1);
  EQUAL(Told("ann", 7), "11010048 0 7\n");
  TLIBCSzListRemove(users, 0);
  EQUAL(TEBOQuotaSet("ann", kDisk, &kLimit, 0), 0);
  EQUAL(TEBOQuotaCleanAllVols(users), 0);
  EQUAL(Told("ann", 7), "11010048 0 7\n");
  TLIBCSzListFree(users);

  // Quotas go off with everybody who uses the volume, and only where they are asked to.
  const pid_t user = fork();
  if (user == 0) {
    const Fd file = Open("/volume1/used", O_WRONLY | O_CREAT);
    while (file) pause();
    _exit(1);
  }
  while (access("/volume1/used", F_OK) != 0) usleep(10'000);
  Shell("mkdir /volume1/sub");
  EQUAL(TEBOQuotaOff("/volume1/sub"), -1);
  EQUAL(TEBOQuotaFmtGet(kDisk), 2);
  EQUAL(kill(user, 0), 0);
  EQUAL(QuotaCheck("/volume1/"), 0);
  EQUAL(TEBOQuotaOff("/volume1/"), 0);
  EQUAL(waitpid(user, nullptr, 0), user);
  EQUAL(TEBOQuotaFmtGet(kDisk), -1);
  EQUAL(TLIBCErrGet(), kErrQuotaOff);
  EQUAL(TEBOQuotaOff("/proc"), -1);

  FS_INFO *info;
  EQUAL(FSInfoGet("/volume1", &info), 1);
  EQUAL(info->access, FS_READ_WRITE);
  FSInfoFree(info);
  Shell("mount -o remount,abort /volume1; touch /volume1/x; true");
  EQUAL(FSInfoGet("/volume1", &info), 1);
  EQUAL(info->access, FS_READ_ONLY);
  FSInfoFree(info);
  Shell("umount /volume1");
}

TEST("units, and limits that no kernel is asked for") {
  EQUAL(TEBOUnitTrans(3, 4096), 4194304.0F);
  EQUAL(TEBOUnitTrans(5, 512), 0.5F);
  EQUAL(TEBOUnitTrans(6, 1 << 21), 2.0F);
  EQUAL(TEBOUnitTrans(8, 1), 0.0F);
  TEBO_QUOTA quota = {.quota = -1};
  EQUAL(TEBOQuotaGet("root", "/dev/null", &quota), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  quota.quota = 0;
  EQUAL(TEBOQuotaGet("nobody7", "/dev/null", &quota), -1);
  EQUAL(TLIBCErrGet(), kErrNoSuchUser);
}

TEST("a limit that nobody knows a volume for is not told to be gone") {
  PTLIBSZLIST users = TLIBCSzListAlloc(0);
  Shell("mkdir -p /run/tebostorage/volumetab");  // which can't be read
  EQUAL(TEBOQuotaCleanAllVols(users), -1);
  Shell("rmdir /run/tebostorage/volumetab");
  EQUAL(TEBOQuotaCleanAllVols(users), 0);
  TLIBCSzListFree(users);
}

TEST("no quota tool runs on a file system that isn't its own") {
  for (const char *tool : {"quotacheck", "quotaon", "quotaoff"})
    Put(Format("/sbin/%s", tool), "#!/bin/sh\necho $0 >> /tmp/ran\n");
  Shell("mkdir /volume1 && mount -t tmpfs none /volume1");
  EQUAL(TEBOGetFSType("/volume1", 0), FS_EXT3);  // by its number
  EQUAL(TEBOQuotaInit("/volume1"), -1);
  EQUAL(QuotaOn("/volume1"), -1);
  EQUAL(TEBOQuotaOff("/volume1"), -1);
  CHECK(access("/tmp/ran", F_OK) != 0);
}
