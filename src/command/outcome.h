// Commands of schedules, scripts and command files: how they wait for another process, and whether they have failed.
#pragma once

class outStreamDesc;

// For a command that cannot begin because another process does the same work. With WAIT=YES it sleeps for a second and
// answers true: try again. False: without WAIT=YES, or when the session is cancelled or the server halts.
[[nodiscard]] bool admAwaitTurn(const outStreamDesc* out, bool waits);

// Right after a command, for each one that writes to the stream. A query that has found nothing has done its work;
// whatever has told an error has not, though both can end with RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
