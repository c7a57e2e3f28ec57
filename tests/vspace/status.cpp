/*
 * Checks the text file that records which devices lie over each space, and its copy under /etc.
 * Entry turns text into a hash and back, while Read, SpaceOf and LayerOf give either the answer or
 * the error code as four hex digits, so one comparison covers both. The tests go from lookups and
 * replacement of lines to damaged or planted files, parallel writers and writes that are cut off.
 * Between them they demand that a lookup gives a device from a complete line or none.
 */
#include <sys/file.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include "tests/faults.h"

namespace {

constexpr char kStatus[] = "/tmp/vspace_layer.status", kCopy[] = "/etc/space/vspace_layer.conf";

// "SPACE:/dev/md2,FCACHE:..." as an entry.
class Entry {
 public:
  // Parsing gets the address of the pointer, not the pointer. Copying is ruled out below because
  // the destructor frees the hash.
  explicit Entry(const char *text = "") : hash(TLIBCSzHashAlloc(0)) { LayerConfEntryParse(text, &hash, nullptr); }
  ~Entry() { TLIBCSzHashFree(hash); }
  Entry(const Entry &) = delete;
  Entry &operator=(const Entry &) = delete;

  std::string Show() const {
    // The string belongs to the caller, and Heap frees it. A null result shows as "".
    const Heap<char> text(LayerConfEntryToStr(hash));
    return text ? text.get() : "";
  }

  PTLIBSZHASH hash;
};

// What the file tells of a space, or the error.
std::string Read(const char *uuid, const char *path) {
  // One of the two keys may be null: the space is then found by the other alone.
  Entry entry;
  const VSPACE_KEY key = {uuid, path};
  return LayerConfGet(kStatus, &key, &entry.hash, nullptr) == 0 ? entry.Show() : Format("%04X", TLIBCErrGet());
}

std::string SpaceOf(const char *device) {
  char path[128];
  return TEBOVSpaceLayerSpacePathGet(device, path, sizeof path) == 0 ? path : Format("%04X", TLIBCErrGet());
}

std::string LayerOf(int type, const char *reference, const char *space) {
  char path[128];
  const VSPACE_PATH_KEY key = {reference, space};
  return TEBOVSpaceLayerPathGet(type, &key, path, sizeof path) == 0 ? path : Format("%04X", TLIBCErrGet());
}

constexpr char kBoth[] =
    "SPACE:/dev/md2,FCACHE:/dev/mapper/cachedev_0,SNAPSHOT_ORG:/dev/mapper/vol1-origin,REFERENCE:/volume1";

}  // namespace

