// Records of an ended client session: an accounting line, summary rows, and the node's traffic in its last session.
#pragma once

#include "session/session.h"

// Called at the begin of a session: joins it with the other sessions of the same run of the client program, which are
// summed up together. Any reason but `none`: the session cannot belong to that run, and must be ended.
[[nodiscard]] TermReason smJoinRun(SESSDESC& sess);
// Writes the records about a client's session. Called at its end, on its own thread. Sessions of one run are summed up
// by one of them, which waits for the others.
void SmWriteSessionSummary(SESSDESC& sess);
