// Services to try things on.
#pragma once

#include <tebosdk/error.h>
#include <tebosdk/service.h>

#include "tests/test.h"

// An init daemon that refuses to start what runs and to stop what doesn't. Its running jobs are files in /tmp/running.
inline void PutInit() {
  Put("/sbin/initctl",
      "#!/bin/sh\njob=/tmp/running/$2\n"
      "case $1,$2 in\n"
      "  start,exec-wrapper) s=${3##*/}; echo \"${s%.sh}:${4#ACTION=}\" >> /tmp/done ;;\n"
      "  status,*) [ -e $job ] && echo \"$2 start/running, process 9\" || echo \"$2 stop/waiting\" ;;\n"
      "  start,*) [ ! -e $job ] && touch $job && echo \"+$2\" >> /tmp/done ;;\n"
      "  stop,*) rm $job && echo \"-$2\" >> /tmp/done ;;\n"
      "esac\n");
  Shell("mkdir /tmp/running");
}

inline void PutService(const char *name, const char *required, const char *job = nullptr) {
  Put(Format("/usr/tebo/etc/teboservice.d/%s.cfg", name),
      Format("{\"auto_start\": \"no\", \"required_teboservice\": [%s], \"init_job_map\": {\"upstart\": [\"%s\"]}}",
             required, job ? job : name));
}

// What was started and stopped since the last call.
inline std::string Done() { return Shell("cat /tmp/done 2> /dev/null | tr '\\n' ' '; rm -f /tmp/done"); }
