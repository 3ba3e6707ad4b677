// Records of an ended client session: an accounting line, summary rows, and the node's traffic in its last session.
#pragma once

#include "session/session.h"

// Joins the session with the others of the same run of the client program; their work is summed up together. Any reason
// but `none`: the session cannot belong to that run.
[[nodiscard]] TermReason smJoinRun(SESSDESC& sess);
// Writes the records about a session when its work for a node ends. Called on the session's own thread: one session of
// a run writes the summary of all, and waits for the others.
void SmWriteSessionSummary(SESSDESC& sess);
