// The shares for those who read them.
//
// A process that changes shares tells Samba afterwards (TEBOShareDBDump). Until it has, a mark says so: where it was killed in
// between, Samba would go on to let in users who were just shut out, or not know a share. Whoever reads the shares next tells it.
#pragma once

#include <tebosdk/share.h>

#include "common/locked_to_read.h"
#include "common/owned.h"

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using ShareDb = Owned<TEBOSHARE_DB, TEBOShareDBClose>;

// For callers who read no shares, but begin something that needs Samba to know them. It takes the lock of shares, which a
// living process keeps until it has told Samba itself.
void FinishLeftShares();

TEBOSHARE_DB *OpenFinishedShares();
using SharesToRead = LockedToRead<LOCK_SHARE, OpenFinishedShares, TEBOShareDBClose>;
