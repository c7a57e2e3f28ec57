// What plug-ins of the event "user_set" are told.
#pragma once

#include <tebosdk/plugin.h>

#include "common/accounts/account_batch.h"

// Of each item the name of its `user`, its result and whether its `passwordChanges`; more(item, set) tells the rest, such as
// set("UID", "1026"). One without a name is passed over. 0 or -1.
template <class Item, class More>
int SetUserFacts(PTLIBPLUGIN run, int result, const AccountBatch &batch, const std::vector<Item> &items,
                 const More &more) {
  int failed = TLIBPluginSetArgByInt(run, "NITEMS", batch.Count()) | TLIBPluginSetArgByInt(run, "RESULT", result);
  for (size_t i = 0; i < items.size(); i++) {
    const Item &item = items[i];
    const auto set = [&](const char *name, const std::string &value) {
      failed |= TLIBPluginSetArg(run, Format("%s_%zu", name, i + 1).c_str(), value.c_str());
    };
    if (!item.user || !item.user->szName) continue;
    set("USER_NAME", item.user->szName);
    set("USER_OP_RESULT", Format("0x%04X", batch.Codes()[i]));
    set("PASSWORD_CHANGE", item.passwordChanges ? "yes" : "no");
    more(item, set);
  }
  return failed;
}
