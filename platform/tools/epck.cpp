// Stands in for the appliance's tool that checks extent pools: epck --vaaick log
//
// The journal is consistent when each block of its head has its checksum.
#include <string.h>
#include <tebosdk/iscsipool.h>

#include <string>

static bool IsWhole(FILE *journal, uint64_t offset) {
  uint8_t block[64];
  uint32_t stored, checksum;
  if (TEBOiSCSIVAAIMetaFileRW(block, journal, offset, sizeof block, 0) != 0) return false;
  memcpy(&stored, block, sizeof stored);
  memset(block, 0, sizeof stored);
  return TEBOiSCSIVAAIChecksumCalculate(block, sizeof block, 1, &checksum) == 0 && checksum == stored;
}

int main(int count, char **arguments) {
  constexpr int kUsage = 2, kDamaged = 1;
  if (count != 3 || strcmp(arguments[1], "--vaaick") != 0 || strcmp(arguments[2], "log") != 0) return kUsage;
  char folder[4096];
  if (TEBOiSCSIConfJournalRootPathGet(folder, sizeof folder, 0) != 0) return kDamaged;
  FILE *journal = fopen((std::string(folder) + "/EP_JNL").c_str(), "re");
  if (!journal) return kDamaged;
  for (const uint64_t offset : {0, 64, 4096, 4160})
    if (!IsWhole(journal, offset)) return kDamaged;
  return 0;
}
