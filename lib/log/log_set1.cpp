/*
 * Builds an event's English text from its key and up to four arguments, then sends it to the log
 * daemon.
 */
#include "common/common.h"

#include <tebosdk/log.h>

int TEBOLogSet1(int logClass, int level, unsigned int event, const char *text1, const char *text2, const char *text3,
                const char *text4) {
  // NULL becomes an empty string and an empty argument a single blank, which keeps the two apart.
  const auto place = [](const char *text) { return !text ? "" : *text ? text : " "; };
  const Heap<char> text(TEBOLogConvertEventKey(event, "enu", place(text1), place(text2), place(text3), place(text4)));
  if (!text) return FAILED("Fail to convert event key.");
  if (TEBOSyslogSend(logClass, level, text.get()) < 0) return FAILED("Fail to send syslog to remote server.");
  return 0;
}
