/*
 * Asks the partitioning tool about one partition and returns its size in sectors, or a negative
 * value when the partition is not listed or its line can't be read.
 */
#include "common/common.h"

#include "partition/partition_internal.h"

int64_t RCPartitionConfigs(int number, const char *disk, uint64_t *start, uint32_t *type) {
  if (INVALID(number < 1 || !disk || !start || !type)) return -1;
  const std::string path = strncmp(disk, "/dev/", 5) == 0 ? disk : Format("/dev/%s", disk);
  const AsRoot root;
  const ToolOutput output = RunForOutput({kPartitionTool, "-l", "-uS", Format("-N%d", number), path});
  const auto fields = Split(std::string_view(output.text).substr(0, output.text.find('\n')));
  if (output.status != 0 || fields.size() < 6) return RECORD(kErrNotFound);  // device, start, end, size, type, more
  const auto first = ParseNumber<uint64_t>(fields[1]);
  const auto size = ParseNumber<int64_t>(fields[3]);
  const auto kind = ParseNumber<uint32_t>(fields[4], 16);
  // The outputs are set only once all three numbers parse, so a failure leaves the caller's
  // variables alone.
  if (!first || !size || !kind) return RECORD(kErrMalformed);
  *start = *first;
  *type = *kind;
  return *size;
}
