/*
 * Stands in for ioctl() in the whole program: HDIO_DRIVE_CMD goes to the function that a test has
 * set, the rest to the kernel by a raw system call, since calling ioctl() would lead back here.
 */
#include "tests/machine/played_disk.h"

#include <errno.h>
#include <linux/hdreg.h>
#include <stdarg.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

static std::function<bool(const uint8_t *, uint8_t *)> played;

void PlayDisk(std::function<bool(const uint8_t *registers, uint8_t *data)> answer) { played = std::move(answer); }

// The library's calls come here instead of the C library.
extern "C" __attribute__((visibility("default"))) int ioctl(int fd, unsigned long request, ...) noexcept {
  va_list arguments;
  va_start(arguments, request);
  void *argument = va_arg(arguments, void *);
  va_end(arguments);
  if (!played || request != HDIO_DRIVE_CMD) return static_cast<int>(syscall(SYS_ioctl, fd, request, argument));
  auto *registers = static_cast<uint8_t *>(argument);
  // The data begin behind the four register bytes. A refusal looks like a command that failed: -1
  // with EIO.
  return played(registers, registers + 4) ? 0 : (errno = EIO, -1);
}
