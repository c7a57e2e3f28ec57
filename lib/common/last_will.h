// Work that must not stay half done when this process is killed in the middle of it.
//
//   LastWill will;
//   if (will.Make([&](const LastWill::Maker &maker) { if (maker.WasKilled()) ... finish it ... }) < 0) return -1;
//   ... do it ...   // from the object's end on, or Revoke(), there is nothing to finish
#pragma once

#include <poll.h>
#include <tebocore.h>

#include "base/pipe.h"
#include "common/change_watcher.h"
#include "common/common.h"

class LastWill {
 public:
  class Maker {  // as the process sees it that watches
   public:
    explicit Maker(Fd life) : life_(std::move(life)) {}
    bool IsAtWorkAfter(int milliseconds) const {
      pollfd end = {.fd = life_.Get(), .events = POLLIN, .revents = 0};
      return poll(&end, 1, milliseconds) == 0;
    }
    bool WasKilled() const {  // waits for the end
      char done;
      return read(life_.Get(), &done, 1) == 0;
    }

   private:
    Fd life_;
  };

  LastWill() = default;
  ~LastWill() { Revoke(); }
  LastWill(const LastWill &) = delete;
  LastWill &operator=(const LastWill &) = delete;

  // Calls execute(Maker) in a process of its own, at once. 0 or -1.
  template <class Execute>
  int Make(const Execute &execute, Place caller = Here()) {
    Pipe life;
    if (!life) return FAIL_AT(caller, kErrFork, "Failed to make a pipe, errno=%m");
    const pid_t child = ForkWatcher({life.out.Get()});
    if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork, errno=%m");
    if (child > 0) {
      life_ = std::move(life.in), otherEnd_ = std::move(life.out);
      return 0;
    }
    life.in.Release();  // closed already
    execute(Maker(std::move(life.out)));
    _exit(0);
  }

  void Execute() { life_.Reset(), otherEnd_.Reset(); }  // as if this process had been killed
  void Revoke() {
    if (life_) WriteAll(life_.Get(), "\n");
    Execute();
  }

 private:
  Fd life_, otherEnd_;  // should the other process be killed, a pipe without this end would end who writes to it
};
