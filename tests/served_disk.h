// One more disk for an emulated machine, of any size and with blocks of any size, which keeps all that is written: a file,
// served by the kernel's own target.
#pragma once

#include "tests/test.h"

class ServedDisk {
 public:
  ServedDisk(uint64_t bytes, int block)
      : path(Trim(Shell(Format(
            "modprobe -a target_core_file tcm_loop; mountpoint -q /sys/kernel/config || mount -t configfs none "
            "/sys/kernel/config; rm -f /srv/served; truncate -s %llu /srv/served; "
            "%smkdir -p $file && echo fd_dev_name=/srv/served,fd_dev_size=%llu > $file/control && "
            "echo 1 > $file/enable && echo %d > $file/attrib/block_size && mkdir -p $lun && "
            "echo naa.5000000000000002 > $port/nexus && ln -s $file $lun/it && "
            "until name=$(ls /sys/devices/*/tcm_loop_adapter_*/host*/target*/*/block); do sleep 0.1; done 2> "
            "/dev/null; "
            "udevadm settle; echo /dev/$name",
            static_cast<unsigned long long>(bytes), kFolders, static_cast<unsigned long long>(bytes), block)))) {}
  ~ServedDisk() {
    Shell(
        Format("udevadm settle; %srm $lun/it && rmdir $lun $port $disk loopback $file core/fileio_0 2> /dev/null; "
               "until [ ! -b %s ]; do sleep 0.1; done; rm /srv/served",
               kFolders, path.c_str()));
  }
  ServedDisk(const ServedDisk &) = delete;
  ServedDisk &operator=(const ServedDisk &) = delete;

  const std::string path;

 private:
  static constexpr char kFolders[] =
      "cd /sys/kernel/config/target && file=$PWD/core/fileio_0/served disk=loopback/naa.5000000000000001; "
      "port=$disk/tpgt_1; lun=$port/lun/lun_0; ";
};
