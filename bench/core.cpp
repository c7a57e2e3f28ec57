// The core library's everyday calls beside what scripts use in their place, and what loading the libraries costs.
#include <dlfcn.h>
#include <tebocore.h>

#include "bench/measure.h"

namespace {

// Times reading and writing one setting in a temporary file, starting a program, and preloading a
// library into that program. The read comes before the writes, since it expects the first value.
// Loading comes last, because it changes LD_LIBRARY_PATH for all children started after it.
constexpr int kRounds = 201;

bool RunTrue() { return TLIBCExec("/bin/true", nullptr) == 0; }

// A program that does nothing else begins with the library.
bool RunTrueWith(const char *library) {
  // The dynamic loader reads this when a program starts, so it acts on the child and not on this
  // process. It is unset again because RunTrue also serves as the idle run, which must start
  // without the library.
  setenv("LD_PRELOAD", library, 1);
  const bool success = RunTrue();
  unsetenv("LD_PRELOAD");
  return success;
}

}  // namespace

int main() {
  std::string text, path = "/tmp/settings.XXXXXX";
  for (int i = 0; i < 200; i++) text += Format("service_%d_enabled=\"yes\"\n", i);
  // mkstemp puts the real name into path, so the pointer in settings is taken after it.
  const Fd file(mkstemp(path.data()));
  Require(file && WriteAll(file.Get(), text), path.c_str());
  const char *settings = path.c_str(), *key = "service_150_enabled";

  PrintHeading();
  Compare(
      kRounds, "read one of 200 settings", "sed -n",
      [&](int) {
        char value[8];
        return TLIBCFileGetKeyValue(settings, key, value, sizeof value, 0) == 3;
      },
      [&](int) {
        return TLIBCExec("/bin/sed", "-n", "s/^service_150_enabled=\"\\(.*\\)\"$/\\1/p", settings, nullptr) == 0;
      });
  Compare(
      kRounds, "write one of 200 settings", "sed -i",
      [&](int round) { return TLIBCFileSetKeyValue(settings, key, Format("%d", round).c_str(), nullptr) == 1; },
      [&](int round) {
        // The round is part of the value, so each round has a real change to write.
        const std::string script = Format("s/^service_150_enabled=.*/service_150_enabled=\"no %d\"/", round);
        return TLIBCExec("/bin/sed", "-i", script.c_str(), settings, nullptr) == 0;
      });
  unlink(settings);
  Compare(
      kRounds, "run a program", "system()", [](int) { return RunTrue(); }, [](int) { return system("true") == 0; });

  const std::string program = Heap<char>(realpath("/proc/self/exe", nullptr)).get();
  const std::string folder = program.substr(0, program.rfind('/')) + "/../lib", library = folder + "/libtebosdk.so";
  // What can't be loaded would be passed over and look fast.
  Require(access(library.c_str(), R_OK) == 0, library.c_str());
  Require(dlopen("libcrypto.so.3", RTLD_LAZY), "libcrypto.so.3");
  // Children find the libraries that libtebosdk.so needs in its own folder.
  setenv("LD_LIBRARY_PATH", folder.c_str(), 1);
  // RunTrue is the idle run, whose time is taken off: if the program takes 1.2 ms with the library
  // and 0.5 ms without, 0.7 ms counts.
  Compare(
      kRounds, "load libtebosdk.so", "libcrypto.so.3", [&](int) { return RunTrueWith(library.c_str()); },
      [](int) { return RunTrueWith("libcrypto.so.3"); }, RunTrue);
}
