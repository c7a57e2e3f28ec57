// One more disk for an emulated machine, which the kernel's own target serves.
#pragma once

#include "tests/test.h"

// What a storage object of the target holds, as its clients see it.
class ServedObject {
 public:
  explicit ServedObject(const std::string &object)  // its folder
      : path(Trim(Shell(kPort + "mkdir -p $lun && echo naa.5000000000000002 > $port/nexus && ln -s " + object +
                        " $lun/it && " +
                        "until name=$(ls /sys/devices/*/tcm_loop_adapter_*/host*/target*/*/block); do sleep 0.1; done "
                        "2> /dev/null; "
                        "udevadm settle; echo /dev/$name"))) {}
  ~ServedObject() {
    Shell("udevadm settle; " + kPort + "rm $lun/it && rmdir $lun $port $disk loopback; while [ -b " + path +
          " ]; do sleep 0.1; done");
  }
  ServedObject(const ServedObject &) = delete;
  ServedObject &operator=(const ServedObject &) = delete;

  const std::string path;

 private:
  inline static const std::string kPort =
      "modprobe tcm_loop; cd /sys/kernel/config/target; disk=loopback/naa.5000000000000001; port=$disk/tpgt_1; "
      "lun=$port/lun/lun_0; ";
};

// A disk of any size and with blocks of any size, which keeps all that is written.
class ServedDisk {
  class Object {
   public:
    Object(uint64_t bytes, int block) {
      const auto size = static_cast<unsigned long long>(bytes);
      Shell(
          Format("modprobe target_core_file; mountpoint -q /sys/kernel/config || mount -t configfs none "
                 "/sys/kernel/config; rm -f /srv/served; truncate -s %llu /srv/served; mkdir -p %s && cd %s && "
                 "echo fd_dev_name=/srv/served,fd_dev_size=%llu > control && echo 1 > enable && "
                 "echo %d > attrib/block_size",
                 size, kFolder, kFolder, size, block));
    }
    ~Object() { Shell("cd /sys/kernel/config/target/core && rmdir fileio_0/served fileio_0; rm /srv/served"); }
    static constexpr char kFolder[] = "/sys/kernel/config/target/core/fileio_0/served";
  };
  const Object object_;
  const ServedObject served_{Object::kFolder};

 public:
  ServedDisk(uint64_t bytes, int block) : object_(bytes, block) {}
  const std::string &path = served_.path;
};
