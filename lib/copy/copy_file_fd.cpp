#include "common/common.h"

#include <sys/sendfile.h>
#include <tebosdk/copy.h>

namespace {

constexpr uint64_t kLargestStep = 8 << 20;

int ErrorCode() {
  switch (errno) {
    case EIO:
    case EBADF:
      return kErrNotFound;
    case ENXIO:
      return kErrDevice;
    case EFAULT:
      return kErrPermission;
    case EHOSTDOWN:
      return kErrHostDown;
    case ENOSPC:
      return kErrNoSpace;
    case EDQUOT:
      return kErrQuota;
    default:
      return kErrStep;
  }
}

class Transfer {
 public:
  Transfer(int from, int to, uint64_t size) : from_(from), to_(to) {
    if (size <= 4096) return;
    // Holes are looked for only where there must be some, and left only where the target has nothing yet.
    struct stat source {};
    struct stat target {};
    sparse_ = fstat(from, &source) == 0 && S_ISREG(source.st_mode) && source.st_blocks < source.st_size / 512 &&
              fstat(to, &target) == 0 && S_ISREG(target.st_mode) && target.st_size <= lseek(to, 0, SEEK_CUR) &&
              !(fcntl(to, F_GETFL) & O_APPEND);  // all that is written goes to its end, wherever it stands
    size_ = source.st_size;
  }

  // Copies up to `size` bytes, or passes over a hole of up to `left`. How many they were, 0 at the source's end; -1.
  int64_t Step(uint64_t size, uint64_t left) {
    if (!sparse_) return CopyData(static_cast<size_t>(size));
    const off_t here = lseek(from_, 0, SEEK_CUR);
    if (here >= dataEnd_) {
      off_t data = lseek(from_, here, SEEK_DATA);
      if (data < 0) data = errno == ENXIO ? size_ : here;  // ENXIO: a hole up to the end
      if (data > here) {
        const auto hole = static_cast<off_t>(std::min(left, static_cast<uint64_t>(data - here)));
        return PassHole(here, hole, data >= size_ || static_cast<uint64_t>(hole) == left);
      }
      dataEnd_ = lseek(from_, here, SEEK_HOLE);
      if (dataEnd_ < 0) dataEnd_ = size_;
      lseek(from_, here, SEEK_SET);
    }
    return dataEnd_ > here ? CopyData(static_cast<size_t>(std::min<off_t>(dataEnd_ - here, static_cast<off_t>(size))))
                           : 0;
  }

 private:
  int64_t PassHole(off_t here, off_t length, bool isLast) {
    const off_t end = lseek(to_, length, SEEK_CUR);
    // The file becomes longer with what is written next. At its end it does so at once: a power cut would leave a copy of the right
    // size without its data, were that not on the disk.
    if (end < 0 || (isLast && ((hasData_ && fdatasync(to_) != 0) || ftruncate(to_, end) != 0)) ||
        lseek(from_, here + length, SEEK_SET) < 0)
      return FAIL(ErrorCode(), "Unable to writefile, errno=%d(%m)", errno);
    return length;
  }

  int64_t CopyData(size_t size) {
    hasData_ = true;
    const ssize_t sent = sendfile(to_, from_, nullptr, size);
    if (sent >= 0) return sent;
    // What the kernel can't pass on by itself goes through a buffer, and a real failure shows again there.
    if (!buffer_) buffer_.reset(static_cast<char *>(malloc(kLargestStep)));
    if (!buffer_) return RECORD(kErrNoMemory);
    ssize_t count;
    do count = read(from_, buffer_.get(), size);
    while (count < 0 && errno == EINTR);
    if (count < 0) return FAIL(ErrorCode(), "Unable to readfile, errno=%d(%m)", errno);
    if (TEBOWriteFileFd(to_, buffer_.get(), static_cast<size_t>(count)) != count)
      return FAIL(ErrorCode(), "Unable to writefile, errno=%d(%m)", errno);
    return count;
  }

  int from_, to_;
  bool sparse_ = false, hasData_ = false;
  off_t size_ = 0, dataEnd_ = 0;
  Heap<char> buffer_;
};

}  // namespace

ssize_t TEBOWriteFileFd(int fd, const void *buffer, size_t length) {
  return WriteAll(fd, {static_cast<const char *>(buffer), length}) ? static_cast<ssize_t>(length) : -1;
}

int TEBOCopyFileFdEx(int from, int to, uint64_t size, TEBO_COPY_PROGRESS progress, TEBO_COPY_CANCELLED cancelled,
                     TEBOCopyArgsEx *steps) {
  if (INVALID(from < 0 || to < 0)) return -1;
  Transfer transfer(from, to, size);
  uint64_t step = 0;
  for (uint64_t done = 0; done < size; done += step) {
    if (cancelled && cancelled()) return RECORD(kErrCancelled);
    uint64_t wanted = steps && steps->GetReadSize ? steps->GetReadSize(step, done) : 0;
    if (wanted == 0 || wanted > kLargestStep) wanted = kLargestStep;
    const int64_t copied = transfer.Step(std::min(wanted, size - done), size - done);
    if (copied <= 0) return static_cast<int>(copied);
    step = static_cast<uint64_t>(copied);
    if (progress) progress(step, done + step);
  }
  return 0;
}

int TEBOCopyFileFd(int from, int to, uint64_t size, TEBO_COPY_PROGRESS progress, TEBO_COPY_CANCELLED cancelled) {
  return TEBOCopyFileFdEx(from, to, size, progress, cancelled, nullptr);
}
