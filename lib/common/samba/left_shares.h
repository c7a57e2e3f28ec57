// A process that changes shares tells Samba afterwards (TEBOShareDBDump). Until it has, a mark says so: where it was killed in
// between, Samba would go on to let in users who were just shut out, or not know a share.
#pragma once

// Tells Samba, where a killed process hasn't: for callers who look at shares, or begin something that needs them right. It takes
// the lock of shares, which a living process keeps until it has told Samba itself.
void FinishLeftShares();
