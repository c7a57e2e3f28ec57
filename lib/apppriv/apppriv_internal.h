#pragma once

#include <tebosdk/apppriv.h>

#include "common/common.h"

using Rule = Owned<APPPRIV_RULE, TLIBAppPrivRuleFree>;
using Rules = Owned<TLIBDLIST, TLIBCDListFree>;
using PrivilegeDb = Owned<sqlite3, TEBOAppPrivDBClose>;

inline constexpr char kAnyAddress[] = "0000:0000:0000:0000:0000:FFFF:0000:0000";
