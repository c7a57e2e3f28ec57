// The sections of shares in Samba's configuration.
#pragma once

#include <strings.h>

#include <string>
#include <vector>

#include "common/run.h"
#include "common/samba/samba_global.h"

// Samba gives "[homes]" to each user under his own name, too.
inline std::string SectionName(const char *share) { return strcasecmp(share, "homes") == 0 ? "homes$" : share; }

// Cuts off the clients that have shares open: they would go on in the old folder. It goes on for a moment after this.
inline void CloseSections(const std::vector<std::string> &sections) {
  if (!TLIBCBlProcessIsAlive("smbd")) return;
  for (const std::string &section : sections)
    Run({"/usr/bin/smbcontrol", "-s", kSambaConf, "smbd", "close-share", section});
}
