// Services to try things on.
#pragma once

#include <tebosdk/daemon.h>
#include <tebosdk/error.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>

#include "tests/test.h"

// An init daemon that refuses to start what runs and to stop what doesn't. Its running jobs are files in /tmp/running.
inline void PutInit() {
  Put("/sbin/initctl",
      "#!/bin/sh\njob=/tmp/running/$2\n"
      "case $1,$2 in\n"
      "  list,*) for i in /tmp/running/*; do echo \"${i##*/} start/running, process 4194304\"; done ;;\n"
      "  start,exec-wrapper) s=${3##*/}; echo \"${s%.sh}:${4#ACTION=}\" >> /tmp/done ;;\n"
      "  status,*) [ -e $job ] && echo \"$2 start/running, process 4194304\" || echo \"$2 stop/waiting\" ;;\n"
      "  start,*) [ ! -e $job ] && touch $job && echo \"+$2\" >> /tmp/done ;;\n"
      "  stop,*) rm $job && echo \"-$2\" >> /tmp/done ;;\n"
      "esac\n");
  Shell("mkdir -p /tmp/running /etc/init");
}

// `more` begins with a comma: what else the configuration says.
inline void PutService(const char *name, const std::string &required = "", const char *job = nullptr,
                       const char *more = "") {
  const std::string needs = required.empty() ? "" : "\"required_teboservice\": [" + required + "], ";
  Put(Format("/usr/tebo/etc/teboservice.d/%s.cfg", name),
      Format("{\"auto_start\": \"no\", %s\"init_job_map\": {\"upstart\": [\"%s\"]}%s}", needs.c_str(), job ? job : name,
             more));
}

// What was started and stopped since the last call.
inline std::string Done() { return Shell("cat /tmp/done 2> /dev/null | tr '\\n' ' '; rm -f /tmp/done"); }
