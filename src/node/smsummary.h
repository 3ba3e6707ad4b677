// What is kept of a client's session after its end: a line of accounting, rows of the summary, and the traffic of the
// last session at the node.
#pragma once

#include "session/session.h"

// At the begin, so that it is summed up with the client's other sessions of the run. Another answer than none: the
// session claims to belong to a run that is not its client's, and must be ended for this reason.
[[nodiscard]] TermReason smJoinRun(SESSDESC& sess);
// At the end of a client's session, on its own thread. Sessions of one run are summed up by one of them, which waits
// for the others.
void SmWriteSessionSummary(SESSDESC& sess);
