#include "common/common.h"

#include <tebosdk/system.h>

#include "common/tmp_files.h"

constexpr char kBootSequence[] = "/tmp/boot_seq.tmp";

// The runlevel that the init system has reached: the digit after the first blank.
static int Runlevel() {
  const std::string text = RunForOutput({"/sbin/runlevel"}).text;
  const size_t blank = text.find(' ');
  return blank != std::string::npos && text[blank + 1] >= '0' && text[blank + 1] <= '6' ? text[blank + 1] - '0' : -1;
}

int TEBOSystemGetBootStep() {
  const AsRoot root;
  const int stored = ParseNumber(OwnKeyValue(kBootSequence, "STEP").value_or("")).value_or(4);
  const int step = (stored >= 1 && stored <= 4 ? stored : 4) - TLIBCFileExist("/var/tmp/startapple");
  const int runlevel = Runlevel();
  return runlevel == 0 || runlevel == 6 ? 5 : step;
}

int TEBOSystemSetBootStep(int step) {
  const AsRoot root;
  if (INVALID(step < 0 || step >= 5)) return -1;
  return SetOwnKeyValue(kBootSequence, "STEP", std::to_string(step).c_str()) ? 0 : RECORD(kErrWrite);
}
