// What is kept of a client's session after its end: a line of accounting, rows of the summary, and the traffic of the
// last session at the node.
#pragma once

struct SESSDESC;

// At the end of a client's session, on its own thread. Sessions of one run are summed up by one of them, which waits
// for the others.
void SmWriteSessionSummary(SESSDESC& sess);
