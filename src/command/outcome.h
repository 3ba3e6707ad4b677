// How commands wait for a process that is in their way, and whether they have failed.
#pragma once

class outStreamDesc;

// Called when another process keeps a command from beginning. With WAIT=YES, waits for a second; true: try again.
// False: without WAIT=YES, or when the session is cancelled or the server halts.
[[nodiscard]] bool admAwaitTurn(const outStreamDesc* out, bool waits);

// Whether a command has failed; called right after each command that writes to the stream. A query that finds nothing
// has not failed, a command that reports an error has, though both can end with RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
