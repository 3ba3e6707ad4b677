// How commands wait for a process that is in their way, and whether they have failed.
#pragma once

class outStreamDesc;

// Called when another process keeps a command from beginning. With WAIT=YES, waits for a second; true: try again.
[[nodiscard]] bool admAwaitTurn(const outStreamDesc* out, bool waits);

// Whether a command has failed: it has reported an error since the last call, or has another code than RC_OK and
// RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
