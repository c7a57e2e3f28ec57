// Large writes to a volume through its SSD cache against those to one without. It runs in the emulated machine, whose second
// disk is the SSD.
#include <sys/mount.h>
#include <teboflashcache.h>
#include <tebosdk/steps/vspace.h>

#include "bench/measure.h"

namespace {

// Makes one ext4 volume on a write-back cache layer and one on a bare disk, then times the same
// synced write to each. main goes the way of a real start: it creates the cache, makes the file
// system on the layer, stores the configuration, unloads and loads the cache, and only then
// mounts.
template <class Function>
Function *Find(const char *name) {
  // A static in a template belongs to one instantiation, so each function type has a handle of its
  // own.
  static void *library = nullptr;
  void *function = MyDlOpen(&library, "libteboflashcache.so", name);
  Require(function, name);
  return reinterpret_cast<Function *>(function);
}
#define CACHE(name) Find<decltype(TEBOFlashCache##name)>("TEBOFlashCache" #name)

void MakeVolume(const char *device, const char *folder) {
  // Without lazy_itable_init=0 the kernel would go on zeroing inode tables after the mount, and
  // those writes would fall into the measurement.
  Require(TLIBCExec("/sbin/mkfs.ext4", "-q", "-E", "lazy_itable_init=0", device, nullptr) == 0, "mkfs");
  mkdir(folder, 0755);
}

bool WriteFile(const char *folder) {
  static const std::string part(1 << 20, 'w');
  // There is no O_TRUNC: from the second round on, the blocks of the first are overwritten.
  const Fd file = Open(Format("%s/file", folder).c_str(), O_WRONLY | O_CREAT);
  bool isWritten = true;
  for (int i = 0; i < 64; i++) isWritten = isWritten && WriteAll(file.Get(), part);
  // Without fsync the time would mostly be that of filling the page cache.
  return isWritten && fsync(file.Get()) == 0;
}

}  // namespace

int main() {
  char space[] = "/dev/sda", ssd[] = "/dev/sdb", uuid[] = "bench", volume[] = "/volume1", layer[128];
  FLASHCACHE_CREATE_REQ request = {};
  request.cacheDevice = ssd;
  request.spaceDevice = space;
  request.mode = SSD_CACHE_MODE_BACK;
  FLASHCACHE_CONFIG config = {};
  config.cacheDevice = ssd;
  config.spaceUuid = uuid;
  config.reference = volume;
  config.mode = SSD_CACHE_MODE_BACK;
  mkdir("/usr/tebo", 0755), mkdir("/usr/tebo/etc", 0755);
  Require(CACHE(Create)(&request, layer, sizeof layer) == 0, "cache");
  MakeVolume(layer, volume);
  // As after a start.
  Require(CACHE(ConfigSet)(&config) == 0 && CACHE(Unload)(layer) == 0 &&
              CACHE(Load)(ssd, space, layer, sizeof layer) == 0 && mount(layer, volume, "ext4", 0, nullptr) == 0,
          "volume with a cache");
  MakeVolume("/dev/sdc", "/volume2");
  Require(mount("/dev/sdc", "/volume2", "ext4", 0, nullptr) == 0, "volume without one");
  Compare(
      9, "64 MiB through an SSD cache", "without one", [](int) { return WriteFile("/volume1"); },
      [](int) { return WriteFile("/volume2"); });
}
