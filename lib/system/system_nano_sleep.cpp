#include "common/common.h"

#include <tebosdk/system.h>
#include <time.h>

int TEBOSystemNanoSleep(int retries, double seconds) {
  if (!(seconds > 0)) return -1;
  const auto whole = static_cast<time_t>(seconds);
  const timespec time = {whole, static_cast<long>((seconds - static_cast<double>(whole)) * 1e9)};
  for (int interruptions = 0; nanosleep(&time, nullptr) != 0; interruptions++)
    if (errno != EINTR || interruptions >= retries) return -1;
  return 0;
}