TEST("the layers of a space are written in their order, found by each of its names, and survive in a copy") {
  // REFERENCE comes last in a line and takes all that follows, so the name of lun is the whole of
  // a "b",FCACHE:/dev/sda, with its quotes, comma and colon.
  const Entry entry("REFERENCE:/volume1"),
      lun("SPACE:/dev/vg1/iscsi_0,HA:/dev/drbd:0,REFERENCE:a \"b\",FCACHE:/dev/sda");
  // entry is const, so its pointer is copied into a variable whose address the setter can take.
  // The values are set out of order on purpose: the written line must still run from SPACE over
  // the layers to REFERENCE.
  PTLIBSZHASH hash = entry.hash;
  TLIBCSzHashSetValue(&hash, "SNAPSHOT_ORG", "/dev/mapper/vol1-origin");
  TLIBCSzHashSetValue(&hash, "UUID", "not written");
  TLIBCSzHashSetValue(&hash, "FCACHE", "/dev/mapper/cachedev_0");
  TLIBCSzHashSetValue(&hash, "SPACE", "/dev/md2");
  EQUAL(LayerConfSet("a:b:c", hash), 0);
  EQUAL(LayerConfSet("lun", lun.hash), 0);
  EQUAL(Text(kStatus).find(Format("a:b:c=\"%s\"\n", kBoth)), 0);
  EQUAL(Text(kCopy), Text(kStatus));

  EQUAL(Read("a:b:c", nullptr), kBoth);
  EQUAL(Read(nullptr, "/dev/md2"), kBoth);
  // Names match as a whole: neither "/dev/md" nor "a:b" finds the space whose names begin that
  // way.
  EQUAL(Read(nullptr, "/dev/md"), "2000");
  EQUAL(Read("a:b", nullptr), "2000");
  // Its name brings no layer in.
  EQUAL(Read(nullptr, "/dev/vg1/iscsi_0"), "SPACE:/dev/vg1/iscsi_0,HA:/dev/drbd:0,REFERENCE:a \"b\",FCACHE:/dev/sda");
  EQUAL(LayerOf(VSPACE_FCACHE, nullptr, "/dev/vg1/iscsi_0"), "2000");
  EQUAL(SpaceOf("/dev/mapper/vol1-origin"), "/dev/md2");
  EQUAL(SpaceOf("/dev/drbd:0"), "/dev/vg1/iscsi_0");
  // The device occurs in the file, but only inside a LUN's name.
  EQUAL(SpaceOf("/dev/sda"), "0600");
  const Entry likeDevice("SPACE:/dev/vg1/iscsi_1,FCACHE:/dev/mapper/cachedev_1,REFERENCE:/dev/md3");  // a LUN's name
  EQUAL(LayerConfSet("other lun", likeDevice.hash), 0);
  EQUAL(SpaceOf("/dev/md3"), "0600");
  EQUAL(LayerConfDelete("other lun", 0), 0);
  EQUAL(LayerOf(VSPACE_FCACHE, "/volume1", nullptr), "/dev/mapper/cachedev_0");
  EQUAL(LayerOf(VSPACE_HA, nullptr, "/dev/vg1/iscsi_0"), "/dev/drbd:0");
  // Two different errors: "2000" for a known space without this layer, "0600" for a name that no
  // line has.
  EQUAL(LayerOf(VSPACE_HA, "/volume1", nullptr), "2000");
  EQUAL(LayerOf(VSPACE_HA, "/volume2", nullptr), "0600");
  EQUAL(LayerOf(8, "/volume1", nullptr), "0D00");

  // A space has one line, also when its UUID has changed, and without layers none.
  const Entry neighbour("SPACE:/dev/md22,HA:/dev/drbd1,REFERENCE:/volume22");
  EQUAL(LayerConfSet("g:h:i", neighbour.hash), 0);
  // Same path under a new UUID, so the line of a:b:c must go. The neighbour's /dev/md22 begins
  // with /dev/md2 and has to stay.
  EQUAL(LayerConfSet("d:e:f", entry.hash), 0);
  EQUAL(Read("g:h:i", nullptr), neighbour.Show());
  EQUAL(LayerConfDelete("g:h:i", 0), 0);
  EQUAL(Read("a:b:c", nullptr), "2000");
  EQUAL(LayerConfSet("a:b:c", entry.hash), 0);
  const Entry bare("SPACE:/dev/md2,REFERENCE:/volume1");
  // An entry with only SPACE and REFERENCE has no layers to record, so setting it removes the
  // line.
  EQUAL(LayerConfSet("a:b:c", bare.hash), 0);
  EQUAL(Read(nullptr, "/dev/md2"), "2000");
  EQUAL(LayerConfDelete("lun", 0), 0);
  EQUAL(Text(kStatus), "");
  CHECK(!Text(kCopy).empty());  // it keeps the layers of a space that is only taken down
  EQUAL(LayerConfDelete(nullptr, 1), 0);
  EQUAL(Read("lun", nullptr), "2000");
  EQUAL(LayerConfSet("a:b:c", bare.hash), 0);  // there is nothing to remove
}

