#include "common/common.h"

#include <arpa/inet.h>
#include <sys/time.h>
#include <time.h>

#include "iscsipool/iscsipool_internal.h"

int TEBOiSCSIVAAIChecksumCalculate(const void *bytes, uint32_t length, int flags, uint32_t *checksum) {
  constexpr uint32_t kPolynomial = 0x82F63B78;
  if (!bytes || !checksum) return FAIL(kErrBadParameter, "Bad parameters");
  uint32_t sum = flags & 1 ? UINT32_MAX : ~*checksum;
  for (const auto *byte = static_cast<const uint8_t *>(bytes); length-- > 0; byte++) {
    sum ^= *byte;
    for (int bit = 0; bit < 8; bit++) sum = sum >> 1 ^ (sum & 1 ? kPolynomial : 0);
  }
  *checksum = ~sum;
  return 0;
}

int TEBOiSCSIVAAIMetaFileRW(void *bytes, FILE *file, uint64_t offset, uint32_t size, int write) {
  if (!file || !bytes || size == 0)
    return FAIL(kErrBadParameter, "Bad parameters, fp %p buf %p size %u", static_cast<void *>(file), bytes, size);
  if (fseeko(file, static_cast<off_t>(offset), SEEK_SET) != 0) return FAIL(kErrSeek, "failed to fseek errno=%m");
  if (write)
    return fwrite(bytes, size, 1, file) == 1 && fflush(file) == 0 ? 0 : FAIL(kErrWrite, "failed to fwrite errno=%m");
  return fread(bytes, size, 1, file) == 1 ? 0 : FAIL(kErrRead, "failed to fread errno=%m");
}

int TEBOiSCSIVAAIUUIDGen(char *text, int size) {
  if (!text || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  struct timeval now {};
  gettimeofday(&now, nullptr);
  ISCSI_UUID uuid;
  TEBOiSCSINameSpace(&uuid);
  uuid.time_low = htonl(uuid.time_low);
  uuid.time_mid = htons(uuid.time_mid);
  uuid.time_hi_and_version = htons(uuid.time_hi_and_version);
  ISCSI_MD5_CTX context;
  TEBOiSCSIMD5Init(&context);
  TEBOiSCSIMD5Update(&context, &uuid, sizeof uuid);
  char moment[128] = {};
  ctime_r(&now.tv_sec, moment);
  TEBOiSCSIMD5Update(&context, moment, sizeof moment);
  snprintf(moment, sizeof moment, "%06ld", static_cast<long>(now.tv_usec));
  TEBOiSCSIMD5Update(&context, moment, sizeof moment);
  uint8_t hash[16];
  TEBOiSCSIMD5Final(hash, &context);
  TEBOiSCSIFormatUUIDV3V5(&uuid, hash, 3);
  TEBOiSCSIUUID2String(text, size, uuid);
  return 0;
}

int PoolBlock::Write(FILE *file, uint64_t offset) {
  uint32_t checksum;
  Put(0, uint32_t{0});
  TEBOiSCSIVAAIChecksumCalculate(bytes_, sizeof bytes_, 1, &checksum);
  Put(0, checksum);
  return TEBOiSCSIVAAIMetaFileRW(bytes_, file, offset, sizeof bytes_, 1);
}

int TEBOiSCSIVAAIEPHeadFillup(const void * /*unused*/, FILE *file, const uint8_t id[16], int kind) {
  constexpr size_t kIdSize = 16;
  if (!file) return FAIL(kErrBadParameter, "Bad parameters");
  char own[kIdSize] = {};
  if (!id && TEBOiSCSIVAAIUUIDGen(own, sizeof own) < 0) return -1;
  PoolBlock head;
  head.Put(4, 0x00010000U).Put(8, 0x18140633U).Put(12, 0x08862552U).Put(16, static_cast<uint32_t>(kind));
  for (size_t byte = 0; byte < kIdSize; byte++) head.Put(20 + byte, id ? id[byte] : static_cast<uint8_t>(own[byte]));
  head.Put(36, static_cast<uint32_t>(kPoolHead)).Put(44, static_cast<uint32_t>(time(nullptr)));
  return head.Write(file, 0);
}

int PoolFillFile(const std::string &path, int kind, const uint8_t *id, const std::vector<PlacedBlock> &blocks,
                 Place caller) {
  Fd open = Open(path.c_str(), O_RDWR | O_NOFOLLOW);
  const File file(open ? fdopen(open.Get(), "r+") : nullptr);
  if (!file) return FAIL_AT(caller, kErrOpen, "failed to fopen %s, errno=%m", path.c_str());
  const int number = open.Release();
  for (PlacedBlock block : blocks)
    if (block.block.Write(file.get(), block.offset) < 0)
      return FAILED("failed to write the metadata of %s", path.c_str());
  if (fsync(number) != 0 || TEBOiSCSIVAAIEPHeadFillup(nullptr, file.get(), id, kind) < 0 || fsync(number) != 0)
    return FAIL_AT(caller, kErrWrite, "Fail to fillup meta data in EP head: %s, errno=%m", path.c_str());
  return 0;
}
