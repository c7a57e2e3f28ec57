#include "common/common.h"

#include <time.h>

#include "pushservice/pushservice_internal.h"

void CheckSendingInterval() {
  const auto number = [](const char *key) { return ParseNumber<int64_t>(KeyValue(kSettings, key).value_or("")); };
  const int64_t now = time(nullptr);
  const int64_t last =
      std::min(number("pushservice_last_sending_time").value_or(0), now);  // the clock may have gone back
  const int64_t pause = std::min<int64_t>(number("pushservice_sending_interval").value_or(0), INT32_MAX);
  for (auto left = static_cast<unsigned int>(std::max<int64_t>(pause - (now - last), 0)); left > 0;) left = sleep(left);
}