TEST("a damaged or foreign status file brings no wrong device") {
  // Each text is searched for /dev/md2. An opened quote must be closed: the line cut at SNAP gives
  // nothing, but with its quote and newline it keeps HA and drops just the piece that has no
  // colon. Values without quotes and blanks around the key are accepted.
  const struct {
    const char *text, *found;
  } cases[] = {
      {"", "2000"},
      {"a=\"SPACE:/dev/md2\"\n", "2000"},
      {"a=\"SPACE:/dev/md2,FCACHE:/dev/mapper/cache", "2000"},
      {"a=\"SPACE:/dev/md2,FCACHE\"\n", "2000"},
      {"a=\n=\"\n\"\n\n===\na\n", "2000"},
      {"a=\"SPACE:/dev/md22,HA:/dev/drbd0\"\n", "2000"},
      {"a=\"SPACE:/dev/md2,HA:/dev/drbd0,SNAP", "2000"},
      {"a=\"SPACE:/dev/md2,HA:/dev/drbd0,SNAP\"\n", "SPACE:/dev/md2,HA:/dev/drbd0"},
      {"a=SPACE:/dev/md2,HA:/dev/drbd0\n", "SPACE:/dev/md2,HA:/dev/drbd0"},
      {"\na=\"x\"\n b = \"SPACE:/dev/md2,HA:/dev/drbd0\" \n", "SPACE:/dev/md2,HA:/dev/drbd0"},
  };
  for (const auto &damaged : cases) {
    Put(kStatus, damaged.text);
    EQUAL(Read(nullptr, "/dev/md2"), damaged.found);
  }
  // A path that doesn't fit is none.
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/md2");
  // The HA path is 205 characters long and must give an error and an empty topPath, not a
  // shortened device name.
  Put(kStatus, "a=\"SPACE:/dev/md2,HA:/dev/" + std::string(200, 'x') + ",REFERENCE:/volume1\"\n");
  EQUAL(TEBOVSpaceInfoCheck(&space), -1);
  EQUAL(space.topPath, "");

  Put(kStatus, Format("a=\"%s\"\n", kBoth));
  EQUAL(TEBOVSpaceInfoCheck(&space), 0);
  EQUAL(space.topPath, "/dev/mapper/vol1-origin");
  // Anybody may put a file or a link there.
  CHECK(chown(kStatus, 1000, 1000) == 0);
  // A file owned by user 1000 counts as if no layers were recorded: the call succeeds, and
  // topPath, filled a moment ago, is emptied.
  EQUAL(TEBOVSpaceInfoCheck(&space), 0);
  EQUAL(space.topPath, "");
  Put("/etc/precious", "precious");
  Shell("ln -sf /etc/precious /tmp/vspace_layer.status; ln -sf /etc/precious /tmp/vspace_layer.lock");
  const Entry entry(kBoth);
  // Must succeed without writing through either link: /etc/precious keeps its text, and the status
  // path then holds the layers.
  EQUAL(LayerConfSet("a", entry.hash), 0);
  EQUAL(Text("/etc/precious"), "precious");
  EQUAL(Read("a", nullptr), kBoth);
  const Entry hostile("SPACE:/dev/md2,REFERENCE:/volume1\nb=\"SPACE:/dev/md3\"");
  PTLIBSZHASH hash = hostile.hash;
  // With a layer in the entry the line would really be written. Without one the call would only
  // remove a line and could succeed, whatever the name holds.
  TLIBCSzHashSetValue(&hash, "HA", "/dev/drbd0");
  EQUAL(LayerConfSet("a", hash), -1);
  EQUAL(LayerConfSet("a=\"\"\nb", entry.hash), -1);
  // The name is harmless again, so the comma in the device's path is the only reason left to
  // refuse the entry.
  TLIBCSzHashSetValue(&hash, "REFERENCE", "/volume1");
  TLIBCSzHashSetValue(&hash, "HA", "/dev/drbd0,SNAPSHOT_ORG:/dev/sda");
  EQUAL(LayerConfSet("a", hash), -1);
  EQUAL(Read("a", nullptr), kBoth);
}

TEST("many writers lose no line of the layer status, and none waits for one that died") {
  constexpr int kWriters = 8, kLines = 5;
  for (int writer = 0; writer < kWriters; writer++) {
    // Only the parent goes on forking; a child always leaves through _exit below.
    if (fork() != 0) continue;
    for (int line = 0; line < kLines; line++) {
      // Serves as UUID and path at once, for example "3-4", because two writers with the same path
      // would replace each other's line.
      const std::string uuid = Format("%d-%d", writer, line);
      const Entry entry(("SPACE:" + uuid + ",HA:/dev/drbd0").c_str());
      if (LayerConfSet(uuid.c_str(), entry.hash) < 0) _exit(1);
    }
    // The child exits with the lock still held. The kernel drops a flock when the last descriptor
    // closes, so the other writers must get on.
    FILE *lock = nullptr;
    _exit(LayerConfLock(LOCK_EX, &lock) == 0 && lock ? 0 : 1);
  }
  for (int status, i = 0; i < kWriters; i++) {
    wait(&status);
    EQUAL(status, 0);
  }
  // 8 writers with 5 lines each make 40, and a lost update would show as a smaller count.
  EQUAL(Shell("grep -c drbd0 /tmp/vspace_layer.status"), Format("%d\n", kWriters * kLines));
  EQUAL(Text(kCopy), Text(kStatus));
}

TEST("a change of the layer status that is refused or cut off leaves the old layers or the new ones") {
  const Entry before("SPACE:/dev/md2,HA:/dev/drbd0,REFERENCE:/volume1"), after(kBoth);
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(
        fault, [&] { return LayerConfSet("a", before.hash) == 0 && LayerConfSet("a", after.hash) == 0; },
        [&](bool hasEnded, bool isDone) {
          const std::string now = Read("a", nullptr);
          if (isDone) EQUAL(Text(kCopy), Text(kStatus));
          // Once the work is reported done, only the new layers are right. Before that the old
          // ones, or none if the first write was hit, are fine too, but never a mixture.
          CHECK(now == after.Show() || (now == before.Show() && !isDone) || (now == "2000" && !isDone));
          // Only a kill may keep the work from returning; a refused write has to come back as an
          // error.
          CHECK(hasEnded || fault == kKilled);
          // The next round must start without a line, or it could mistake the result of this one
          // for its own.
          Shell("rm -f /tmp/vspace_layer.status");
        },
        1);
  }
}
