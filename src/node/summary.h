// Records of ended client sessions: accounting lines, summary rows, and the traffic that a node's row shows.
#pragma once

#include "session/session.h"

// Adds the session to the sessions that belong to the same run of the client program. Any reason but `none`: the
// session cannot belong to that run.
[[nodiscard]] TermReason nodeJoinRun(SmSession& sess);
// Writes the records about a session when its work for a node ends. One session of a run waits here for the others, and
// writes the summary of all.
void nodeWriteSessionSummary(SmSession& sess);
