// The sections of shares in Samba's configuration.
#pragma once

#include <strings.h>

#include <string>
#include <vector>

#include "common/run.h"
#include "common/samba/samba_global.h"

// Samba gives "[homes]" to each user under his own name, too.
inline std::string SectionName(const char *share) { return strcasecmp(share, "homes") == 0 ? "homes$" : share; }

// Cuts off the clients of shares, who would go on in a folder that has moved. It takes Samba a moment to close their files.
inline void CloseSections(const std::vector<std::string> &sections) {
  if (!TLIBCBlProcessIsAlive("smbd")) return;
  for (const std::string &section : sections)
    Run({"/usr/bin/smbcontrol", "-s", kSambaConf, "smbd", "close-share", section});
}
