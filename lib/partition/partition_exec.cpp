/*
 * Creates or deletes one partition as a caller's specification says. Before a creation the place
 * is cleared, and for partition 1 PartitionAddTable runs even before that. A deletion touches
 * neither and goes straight to the tool.
 */
#include "common/common.h"

#include <inttypes.h>

#include "common/run_logged.h"
#include "partition/partition_internal.h"

int PartitionExec(int operation, const char *disk, const PARTITION_SPEC *spec) {
  constexpr int kCreate = 1, kDelete = 2;
  if (!disk || !spec || (operation != kCreate && operation != kDelete)) return FAIL(kErrBadParameter, "Bad parameters");
  if (RefuseDiskInUse(disk) < 0) return -1;
  if (operation == kCreate && spec->number == 1 && PartitionAddTable(disk) < 0)
    return FAILED("Failed to partition disk %s", disk);
  // A size of 0 means the rest of the disk, here and in the -z-1 below.
  if (operation == kCreate && ClearEnds(disk, StartBehind(disk, spec->number, spec->gap), spec->size) < 0) return -1;
  Arguments command = {kPartitionTool, Format("-N%d", spec->number)};
  if (operation == kCreate) {
    command.insert(command.end(),
                   {"-uS", "-q", "-f", Format("-j%" PRIu64, spec->gap),
                    spec->size ? Format("-z%" PRIu64, spec->size) : "-z-1", Format("-t%x", spec->type), "-F"});
  } else {
    command.insert(command.end(), {"-q", "-f", "--no-reread", "-o0", "-z0", "-t0", "-F", "-D"});
  }
  command.emplace_back(disk);
  const char *log = operation == kCreate ? "/tmp/partition.%s" : "/tmp/partition_create.%s";
  const AsRoot root;
  // The two characters cut off are the %s of the pattern; creating on /dev/sda logs to
  // /tmp/partition.sda.
  const int status = RunLogged(command, (std::string(log, strlen(log) - 2) + BaseName(disk)).c_str());
  return status == 0 ? 0 : FAIL(kErrCommand, "Failed to [%s], err=%d", CommandLine(command).c_str(), status);
}
