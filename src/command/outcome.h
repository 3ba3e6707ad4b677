// How commands wait for another process that does the same work, and whether they have failed.
#pragma once

class outStreamDesc;

// Called when a command cannot begin because another process does the same work. With WAIT=YES, waits for a second;
// true: try again. False: without WAIT=YES, or when the session is cancelled or the server halts.
[[nodiscard]] bool admAwaitTurn(const outStreamDesc* out, bool waits);

// Whether a command has failed; called right after each command that writes to the stream. A query that finds nothing
// has not failed, a command that reports an error has, though both can end with RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
