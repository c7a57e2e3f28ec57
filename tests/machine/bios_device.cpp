/*
 * Answers the requests of a character device in user space through CUSE. A child process reads
 * each request from /dev/cuse, and Answer picks the reply by its code. An ioctl is looked up by
 * its number among the files in /tmp/bios, which are read anew each time, so a test can change its
 * answers while the device runs.
 */
#include "tests/machine/bios_device.h"

#include <linux/fuse.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/uio.h>

namespace {

class Device {
 public:
  Device() : channel_(Open("/dev/cuse", O_RDWR)) {
    if (!channel_) TestFailed(__FILE__, __LINE__, Format("/dev/cuse: %s", strerror(errno)));
  }

  void Serve() {
    while (const ssize_t size = read(channel_.Get(), request_, sizeof request_)) {
      if (size < 0 && errno == EINTR) continue;
      if (size < 0) _exit(1);
      Answer(*reinterpret_cast<const fuse_in_header *>(request_), request_ + sizeof(fuse_in_header));
    }
  }

 private:
  template <class Record>
  void Reply(const fuse_in_header &in, const Record &record, std::string_view more = "") {
    const fuse_out_header out = {static_cast<uint32_t>(sizeof out + sizeof record + more.size()), 0, in.unique};
    Write(out, {reinterpret_cast<const char *>(&record), sizeof record}, more);
  }

  // With error 0 this is a success without data.
  void Refuse(const fuse_in_header &in, int error) { Write({sizeof(fuse_out_header), -error, in.unique}, "", ""); }

  // The kernel takes one write as one reply, so the parts must go out together.
  void Write(fuse_out_header out, std::string_view first, std::string_view second) {
    const iovec parts[] = {{&out, sizeof out},
                           {const_cast<char *>(first.data()), first.size()},
                           {const_cast<char *>(second.data()), second.size()}};
    if (writev(channel_.Get(), parts, 3) < 0) _exit(2);
  }

  void Answer(const fuse_in_header &in, const char *body) {
    switch (in.opcode) {
      case CUSE_INIT: {
        cuse_init_out init = {};
        init.major = FUSE_KERNEL_VERSION;
        init.minor = FUSE_KERNEL_MINOR_VERSION;
        init.max_read = init.max_write = 4096;
        // The name needs its closing zero: 16 characters and one. Without the length it would be
        // lost.
        return Reply(in, init, std::string_view("DEVNAME=tebobios\0", 17));
      }
      case FUSE_OPEN:
        return Reply(in, fuse_open_out{});
      case FUSE_POLL:
        // The device is readable as long as there is an answer to request 2.
        return Reply(in, fuse_poll_out{access("/tmp/bios/2", F_OK) == 0 ? uint32_t{POLLIN} : 0, 0});
      case FUSE_IOCTL:
        return Request(in, *reinterpret_cast<const fuse_ioctl_in *>(body), body + sizeof(fuse_ioctl_in));
      case FUSE_RELEASE:
      case FUSE_FLUSH:
        return Refuse(in, 0);
      default:
        return Refuse(in, ENOSYS);
    }
  }

  void Request(const fuse_in_header &in, const fuse_ioctl_in &call, const char *sent) {
    const std::string file = Format("/tmp/bios/%d", static_cast<int>(_IOC_NR(call.cmd)));
    // Kept before the answer is looked up, so refused requests can be examined too.
    Put(file + ".sent", {sent, call.in_size});
    const auto result = ReadFile(file + ".result");
    auto answer = ReadFile(file);
    if (!answer && !result) return Refuse(in, EINVAL);
    std::string data = std::move(answer).value_or("");
    // Cut or filled with zeros to the size that the caller expects.
    data.resize(call.out_size);
    fuse_ioctl_out out = {};
    out.result = result ? atoi(result->c_str()) : 0;
    Reply(in, out, data);
  }

  Fd channel_;
  // Aligned because the kernel's records are read in place.
  alignas(8) char request_[65536];
};

}  // namespace

void StartBiosDevice() {
  Shell("modprobe cuse; mkdir -p /tmp/bios");
  if (fork() == 0) {
    // The device ends with the test, even if that crashes.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    Device().Serve();
    _exit(0);
  }
  // Waits up to 5 seconds for the node.
  for (int i = 0; i < 100 && access("/dev/tebobios", F_OK) != 0; i++) usleep(50'000);
  CHECK(access("/dev/tebobios", F_OK) == 0);
}
