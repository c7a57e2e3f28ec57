#include "common/common.h"

#include <time.h>

#include "pushservice/pushservice_internal.h"

// The server says how long to wait. An alert can't wait for days, whatever it says.
static constexpr int64_t kLongestPause = 3600;

void CheckSendingInterval() {
  const AsRoot root;
  const auto number = [](const char *key) { return ParseNumber<int64_t>(KeyValue(kSettings, key).value_or("")); };
  const int64_t now = time(nullptr);
  const int64_t last =
      std::min(number("pushservice_last_sending_time").value_or(0), now);  // the clock may have gone back
  const int64_t pause = std::min(number("pushservice_sending_interval").value_or(0), kLongestPause);
  Pause(std::max<int64_t>(pause - (now - last), 0) * 1'000'000);
}
