// For texts that programs read and write: "0.5" and "Thu, 24 Dec", whatever the caller's language makes of them.
#pragma once

#include <locale.h>

class PlainLocale {
 public:
  PlainLocale() : plain_(newlocale(LC_ALL_MASK, "C", nullptr)), old_(uselocale(plain_)) {}
  ~PlainLocale() {
    uselocale(old_);
    freelocale(plain_);
  }
  PlainLocale(const PlainLocale &) = delete;
  PlainLocale &operator=(const PlainLocale &) = delete;

 private:
  locale_t plain_, old_;
};
