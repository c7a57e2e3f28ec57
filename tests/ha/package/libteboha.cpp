// A high-availability package as the library loads one, for a pair that always runs. This is its active node unless there is a
// /tmp/passive. Each entry writes down how it was called, and at which priority.
#include <tebosdk/api.h>
#include <tebosdk/ha.h>

#include "base/replace.h"

namespace {

// A null text is shown as NULL, while a null record goes to the overload for pointers and is shown
// as 0. That overload prints the address itself, so a test can pass 5 as a record and find "5"
// again; nothing is read through it.
std::string Show(const char *text) { return text ? text : "NULL"; }
std::string Show(std::integral auto number) { return std::to_string(number); }
std::string Show(const void *record) { return std::to_string(reinterpret_cast<intptr_t>(record)); }

template <class... Arguments>
int Called(const char *entry, Arguments... arguments) {
  int nice = 0, io = 0, score = 0, old = 0;
  // The priority is read while the entry runs, since the caller may have put it back by the time a
  // test can look.
  TEBOHAGetPriority(&nice, &io, &score, &old);
  // The fold puts a space before each argument: HACheckRemoteHdd with 1, 2 and 3 gives
  // "HACheckRemoteHdd 1 2 3".
  ReplaceFile("/tmp/entry", (entry + ... + (' ' + Show(arguments))));
  ReplaceFile("/tmp/priority", Format("nice %d, io %#x, oom %d", nice, io, score));
  // 7 is neither the 0 nor the -1 that a hook gives without a package, so it can only have come
  // from here.
  return 7;
}

}  // namespace

using Word = intptr_t;
using Record = const void *;

TEBO_API_BEGIN

int HAIsRunning() { return 1; }
// The file is looked for at every call, so a test can turn the node passive after the library has
// been loaded.
int HAIsActive() { return access("/tmp/passive", F_OK) != 0; }

int HACheckRemoteHdd(Word a, Word b, Word c) { return Called(__func__, a, b, c); }
int HACheckRemoteMemorySize(Word a) { return Called(__func__, a); }
int HACheckRemoteSpace(Word a, Word b) { return Called(__func__, a, b); }
int HADataScrubbingReq(Word space, const char *text, int flag) { return Called(__func__, space, text, flag); }
void HAGetOverviewStatus(Word a, Word b) { Called(__func__, a, b); }
// The name is filled in first, and the result is that of Called. The record of the call has the
// size of the buffer but not its address, which no test could predict.
int TEBODrbdNameGet(Record space, char *name, size_t size) {
  return CopyText(name, size, "drbd0"), Called(__func__, space, size);
}
int TEBOHAChkPassiveSSDCache(Word a, Word b, Word c) { return Called(__func__, a, b, c); }
int TEBOHADrbdLoad(Record space, const char *device, char *name, size_t size) {
  return CopyText(name, size, "drbd0"), Called(__func__, space, device, size);
}
int TEBOHADrbdUnload(Record space) { return Called(__func__, space); }
int TEBOHADumpDiskConf(Record space, Record disks) { return Called(__func__, space, disks); }
int TEBOHAFlashcacheCreate(Word a, Word b) { return Called(__func__, a, b); }
int TEBOHAFlashcacheDoSysctlSet(Word a, Word b, Word c, Word d) { return Called(__func__, a, b, c, d); }
int TEBOHAFlashcacheRemove(Word a, Word b) { return Called(__func__, a, b); }
int TEBOHAFlashcacheRepair(Word a) { return Called(__func__, a); }
// The result, 2^40 + 7, doesn't fit in 32 bits, so a hook that passed it on through an int would
// lose the upper part.
uint64_t TEBOHAGetPartitionSize(const char *disk, int partition) {
  return (uint64_t{1} << 40) + static_cast<unsigned int>(Called(__func__, disk, partition));
}
uint64_t TEBOHAGetRemoteSSDCachePartOffset(const char *disk) {
  return (uint64_t{1} << 40) + static_cast<unsigned int>(Called(__func__, disk));
}
int TEBOHAIsHybrid(Word a, Word b) { return Called(__func__, a, b); }
int TEBOHASpaceCreate(Record space, const char *device) { return Called(__func__, space, device); }
int TEBOHASpaceDelete(Record space) { return Called(__func__, space); }
int TEBOHASpaceExpandAdddisk(Record request) { return Called(__func__, request); }
int TEBOHASpaceExpandResize(Record space, const char *device) { return Called(__func__, space, device); }
int TEBOHASpaceExpandUnalloc(Record request) { return Called(__func__, request); }
int TEBOHASpaceMetaSet(Word a) { return Called(__func__, a); }
int TEBOHASpaceRepair(Record space) { return Called(__func__, space); }
int TEBOHASpaceRepairRes(int result) { return Called(__func__, result); }
int TEBOHASpaceUnusedUndeploy(Record unused) { return Called(__func__, unused); }
int TEBOHAUpgradeHandle(Word a) { return Called(__func__, a); }

TEBO_API_END
