/*
 * Makes file systems with the mkfs tools and wipes the start of a device. TEBOFSMKFSOptGet chooses
 * the options for a type and MakeCommand builds the command from them. FSCreate runs it while a
 * progress file is kept, for which DoneOf turns the tool's output into a number out of 3000;
 * TEBOFSMKExternalFS runs it without one.
 */
#include "common/common.h"

#include "common/run_with_input.h"
#include "fs/fs_internal.h"

namespace {

// The options are one text that is split into arguments, so no value in it may contain a
// separator. The type is an index into rgszFsType: both callers get the options first, which
// refuses unknown types.
Arguments MakeCommand(const char *device, int type, const char *options) {
  Arguments command = {std::string("/sbin/mkfs.") + rgszFsType[type]};
  for (const std::string_view option : Split(std::string_view(options))) command.emplace_back(option);
  command.emplace_back(device);
  return command;
}

// The tool for ext passes three stages, each of which tells how far it is, "Writing inode tables: 11/80", and then writes
// over the numbers: how much of 3000 is done.
unsigned int DoneOf(const std::string &output) {
  constexpr unsigned int kStage = 1000;
  unsigned int stage = 0;
  size_t start = 0;
  for (const char *title : {"Discarding device blocks:", "Writing inode tables:", "Writing superblocks"}) {
    // Each search starts at the last title found, which keeps the stages in order. A title that is
    // missing, as when nothing is discarded, is passed over.
    const size_t found = output.find(title, start);
    if (found == std::string::npos) continue;
    start = found;
    // The titles are told apart by one letter: the first is 'D' for discarding, and the one at
    // index 8 is 'i' in "Writing inode" but 's' in "Writing superblocks".
    stage = title[0] == 'D' ? 0 : title[8] == 'i' ? 1 : 2;
  }
  const size_t slash = output.rfind('/');
  unsigned long long done = 0, total = 0;
  // A slash before the current title belongs to an earlier stage, so this one has no numbers yet
  // and counts from its beginning.
  if (slash == std::string::npos || slash < start) return stage * kStage;
  // Steps back over the digits before the slash. If nothing else precedes them, npos plus 1 wraps
  // to 0, the start of the output.
  const size_t number = output.find_last_not_of("0123456789", slash - 1) + 1;
  if (sscanf(output.c_str() + number, "%llu/%llu", &done, &total) != 2 || total == 0) return stage * kStage;
  // "Writing inode tables: 11/80" gives 1000 + 11 * 1000 / 80 = 1137. If the output is cut off at
  // "11/8", min keeps the stage from exceeding its 1000.
  return stage * kStage + static_cast<unsigned int>(std::min(done, total) * kStage / total);
}

// Runs the tool, and keeps the file that FSMkfsStatusGet reads.
int RunWithProgress(const Arguments &command, const char *device) {
  const std::string path = ProgressPath("mkfs", device);
  WriteProgress(path, "0/3000");
  const auto tell = [&path](const std::string &output) { WriteProgress(path, Format("%u/3000", DoneOf(output))); };
  const int status = RunWatched(command, tell).status;
  // Without numbers the last stage stays at 2000, so the end has to be written here. After a
  // failure the last value remains.
  if (status == 0) WriteProgress(path, "3000/3000");
  return status;
}

}  // namespace

int TEBOFSMKFSOptGet(int type, char *options, int size) {
  const AsRoot root;
  if (!options || size < 1) return RECORD(kErrBadParameter);
  std::string text;
  if (type == FS_VFAT) {
    text = "-F 32";
  } else if (type == FS_EXT3 || type == FS_EXT4) {
    text = "-F";
  } else if (type == FS_BTRFS) {  // labelled with the day and the system that made it
    const time_t now = time(nullptr);
    tm utc;
    char day[16] = "";
    if (gmtime_r(&now, &utc)) strftime(day, sizeof day, "%Y.%m.%d", &utc);
    const auto build = KeyValue("/etc.defaults/VERSION", "buildnumber");
    if (!build) LOG(LOG_ERR, "Failed to get PXM version");
    // The label has at most 10 + 1 + 15 = 26 characters. With "-f -L " that makes 32, which fits
    // the 64 bytes of the callers here. Without a build number it ends in the dash.
    text = std::string("-f -L ") + day + '-' + build.value_or("").substr(0, 15);
  } else {
    return FAIL(kErrFsNotSupported, "Type:%d mkfs option failed.", type);
  }
  return CopyText(options, static_cast<size_t>(size), text) ? 0 : RECORD(kErrBufferTooSmall);
}

int FSCreate(const char *device, int type) {
  const AsRoot root;
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  if (type != FS_EXT3 && type != FS_EXT4 && type != FS_BTRFS)
    return FAIL(kErrFsNotSupported, "Unsupported file system: %d", type);
  char options[64];
  if (TEBOFSMKFSOptGet(type, options, sizeof options) < 0) return FAILED("TEBOFSMKFSOptGet failed. fs type:%d", type);
  setsid();  // it goes on when the caller's session ends
  const Arguments command = MakeCommand(device, type, options);
  return RunWithProgress(command, device) == 0 ? 0
                                               : FAIL(kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
}

int TEBOFSMKExternalFS(const char *device, int type) {
  const AsRoot root;
  // Only the upper bound is checked here; a negative type is refused by TEBOFSMKFSOptGet, before
  // it could serve as an index.
  if (!device || type >= FS_TYPE_COUNT)
    return FAIL(kErrBadParameter, "bad parameter, device:%s, type:%d", device ? device : "(null)", type);
  char options[64];
  if (TEBOFSMKFSOptGet(type, options, sizeof options) < 0) return FAILED("TEBOFSMKFSOptGet failed. fs type:%d", type);
  const Arguments command = MakeCommand(device, type, options);
  const int status = Run(command);
  return status == 0 ? 0
                     : FAIL(kErrCommand, "mkfs failed!!, szCmd=[%s], errno=[%d]", CommandLine(command).c_str(), status);
}

int TEBOFSDelete(const char *device) {
  const AsRoot root;
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  const Fd disk = Open(device, O_WRONLY | O_EXCL);  // a device in use refuses that
  // Clears the first MiB, where the main superblocks of ext and btrfs lie; what follows stays.
  // fsync brings write errors to light that would otherwise come after the return.
  if (!disk || !WriteAll(disk.Get(), std::string(1 << 20, '\0')) || fsync(disk.Get()) != 0)
    return FAIL(disk ? kErrWrite : kErrOpen, "Failed to clear %s, errno=%m", device);
  return 0;
}
