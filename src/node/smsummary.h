// Records about a client's session after its end: a line of accounting, rows of the summary, and the node's traffic in
// its last session.
#pragma once

#include "session/session.h"

// At the begin of a session: adds it to the client's other sessions of the same run, to be summed up with them. Another
// answer than none: the session claims a run of another client, and must be ended for this reason.
[[nodiscard]] TermReason smJoinRun(SESSDESC& sess);
// At the end of a client's session, on its own thread. Sessions of one run are summed up by one of them, which waits
// for the others.
void SmWriteSessionSummary(SESSDESC& sess);
