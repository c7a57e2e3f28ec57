// Changes that must not stay half done when their process is killed, and that are so short that to copy a large process for each of
// them, as a LastWill does, takes longer than the change. One watcher stays for all that follow each other within a second.
#pragma once

#include <initializer_list>

#include "base/system.h"

// Forks a child that outlives its parent: no kill of the parent's group, or of all with its name, ends it too, no signal calls
// the parent's handlers, and nothing of the parent's stays open but these descriptors. A client would wait for the end of its
// connection. Returns when it is so: the child's number, 0 in the child, or -1 and errno.
pid_t ForkWatcher(std::initializer_list<int> kept);

class ChangeWatcher {
 public:
  // Calls finish(kept) in the watcher when this process is killed before the object's end. The descriptor is the only one that the
  // watcher keeps. `isNew`: an earlier watcher has another one.
  ChangeWatcher(const Fd &kept, bool isNew, void (*finish)(Fd kept));
  ~ChangeWatcher();
  ChangeWatcher(const ChangeWatcher &) = delete;
  ChangeWatcher &operator=(const ChangeWatcher &) = delete;
};
